#include "marketdata/LumeranClientU.h"

#include <algorithm>

#include "api/ConnectorSenderU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/Format.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranClientRTProcessorU.h"
#include "platform/HostArguments.h"

namespace kestro {
namespace {

constexpr int64_t kSlowHandling = 30'000'000;

}  // namespace

TLumeranClient::TLumeranClient(platform::WindowId ParentHandle, IPingManager* Ping,
                               TConnectionMode a_cmPreferedMode,
                               const TServerExchangeRec& a_seInitialExchange, int32_t a_nIndex,
                               BrevantiServiceType service)
    : TCustomLumeranClient(ParentHandle, Ping, service, a_cmPreferedMode, a_nIndex),
      m_mhSubscribeTinyBook(ThreadID(), WM_SUBSCRIBE_TINY_BOOK),
      m_mhSubscribeDataSerie(ThreadID(), WM_SUBSCRIBE_DATASERIE),
      m_mhUnsubscribeDataSerie(ThreadID(), WM_UNSUBSCRIBE_DATASERIE),
      m_mhInfoTicker(ThreadID(), WM_REQUEST_NEW_INFO_TICKER),
      m_mhDataSerieRequest(ThreadID(), WM_DATA_SERIE_REQUEST),
      m_mhSubscribeIVRank(ThreadID(), WM_SUBSCRIBE_IVRANK),
      m_mhSubscribeTunnel(ThreadID(), WM_SUBSCRIBE_TUNNEL),
      m_mhRequestHistoryIVRank(ThreadID(), WM_REQUEST_HISTORY_IVRANK),
      m_mhRequestAssetMomentPrice(ThreadID(), WM_ASSET_MOMENT_PRICE),
      m_mhSubscribeBook(ThreadID(), WM_SUBSCRIBE_BOOK),
      m_mhRequestDataserieChecksum(ThreadID(), WM_DATA_SERIE_CHECKSUM),
      m_mhSubscribeVintrelRanking(ThreadID(), WM_SUBSCRIBE_VINTREL_RANKING),
      m_mhSubscribeMiniBook(ThreadID(), WM_SUBSCRIBE_MINI_BOOK),
      m_mhRequestAdjustTicker(ThreadID(), WM_REQUEST_ADJUSTS_TICKER),
      m_pltPerformanceType(ServiceToPerformanceLogType(service)) {
  const std::string index = " ClientIndex:" + std::to_string(a_nIndex);
  WriteMessagesLog(Format("TLumeranClient         Thread:%d (#%.8x)", ThreadID(), ThreadID()) + index);
  m_ServerManager =
      std::make_unique<TServerListManager>(service, GetConnectionMode(), a_nIndex, a_seInitialExchange);
  if (GetConnectionMode() == TConnectionMode::cmForceStaging) {
    SetExchanges(FindExchangeGroup(a_seInitialExchange));
  }
  if (service != BrevantiServiceType::Replay) {
    m_Processor = std::make_unique<TLumeranClientRTProcessor>(*this);
  }
  m_nRcvAliveInterval = 30'000;
  AddRequests();
  InitializeServerIndex();
  WriteMessagesLog("TLumeranClient         Creation Completed" + index);
}

TLumeranClient::~TLumeranClient() {
  Release();
  WaitFor();
}

TLumeranClientRTProcessor& TLumeranClient::Processor() {
  return static_cast<TLumeranClientRTProcessor&>(*m_Processor);
}

void TLumeranClient::UpdateHandles() {
  OnClientThread([this] { Processor().UpdateHandles(); });
}

void TLumeranClient::ProcessMessage(platform::Message& message) {
  constexpr uint32_t kFirst = WM_CONNECT, kLast = WM_RESET_DATASERIE_CANDLE_CLOSE_TIMER;
  if (message.window != 0 || message.id < kFirst || message.id > kLast) return;
  const int64_t start = HighResNowNs();
  const auto name = [&] { return GetWindowMessageName(static_cast<int32_t>(message.id)); };
  try {
    if (!m_Requests.HandleRequest(message)) TCustomLumeranClient::ProcessMessage(message);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(this, "TLumeranClient.ProcessMessage : " + name() + " " + error.what());
  }
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= kSlowHandling) return;
  LogPerformance(std::string(ClassName(this)) + ".ProcessMessage(" + name() + "): ", elapsed,
                 m_pltPerformanceType, false, m_nClientIndex);
}

