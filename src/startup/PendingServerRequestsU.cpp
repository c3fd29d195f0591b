// Requests for market data find their client by the server lists. Right after the start the Info server may
// still be sending these, and requests wait until they are there or 1.5 s have passed.
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "startup/DataFeedManagerU.h"

namespace kestro {
namespace {

constexpr int64_t kServerFileLimit = 1'500'000'000;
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

// Runs the call at once on the caller's thread when the list for the exchange's service is there,
// else parks request and call together. If no client is found, the call is not made and the caller
// is not told.
void TDataFeedManager::RequestFromLumeran(const TServerRequest& request, TLumeranCall call) {
  if (!IsServerFileReady(ServiceOfExchange(request.nExchange))) {
    AddPendingRequest({request, std::move(call)});
  } else if (const TLumeranClientPtr client = FindLumeranClient(request, true)) {
    call(*client);
  }
}

// Unlike RequestFromLumeran this does not wait for the lists: without a client at this moment
// nothing is sent or queued.
void TDataFeedManager::TellLumeran(const TServerRequest& request, const TLumeranCall& call) {
  if (const TLumeranClientPtr client = FindLumeranClient(request, false)) call(*client);
}

bool TDataFeedManager::CancelPendingRequest(const TServerRequest& request) {
  // The added space makes the prefix end at a whole word: "12" finds "12 5" but not "123". Empty
  // parameters match whatever the pending request has.
  const std::string given = request.strParameters.empty() ? "" : request.strParameters + ' ';
  std::lock_guard lock(m_PendingMutex);
  return std::erase_if(m_lstPendingRequests, [&](const TPendingServerRequest& pending) {
           const TServerRequest& other = pending.Request;
           return other.strName == request.strName && other.nExchange == request.nExchange &&
                  other.AssetID == request.AssetID && (other.strParameters + ' ').starts_with(given);
         }) > 0;
}

void TDataFeedManager::AddPendingRequest(TPendingServerRequest pending) {
  // Made first, since pending is moved into the queue before the log line is written.
  const std::string text = PendingServerRequestToStr(pending.Request);
  {
    std::lock_guard lock(m_PendingMutex);
    // Only a request that enters an empty queue posts the message; later ones are served by the
    // one already on its way. The test must therefore come before the push.
    if (m_lstPendingRequests.empty()) PostPendingServerRequest();
    m_lstPendingRequests.push_back(std::move(pending));
  }
  LogKestro("TDataFeedManager.AddPendingRequest: " + text);
}

void TDataFeedManager::PostPendingServerRequest() {
  platform::Message message;
  message.id = WM_SERVER_PENDING_REQUEST;
  platform::PostToWindowDelayed(m_Window.Id(), std::move(message), kRetryPause);
}

// Only marks the service. Requests that wait are sent when the next delayed message is handled,
// not from here.
void TDataFeedManager::HandleServerFileOK(BrevantiServiceType service) {
  SetServerFileReady(service);
  LogKestro("TDataFeedManager.HandleServerFileOK: Service=" + BrevantiServiceTypeToString(service));
}

void TDataFeedManager::ApplyServerFileFallback() {
  if (HighResNowNs() - m_nServerFileDelay < kServerFileLimit) return;
  for (const BrevantiServiceType service : {BrevantiServiceType::Lumeran, BrevantiServiceType::Replay}) {
    if (IsServerFileReady(service)) continue;
    SetServerFileReady(service);
    LogKestro("TDataFeedManager.HandlePendingServerRequest: Pending Server Fallback");
  }
}

void TDataFeedManager::HandlePendingServerRequest() {
  // Comes first, so that requests whose time is up leave in this same pass.
  ApplyServerFileFallback();
  std::deque<TPendingServerRequest> requests;
  {
    // The queue is emptied under the lock but worked off outside it, as RequestFromLumeran may
    // take the lock again to put a replay request back. The swap leaves the queue empty, so the
    // first one put back posts a new message.
    std::lock_guard lock(m_PendingMutex);
    if (IsServerFileReady(BrevantiServiceType::Lumeran)) {
      requests.swap(m_lstPendingRequests);
    } else if (!m_lstPendingRequests.empty()) {
      PostPendingServerRequest();
    }
  }
  // One for a replay may have to wait on.
  for (auto& [request, call] : requests) {
    LogKestro("TDataFeedManager.HandlePendingServerRequest: " + PendingServerRequestToStr(request));
    // Each request has a CallReported of its own, so that a failure is reported for that request
    // and not for the whole batch.
    CallReported(this, "TDataFeedManager.HandlePendingServerRequest: ", [&] {
      RequestFromLumeran(request, std::move(call));
    });
  }
  bool hasPending;
  {
    std::lock_guard lock(m_PendingMutex);
    hasPending = !m_lstPendingRequests.empty();
  }
  // Processed also counts the requests that went back into the queue.
  LogKestro("TDataFeedManager.HandlePendingServerRequest: Processed=" + std::to_string(requests.size()) +
            " HasPending=" + std::string(BoolToText(hasPending)));
}

}  // namespace kestro
