// Requests for market data find their client by the server lists. Right after the start the Info server may
// still be sending these, and requests wait until they are there or 1.5 s have passed. Then the lists of the
// last run have to do.
#include <algorithm>

#include "core/WindowMessages.h"
#include "datafeed/DataFeedManagerU.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {
namespace {

// Both limits are in nanoseconds, as they are compared with differences of HighResNowNs(): 1.5 s
// until the lists of the last run are used, and 30 s until an exchange missing from those lists is
// no longer waited for.
constexpr int64_t kServerFileLimit = 1'500'000'000, kNewServerLimit = 30'000'000'000;
constexpr std::chrono::milliseconds kRetryPause{100};

}  // namespace

std::string TDataFeedManager::PendingServerRequestToStr(const TServerRequest& request) {
  std::string text = "[" + std::string(request.strName) +
                     "] | Service=" + BrevantiServiceTypeToString(ServiceOfExchange(request.nExchange)) +
                     " Exchange=" + ExchangeToStr(request.nExchange);
  if (!request.AssetID.strTicker.empty()) text += " | AssetID=" + request.AssetID.ToString();
  if (!request.strParameters.empty()) text += " | " + request.strParameters;
  return text;
}

// Ends in one of three ways: the request waits, goes to a client at once, or is refused through
// evRefused if that is set. A list that arrives just after KnowsServers said no does no harm,
// since AddPendingRequest arranges for another look.
void TDataFeedManager::RequestFromLumeran(const TServerRequest& request, TLumeranCall call) {
  if (!KnowsServers(request.nExchange)) {
    AddPendingRequest({request, std::move(call)});
  } else if (const TLumeranClientPtr client = FindLumeranClient(request, true)) {
    call(*client);
  } else if (request.evRefused) {
    request.evRefused();
  }
}

// Unlike RequestFromLumeran this neither waits nor refuses: without a client the call is dropped.
void TDataFeedManager::TellLumeran(const TServerRequest& request, const TLumeranCall& call) {
  if (const TLumeranClientPtr client = FindLumeranClient(request, false)) call(*client);
}

// Takes back waiting requests that agree in name, exchange and asset, duplicates included, and
// tells whether there were any. Parameters match by their leading words, and the blank added to
// both sides keeps words whole: "5" takes back "5 10" but not "50". Empty parameters match
// whatever the request has. evRefused is not called for what is removed.
bool TDataFeedManager::CancelPendingRequest(const TServerRequest& request) {
  const std::string given = request.strParameters.empty() ? "" : request.strParameters + ' ';
  std::lock_guard lock(m_PendingMutex);
  return std::erase_if(m_lstPendingRequests, [&](const TPendingServerRequest& pending) {
           const TServerRequest& other = pending.Request;
           return other.strName == request.strName && other.nExchange == request.nExchange &&
                  other.AssetID == request.AssetID && (other.strParameters + ' ').starts_with(given);
         }) > 0;
}

void TDataFeedManager::AddPendingRequest(TPendingServerRequest pending) {
  // The text has to be made before the request is moved into the list.
  const std::string text = PendingServerRequestToStr(pending.Request);
  {
    // Message and list entry belong under one lock: the handler cannot clear m_bPendingNotice or
    // search the list before the request is in it.
    std::lock_guard lock(m_PendingMutex);
    PostPendingServerRequest();
    m_lstPendingRequests.push_back(std::move(pending));
  }
  LogKestro("TDataFeedManager.AddPendingRequest: " + text);
}

// The caller holds m_PendingMutex, which guards the flag. While a message is on its way no second
// one is posted, however many requests come in.
void TDataFeedManager::PostPendingServerRequest() {
  if (std::exchange(m_bPendingNotice, true)) return;
  platform::Message message;
  message.id = WM_SERVER_PENDING_REQUEST;
  platform::PostToWindowDelayed(m_Window.Id(), std::move(message), kRetryPause);
}

void TDataFeedManager::SetServerFileReady(BrevantiServiceType service) {
  ServerFile(service) = TServerFile::InfoServer;
  ForgetUnservedAssets();
}

