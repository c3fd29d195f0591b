/*
 * Gathers the bars or trades of one asset and writes them as rows split by semicolons.
 * RequestExport2Csv runs Start, which exports at once when the series already goes back far
 * enough; otherwise it listens to the series, starts a timer and asks for history. Full updates
 * then test HasEnoughData again, and the timer ends the wait with whatever has come. An export
 * ends in Finish, which stops the timer and the listening and posts the outcome; m_bExported keeps
 * ExportCSV from running twice.
 */
#include "indicators/ExportCSVU.h"

#include <fmt/format.h>

#include <cmath>
#include <filesystem>
#include <system_error>
#include <utility>

#include "calc/CalcDaemonU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "indicators/IExportCSV.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "reference/AgentManagerU.h"
#include "series/CalcDataU.h"

namespace kestro {
namespace {

constexpr int32_t kMaxHistory = 100'000;                         // items that a series may have at once
constexpr uint32_t kTimeoutTrades = 300'000, kTimeout = 30'000;  // ms

std::string Text(std::string_view key) { return TTranslator::Translate("ExportCSVU", key); }

std::string Time(TDateTime date) { return FormatDateTime("hh:nn:ss", date, FixedFormatSettings()); }

// The asterisk in the format takes the first argument, so the digits go before the value: 1.5 with
// "%.*f" and 2 digits gives 1.50.
std::string Number(double value, std::string_view format, int32_t digits) {
  const FormatArgument arguments[] = {int64_t{digits}, value};
  return FormatArguments(format, arguments, FixedFormatSettings());
}

// 10 digits at most; larger numbers in exponent form.
std::string PlainNumber(double value, int32_t decimals) {
  constexpr int32_t kDigits = 10;
  // Rounding to significant digits comes first, so a long number loses decimals: 123456789.127
  // becomes 123456789.1 and is written with 2 decimals as 123456789.10. A small one such as
  // 0.00001 is parsed back and comes out as 0.00.
  const std::string rounded = Number(value, "%.*g", kDigits);
  if (std::fabs(value) >= 1 && rounded.find('E') != rounded.npos) return rounded;
  return Number(TryStrToFloat(rounded, FixedFormatSettings()).value_or(0), "%.*f", decimals);
}

// Buyer and seller: by their codes, too, when both are known.
std::pair<std::string, std::string> AgentNames(int32_t nBuyAgent, int32_t nSellAgent) {
  const auto name = [](int32_t id) {
    const TAgentManager* const agents = g_AgentManager;
    std::string found = agents ? agents->GetCorretoraName(id) : "";
    // A name that is just the number again counts as unknown.
    return found == std::to_string(id) ? "" : found;
  };
  const std::string buyer = name(nBuyAgent), seller = name(nSellAgent);
  if (buyer.empty() || seller.empty()) return {"- - " + buyer, "- - "};
  return {std::to_string(nBuyAgent) + " - " + buyer, std::to_string(nSellAgent) + " - " + seller};
}

}  // namespace

std::unique_ptr<ICalcPart> RequestExport2Csv(TCalcDaemon& daemon, const TAssetIdentifier& a_AssetID,
                                             const TConfigExportCSV& a_ceConfig) {
  auto exporter = std::make_unique<TExportCSV>(daemon, a_AssetID, a_ceConfig);
  exporter->RequestExport2Csv();
  return exporter;
}

// IsTrades reads m_ceConfig, so that member must stay declared before m_tmrTimeout.
TExportCSV::TExportCSV(TCalcDaemon& daemon, TAssetIdentifier a_AssetID, TConfigExportCSV a_ceConfig)
    : m_Daemon(daemon),
      m_AssetID(std::move(a_AssetID)),
      m_ceConfig(std::move(a_ceConfig)),
      m_tmrTimeout(
          "TExportCSV.m_tmrTimeout", IsTrades() ? kTimeoutTrades : kTimeout, [this] { OnTimeout(); }, false) {
}

// Defined here because the header only declares TCustomCalcPriceSGDB, and its unique_ptr needs the
// whole type to delete it.
TExportCSV::~TExportCSV() = default;

void TExportCSV::RequestExport2Csv() {
  if (!CallReported(this, "TExportCSV.RequestExport2Csv: " + m_AssetID.ToString() + " ", [this] { Start(); }))
    Finish(Text("CantBeExported"));
}

void TExportCSV::Start() {
  TCalcAsset* const asset = m_Daemon.Loader().GetAsset(m_AssetID);
  auto* const data = asset ? dynamic_cast<TCalcData*>(m_Daemon.Loader().MakeData(*asset)) : nullptr;
  // Without price data m_pdbData stays null, which Export reports as NoTrades.
  if (!data) return ExportCSV();
  m_pdbData = std::make_unique<TCustomCalcPriceSGDB>(
      *data, TIntervalTicker{m_ceConfig.itLevel, m_ceConfig.nOffset, 1});
  if (HasEnoughData(false)) return ExportCSV();
  // Listener, timer and m_bAskAgain are set before the request, so that an answer during the call
  // would find them ready.
  m_pdbData->AddNotifiable(this);
  m_tmrTimeout.SetEnabled(true);
  m_bAskAgain = m_pdbData->Size() == 0;  // such a series may do no more than note where to begin
  RequestHistory();
}

void TExportCSV::RequestHistory() {
  m_pdbData->RequestSerieValues(TQuoteIdentifier::FromDate(DatePartOf(m_ceConfig.dtInitialDate)), {},
                                "TExportCSV", INT32_MAX);
}

// The exchange clears m_bAskAgain as it reads it, so a full update repeats the request at most
// once, and only when the series has items.
void TExportCSV::OnNewData(TCustomCalcSGDB&, int32_t, TUpdateType kind) {
  if (kind != TUpdateType::Full) return;
  if (HasEnoughData(true)) return ExportCSV();
  if (m_pdbData->Size() > 0 && std::exchange(m_bAskAgain, false)) RequestHistory();
}
// An empty answer does not end the wait by itself: while the series has no items HasEnoughData
// stays false and the timer goes on.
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
  // Before the request the first item must not be later than the wanted time; after an answer one
  // from that day will do. With 3 March 00:00 wanted and a first item at 09:00 that day, Start
  // still asks, but OnNewData exports.
  const TDateTime wanted = m_ceConfig.dtInitialDate, first = m_pdbData->GetBasicQuoteID(0).dtDate;
  if (m_pdbData->EarliestAssetQuoteIsLoaded() || first <= (bEndOfDay ? DayEndOfDate(wanted) : wanted))
    return true;
  if (!IsTrades()) return m_pdbData->Size() >= kMaxHistory;
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  // Trades also pass when the wanted day is not a working day, or when they reach back to the
  // start date for trades as of today.
  return !sessions.IsWorkingDay(m_AssetID.nBolsa, wanted, m_AssetID.strTicker) ||
         first < DayEndOfDate(m_Daemon.Loader().AfterManager().GetStartDateForTrades(m_AssetID, today));
}

