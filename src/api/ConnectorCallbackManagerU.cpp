/*
 * Carries what other threads produce to the host's callbacks on the connector thread. The sender
 * methods put elements into queues, each with its own message to a hidden window; ProcessMessage()
 * first does what the host has asked for and then drains the queue that the message names. Logins
 * and connection changes use no queue and go straight to InvokeStateCallback(). The queues exist
 * only from ExecuteCreate() on, so it must come before any producer. InitializeAfterLogin() adds
 * the subscriptions that need a login, and ExecuteDestroy() takes back both sets.
 */
#include "api/ConnectorCallbackManagerU.h"

#include <string>
#include <utility>

#include "api/HostCallU.h"
#include "core/WindowMessages.h"
#include "dataload/IDataLoader.h"
#include "logging/HandleMessageU.h"
#include "net/LoginManagerU.h"
#include "records/RoutingCodes.h"
#include "routing/manager/IRoteamentoManager.h"

namespace kestro {
namespace {

// The host knows the results of routing logins only.
TRoutingLoginResult RoutingResult(TLoginResultType result) {
  // WrongPass becomes LoginInvalid and InvalidPass becomes PasswordInvalid; the similar names do
  // not pair up. A result without a case of its own reaches the host as Unknown.
  switch (result) {
    case TLoginResultType::OK:
      return TRoutingLoginResult::Success;
    case TLoginResultType::WrongPass:
      return TRoutingLoginResult::LoginInvalid;
    case TLoginResultType::InvalidPass:
      return TRoutingLoginResult::PasswordInvalid;
    case TLoginResultType::BlockedPass:
      return TRoutingLoginResult::PasswordBlocked;
    case TLoginResultType::ExpiredPass:
      return TRoutingLoginResult::PasswordExpired;
    default:
      return TRoutingLoginResult::Unknown;
  }
}

// Null while there is no loader, so callers test the result. The global is read once, so that the
// pointer tested is the one used.
ITickerInfoManager* TickerInfoManager() {
  IDataLoader* const loader = g_DataLoader;
  return loader ? loader->GetTickerInfoManager() : nullptr;
}

}  // namespace

void CreateConnectorCallbackManager() {
  g_ConnectorCallback = new TConnectorCallbackManager;
  g_CallbackManager = g_ConnectorCallback;
}

TConnectorCallbackManager::~TConnectorCallbackManager() {
  // Cleared here and not in ExecuteDestroy(): between the two, producers still find the sender and
  // its queues.
  g_ConnectorSender = nullptr;
  g_ConnectorCallback = nullptr;
}

void TConnectorCallbackManager::ExecuteCreate() {
  m_hwdHandle.emplace([this](platform::Message& message) { ProcessMessage(message); });
  if (TLoginManager* const loginManager = g_LoginManager) {
    loginManager->AddServerConnectionSubscriber(this);
    loginManager->AddLoginSubscriber(this);
  }
  m_Queues.emplace(m_hwdHandle->Id());
  // Published after the queues are made, because the sender methods use m_Queues without testing
  // it.
  g_ConnectorSender = this;
  g_HostRouting = this;
}

void TConnectorCallbackManager::InitializeAfterLogin() {
  if (ITickerInfoManager* const tickers = TickerInfoManager()) {
    // This runs again after each login; removing first leaves one subscription, not one for each
    // login.
    tickers->RemoveTickerInfoSubscriber(this);
    tickers->AddTickerInfoSubscriber(this);
  }
  if (IRoteamentoManager* const routing = g_Roteamento) routing->AddAuthSubscriber(this);
}

void TConnectorCallbackManager::ExecuteDestroy() {
  g_HostRouting = nullptr;
  m_hwdHandle.reset();  // queues without a receiver keep nothing
  // Only the contents go. m_Queues itself stays, since a producer may still send to it.
  if (m_Queues) m_Queues->Discard();
  if (TLoginManager* const loginManager = g_LoginManager) {
    loginManager->RemoveServerConnectionSubscriber(this);
    loginManager->RemoveLoginSubscriber(this);
  }
  if (ITickerInfoManager* const tickers = TickerInfoManager()) tickers->RemoveTickerInfoSubscriber(this);
  if (IRoteamentoManager* const routing = g_Roteamento) routing->RemoveAuthSubscriber(this);
  m_dctAssets.ForEach([this](TDLLAssetRegister& asset) { RemoveQuoteSubscriptions(asset); });
}

// States

void TConnectorCallbackManager::InvokeStateCallback(THostState type, int32_t value) {
  // The meaning of value depends on type: LoginResult() sends a TRoutingLoginResult,
  // ServerConnectionChange() a TConnectionState.
  CallHost("TConnectorCallbackManager.InvokeStateCallback", m_StateCallback.load(),
           static_cast<int32_t>(type), value);
}

void TConnectorCallbackManager::InvokeInitializedAfterLogin() {
  m_bInitializedAfterLogin = true;
  // Forgetting the callback lets the same one hear of a second login; otherwise the comparison in
  // TellInitializedAfterLogin() would hold it back.
  m_ToldOfLogin = nullptr;
  TellInitializedAfterLogin({}, {});
}

void TConnectorCallbackManager::InitializedAfterLoginSet() {
  // Goes through the request queue because the two login fields belong to the connector thread.
  // Subject and asset stay empty, as the receiver ignores them.
  Send({&TConnectorCallbackManager::TellInitializedAfterLogin, {}, {}});
}

void TConnectorCallbackManager::TellInitializedAfterLogin(THostSubject, const TAssetIdentifier&) {
  const TCallback callback = m_InitializedAfterLogin;
  // With A set at the login, A is told; setting A again tells nothing, setting B tells B. With no
  // callback at the login, null equals the cleared m_ToldOfLogin and nothing is called.
  if (!m_bInitializedAfterLogin || callback == m_ToldOfLogin) return;
  m_ToldOfLogin = callback;
  CallHost("TBaseCallbackManager.InvokeInitializedAfterLogin", callback);
}

void TConnectorCallbackManager::LoginResult(const LoginRec&, const LoginInfoType& result) {
  const auto code = static_cast<uint8_t>(result.LoginResult);
  // Codes from 30 to 254, both included, are logged as well; the host is told in either case.
  if (code >= 30 && code <= 254) {
    LogError("TConnectorCallbackManager.LoginResult: [UnknownResult] | Result=" +
             LoginResultToStr(result.LoginResult));
  }
  InvokeStateCallback(THostState::Login, static_cast<int32_t>(RoutingResult(result.LoginResult)));
}

// Each attempt to connect tells that there is one. The host is told of changes.
void TConnectorCallbackManager::ServerConnectionChange(TConnectionState state, int32_t clientIndex,
                                                       BrevantiServiceType service) {
  // Keyed by service and client, so two clients of one service are told apart. The first state of
  // a key is always new; later ones count only if they differ. For states A, A, B of one client
  // the second call ends here.
  const auto [told, isFirst] = m_dctConnections.try_emplace({service, clientIndex}, state);
  if (!isFirst && std::exchange(told->second, state) == state) return;
  const auto value = static_cast<int32_t>(state);
  // The state is already stored, so Info and unknown services are remembered although the host
  // does not hear of them.
  switch (service) {
    case BrevantiServiceType::Lumeran:
      return InvokeStateCallback(THostState::MarketData, value);
    case BrevantiServiceType::Krell:
      return InvokeStateCallback(THostState::Routing, value);
    case BrevantiServiceType::Info:
      return;
    default:
      LogError("TConnectorCallbackManager.ServerConnectionChange: [UnknownService] | Service=" +
               BrevantiServiceTypeToString(service) + " State=" + ConnectionStateToStr(state));
  }
}

void TConnectorCallbackManager::AuthResult(int32_t result, std::string_view) {
  // Passed on as it comes, while LoginResult() translates its code first; both arrive as
  // THostState::Login.
  InvokeStateCallback(THostState::Login, result);
}

// Hand-offs

namespace {

constexpr uint32_t kHostRequest = 1, kKnownQuote = 2;  // no messages of the system
constexpr size_t kTradeDrainLimit = 200;

}  // namespace

// DrainQueue() finds a queue by the message id given here, so a new queue needs an entry here,
// there and in Discard().
TConnectorCallbackManager::TQueues::TQueues(platform::WindowId receiver)
    : m_mhHostRequest(receiver, kHostRequest),
      m_mhKnownQuote(receiver, kKnownQuote),
      m_mhQuoteSignal(receiver, WM_CONNECTOR_QUOTE),
      m_mhQuoteHistory(receiver, WM_CONNECTOR_QUOTE_HISTORY, TJobTurn::WhenIdle),
      m_mhOfferBook(receiver, WM_CONNECTOR_OFFER_BOOK),
      m_mhPriceBook(receiver, WM_CONNECTOR_PRICE_BOOK),
      m_mhAdjustHistory(receiver, WM_CONNECTOR_ADJUST_HIST),
      m_mhInvalidTicker(receiver, WM_CONNECTOR_INVALID_TICKER) {}

void TConnectorCallbackManager::TQueues::Discard() {
  // Drains one queue after the other, each up to the count it has at that moment, with a handler
  // that does nothing.
  const auto discard = [](auto&... queues) {
    (queues.Drain(queues.GetCount(), 0, "TConnectorCallbackManager.Discard : ", [](auto&&) {}), ...);
  };
  discard(m_mhHostRequest, m_mhKnownQuote, m_mhQuoteSignal, m_mhQuoteHistory, m_mhOfferBook, m_mhPriceBook,
          m_mhAdjustHistory, m_mhInvalidTicker);
}

void TConnectorCallbackManager::AddQuoteRTSafe(std::vector<TRealtimeTrade>&& trades) {
  // The batch is sent at once but delivered trade by trade, which lets DrainQueue() limit the
  // number for each message.
  m_Queues->m_mhQuoteSignal.Send(std::move(trades));
}
void TConnectorCallbackManager::AddQuoteHistorySafe(DataSerieHistorySignal history) {
  m_Queues->m_mhQuoteHistory.Send(std::move(history));
}
void TConnectorCallbackManager::AddProgressSafe(TDataSerieProgress progress) {
  // Shares the queue of the histories, so that progress keeps its place among them.
  m_Queues->m_mhQuoteHistory.Send(std::move(progress));
}
void TConnectorCallbackManager::AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal> update) {
  m_Queues->m_mhOfferBook.Send(std::move(update));
}
void TConnectorCallbackManager::AddPriceBookSafe(std::unique_ptr<BookPriceDepthUpdateSignal> update) {
  m_Queues->m_mhPriceBook.Send(std::move(update));
}
void TConnectorCallbackManager::AddAdjustments(AdjustMessageResultRec adjustments) {
  m_Queues->m_mhAdjustHistory.Send(std::move(adjustments));
}
void TConnectorCallbackManager::AddInvalidTicker(TRefusedTicker ticker) {
  m_Queues->m_mhInvalidTicker.Send(std::move(ticker));
}

