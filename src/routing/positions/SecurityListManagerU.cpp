/*
 * Hands out lists of securities from memory, from a stored file or from the data feed. A request
 * that FindList can serve is answered within the call; else it joins the pending ones, and the
 * feed is asked unless an equal question already waits there. The answer comes back as a window
 * message to AddResult, which stores it and then tells the requesters whom it serves. Lookups take
 * an empty list for one that is not known. Pending entries hold plain pointers, so a requester has
 * to call RemoveSubscriber before it is destroyed.
 */
#include "routing/positions/SecurityListManagerU.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using enum TSecurityListType;

constexpr uint8_t kRecordStart = 2, kRecordEnd = 3;
// Bounds the length that a record claims, so that a damaged one cannot swallow much of the file.
constexpr int32_t kMostRecordBytes = 10'240;
constexpr size_t kHeader = 9;  // whether there is a list, and when it was stored

// For how many days a stored list serves; 0: never.
int DaysToKeep(TSecurityListType type) {
  if (type == slAllTickers || type == slSearch) return 7;
  return type == slslExchangeTickers ? 1 : 0;
}

template <class T>
T ReadAt(std::string_view bytes, size_t position) {
  // Copied bytewise since the numbers in a file lie at any offset, aligned or not. The bounds are
  // not checked here: the caller must have made sure that the whole value is there.
  T value;
  std::memcpy(&value, bytes.data() + position, sizeof value);
  return value;
}

// The record that the bytes begin with, and its length; 0 when they begin with none.
int32_t ReadRecord(std::string_view bytes, TSecurityAssetID& security) {
  // Start mark 1, length 4, ticker length 2, two single bytes behind the ticker, name length 2,
  // end mark 1. With a ticker of 5 and a name of 10 characters the record takes 27 bytes: ticker
  // at 7, name length at 14, name at 16, end mark at 26.
  constexpr int32_t kFixed = 12;  // without the texts
  if (bytes.size() < kFixed || static_cast<uint8_t>(bytes[0]) != kRecordStart) return 0;
  const auto length = ReadAt<int32_t>(bytes, 1);
  // A negative length fails the first test, so the cast in the last one cannot turn it into a huge
  // size.
  if (length < kFixed || length > kMostRecordBytes || static_cast<size_t>(length) > bytes.size()) return 0;
  const int32_t ticker = ReadAt<uint16_t>(bytes, 5);
  // This must precede the reading of the name length: it proves that the fixed bytes behind the
  // ticker still lie within the record.
  if (kFixed + ticker > length || static_cast<uint8_t>(bytes[static_cast<size_t>(length) - 1]) != kRecordEnd)
    return 0;
  const auto behind = static_cast<size_t>(7 + ticker);
  const int32_t name = ReadAt<uint16_t>(bytes, behind + 2);
  // Only a name that is too long is refused; spare bytes between it and the end mark are let
  // through.
  if (kFixed + ticker + name > length) return 0;
  security.AssetID = {TextFromBytes(bytes.substr(7, static_cast<size_t>(ticker))),
                      static_cast<uint8_t>(bytes[behind + 1]), static_cast<uint8_t>(bytes[behind])};
  security.NiceName = TextFromBytes(bytes.substr(behind + 4, static_cast<size_t>(name)));
  return length;
}

// What tells the lists of one type apart; nothing for types that are not kept.
std::optional<std::string> ListID(const SecurityList& request) {
  switch (static_cast<int>(request.slType)) {
    case 2:
    case 8:
    case 18:
    case 19:
    case 21:
    case 22:
    case 23:
      return std::to_string(request.nBolsa);
    case 9:
      return std::to_string(request.nBolsa) + "_" + BrevantiTypeToString(request.ntType);
    case 10:
      return AssetIdentifierToFileName({request.strTicker, request.nBolsa, 0});
    case 11:
    case 12:
    case 20:
      return request.strTicker;
    case 3:
    case 4:
    case 6:
    case 7:
    case 15:
    case 16:
    case 17:
    case 25:
    case 26:
      return "";
    default:
      return std::nullopt;
  }
}

// These exchanges are one market.
constexpr std::string_view kMarrowickExchanges = "R\\`";

bool AsksForMarrowick(const SecurityList& request) {
  // A request for one particular type keeps to its own exchange; only the unknown type stands for
  // the whole market.
  return request.slType == slslExchangeTickers && request.ntType == TBrevantiType::ntUnknown &&
         kMarrowickExchanges.find(static_cast<char>(request.nBolsa)) != std::string_view::npos;
}

