/*
 * Queues history requests and keeps a limited number of them under way at the server. Order
 * histories move from pending to downloading and, after a stall or a failed send, to timed out,
 * from where they are tried again; an answer or a removal takes them out and lets the next one go.
 * One timer, put back by arriving packets, watches them all. The other histories share a simpler
 * queue, which registers with the session what it has sent. Neither queue sends while the session
 * is not ready.
 */
#include "routing/client/KrellHistoriesU.h"

#include <algorithm>
#include <utility>

#include "core/ComponentStatisticWriterU.h"
#include "core/KestroDateUtils.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/RecordText.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
// Sends of one order history, the first included, before it has to rest for m_nGiveUpPause.
constexpr uint32_t kMostTries = 3;

// For the logs.
std::string DescribeSent(const KrellTradeHistoryRec& request, bool isAllSent, TMessageType) {
  return RecordText("Broker=", request.nBrokerID, " Conta=", request.strAccountID, " AllSent=", isAllSent,
                    " Date=", DateTimeToStr(request.dtDate), " WalletID=", request.nWalletID);
}
std::string DescribeSent(const TTaskHistoryRequest& request, bool isAllSent, TMessageType kind) {
  const std::string sent = RecordText("Conta=", request.strAccountID, " AllSent=", isAllSent);
  const std::string message =
      " Message=" + TTranslator::Translate("KrellClientProcessorU", "OrderSentToKrellProxy");
  if (kind == TMessageType::mtCareHistory) return sent + message;
  return RecordText("BrokerID=", request.nBrokerID, " ", sent, " MsgID=", request.nMessageID, message);
}

}  // namespace

// Order histories

TKrellOrderHistories::TKrellOrderHistories(IKrellSession& session)
    : m_Session(session), m_tmrOrderHistoryTimeout("TKrellClientProcessor.m_tmrOrderHistoryTimeout") {
  // Off until something has been sent; UpdateTimer() turns it on.
  m_tmrOrderHistoryTimeout.SetEnabled(false);
  m_tmrOrderHistoryTimeout.SetOnTimer([this] { OnOrderHistoryTimeout(); });
}

std::string TKrellOrderHistories::TRequestEntry::Describe(std::string_view strAccountLabel) const {
  // Zero means never sent, which would otherwise show as an enormous delay.
  const int64_t delay = nTimeSent == 0 ? 0 : (HighResNowNs() - nTimeSent) / kMillisecond;
  return RecordText(" | Broker=", Request.nBrokerID, strAccountLabel, Request.strAccountID,
                    " Start=", DateTimeToStr(Request.dtStart), " End=", DateTimeToStr(Request.dtEnd),
                    " TryCount=", nTryCount, " Delay=", delay);
}

void TKrellOrderHistories::RequestOrderHistory(KrellOrderHistoryRec History) {
  // Read before History is moved from. Urgent requests go to the very front, so the latest comes
  // first: with A and B waiting, urgent P and then Q give Q, P, A, B.
  const bool first = History.bPriority;
  m_lstPending.insert(first ? m_lstPending.begin() : m_lstPending.end(), {.Request = std::move(History)});
  RequestNextOrderHistory();
}

// One that was given up gets another chance after a while: its account would wait for ever.
bool TKrellOrderHistories::CanRetry(const TRequestEntry& entry) const {
  // A request for a whole broker, which names no account, is not repeated. It stays among the
  // timed out, where a late answer still finds it.
  if (entry.Request.strAccountID.empty()) return false;
  return entry.nTryCount < kMostTries || HighResNowNs() - entry.nTimeSent > m_nGiveUpPause * kMillisecond;
}

// Looks from the back, so the entry that timed out last is tried first. A reverse iterator's
// base() lies one past its element, hence the step back.
TKrellOrderHistories::TEntries::iterator TKrellOrderHistories::FindRetry() {
  const auto last = std::find_if(m_lstTimedOut.rbegin(), m_lstTimedOut.rend(),
                                 [this](const TRequestEntry& entry) { return CanRetry(entry); });
  return last == m_lstTimedOut.rend() ? m_lstTimedOut.end() : std::prev(last.base());
}

