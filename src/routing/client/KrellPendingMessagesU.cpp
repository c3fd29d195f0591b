/*
 * Keeps the requests that wait for an answer and raises one event when the server has been silent
 * for too long. Each request stands in a list for its type, and an index by message, broker and
 * answer kind points into these lists, so both must change together. Lateness shows in two ways:
 * CheckAges compares the front of each list with the limit for its type, and a timer covers the
 * time when nothing comes in. Either way RaiseOverdue empties everything before it hands the
 * messages over.
 */
#include "routing/client/KrellPendingMessagesU.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;

// Relies on the order of the enum: a type added behind mtTradeHistory counts as Algorithms, and
// its answers must be looked up with that kind.
TAnswerKind KindOf(TMessageType type) {
  return type <= TMessageType::mtTradeHistory ? TAnswerKind::Routing : TAnswerKind::Algorithms;
}

}  // namespace

TKrellPendingMessages::TKrellPendingMessages(TOverdueEvent evOverdue)
    : m_evOverdue(std::move(evOverdue)), m_tmrMsgEvents("TKrellClientProcessor.m_tmrMsgEvents") {
  m_tmrMsgEvents.SetEnabled(false);
  m_tmrMsgEvents.SetOnTimer([this] { OnMsgEventsProc(); });
}

size_t TKrellPendingMessages::THash::operator()(const TKey& key) const {
  const auto broker = static_cast<uint64_t>(IdValue(key.nBrokerID));
  return std::hash<uint64_t>()(static_cast<uint64_t>(IdValue(key.nMsgID)) * 6513 + broker * 205'867 +
                               static_cast<uint64_t>(key.kind));
}

TKrellPendingMessages::TIndex::iterator TKrellPendingMessages::Find(const TKey& key,
                                                                    std::string_view account) {
  // Several entries can share a key and differ in account. An empty account on either side
  // matches: an entry for "123" is found with "123" or with "", but not with "456".
  const auto [first, last] = m_dicPendingMsgID.equal_range(key);
  const auto found = std::find_if(first, last, [account](const auto& entry) {
    const std::string& its = entry.second->strAccount;
    return its.empty() || account.empty() || its == account;
  });
  return found == last ? m_dicPendingMsgID.end() : found;
}

TPendingMessage TKrellPendingMessages::Remove(TIndex::iterator found) {
  // Copied out first, because erasing the index entry ends the life of found, and the list still
  // needs the place.
  const TWaiting::iterator place = found->second;
  TPendingMessage message = std::move(*place);
  m_dicPendingMsgID.erase(found);
  Waiting(message.mtType).erase(place);
  if (m_dicPendingMsgID.empty()) m_tmrMsgEvents.SetEnabled(false);
  // Comes after the erase, so that the front of the list is already the next request in line.
  LetNextWait(message.nNumber);
  return message;
}

// A slow server may come only now to what was sent behind this one. Of this type and those listed after it.
void TKrellPendingMessages::LetNextWait(int64_t nNumber, TMessageType mtFirst) {
  const int64_t now = HighResNowNs();
  for (TWaiting& waiting : std::span(m_arWaiting).subspan(static_cast<size_t>(mtFirst))) {
    // Only a front that was sent later gets a fresh time. After the answer to number 7, a front
    // with number 9 starts anew, while number 5, still unanswered, keeps its age.
    if (!waiting.empty() && waiting.front().nNumber > nNumber) waiting.front().nTimeStamp = now;
  }
}

void TKrellPendingMessages::Register(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount,
                                     TMessageType mtType) {
  const TKey key{nMsgID, nBrokerID, KindOf(mtType)};
  // A request with the same ids replaces the old one, so a single answer does not leave a stale
  // twin behind to become overdue.
  if (const auto same = Find(key, strAccount); same != m_dicPendingMsgID.end()) Remove(same);
  TWaiting& waiting = Waiting(mtType);
  // The running total doubles as the request's number, which gives LetNextWait the order of
  // sending across all types.
  waiting.push_back({nMsgID, nBrokerID, std::string(strAccount), mtType, ++m_nMsgsTotal, HighResNowNs()});
  m_dicPendingMsgID.emplace(key, std::prev(waiting.end()));
  // A timer that started anew with each request would never end while requests go out.
  if (!m_tmrMsgEvents.Enabled()) ArmTimer(m_nSilenceLimit);
}