void TExportCSV::ExportCSV() {
  if (m_bExported) return;
  const int64_t start = HighResNowNs();
  Finish(Export());
  if (!m_pdbData) return;
  LogPerformance(fmt::format("TExportCSV.ExportCSV: {} Lines: {}", m_pdbData->DataSerieID().ToString(),
                             m_pdbData->Size()),
                 HighResNowNs() - start, PerformanceLogType::pltCalc);
}

void TExportCSV::Finish(const std::string& strOutcome) {
  m_bExported = true;
  m_tmrTimeout.SetEnabled(false);
  if (m_pdbData) m_pdbData->RemoveNotifiable(this);
  auto progress = std::make_unique<TProgressExportCSV>();
  progress->strAsset = Trim(m_AssetID.strTicker);
  // The outcome follows the ticker directly, so it must bring its own separator, as "...OK" does.
  progress->strMessage = m_AssetID.strTicker + strOutcome;
  progress->nPending = -1;
  SafePostMessage(g_MainWindowHandle, WM_EXPORT_CSV_PROGRESS, std::move(progress));
}

std::string TExportCSV::Export() const {
  if (!m_pdbData || (IsTrades() && m_pdbData->Size() == 0)) return Text("NoTrades");
  const TDateTime from = DatePartOf(m_ceConfig.dtInitialDate), to = DayEndOfDate(m_ceConfig.dtFinalDate);
  int32_t first = 0, last = 0;
  // A miss is taken as the index of the item before the date. With items on 9 and 12 March and 10
  // to 11 March wanted, the start misses at 0 and becomes 1, the end hits 12 March at 1 and
  // becomes 0, so the range is empty.
  if (!m_pdbData->IndexOf(TQuoteIdentifier::FromDate(from), first)) ++first;
  if (m_pdbData->IndexOf(TQuoteIdentifier::FromDate(DatePartOf(to) + 1), last)) --last;
  if (last < first) return Text("NoIntradayDatabase");

  std::string name, unfinished;
  try {
    name = FileName();
    // The rows go to a temporary name in the same folder first, so a failure midway leaves an
    // earlier export under the final name as it was.
    unfinished = name + ".tmp";
    WriteFile(unfinished, first, last);
    platform::File(unfinished, platform::File::Access::Append).Flush();
  } catch (const std::exception& error) {
    LogError("TExportCSV.ExportCSV: " + std::string(error.what()));
    platform::DeleteFile(unfinished);
    return "..." + Text("AccessDenied");
  }
  std::error_code error;
  std::filesystem::rename(platform::NativePath(unfinished), platform::NativePath(name), error);
  if (error) {
    platform::DeleteFile(unfinished);
    return Text("CantBeExported");
  }

  const auto date = [this](int32_t index) { return m_pdbData->GetBasicQuoteID(index).dtDate; };
  // Bars that do not cover the whole span still count as a success, but the message then names the
  // first and last one written.
  if (IsTrades() || (from >= date(0) && date(m_pdbData->Size() - 1) >= to)) return "...OK";
  const auto day = [&](int32_t index) {
    const bool hasTime = m_ceConfig.itLevel == TDataSerieLevel::Minute;
    return DateToLogString(DatePartOf(date(index))) + (hasTime ? " " + Time(date(index)) : "");
  };
  return "...OK (" + day(first) + " -> " + day(last) + ")";
}