void TKrellOrderHistories::RequestNextOrderHistory() {
  // The lists stay as they are; the entries wait for the next call that finds the session ready.
  if (!m_Session.CanSend()) {
    const std::string text =
        "TKrellClientProcessor.RequestNextOrderHistory: Message=" + m_Session.WhyNotReady();
    LogStructured(text, kDecoderTag);
    return LogConnection(text, BrevantiServiceType::Krell, -1);
  }
  // New requests take the free places first, and retries get only what is left.
  while (m_lstDownloading.size() < kMostDownloads && !m_lstPending.empty()) {
    TRequestEntry entry = std::move(m_lstPending.front());
    m_lstPending.pop_front();
    SendEntry(std::move(entry), false);
  }
  // An entry whose send fails comes back to this list with a higher count and may be picked again
  // at once. The count ends the loop: a request that failed as pending is tried a second and a
  // third time here, and then CanRetry() holds it back until the pause is over. The iterator is
  // searched anew each round because erasing and appending invalidate it.
  for (auto retry = FindRetry(); m_lstDownloading.size() < kMostDownloads && retry != m_lstTimedOut.end();
       retry = FindRetry()) {
    TRequestEntry entry = std::move(*retry);
    m_lstTimedOut.erase(retry);
    SendEntry(std::move(entry), true);
  }
  if (!m_lstPending.empty() || FindRetry() != m_lstTimedOut.end()) {
    LogStructured(TFmtBlock("TKrellClientProcessor.RequestNextOrderHistory: Alerta - Fila cheia "
                            "PendingCount=%d DownloadingCount=%d",
                            m_lstPending.size(), m_lstDownloading.size()),
                  kDecoderTag);
    LogRoteamento(
        RecordText("TKrellClientProcessor.RequestNextOrderHistory: Alerta - Fila cheia | "
                   "PendingCount=",
                   m_lstPending.size(), " DownloaddingCount=", m_lstDownloading.size()));
  }
  UpdateTimer();
}

void TKrellOrderHistories::SendEntry(TRequestEntry entry, bool isRetry) {
  // Refers into the entry, which therefore must not be moved before the last line.
  const KrellOrderHistoryRec& request = entry.Request;
  // Set even if the send fails, so the pause before another chance counts from the latest attempt.
  entry.nTimeSent = HighResNowNs();
  ++entry.nTryCount;
  // Equality makes this count an entry once, at its third send; the later ones after a pause have
  // higher counts.
  if (isRetry && entry.nTryCount == kMostTries) {
    ComponentSendStatistic(TStatisticType::stOrderHistoryTimoutRetryLimit, IdToStr(request.nBrokerID));
  }
  const bool sent = m_Session.Send(BuildOrderHistoryPacket(request));
  // Only for the logs: false means that bytes are still waiting in the socket, not that the send
  // failed.
  const bool allSent = m_Session.HasSentAll();
  LogStructured(
      TFmtBlock("TKrellClientProcessor.RequestNextOrderHistory: AllSent=%d ", allSent) + request.ToFmtBlock(),
      kDecoderTag);
  const std::string kind =
      isRetry ? "" : RecordText(" Replay=", request.bReplay, " History=", request.bHistory);
  LogRoteamento(RecordText(
      "TKrellClientProcessor.RequestNextOrderHistory: ", isRetry ? "TimedOut" : "Pending",
      " | Broker=", request.nBrokerID, " Conta=", request.strAccountID, " MessageID=", request.nMessageID,
      " Start=", DateTimeToStr(request.dtStart), " End=", DateTimeToStr(request.dtEnd), kind,
      " AllSent=", allSent, " TryCount=", entry.nTryCount));
  // One that could not leave waits like one that got no answer.
  (sent ? m_lstDownloading : m_lstTimedOut).push_back(std::move(entry));
}

void TKrellOrderHistories::UpdateTimer() {
  // Timed out entries keep the timer going even with nothing under way, as its ticks are what
  // gives them their next chance. The interval is set only when the timer was off, so a running
  // one is left alone.
  const bool isWaiting = !m_lstDownloading.empty() || !m_lstTimedOut.empty();
  if (isWaiting && !m_tmrOrderHistoryTimeout.Enabled()) m_tmrOrderHistoryTimeout.SetInterval(m_nStallLimit);
  m_tmrOrderHistoryTimeout.SetEnabled(isWaiting);
}

// All downloads share the timer, so a packet for one of them puts off the timeout of all. Only
// silence of the whole limit counts as a stall.
void TKrellOrderHistories::OrderHistoryPacketReceived() {
  if (!m_lstDownloading.empty()) m_tmrOrderHistoryTimeout.Restart();
}

void TKrellOrderHistories::OnOrderHistoryTimeout() {
  // RequestNextOrderHistory() turns it on again, with a fresh interval, if anything still waits.
  m_tmrOrderHistoryTimeout.SetEnabled(false);
  if (!m_lstDownloading.empty()) {
    // Each tick gives up one entry, the one sent longest ago. With three stalled downloads the
    // last is given up at the third tick, unless a packet comes in between.
    TRequestEntry entry = std::move(m_lstDownloading.front());
    m_lstDownloading.pop_front();
    LogRoteamento(
        "TKrellClientProcessor.OnOrderHistoryTimeout: " +
        std::string(CanRetry(entry) ? "Scheduled for retry" : "Server did not respond - will not retry") +
        entry.Describe());
    // At the back, where FindRetry() looks first: if nothing is pending and it may be retried,
    // this same entry is sent again right away.
    m_lstTimedOut.push_back(std::move(entry));
  }
  RequestNextOrderHistory();
}

