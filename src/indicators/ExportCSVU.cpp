#include "indicators/ExportCSVU.h"

#include <fmt/format.h>

#include <utility>

#include "calc/CalcDaemonU.h"
#include "calc/CalcDataU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "reference/AgentManagerU.h"

namespace kestro {
namespace {

constexpr int32_t kMaxHistory = 100'000;                         // items that a series may have at once
constexpr uint32_t kTimeoutTrades = 300'000, kTimeout = 30'000;  // ms

std::string Text(std::string_view key) { return TTranslator::Translate("ExportCSVU", key); }

std::string Number(double value, int32_t digits, bool bThousands) {
  const FormatArgument arguments[] = {int64_t{digits}, value};
  return FormatArguments(bThousands ? "%.*n" : "%.*f", arguments, FixedFormatSettings());
}

std::string Agent(int32_t id) {
  const TAgentManager* const agents = g_AgentManager;
  const std::string code = std::to_string(id), name = agents ? agents->GetCorretoraName(id) : code;
  return name == code ? "- - " : code + " - " + name;
}

}  // namespace

TExportCSV::TExportCSV(TCalcDaemon& daemon, TAssetIdentifier a_AssetID, std::string a_strFileName,
                       TConfigExportCSV a_ceConfig)
    : m_Daemon(daemon),
      m_AssetID(std::move(a_AssetID)),
      m_strFileName(std::move(a_strFileName)),
      m_ceConfig(std::move(a_ceConfig)),
      m_tmrTimeout(
          "TExportCSV.m_tmrTimeout", IsTrades() ? kTimeoutTrades : kTimeout, [this] { OnTimeout(); }, false) {
}

TExportCSV::~TExportCSV() = default;

void TExportCSV::RequestExport2Csv() {
  TCalcAsset* const asset = m_Daemon.Loader().GetAsset(m_AssetID);
  auto* const data = asset ? dynamic_cast<TCalcData*>(m_Daemon.Loader().MakeData(*asset)) : nullptr;
  if (!data) return ExportCSV();
  m_pdbData = std::make_unique<TCustomCalcPriceSGDB>(
      *data, TIntervalTicker{m_ceConfig.itLevel, m_ceConfig.nOffset, 1});
  if (HasEnoughData(false)) return ExportCSV();
  m_pdbData->AddNotifiable(this);
  m_tmrTimeout.SetEnabled(true);
  m_pdbData->RequestSerieValues(TQuoteIdentifier::FromDate(DatePartOf(m_ceConfig.dtInitialDate)), {},
                                "TExportCSV", INT32_MAX);
}

void TExportCSV::OnNewData(TCustomCalcSGDB&, int32_t, TUpdateType kind) {
  if (kind == TUpdateType::Full && HasEnoughData(true)) ExportCSV();
}
void TExportCSV::OnEmptyData(TCustomCalcSGDB& Sender, bool bNotifyCSV) {
  if (bNotifyCSV) OnNewData(Sender, 0, TUpdateType::Full);
}

void TExportCSV::OnTimeout() {
  LogKestro(fmt::format("TExportCSV.OnTimeout: {} | m_pdbData.Date={}", m_pdbData->DataSerieID().ToString(),
                        DateToLogString(m_pdbData->GetBasicQuoteID(0).dtDate)));
  ExportCSV();
}

// Whether the series goes back to the first day that is wanted, or as far as it can.
bool TExportCSV::HasEnoughData(bool bEndOfDay) const {
  if (m_pdbData->Size() == 0) return false;
  const TCustomAfterDateManager& sessions = m_Daemon.Loader().AfterManager();
  const TDateTime wanted = m_ceConfig.dtInitialDate, first = m_pdbData->GetBasicQuoteID(0).dtDate;
  if (m_pdbData->EarliestAssetQuoteIsLoaded() || first <= (bEndOfDay ? DayEndOfDate(wanted) : wanted))
    return true;
  if (!IsTrades()) return m_pdbData->Size() >= kMaxHistory;
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  return !sessions.IsWorkingDay(m_AssetID.nBolsa, wanted, m_AssetID.strTicker) ||
         first < DayEndOfDate(m_Daemon.Loader().AfterManager().GetStartDateForTrades(m_AssetID, today));
}

void TExportCSV::ExportCSV() {
  if (std::exchange(m_bExported, true)) return;
  m_tmrTimeout.SetEnabled(false);
  const int64_t start = HighResNowNs();
  auto progress = std::make_unique<TProgressExportCSV>();
  progress->strAsset = Trim(m_AssetID.strTicker);
  progress->strMessage = m_AssetID.strTicker + Export();
  progress->nPending = -1;
  if (m_pdbData) {
    m_pdbData->RemoveNotifiable(this);
    LogPerformance(fmt::format("TExportCSV.ExportCSV: {} Lines: {}", m_pdbData->DataSerieID().ToString(),
                               m_pdbData->Size()),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
  }
  SafePostMessage(g_MainWindowHandle, WM_EXPORT_CSV_PROGRESS, std::move(progress));
}

std::string TExportCSV::Export() const {
  if (!m_pdbData || (IsTrades() && m_pdbData->Size() == 0)) return Text("NoTrades");
  const TDateTime from = DatePartOf(m_ceConfig.dtInitialDate), to = DayEndOfDate(m_ceConfig.dtFinalDate);
  const TDateTime first = m_pdbData->GetBasicQuoteID(0).dtDate;
  int32_t index = -1;
  const TDateTime end = DatePartOf(to) + 1;
  if (m_pdbData->IndexOf(TQuoteIdentifier::FromDate(end), index)) --index;
  if (index < 0 || m_pdbData->GetBasicQuoteID(index).dtDate < from) return Text("NoIntradayDatabase");

  TDateTime newest = 0, oldest = 0;
  try {
    const std::string name = FileName();
    DeleteFileIfExists(name);
    TKestroBinaryWriter file(name, false, TTextEncoding::Ansi);
    if (m_ceConfig.bFormatData) file.WriteAnsiString(Header() + "\n");
    for (; index >= 0; --index) {
      const TDateTime date = m_pdbData->GetBasicQuoteID(index).dtDate;
      if (date < from) break;
      file.WriteAnsiString(Line(index) + "\n");
      oldest = date;
      if (newest == 0) newest = date;
    }
    file.Flush();
  } catch (...) {
    LogError("TExportCSV.ExportCSV: " + CurrentExceptionText());
    return "..." + Text("AccessDenied");
  }
  const TDateTime last = m_pdbData->GetBasicQuoteID(m_pdbData->Size() - 1).dtDate;
  if (IsTrades() || (from >= first && last >= to)) return "...OK";
  const auto day = [this](TDateTime date) {
    const bool hasTime = m_ceConfig.itLevel == TDataSerieLevel::Minute;
    return DateToLogString(DatePartOf(date)) + (hasTime ? " " + FormatDateTime("hh:nn:ss", date) : "");
  };
  return "...OK (" + day(oldest) + " -> " + day(newest) + ")";
}

std::string TExportCSV::FileName() const {
  using enum TDataSerieLevel;
  const auto suffix = [this]() -> std::string {
    switch (m_ceConfig.itLevel) {
      case Trade:
        return Text("Trade") + "_" + FormatDateTime(Text("DateNormal"), m_ceConfig.dtFinalDate);
      case Minute:
        return "_" + std::to_string(m_ceConfig.nOffset) + "min";
      case Day:
        return Text("Daily");
      case Week:
        return Text("Weekly");
      case Month:
        return Text("Monthly");
      case Year:
        return Text("Yearly");
      default:
        return "";
    }
  };
  return m_strFileName + suffix() + ".csv";
}

std::string TExportCSV::Header() const {
  const bool hasTime = IsTrades() || m_ceConfig.itLevel == TDataSerieLevel::Minute;
  return Text("SymbolDate") + (hasTime ? Text("Time") : "") +
         (IsTrades() ? Text("BuyerPriceQtdSeller") + Text("Type") : Text("OpenHighLowCloseVolQtd"));
}

std::string TExportCSV::Line(int32_t nIndex) const {
  const bool formatted = m_ceConfig.bFormatData;
  const TCustomAsset& asset = *m_pdbData->GetCustomAsset();
  const TSerieValues item = m_pdbData->GetValues(nIndex);
  const auto price = [&](double value) {
    return Number(value, formatted ? asset.FloatDigits() : 2, formatted);
  };
  const std::string quantity = Number(static_cast<double>(item.nQtd) * asset.QtdIncrement(),
                                      formatted ? asset.QtdDigits() : 0, formatted);
  std::string line = m_AssetID.strTicker + ";" + DateToLogString(DatePartOf(item.dtDate)) + ";";
  if (IsTrades() || m_ceConfig.itLevel == TDataSerieLevel::Minute)
    line += FormatDateTime("hh:nn:ss", item.dtDate) + ";";
  if (IsTrades()) {
    return line + Agent(item.nBuyAgent) + ";" + price(item.dClose) + ";" + quantity + ";" +
           Agent(item.nSellAgent) + ";" + TradeTypeToString(item.TradeType);
  }
  for (const double value : {item.dOpen, item.dMax, item.dMin, item.dClose}) line += price(value) + ";";
  return line + Number(item.sVolume, 2, formatted) + ";" + quantity;
}

}  // namespace kestro