// An exchange without a server in the last run may have got one: that is worth waiting for longer.
bool TDataFeedManager::KnowsServers(uint8_t exchange) {
  const BrevantiServiceType service = ServiceOfExchange(exchange);
  // Read once, so that both tests below see the same state even if another thread changes it.
  const TServerFile file = ServerFile(service);
  if (file != TServerFile::LastRun) return file == TServerFile::InfoServer;
  // With the lists of the last run, a blank exchange and a served one are known at once. Another
  // has to wait: if those lists were first used at 2 s, it counts as known from 32 s on, and the
  // request then gets a client or is refused.
  return exchange == ' ' || IsServed(service, GetExchange(exchange)) ||
         HighResNowNs() - m_nLastRunUsed >= kNewServerLimit;
}

void TDataFeedManager::HandleServerFileOK(BrevantiServiceType service) {
  SetServerFileReady(service);
  LogKestro("TDataFeedManager.HandleServerFileOK: Service=" + BrevantiServiceTypeToString(service));
}

void TDataFeedManager::ApplyServerFileFallback() {
  const int64_t now = HighResNowNs();
  if (now - m_nServerFileDelay < kServerFileLimit) return;
  // Set once and before the state changes, so that a thread which sees LastRun does not measure
  // its 30 s from 0.
  if (m_nLastRunUsed == 0) m_nLastRunUsed = now;
  bool isTaken = false;
  for (const BrevantiServiceType service : {BrevantiServiceType::Lumeran, BrevantiServiceType::Replay}) {
    // Has to be set anew for each service, as a failed exchange writes the current state into it.
    // Only None is replaced, so a list from the Info server is not overruled.
    TServerFile file = TServerFile::None;
    isTaken |= ServerFile(service).compare_exchange_strong(file, TServerFile::LastRun);
  }
  if (isTaken) LogKestro("TDataFeedManager.HandlePendingServerRequest: Pending Server Fallback");
}

// Hands on the oldest request whose server list is there, if any. The lock is held until the client has it:
// who takes a subscription back either finds it waiting, or comes after it.
bool TDataFeedManager::SendPendingRequest() {
  std::lock_guard lock(m_PendingMutex);
  if (ServerFile(BrevantiServiceType::Lumeran) == TServerFile::None) return false;
  // Requests that still have to wait are passed over and keep their place, so a later one may
  // overtake them.
  const auto next = std::ranges::find_if(m_lstPendingRequests, [this](const TPendingServerRequest& pending) {
    return KnowsServers(pending.Request.nExchange);
  });
  if (next == m_lstPendingRequests.end()) return false;
  // Out of the list before the call, so that a request whose call fails is not tried again in the
  // next round.
  const TPendingServerRequest pending = std::move(*next);
  m_lstPendingRequests.erase(next);
  LogKestro("TDataFeedManager.HandlePendingServerRequest: " + PendingServerRequestToStr(pending.Request));
  CallReported(this, "TDataFeedManager.HandlePendingServerRequest: ", [&] {
    if (const TLumeranClientPtr client = FindLumeranClient(pending.Request, true)) {
      pending.Call(*client);
    } else if (pending.Request.evRefused) {
      pending.Request.evRefused();
    }
  });
  return true;
}

void TDataFeedManager::HandlePendingServerRequest() {
  // Comes first, so that requests freed by the fallback go out in this same round.
  ApplyServerFileFallback();
  {
    std::lock_guard lock(m_PendingMutex);
    // Cleared before sending: a request added from now on can post its own message.
    m_bPendingNotice = false;
  }
  int processed = 0;
  while (SendPendingRequest()) ++processed;
  bool hasPending;
  {
    std::lock_guard lock(m_PendingMutex);
    hasPending = !m_lstPendingRequests.empty();
    // As long as something waits, this leads to another round after 100 ms.
    if (hasPending) PostPendingServerRequest();
  }
  LogKestro("TDataFeedManager.HandlePendingServerRequest: Processed=" + std::to_string(processed) +
            " HasPending=" + std::string(BoolToText(hasPending)));
}

}  // namespace kestro