TKrellOrderHistories::TEnded TKrellOrderHistories::OrderHistoryReceived(TBrokerID nBrokerID,
                                                                        std::string_view strAccount,
                                                                        TMessageID nMessageID) {
  // The account is not compared here, because a request for a whole broker is also answered
  // account by account.
  const auto isIt = [&](const TRequestEntry& entry) {
    return entry.Request.nMessageID == nMessageID && entry.Request.nBrokerID == nBrokerID;
  };
  // The timed out are searched too, since an answer may come after we stopped waiting for it.
  for (TEntries* const entries : {&m_lstDownloading, &m_lstTimedOut}) {
    const auto found = std::ranges::find_if(*entries, isIt);
    if (found == entries->end()) continue;
    // Copied now, as the entry may be erased below.
    const TEnded ended{.bFound = true, .bHistory = found->Request.bHistory};
    const bool isDownloading = entries == &m_lstDownloading;
    LogRoteamento("TKrellClientProcessor.OrderHistoryReceived: " +
                  std::string(isDownloading ? "Downloading" : "TimedOut") + found->Describe());
    // A broker's request has an empty account. An answer for one account, say 123, differs from it
    // and leaves the request in its place; the answer with an empty account ends it. A timed out
    // entry is ended by whichever answer comes first.
    if (isDownloading && found->Request.strAccountID != strAccount) return ended;  // goes on
    // Only answers for a whole broker enter the statistic of durations, measured from the latest
    // send.
    if (strAccount.empty()) {
      const int64_t delay = (HighResNowNs() - found->nTimeSent) / kMillisecond;
      ComponentSendStatistic(TStatisticType::stOrderHistoryTime, IdToStr(nBrokerID), std::to_string(delay));
    }
    entries->erase(found);
    RequestNextOrderHistory();
    return ended;
  }
  LogRoteamento(RecordText("TKrellClientProcessor.OrderHistoryReceived: Not Found | Broker=", nBrokerID,
                           " Conta=", strAccount, " nMessageID=", nMessageID));
  return {};
}

void TKrellOrderHistories::GetOrderHistoryDates(TBrokerID nBrokerID, std::string_view strAccount,
                                                TDateTime& dtStart, TDateTime& dtEnd) const {
  // Pending requests are not searched, and without a match both dates keep the values the caller
  // gave them. Where both lists have a match, the one under way wins.
  for (const TEntries* const entries : {&m_lstDownloading, &m_lstTimedOut}) {
    const auto found = std::ranges::find_if(
        *entries, [&](const TRequestEntry& entry) { return entry.IsFor(nBrokerID, strAccount); });
    if (found == entries->end()) continue;
    dtStart = found->Request.dtStart;
    dtEnd = found->Request.dtEnd;
    return LogRoteamento("TKrellClientProcessor.GetOrderHistoryDates: " +
                         std::string(entries == &m_lstDownloading ? "Downloading" : "TimedOut") +
                         found->Describe());
  }
}

void TKrellOrderHistories::IncreaseHistoryPriority(TBrokerID nBrokerID, std::string_view strAccount) {
  const auto found = std::ranges::find_if(
      m_lstPending, [&](const TRequestEntry& entry) { return entry.IsFor(nBrokerID, strAccount); });
  // Moves this entry to the front and keeps the order of the others: A, B, C becomes C, A, B. It
  // sends nothing itself; the entry goes when a place is free.
  if (found != m_lstPending.end()) std::rotate(m_lstPending.begin(), found, found + 1);
}

void TKrellOrderHistories::RemoveHistoryRequest(TBrokerID nBrokerID, std::string_view strAccount) {
  const auto remove = [&](TEntries& entries, std::string_view name) {
    std::erase_if(entries, [&](const TRequestEntry& entry) {
      // An empty account stands for all requests of the broker, those for single accounts
      // included.
      const bool isUnwanted = entry.Request.nBrokerID == nBrokerID &&
                              (strAccount.empty() || entry.Request.strAccountID == strAccount);
      if (!isUnwanted) return false;
      const std::string line = "TKrellClientProcessor.ClearOrderHistoryRequests: " + std::string(name) +
                               entry.Describe(" Account=");
      entry.Request.strAccountID.empty() ? LogRoteamento(line) : LogRotOptional(line);
      return true;
    });
  };
  remove(m_lstPending, "Pending");
  remove(m_lstDownloading, "Downloading");
  remove(m_lstTimedOut, "TimedOut");
  LogRoteamento(RecordText("TKrellClientProcessor.ClearOrderHistoryRequests Pending=", m_lstPending.size(),
                           " Downloading=", m_lstDownloading.size(), " Timeout=", m_lstTimedOut.size()));
  RequestNextOrderHistory();  // there may be room now
}

