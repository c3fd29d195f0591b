/*
 * Keeps a connection to the replay server only while a replay is wanted. Requests posted to the
 * client are handed to the processor, which sends or stores them. m_bActive decides whether the
 * connection is made again after a loss, while m_bHasReplay decides whether a new token leads to a
 * login at once. Stopping a replay starts m_tmrDisconnect, which closes the connection unless
 * another replay request comes first.
 */
#include "marketdata/LumeranReplayClientU.h"

#include "core/Format.h"
#include "marketdata/LumeranReplayClientProcessorU.h"

namespace kestro {

TLumeranReplayClient::TLumeranReplayClient(platform::WindowId ParentHandle, IPingManager* Ping,
                                           TConnectionMode a_cmPreferedMode,
                                           const TServerExchangeRec& a_seInitialExchange, int32_t a_nIndex,
                                           uint32_t a_nIdleLimit)
    : TLumeranClient(ParentHandle, Ping, a_cmPreferedMode, a_seInitialExchange, a_nIndex,
                     BrevantiServiceType::Replay),
      m_tmrDisconnect(
          "TLumeranReplayClient.m_tmrDisconnect", a_nIdleLimit, [this] { OnTimerDisconnectProc(); }, false) {
  const std::string index = " ClientIndex:" + std::to_string(a_nIndex);
  WriteMessagesLog(Format("TLumeranReplayClient   Thread:%d (#%.8x)", ThreadID(), ThreadID()) + index);
  // Must exist before a request is handled, because the handlers reach it through Replay().
  m_Processor = std::make_unique<TLumeranReplayClientProcessor>(*this);
  AddReplayRequests();
  WriteMessagesLog("TLumeranReplayClient   Creation Completed" + index);
}

TLumeranReplayClient::~TLumeranReplayClient() {
  // Done here and not left to the base class: after this destructor, m_tmrDisconnect is gone and
  // virtual calls no longer reach the overrides of this class.
  Release();
  WaitFor();
}

TLumeranReplayClientProcessor& TLumeranReplayClient::Replay() {
  // The cast holds because the constructor puts exactly this type into m_Processor.
  return static_cast<TLumeranReplayClientProcessor&>(*m_Processor);
}

void TLumeranReplayClient::AddReplayRequests() {
  m_Requests.OnRequest<TReplayRequestParam>(WM_REPLAY_REQUEST, [this](const TReplayRequestParam& request) {
    m_bActive = m_bHasReplay = true;
    // A new request within the idle time keeps the connection open.
    m_tmrDisconnect.SetEnabled(false);
    if (!Connected()) m_AliveTimer.SetEnabled(true);  // makes the next attempt
    Replay().ReplayRequest(request.AssetID, request.dtDate);
  });
  m_Requests.OnRequest<ReplayActionRequestRec>(WM_REPLAY_ACTION,
                                               [this](const ReplayActionRequestRec& request) {
                                                 // The stop is sent before the idle time starts,
                                                 // while the connection is still there.
                                                 Replay().ReplayAction(request);
                                                 if (request.Action != TReplayAction::repStop) return;
                                                 m_tmrDisconnect.SetEnabled(true);
                                                 m_bHasReplay = false;
                                               });
  m_Requests.OnRequest<TReplayStatusRequest>(WM_REPLAY_STATUS, [this](const TReplayStatusRequest& request) {
    Replay().ReplayStatus(request.nBolsa, request.nReplayID);
  });
  m_Requests.OnRequest<bool>(WM_REPLAY_PARAMS, [this](bool bStatus) { Replay().SetIsCrossOrder(bStatus); });
  m_Requests.OnRequest<TReplayRoomRequestParam>(
      WM_REPLAY_ROOM_REQUEST, [this](const TReplayRoomRequestParam& request) {
        Replay().ReplayRoomRequest(request.strRoomName, request.nExchange);
      });
  m_Requests.OnRequest<ReplayRoomActionRequestRec>(
      WM_REPLAY_ROOM_ACTION,
      [this](const ReplayRoomActionRequestRec& request) { Replay().ReplayRoomAction(request); });
  m_Requests.OnRequest<TReplayClockRec>(
      WM_NOTIFY_REPLAY_CLOCK, [this](const TReplayClockRec& clock) { Replay().SetReplayClock(clock); });
}

// An idle connection

void TLumeranReplayClient::OnTimerDisconnectProc() {
  m_tmrDisconnect.SetEnabled(false);
  if (!m_Socket || m_Socket->State() == platform::SocketState::Closed) return;
  // Cleared before the socket closes, so that ControlLoopReconnection leaves the alive timer off
  // afterwards.
  m_bActive = false;
  Log("TLumeranReplayClient.OnTimerDisconnectProc: " + GetSocketStateText());
  m_Socket->CloseDelayed();
  m_AliveTimer.SetEnabled(false);
}

void TLumeranReplayClient::ControlLoopReconnection() {
  TLumeranClient::ControlLoopReconnection();
  // Overrides what the base call did with the timer: without a wanted replay no new attempt is
  // made.
  m_AliveTimer.SetEnabled(m_bActive);
}

void TLumeranReplayClient::BeforeHardLoginReconnect() {
  TLumeranClient::BeforeHardLoginReconnect();
  // A connection made while no replay is wanted gets the idle limit too, or nothing would close
  // it.
  if (!m_bActive) m_tmrDisconnect.SetEnabled(true);
}

// Without a replay the token is only kept: the next request logs in with it.
void TLumeranReplayClient::HandleNewToken(const TSecretText& token) {
  Log("TLumeranReplayClient.HandleNewToken: New token received | UseToken=" + BoolToText(GetUseToken()) +
      Replay().TokenStateText() + " HasReplay=" + BoolToText(m_bHasReplay));
  if (!GetUseToken() || Replay().KeepNewToken(token)) return;
  // While logged in, or with no replay wanted, the token waits for ReplayRequest. Otherwise a
  // replay is wanted and there is no login yet, so the last login is repeated with only the token
  // changed.
  if (!m_bHasReplay || m_bLogged) return Replay().KeepTokenForNextRequest(token);
  LoginRec login = m_Processor->Login();
  login.strToken = token;
  DoLogin(login);
}

}  // namespace kestro