void TExportCSV::WriteFile(const std::string& strName, int32_t nFirst, int32_t nLast) const {
  TKestroBinaryWriter file(strName, false, TTextEncoding::Ansi);
  if (m_ceConfig.bFormatData) file.WriteAnsiString(Header() + "\n");
  for (int32_t index = nLast; index >= nFirst; --index) {
    const std::string line = Line(index);
    if (!line.empty()) file.WriteAnsiString(line + "\n");
  }
  file.Flush();
}

std::string TExportCSV::FileName() const {
  using enum TDataSerieLevel;
  // Only the names for trades carry a date, the final one. Bars of one asset and interval share a
  // name, so a later export replaces the former; minute bars with an offset of 5 end in _5min.csv.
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
  return std::string(Trim(m_ceConfig.strFolder)) + "/" + AssetIdentifierToFileName(m_AssetID) + suffix() +
         ".csv";
}

// The columns must keep the order in which Line writes them, with high before low for bars.
std::string TExportCSV::Header() const {
  const bool hasTime = IsTrades() || m_ceConfig.itLevel == TDataSerieLevel::Minute;
  return Text("SymbolDate") + (hasTime ? Text("Time") : "") +
         (IsTrades() ? Text("BuyerPriceQtdSeller") + Text("Type") : Text("OpenHighLowCloseVolQtd"));
}

std::string TExportCSV::Line(int32_t nIndex) const {
  const bool formatted = m_ceConfig.bFormatData;
  const TCustomAsset& asset = *m_pdbData->GetCustomAsset();
  const TSerieValues item = m_pdbData->GetValues(nIndex);
  if (item.dtDate == 0) return {};  // it could not be read
  const auto number = [&](double value, int32_t digits, int32_t plainDigits) {
    return formatted ? Number(value, "%.*n", digits) : PlainNumber(value, plainDigits);
  };
  const auto price = [&](double value) { return number(value, asset.FloatDigits(), 2); };
  // The stored quantity counts increments: 5 at an increment of 100 is written as 500.
  const std::string quantity =
      number(static_cast<double>(item.nQtd) * asset.QtdIncrement(), asset.QtdDigits(), 0);
  std::string line = m_AssetID.strTicker + ";" + DateToLogString(DatePartOf(item.dtDate)) + ";";
  if (IsTrades() || m_ceConfig.itLevel == TDataSerieLevel::Minute) line += Time(item.dtDate) + ";";
  if (IsTrades()) {
    const auto [buyer, seller] = AgentNames(item.nBuyAgent, item.nSellAgent);
    return line + buyer + ";" + price(item.dClose) + ";" + quantity + ";" + seller + ";" +
           TradeTypeToString(item.TradeType);
  }
  for (const double value : {item.dOpen, item.dMax, item.dMin, item.dClose}) line += price(value) + ";";
  return line + number(item.sVolume, 2, 2) + ";" + quantity;
}

}  // namespace kestro