void LogRequest(std::string_view what, const SecurityList& request, const std::string& types,
                const std::string& more = {}) {
  LogKestro(RecordText("TSecurityListManager.RequestSecurityList: [", what, "] | Ticker=\"",
                       request.strTicker, "\" Exchange=", ExchangeToStr(request.nBolsa), types,
                       " BrevantiType=", BrevantiTypeToString(request.ntType), more));
}

}  // namespace

// Nothing comes back when the type is not kept, or the file is absent, too short, marked as
// without a list or too old. A valid file without records gives an empty list instead.
std::optional<TSecurityAssetIDList> LoadSecurityList(TSecurityListType slType, std::string_view strID) {
  const std::string path =
      GetModuleFolder() + "SecurityLists/" + SecurityListTypeToString(slType) + std::string(strID) + ".dat";
  if (DaysToKeep(slType) == 0 || !platform::FileExists(path)) return std::nullopt;
  std::optional<TSecurityAssetIDList> list;
  const auto report = [&] {
    const std::string text = "TSecurityList.LoadFromFile : Error=" + CurrentExceptionText();
    LogError(text);
    ReportComponentException(nullptr, text + " Path=" + path);
  };
  const auto read = [&] {
    const std::string content = platform::ReadWholeFile(path);
    if (content.size() < kHeader || content[0] == 0) return;
    const auto stored = ReadAt<double>(content, 1);
    // The day of storing counts as the first: with 1 day, a list of day 100 serves on day 100
    // only, with 7 days up to day 106. Written as a negation so that a stored date that is not a
    // number is refused too.
    if (!(DatePartOf(stored) + DaysToKeep(slType) > CurrentDate())) return;
    list.emplace();
    for (size_t position = kHeader; position < content.size();) {
      TSecurityAssetID security;
      const int32_t length = ReadRecord(std::string_view(content).substr(position), security);
      if (length > 0) list->push_back(std::move(security));
      // Where no record begins, the search goes on one byte further, so that a damaged record
      // costs itself and not all those behind it. The minimum of 1 also keeps the loop from
      // standing still.
      position += static_cast<size_t>(std::max(length, 1));
    }
  };
  platform::Guard(read, report);
  return list;
}

TSecurityListManager::TSecurityListManager()
    : m_Window([this](platform::Message& message) {
        if (message.id != WM_ASSET_SECURITY_LIST) return;
        if (auto result = message.Take<TResultSecurityList>()) AddResult(std::move(*result));
      }) {
  // Published only once the window exists, as others address their results to this id. There is
  // one global id, so a second manager would take over the results of the first.
  g_hSecurityListWnd = m_Window.Id();
}

// Runs before the members are destroyed, so the id is withdrawn while the window still exists.
TSecurityListManager::~TSecurityListManager() { g_hSecurityListWnd = 0; }

// Null when nothing can be served yet. Even then an empty entry stays behind for a type that is
// kept, so the file is tried only at the first lookup of a list; later calls see the entry and go
// by its content.
TSecurityAssetIDList* TSecurityListManager::FindList(const SecurityList& Request) {
  const std::optional<std::string> id = ListID(Request);
  if (!id) return nullptr;
  const auto [list, isNew] = m_dctLists.try_emplace({Request.slType, *id});
  if (isNew && (Request.slType == slslExchangeTickers || Request.slType == slSearch))
    list->second = LoadSecurityList(Request.slType, *id).value_or(TSecurityAssetIDList{});
  if (!list->second.empty()) return AsksForMarrowick(Request) ? &JoinMarrowick() : &list->second;
  const auto known = [&](TSecurityListType type) {
    const auto found = m_dctLists.find({type, *id});
    return found != m_dctLists.end() && !found->second.empty() ? &found->second : nullptr;
  };
  // Both kinds of options hold either of them, and the two make up both.
  if (Request.slType == slOptionBuy || Request.slType == slOptionSell) return known(slOptionBuyAndSell);
  if (Request.slType != slOptionBuyAndSell || !known(slOptionBuy) || !known(slOptionSell)) return nullptr;
  // The joined copy is stored under the request's own key. Later lookups return it at the first
  // check and don't look at the two halves again.
  list->second = *known(slOptionBuy);
  std::ranges::copy(*known(slOptionSell), std::back_inserter(list->second));
  return &list->second;
}