size_t TConnectorCallbackManager::CountWaiting() const {
  // Histories, adjustments and refusals do not count. The three numbers are read one after
  // another, so the sum is approximate while producers run.
  return m_Queues->m_mhQuoteSignal.GetCount() + m_Queues->m_mhOfferBook.GetCount() +
         m_Queues->m_mhPriceBook.GetCount();
}

void TConnectorCallbackManager::ProcessMessage(platform::Message& message) {
  HandleMessage(this, "TConnectorCallbackManager.ProcessMessage : Message=", message, [&] {
    DoHostRequests();
    DrainQueue(message.id);
  });
}

void TConnectorCallbackManager::DrainQueue(uint32_t message) {
  // What the host wants now counts for each element, and no queue keeps the others waiting for long.
  const auto drain = [this](auto& queue, auto&& deliver, size_t limit = SIZE_MAX) {
    // The lambda owns its element, which therefore lives through the host's callback and is freed
    // right after it.
    queue.DrainBriefly(limit, "TConnectorCallbackManager.ProcessMessage : ", [&](auto element) {
      DoHostRequests();
      deliver(element);
    });
  };
  TQueues& queues = *m_Queues;
  switch (message) {
    case kHostRequest:  // DoHostRequests() has just run
      queues.m_mhHostRequest.Resend();
      return;
    case kKnownQuote:
      return drain(queues.m_mhKnownQuote, [this](const TAssetIdentifier& asset) { TellQuote(asset); });
    case WM_CONNECTOR_QUOTE:
      return drain(
          queues.m_mhQuoteSignal, [this](const TRealtimeTrade& trade) { ProcessTrade(trade); },
          kTradeDrainLimit);
    case WM_CONNECTOR_QUOTE_HISTORY:
      // Not drained like the others: TellHistories() keeps its own time limit and can stop in the
      // middle of an element.
      return TellHistories();
    case WM_CONNECTOR_OFFER_BOOK:
      return drain(queues.m_mhOfferBook, [this](auto& update) { InvokeOfferBook(*update); });
    case WM_CONNECTOR_PRICE_BOOK:
      return drain(queues.m_mhPriceBook, [this](auto& update) { InvokePriceBook(*update); });
    case WM_CONNECTOR_ADJUST_HIST:
      return drain(queues.m_mhAdjustHistory,
                   [this](const AdjustMessageResultRec& adjustments) { InvokeAdjustHistory(adjustments); });
    case WM_CONNECTOR_INVALID_TICKER:
      return drain(queues.m_mhInvalidTicker,
                   [this](const TRefusedTicker& refused) { InvokeInvalidTickerCallback(refused); });
    default:
      return;
  }
}

}  // namespace kestro