std::optional<TPendingMessage> TKrellPendingMessages::Answered(TMessageID nMsgID, TBrokerID nBrokerID,
                                                               std::string_view strAccount,
                                                               TAnswerKind kind) {
  const auto found = Find({nMsgID, nBrokerID, kind}, strAccount);
  // The id None never matches, even if an entry was registered with it.
  if (nMsgID == TMessageID::None || found == m_dicPendingMsgID.end()) return std::nullopt;
  return Remove(found);
}

void TKrellPendingMessages::PartlyAnswered(TMessageID nMsgID, TBrokerID nBrokerID,
                                           std::string_view strAccount, TAnswerKind kind) {
  const auto found = Find({nMsgID, nBrokerID, kind}, strAccount);
  if (nMsgID == TMessageID::None || found == m_dicPendingMsgID.end()) return;
  const TWaiting::iterator place = found->second;
  place->nTimeStamp = HighResNowNs();
  TWaiting& waiting = Waiting(place->mtType);
  // Moved to the end because its time is now the newest. Splicing keeps the element itself, so the
  // iterator in the index stays valid.
  waiting.splice(waiting.end(), waiting, place);
  // Only other histories wait for the parts of a long one. They come for minutes, and all that time nobody
  // would notice that orders are not answered.
  LetNextWait(place->nNumber, TMessageType::mtTaskHistory);
}

void TKrellPendingMessages::Forget(TBrokerID nBrokerID, TMessageType mtType, TMessageID nMsgID) {
  const auto [first, last] = m_dicPendingMsgID.equal_range({nMsgID, nBrokerID, KindOf(mtType)});
  // The key holds only the answer kind, which several types share, so the exact type is compared
  // here.
  const auto found =
      std::find_if(first, last, [mtType](const auto& entry) { return entry.second->mtType == mtType; });
  if (found != last) Remove(found);
}

void TKrellPendingMessages::CheckAges() {
  const int64_t now = HighResNowNs();
  for (size_t type = 0; type < m_arWaiting.size(); ++type) {
    const TWaiting& waiting = m_arWaiting[type];
    if (waiting.empty() || now - waiting.front().nTimeStamp <= m_arAgeLimits[type] * kMillisecond) continue;
    // Leaves the loop at once, since RaiseOverdue has cleared the lists it walks through.
    return RaiseOverdue(&waiting.front(), false);
  }
}

void TKrellPendingMessages::ArmTimer(int64_t milliseconds) {
  m_tmrMsgEvents.SetInterval(static_cast<uint32_t>(std::max<int64_t>(milliseconds, 1)));
  m_tmrMsgEvents.SetEnabled(true);
  m_tmrMsgEvents.Restart();
}

void TKrellPendingMessages::OnMsgEventsProc() {
  m_tmrMsgEvents.SetEnabled(false);
  const TPendingMessage* oldest = nullptr;
  for (const TWaiting& waiting : m_arWaiting) {
    const bool isOlder = !waiting.empty() && (!oldest || waiting.front().nTimeStamp < oldest->nTimeStamp);
    if (isOlder) oldest = &waiting.front();
  }
  if (!oldest) return;
  const int64_t age = (HighResNowNs() - oldest->nTimeStamp) / kMillisecond;
  // Sleeps only for the rest: with a limit of 10000 ms and an oldest age of 4000 ms, the timer is
  // set to 6000.
  if (age < m_nSilenceLimit) return ArmTimer(m_nSilenceLimit - age);
  RaiseOverdue(oldest, true);
}

void TKrellPendingMessages::RaiseOverdue(const TPendingMessage* first, bool byTimer) {
  // Copied before the lists are cleared, because first points into one of them.
  std::vector<TPendingMessage> pending{*first};
  for (const TWaiting& waiting : m_arWaiting) {
    for (const TPendingMessage& message : waiting) {
      if (&message != first) pending.push_back(message);
    }
  }
  m_tmrMsgEvents.SetEnabled(false);
  for (TWaiting& waiting : m_arWaiting) waiting.clear();
  m_dicPendingMsgID.clear();
  // Called last, so that whatever the handler registers anew is not wiped out with the old
  // entries.
  m_evOverdue(std::move(pending), byTimer);
}

// Raises no event. Numbering can restart at 0 because no older entry is left to compare with.
void TKrellPendingMessages::Clear() {
  m_tmrMsgEvents.SetEnabled(false);
  for (TWaiting& waiting : m_arWaiting) waiting.clear();
  m_dicPendingMsgID.clear();
  m_nMsgsTotal = 0;
}

}  // namespace kestro
