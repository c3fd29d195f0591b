#include "series/DataCheckerDaemonU.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "calc/IDataManager.h"
#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/SerieValues.h"
#include "series/DataSerieUtilsU.h"
#include "startup/IDataFeedManager.h"

namespace kestro {
namespace {

void Log(const std::string& line, int64_t elapsed = 0) {
  LogPerformance("TDataCheckerDaemon." + line, elapsed, PerformanceLogType::pltChecksum);
}

// Of the bytes as they lie in memory.
template <class... Fields>
uint32_t ByteSum(Fields... fields) {
  return (BufferByteSum({reinterpret_cast<const char*>(&fields), sizeof fields}) + ...);
}

uint32_t ItemChecksum(const TDataSerieIdentifier& id, const void* item, bool bExcludeVolume) {
  if (id.IsTradeSerie()) {
    const IntraSignal trade = *static_cast<const IntraSignal*>(item);
    return ByteSum(TDateTime{trade.dtDate}, uint32_t{trade.nTradeNumber}, double{trade.dPrice},
                   int64_t{trade.nQtd}, int32_t{trade.nBuyAgent}, int32_t{trade.nSellAgent},
                   TTradeType{trade.TradeType}) +
           (bExcludeVolume ? 0 : ByteSum(double{trade.sVol}));
  }
  const auto totals = [&](const auto& quote) {
    return ByteSum(quote.dtDate.value, quote.nQuoteNumber, quote.nQtd, quote.nNegocios, quote.nAgrQtdBuy,
                   quote.nAgrQtdSell, quote.nAgrNegBuy, quote.nAgrNegSell) +
           (bExcludeVolume ? 0 : ByteSum(quote.sVolume, quote.sAgrVolBuy, quote.sAgrVolSell));
  };
  if (id.Level == TDataSerieLevel::PriceAction) {
    const auto& action = *static_cast<const PriceActionRec*>(item);
    return totals(action) + ByteSum(action.dPrice);
  }
  const auto& quote = *static_cast<const QuoteRec*>(item);
  const uint32_t sum = totals(quote) + ByteSum(quote.dOpen, quote.dMax, quote.dMin, quote.dClose);
  if (!IsDayOrLongerLevel(id.Level)) return sum;
  const auto& day = *static_cast<const QuoteMarkRec*>(item);
  return sum + ByteSum(day.sAjuste, day.nContOpen, day.dMarkPrice);
}

bool IsByYear(const TDataSerieIdentifier& id) { return !IsIntradayLevel(id.Level); }
// The day, or the first day of the year, that an item counts for.
TDateTime GroupOf(const TDataSerieIdentifier& id, TDateTime date) {
  return IsByYear(id) ? YearStartOfDate(date) : DatePartOf(date);
}

// The groups to fetch again.
std::vector<DataSerieCheckDay> FindDifferences(const DataSerieChecksumRequest& request,
                                               const std::vector<DataSerieCheckDay>& server,
                                               const std::vector<DataSerieCheckDay>& local) {
  const TDataSerieIdentifier& id = request.DataSerieID;
  const TDateTime firstData = IsByYear(id) ? request.dtFirstDaily : request.dtFirstTrade;
  // The first day of most series is not complete here.
  const bool isFirstWhole = IsByYear(id) || id.IsTradeSerie() || (local.size() == 1 && server.size() > 1);
  std::vector<DataSerieCheckDay> fixes;
  if (server.empty()) return {local.begin() + (isFirstWhole || local.empty() ? 0 : 1), local.end()};
  size_t s = !isFirstWhole, l = !isFirstWhole;
  while (s < server.size() && l < local.size()) {
    DataSerieCheckDay day = local[l];
    const TDateTime serverGroup = GroupOf(id, server[s].dtDate), localGroup = GroupOf(id, day.dtDate);
    const bool isSame = serverGroup == localGroup;
    const bool isUnknown = server[s].nChecksum == 0 || server[s].nSize == 0;  // the server has not counted it
    if (isSame && (isUnknown || (server[s].nSize == day.nSize && server[s].nChecksum == day.nChecksum))) {
      ++s, ++l;
      continue;
    }
    Log(fmt::format("Compare: {} | [Serv] {} {} {} <> {} {} {} [Local]", id.ToString(),
                    DateToLogString(server[s].dtDate), server[s].nSize, server[s].nChecksum,
                    DateToLogString(day.dtDate), day.nSize, day.nChecksum));
    if (serverGroup < localGroup) day = {.dtDate = server[s].dtDate};
    day.bPriorToFirstTrade = serverGroup > localGroup && firstData > day.dtDate;
    fixes.push_back(day);
    s += serverGroup <= localGroup;
    l += localGroup <= serverGroup;
  }
  return fixes;
}

struct TCounts {
  int32_t nAdd = 0, nEdit = 0, nDel = 0;
};

void LogEdit(const TDataSerieIdentifier& id, const void* server, const void* local) {
  if (id.Level == TDataSerieLevel::PriceAction) {
    WriteDifferenceBetweenPriceActions(*static_cast<const PriceActionRec*>(server),
                                       *static_cast<const PriceActionRec*>(local), "server", "local");
  } else {
    WriteDifferenceBetweenQuotes(ReadSerieItem(id, server), ReadSerieItem(id, local), "server", "local");
  }
}

// Of the items of one group. Those that came after the local ones were counted are right.
TCounts CompareItems(TPageDataSerie& server, TPageDataSerie& local, const DataSerieCheckDay& day) {
  constexpr int32_t kLogged = 10;
  const TDataSerieIdentifier& id = local.DataSerieID();
  const TDateTime group = GroupOf(id, day.dtDate);
  const auto isCounted = [&](const TQuoteIdentifier& item) {
    return day.qidLastLocal.dtDate == 0 || item <= day.qidLastLocal || item.dtDate < CurrentDate();
  };
  TCounts counts;
  int32_t l = -1;
  if (!local.Find(group, 0, l)) ++l;
  int32_t s = 0;
  while (true) {
    const bool hasLocal = l < local.Count() && GroupOf(id, local.GetQuoteID(l).dtDate) == group;
    const bool hasServer = s < server.Count();
    if (!hasLocal && !hasServer) return counts;
    const TQuoteIdentifier serverID = hasServer ? server.GetQuoteID(s) : TQuoteIdentifier();
    const TQuoteIdentifier localID = hasLocal ? local.GetQuoteID(l) : TQuoteIdentifier();
    if (hasServer && (!hasLocal || serverID < localID)) {
      counts.nAdd += isCounted(serverID);
      ++s;
    } else if (!hasServer || localID < serverID) {
      counts.nDel += isCounted(localID);
      ++l;
    } else {
      const size_t size = local.ItemSize();
      const TSerieItem a(server.GetItem(s++), size), b(local.GetItem(l++), size);
      if (!isCounted(localID) || id.ItemsEqual(a, b)) continue;
      if (++counts.nEdit <= kLogged) LogEdit(id, a.Data(), b.Data());
    }
  }
}

}  // namespace

std::vector<DataSerieCheckDay> ComputeDataSerieChecksum(TPageDataSerie& serie, TDateTime dtStart,
                                                        const TQuoteIdentifier& qidLast,
                                                        bool bExcludeVolume) {
  const TDataSerieIdentifier& id = serie.DataSerieID();
  std::vector<DataSerieCheckDay> days;
  int32_t index = -1;
  if (!serie.Find(dtStart, 0, index)) ++index;
  for (; index < serie.Count(); ++index) {
    const void* const data = serie.GetItem(index);
    if (!data) continue;  // the day then differs, and is fetched again
    const TQuoteIdentifier item = serie.GetQuoteID(index);
    if (qidLast.dtDate != 0 && item > qidLast) break;
    if (days.empty() || GroupOf(id, days.back().dtDate) != GroupOf(id, item.dtDate))
      days.push_back({.dtDate = DatePartOf(item.dtDate), .nFilePos = index});
    DataSerieCheckDay& day = days.back();
    day.nChecksum += ItemChecksum(id, data, bExcludeVolume);
    day.qidLastLocal = item;
    ++day.nSize;
  }
  return days;
}

// ---- From any thread

TDataCheckerDaemon::TDataCheckerDaemon() : m_Thread("Kestro.Checksum", [this] { Execute(); }) {
  m_Thread.SetPriority(platform::Thread::Priority::Lowest);
}

TDataCheckerDaemon::~TDataCheckerDaemon() {
  m_Thread.Quit();
  m_Thread.Join();
}

void TDataCheckerDaemon::LoginResult(const TServerExchanges& arExchanges) {
  platform::PostTask(m_Thread.Id(), [=, this] { m_arServerExchanges = arExchanges; });
}

void TDataCheckerDaemon::CheckDataSerie(DataSerieChecksumRequest Request) {
  std::call_once(m_Started, [this] { m_Thread.Start(); });
  platform::PostTask(m_Thread.Id(), [this, Request = std::move(Request)] {
    const auto isSame = [&](const auto& other) { return other.DataSerieID == Request.DataSerieID; };
    if (std::ranges::none_of(m_lstPendingChecksum, isSame)) m_lstPendingChecksum.push_back(Request);
    Next();
  });
}

void TDataCheckerDaemon::AddChecksumResult(const DataSerieChecksumRequest&, DataSerieChecksumAssetRec Result,
                                           bool bIsIndex) {
  platform::PostTask(m_Thread.Id(), [this, Result = std::move(Result), bIsIndex] {
    CallReported(this, "TDataCheckerDaemon.HandleDataSerieChecksumResult Error=", [&] {
      HandleDataSerieChecksumResult(Result, bIsIndex);
    });
    Next();
  });
}

void TDataCheckerDaemon::ClearChecksum(const TServerExchanges& arExchanges) {
  platform::PostTask(m_Thread.Id(), [=, this] { HandleClearChecksum(arExchanges); });
}

// ---- Checks

void TDataCheckerDaemon::Execute() {
  platform::Message message;
  while (platform::ReadMessage(message)) {
    CallReported(this, "TDataCheckerDaemon.ProcessMessage : ", [&] { ProcessMessage(message); });
  }
}

void TDataCheckerDaemon::ProcessMessage(platform::Message& message) {
  if (message.id == WM_DATA_SERIE_CHECKSUM_TIMEOUT) return HandleChecksumTimeout();
  if (message.id == WM_CHECK_ASSET_FIX_RESULT)
    return HandleDataSerieFixResult(message.Take<TPageDataSerie>());
  platform::DispatchMessage(message);
}

void TDataCheckerDaemon::Next() {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (m_bRequested || m_lstPendingChecksum.empty() || !dataFeed) return;
  m_bRequested = true;
  const DataSerieChecksumRequest& request = m_lstPendingChecksum.front();
  dataFeed->RequestDataSerieChecksum(request.DataSerieID, request.dtStart, m_Thread.Id(),
                                     request.nRebuildCount);
}

void TDataCheckerDaemon::HandleDataSerieChecksumResult(DataSerieChecksumAssetRec server, bool bIsIndex) {
  constexpr size_t kMostMissing = 50, kMostDays = 10, kMostYears = 2;
  if (!m_bRequested || !m_Fix.lstFix.empty()) return Log("HandleDataSerieChecksumResult: Empty");
  const DataSerieChecksumRequest request = m_lstPendingChecksum.front();
  const TDataSerieIdentifier& id = request.DataSerieID;
  if (server.DataSerieID != id) {  // a late answer to another request
    return Log("HandleDataSerieChecksumResult: WRONG DATASERIE " + id.ToString() + " " +
               server.DataSerieID.ToString());
  }
  const int64_t start = HighResNowNs();
  TPageDataSerie stored(id, GetSerieFolder(id.AssetID));
  const std::vector<DataSerieCheckDay> local =
      ComputeDataSerieChecksum(stored, server.dtStart, server.qidLastServ, bIsIndex);
  std::vector<DataSerieCheckDay> fixes = FindDifferences(request, server.lstChecksum, local);
  const bool isTrades = id.IsTradeSerie();
  const size_t most = IsByYear(id) ? kMostYears : kMostDays;
  const bool isRebuilt = !isTrades && (server.lstChecksum.size() > local.size() + kMostMissing ||
                                       (!server.lstChecksum.empty() && fixes.size() > most));
  Log(fmt::format("HandleDataSerieChecksumResult: {} | [Server] {} {} [Local] Fix={} Rebuild={}",
                  id.ToString(), server.lstChecksum.size(), local.size(), fixes.size(),
                  BoolToText(isRebuilt)),
      HighResNowNs() - start);
  if (!isRebuilt && !fixes.empty()) {
    m_Fix = {id, local, std::move(fixes), server.lstChecksum.empty()};
    m_FixResult = {.DataSerieID = id};
    return RequestDay();
  }
  if (isRebuilt) {
    SendRebuildRequest(request);
  } else {
    ++DataserieChecksumOK;
  }
  m_lstPendingChecksum.pop_front();
  m_bRequested = false;
}

void TDataCheckerDaemon::SendRebuildRequest(const DataSerieChecksumRequest& request) {
  constexpr int32_t kFewest = 10'000, kMost = 100'000;
  DataSerieRequest history;
  history.DataSerieID = request.DataSerieID;
  history.nCandles = std::clamp(request.nRebuildCount, kFewest, kMost);
  history.bFromChecksum = true;
  history.nPriority = 10;
  const std::string serie = request.DataSerieID.ToString();
  LogKestro("TDataCheckerDaemon.SendRebuildRequest:" + serie);
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestQuoteSerie(history);
  SendStatistic(TStatisticType::stChecksum, serie, "Rebuild");
}

// A day that does not come stays as it is.
void TDataCheckerDaemon::HandleChecksumTimeout() {
  if (!m_bRequested) return;
  const std::string serie = m_lstPendingChecksum.front().DataSerieID.ToString();
  Log("HandleChecksumTimeout: [ERROR] Server timeout: " + serie);
  SendStatistic(TStatisticType::stChecksumTimeout, serie);
  if (!m_Fix.lstFix.empty()) return EndDay();
  m_lstPendingChecksum.pop_front();
  m_bRequested = false;
  Next();
}

void TDataCheckerDaemon::HandleClearChecksum(const TServerExchanges& arExchanges) {
  const auto isCleared = [&](const DataSerieChecksumRequest& request) {
    return arExchanges.empty() ||
           ContainsServerExchangeRec(
               arExchanges, FindServerExchange(m_arServerExchanges, request.DataSerieID.AssetID.nBolsa));
  };
  if (m_bRequested && isCleared(m_lstPendingChecksum.front())) {
    m_bRequested = false;
    m_Fix = {};
  }
  const size_t count = std::erase_if(m_lstPendingChecksum, isCleared);
  Log(fmt::format("HandleClearChecksum: {} | {}", ServerExchangeCodesToStr(arExchanges), count));
  Next();
}

// ---- Days that differ

void TDataCheckerDaemon::RequestDay() {
  const TDataSerieIdentifier& id = m_Fix.DataSerieID;
  const DataSerieCheckDay& day = m_Fix.lstFix.front();
  if (m_Fix.bServerEmpty || day.bPriorToFirstTrade)
    return HandleDataSerieFixResult(std::make_unique<TPageDataSerie>(id));
  const bool byYear = IsByYear(id);
  const TDateTime start = byYear ? YearStartOfDate(day.dtDate) : day.dtDate;
  const TDateTime end = byYear ? MakeDateTime(YearOfDate(start) + 1, 1, 1) : DayEndOfDate(start);
  if (IDataFeedManager* const dataFeed = g_DataFeeder)
    dataFeed->RequestDataSerieChecksumFix(id, start, end, m_Thread.Id());
}

void TDataCheckerDaemon::HandleDataSerieFixResult(std::unique_ptr<TPageDataSerie> server) {
  if (!server || m_Fix.lstFix.empty() || server->DataSerieID() != m_Fix.DataSerieID)
    return Log("HandleDataSerieFixResult: Unexpected");
  const TDataSerieIdentifier& id = m_Fix.DataSerieID;
  const DataSerieCheckDay& day = m_Fix.lstFix.front();
  const TDateTime group = GroupOf(id, day.dtDate);
  // Only what belongs to the group, in order; of equal items the later one.
  auto items = std::make_shared<TPageDataSerie>(id);
  for (int32_t index = 0; index < server->Count(); ++index) {
    const TQuoteIdentifier item = server->GetQuoteID(index);
    if (GroupOf(id, item.dtDate) != group) continue;
    while (items->Count() > 0 && items->LastQuoteID() >= item) items->Delete(items->Count() - 1);
    items->Add(server->GetItem(index));
  }
  TPageDataSerie stored(id, GetSerieFolder(id.AssetID));
  const TCounts counts = CompareItems(*items, stored, day);
  Log(fmt::format("FixDataSerieChecksum  {} | {} | Add: {}   Edit: {}   Del: {}", id.ToString(),
                  DateToLogString(day.dtDate), counts.nAdd, counts.nEdit, counts.nDel));
  m_FixResult.nAddQuote += counts.nAdd;
  m_FixResult.nEditQuote += counts.nEdit;
  m_FixResult.nDelQuote += counts.nDel;
  if (counts.nAdd + counts.nEdit + counts.nDel > 0) {
    const bool isOfGroup = day.qidLastLocal.dtDate != 0 && GroupOf(id, day.qidLastLocal.dtDate) == group;
    m_FixResult.PageSeries.push_back(std::move(items));
    m_FixResult.lstDates.push_back(isOfGroup ? day.qidLastLocal : TQuoteIdentifier::FromDate(day.dtDate));
  }
  EndDay();
}

void TDataCheckerDaemon::EndDay() {
  m_Fix.lstFix.erase(m_Fix.lstFix.begin());
  if (!m_Fix.lstFix.empty()) return RequestDay();
  IDataManager* const dataManager = g_DataManager;
  if (m_FixResult.PageSeries.empty()) {
    SendStatistic(TStatisticType::stChecksum, m_Fix.DataSerieID.ToString(), "nochange", "0");
  } else if (dataManager) {
    dataManager->ChecksumDataSerieFixSafe(m_Fix.DataSerieID, std::move(m_FixResult));
  }
  m_Fix = {};
  m_FixResult = {};
  m_lstPendingChecksum.pop_front();
  m_bRequested = false;
  Next();
}

}  // namespace kestro