// The choice of the server. The first one says which exchanges this client serves. From then on another has
// to serve exactly these; when there is none, one that serves more will do.

bool TLumeranClient::IsServerAcceptable() {
  const TServerExchanges served = m_ServerManager->GetItemExchangesByIndex(m_nServerIndex);
  const TServerExchanges wanted = GetExchanges();
  const bool relaxed = m_bExpandCriteria || m_bFirstConnect;
  if (!relaxed && wanted.size() != served.size()) return false;
  if (served.empty()) {  // it serves them all
    const std::vector<std::string> arguments = platform::HostArguments();
    if (IsDeveloper() && std::ranges::find(arguments, "-m-spec") != arguments.end()) return false;
  } else if (!std::ranges::all_of(wanted, [&](const TServerExchangeRec& exchange) {
               return ContainsServerExchangeRec(served, exchange);
             })) {
    return false;
  }
  const auto [address, ip] = CurrentServer();
  const IDataFeedManager* const dataFeed = g_DataFeeder;
  const std::string port = m_ServerManager->GetItemPortByIndex(m_nServerIndex);
  if (dataFeed && dataFeed->IsLumeranServerInUse(this, ip, address, port)) return false;
  if (served.empty() && m_bFirstConnect) {
    ComponentSendStatistic(TStatisticType::stLumeranFullFallback, "FirstConnect",
                           BrevantiServiceTypeToString(m_nstService));
  }
  return true;
}

bool TLumeranClient::ExpandCriteria() {
  if (m_bExpandCriteria) return false;
  m_bExpandCriteria = true;
  Log("TLumeranClient.ExpandCriteria");
  return true;
}

void TLumeranClient::AfterInitializeServerIndex() {
  if (!m_bFirstConnect || m_nServerIndex < 0 || m_nServerIndex >= 2 * m_ServerManager->Count()) return;
  SetExchanges(m_ServerManager->GetItemExchangesByIndex(m_nServerIndex));
  m_bFirstConnect = false;
  Log("TLumeranClient.AfterInitializeServerIndex: Exchanges=" + ServerExchangesToStr(GetExchanges()));
}

// A host that is slower than the market loses nothing: what it has not taken yet stays at the server.
bool TLumeranClient::HoldsBack() {
  constexpr size_t kMostWaiting = 1'000'000;
  constexpr int64_t kLogPause = 60'000'000'000;
  const IConnectorSender* const sender = g_ConnectorSender;
  const size_t waiting = sender ? sender->CountWaiting() : 0;
  m_bHoldsBack = waiting > (m_bHoldsBack ? kMostWaiting / 2 : kMostWaiting);
  if (m_bHoldsBack) Processor().AnswersLieUnread();
  if (m_bHoldsBack && HighResNowNs() - m_nLastHeldBackLog > kLogPause) {
    m_nLastHeldBackLog = HighResNowNs();
    Log("TLumeranClient.HoldsBack: The host is slower than the market | Waiting=" + std::to_string(waiting));
  }
  return m_bHoldsBack;
}

// Logins

void TLumeranClient::HandleNewToken(const TSecretText& token) {
  Log("TLumeranClient.HandleNewToken: New token received | UseToken=" + BoolToText(GetUseToken()) +
      Processor().TokenStateText());
  if (!GetUseToken() || Processor().KeepNewToken(token)) return;
  LoginRec login = m_Processor->Login();
  login.strToken = token;
  if (m_bLogged) {
    m_Processor->SetLoginRec(login);
  } else {
    DoLogin(login);
  }
}

// The next login goes without a token, and so with the full credentials.
void TLumeranClient::HandleSetHardLogin() {
  m_Processor->SetHardLogin();
  m_Processor->SetToken("");
  Log("TLumeranClient.HandleSetHardLogin: Set HardLogin and Cleared Token | UseToken=" +
      BoolToText(GetUseToken()));
}

}  // namespace kestro