// Sends nothing afterwards, unlike a removal. With the lists empty the timer has nothing left to
// watch.
void TKrellOrderHistories::Clear() {
  m_lstPending.clear();
  m_lstDownloading.clear();
  m_lstTimedOut.clear();
  StopTimer();
}

// Other histories

template <class Request>
void TKrellDownloads<Request>::Add(Request request) {
  m_lstPending.push_back(std::move(request));
  RequestNext();
}

template <class Request>
void TKrellDownloads<Request>::RequestNext() {
  const std::string where = "TKrellClientProcessor.RequestNext" + std::string(m_Kind.strName) + " : ";
  // What was added stays queued until a later call finds the session ready.
  if (!m_Session.CanSend()) {
    return LogConnection(where + "Message=" + m_Session.WhyNotReady(), BrevantiServiceType::Krell, -1);
  }
  while (!m_lstPending.empty() && m_lstDownloading.size() < m_Kind.nMostDownloads) {
    Request request = std::move(m_lstPending.front());
    m_lstPending.pop_front();
    // Without a send function the request counts as unsent.
    const bool sent = m_Send && m_Send(request);
    m_Kind.Log(where + DescribeSent(request, m_Session.HasSentAll(), m_Kind.mtType));
    // The request is dropped here, neither registered nor queued again, unlike an order history,
    // which would be retried. The loop goes on with the next one.
    if (!sent) continue;  // there is no way to send it
    // Registered only after it was sent, so nothing is awaited that never left. Trade histories
    // are registered without their account.
    m_Session.RegisterPendingMessage(
        request.nMessageID, request.nBrokerID,
        m_Kind.mtType == TMessageType::mtTradeHistory ? std::string_view() : request.strAccountID,
        m_Kind.mtType);
    m_lstDownloading.push_back(std::move(request));
  }
  // Requests are left over only when the limit of downloads has been reached.
  if (m_lstPending.empty()) return;
  LogRoteamento(where + RecordText("ERRO : Fila cheia  : PendingCount=", m_lstPending.size(),
                                   " DownloaddingCount=", m_lstDownloading.size()));
}

template <class Request>
void TKrellDownloads<Request>::Received(TBrokerID nBrokerID, std::string_view strAccount,
                                        TMessageID nMessageID) {
  // Without a message id the first download of this broker and account is taken, which is the one
  // sent earliest.
  const auto found = std::ranges::find_if(m_lstDownloading, [&](const Request& request) {
    return request.nBrokerID == nBrokerID && request.strAccountID == strAccount &&
           (nMessageID == TMessageID::None || request.nMessageID == nMessageID);
  });
  if (found != m_lstDownloading.end()) {
    const bool isTask = m_Kind.mtType == TMessageType::mtTaskHistory;
    // The entry is still in the list, hence one less remaining.
    m_Kind.Log(RecordText("TKrellClientProcessor.", m_Kind.strName, "Received : nBrokerID",
                          m_Kind.mtType == TMessageType::mtTradeHistory ? "=" : " =", nBrokerID, " Conta=",
                          strAccount, isTask ? RecordText(" Remaining=", m_lstDownloading.size() - 1) : ""));
    // Before erasing, because the message id is read from the entry.
    m_Session.ForgetPendingMessage(found->nMessageID, nBrokerID, m_Kind.mtType);
    m_lstDownloading.erase(found);
  }
  // Also when nothing matched; it does no harm if there is no free place.
  RequestNext();
}

template <class Request>
void TKrellDownloads<Request>::Remove(TBrokerID nBrokerID) {
  const auto isOfBroker = [nBrokerID](const Request& request) { return request.nBrokerID == nBrokerID; };
  // Only downloads were registered with the session, so only they have to be forgotten there, and
  // this must happen before they are erased.
  for (const Request& request : m_lstDownloading) {
    if (isOfBroker(request)) m_Session.ForgetPendingMessage(request.nMessageID, nBrokerID, m_Kind.mtType);
  }
  std::erase_if(m_lstPending, isOfBroker);
  std::erase_if(m_lstDownloading, isOfBroker);
  RequestNext();  // there may be room now
}

// Empties the lists without telling the session, so messages registered there are not forgotten by
// this call.
template <class Request>
void TKrellDownloads<Request>::Clear() {
  m_lstPending.clear();
  m_lstDownloading.clear();
}

// The member templates are defined in this source file, so other units can link only to the types
// instantiated here. A further request type needs its own line and a DescribeSent() that accepts
// it.
template class TKrellDownloads<KrellTradeHistoryRec>;
template class TKrellDownloads<TTaskHistoryRequest>;

}  // namespace kestro