// All tickers that are known of the market, whichever of its exchanges was asked for.
TSecurityAssetIDList& TSecurityListManager::JoinMarrowick() {
  TSecurityAssetIDList& joined = m_dctLists[{slslExchangeTickers, "Marrowick"}];
  joined.clear();
  for (const char exchange : kMarrowickExchanges) {
    const SecurityList part{.nBolsa = static_cast<uint8_t>(exchange),
                            .slType = slslExchangeTickers,
                            .ntType = TBrevantiType::ntUnknown};
    const auto known = m_dctLists.find({slslExchangeTickers, *ListID(part)});
    if (known != m_dctLists.end()) std::ranges::copy(known->second, std::back_inserter(joined));
  }
  return joined;
}

// Of both kinds of options only the one is asked for that is not there.
TSecurityListType TSecurityListManager::TypeToAsk(const SecurityList& Request) const {
  if (Request.slType != slOptionBuyAndSell) return Request.slType;
  // An entry counts even while it is empty, and FindList leaves one when a kind is looked up. So
  // if buy options were requested and are still on their way, a request for both asks for the sell
  // options alone, and FindList joins the two when they are there.
  if (m_dctLists.contains({slOptionBuy, Request.strTicker})) return slOptionSell;
  return m_dctLists.contains({slOptionSell, Request.strTicker}) ? slOptionBuy : slOptionBuyAndSell;
}

void TSecurityListManager::RequestSecurityList(ISecurityListNotifiable* Requester,
                                               const SecurityList& Request) {
  if (!Requester) return;
  if (const TSecurityAssetIDList* const found = FindList(Request)) {
    LogRequest("Found", Request, " Type=" + SecurityListTypeToString(Request.slType),
               " Count=" + std::to_string(found->size()));
    Requester->OnSecurityList(*found, Request);
    return;
  }
  SecurityList asked = Request;
  asked.slType = TypeToAsk(Request);
  // Has to be looked up before the new entry is added, which would otherwise find itself and keep
  // the question from being sent.
  const bool isOnItsWay = std::ranges::count(m_lstPending, asked, &TPendingResult::Asked) > 0;
  // Both forms are kept: the first is compared with what the server answers, the second is what
  // the requester wanted and gets back with the list.
  m_lstPending.push_back({asked, Request, Requester});
  LogRequest(isOnItsWay ? "HasPendingResult" : "Request", asked,
             " TypeServer=" + SecurityListTypeToString(asked.slType) +
                 " TypeLocal=" + SecurityListTypeToString(Request.slType));
  IDataFeedManager* const feed = g_DataFeeder;
  if (feed && !isOnItsWay) feed->RequestSecurityList(asked);
}

// Drops whatever this requester waits for. A question already sent is not called back; its answer
// is still stored for later requests.
void TSecurityListManager::RemoveSubscriber(const ISecurityListNotifiable* Requester) {
  std::erase_if(m_lstPending, [&](const TPendingResult& pending) { return pending.Requester == Requester; });
}

void TSecurityListManager::AddResult(TResultSecurityList Result) {
  const std::optional<std::string> id = ListID(Result.Security);
  if (!id || !Result.AssetList) return;
  m_dctLists[{Result.Security.slType, *id}] = *Result.AssetList;
  // The search starts afresh each time because a requester may add or remove pending entries while
  // it is told, which would invalidate a position kept in the list.
  for (;;) {  // each may ask for more, or leave
    const auto next = std::ranges::find_if(m_lstPending, [&](const TPendingResult& pending) {
      // An empty answer makes FindList find nothing, so those who asked exactly this question are
      // picked by comparison; otherwise they would wait on.
      return FindList(pending.Request) || (pending.Asked == Result.Security && Result.AssetList->empty());
    });
    if (next == m_lstPending.end()) return;
    const TPendingResult told = std::move(*next);
    // Taken out before the call, so that the requester is not told twice and may change the
    // pending list freely.
    m_lstPending.erase(next);
    const TSecurityAssetIDList* const list = FindList(told.Request);
    told.Requester->OnSecurityList(list ? *list : *Result.AssetList, told.Request);
  }
}

// Looks in memory only: it neither reads the stored file nor asks the feed. The pointer leads into
// the kept list, whose content the next answer for this exchange replaces.
const TSecurityAssetIDList* TSecurityListManager::TryGetAllTickers(uint8_t nBolsa) const {
  const auto found = m_dctLists.find({slAllTickers, std::to_string(nBolsa)});
  return found != m_dctLists.end() && !found->second.empty() ? &found->second : nullptr;
}

bool TSecurityListManager::MarkFirstRequest(uint8_t nBolsa, const std::string& strTicker) {
  // The insertion tells whether the entry is new, so asking also marks it: a second call with the
  // same arguments gives false.
  return m_FirstRequests.emplace(nBolsa, strTicker).second;
}

}  // namespace kestro
