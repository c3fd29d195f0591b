#include "info/InfoClientU.h"

#include "core/Format.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {

TInfoClient::TInfoClient(platform::WindowId parentHandle, IPingManager* ping,
                         TConnectionMode a_cmPreferedMode)
    : TCustomClient(parentHandle, ping, BrevantiServiceType::Info, a_cmPreferedMode) {
  WriteMessagesLog(Format("TInfoClient            Thread:%d (#%.8x)", ThreadID(), ThreadID()));
  m_ServerManager = std::make_unique<TServerListManager>(m_nstService, GetConnectionMode());
  m_Processor = std::make_unique<TInfoClientProcessor>(*this);
  m_nRcvAliveInterval = 90'000;
  m_nAnswerLimit = 20'000;  // a login has a limit of its own, which is to come first
  AddInfoDecoders(Processor());
  Processor().OnRequest<TSSOInfo>(WM_SSO_REQUEST_TOKEN, [this](const TSSOInfo&) { HandleRequestSSOToken(); });
  Processor().OnRequest(WM_SSO_RESET_TOKEN, [this] { Processor().ResetTokenSSO(); });
  Processor().OnRequest(WM_REQUEST_NEW_TOKEN, [this] { Processor().SendCreateToken(); });
  Processor().OnRequest(WM_LOGIN_BYPASS_RETRY, &Processor(), &TInfoClientProcessor::SetBypassRetry);
  Processor().OnRequest(WM_NPS_ANSWER, &Processor(), &TInfoClientProcessor::SendNpsAnswer);
  Processor().OnRequest(WM_INFO_CHANGE_LANGUAGE, &Processor(), &TInfoClientProcessor::SendChangeLanguage);
  ReportMissingServers("TInfoClient.Create");
  WriteMessagesLog("TInfoClient            Creation Completed");
}

TInfoClient::~TInfoClient() {
  Release();
  WaitFor();
}

void TInfoClient::RequestNewToken() { Request(WM_REQUEST_NEW_TOKEN); }
void TInfoClient::RequestSSOToken(const TSSOInfo& infoSSO) { Request(WM_SSO_REQUEST_TOKEN, infoSSO); }
void TInfoClient::ResetTokenSSO() { Request(WM_SSO_RESET_TOKEN); }
void TInfoClient::SetBypassRetry(bool bRetry) { Request(WM_LOGIN_BYPASS_RETRY, bRetry); }

void TInfoClient::ProcessMessage(platform::Message& message) {
  if (message.window != 0) return;
  const int64_t start = HighResNowNs();
  try {
    if (!Processor().HandleRequest(message)) return TCustomClient::ProcessMessage(message);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(
        this, "TInfoClient.ProcessMessage : " + GetWindowMessageName(static_cast<int32_t>(message.id)) + " " +
                  error.what());
  }
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= 500'000'000) return;
  LogPerformance("TInfoClient.ProcessMessage : " + std::to_string(message.id), elapsed,
                 PerformanceLogType::pltInfo);
}

// The token itself comes by the browser; the server only has to know that a login is under way.
void TInfoClient::HandleRequestSSOToken() {
  m_bHardLogout = false;
  if (m_Socket && m_Socket->SessionOpen()) {
    m_Processor->Connected();
  } else {
    Connect();
  }
  m_AliveTimer.SetEnabled(true);
  Log("TInfoClient.HandleRequestSSOToken");
}

}  // namespace kestro
