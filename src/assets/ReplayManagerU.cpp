/*
 * Holds the sessions of the replays and the clock they share. A session is added with the request,
 * gets its id from the answer, becomes active at the first status of resOk, and is erased when the
 * server has confirmed its end. Answers come as messages to the window, and m_Results finds their
 * handlers; these change the session first, then tell the controller, and publish the clock last.
 * Between two signals the clock is worked out from the last signal, the time since it came and the
 * speed.
 */
#include "assets/ReplayManagerU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "assets/AssetU.h"
#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/SteadyNow.h"
#include "core/TranslatorU.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "logging/HandleMessageU.h"
#include "marketdata/CustomLumeranClientU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "net/LoginManagerU.h"
#include "records/KrellOrderRecords.h"
#include "records/LumeranRequestRecords.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoteamentoManager.h"

namespace kestro {
namespace {

// Compared letter for letter with the server's message in ReplayActionResult, so it must not be
// translated.
constexpr std::string_view kNoNextOffer = "Unable to find the next offer";

std::string Text(std::string_view key) { return TTranslator::Translate("ReplayManagerU", key); }

void Log(std::string_view text) { LogKestro("TReplayManager." + std::string(text)); }

// Null when the run mode has no routing, so callers have to check.
IRoteamentoManager* Routing() {
  return GetRunModeSettings().bRoutingAvailable() ? g_Roteamento.load() : nullptr;
}

// The replay connection has it in its log, if there is one.
void ForgetTranslation(const ActiveReplayRec& session) {
  bool isDone = false;
  const auto forget = [&](const ICustomClient* sender) {
    // std::exchange gives the old value, so the first call alone gets a manager and later ones do
    // nothing.
    TLumeranManager* const manager = std::exchange(isDone, true) ? nullptr : g_LumeranManager.load();
    if (manager)
      manager->RemoveAssetIDTranslation(session.OriginalAssetID, session.TranslatedAssetID, sender);
  };
  if (IDataFeedManager* const dataFeed = g_DataFeeder) {
    dataFeed->TellAllLumerans([&](TCustomLumeranClient& client) {
      if (client.IsReplayClient()) forget(&client);
    });
  }
  // Takes effect when no replay client was found above; the translation is then removed without a
  // sender.
  forget(nullptr);
}

}  // namespace

TReplayManager::TReplayManager()
    : m_Controller(std::make_unique<TReplayController>(*this)),
      m_Window(std::in_place, [this](platform::Message& message) { ProcessMessage(message); }) {
  // The handlers are entered before the window's id is made known, so a message posted to that id
  // finds them.
  AddResults();
  g_ReplayManagerHandle = m_Window->Id();
  if (TLoginManager* const loginManager = g_LoginManager) loginManager->AddServerConnectionSubscriber(this);
}

TReplayManager::~TReplayManager() {
  // The id goes before the window, so that nobody is given the id of a window that no longer
  // exists.
  g_ReplayManagerHandle = 0;
  m_Window.reset();
  if (TLoginManager* const loginManager = g_LoginManager)
    loginManager->RemoveServerConnectionSubscriber(this);
  // Stop still needs the sessions, so this comes before the members are destroyed. reset empties
  // the pointer before it deletes, and therefore ReplayAction and ClearlstAssets, which Stop
  // calls, must not use m_Controller.
  m_Controller.reset();  // stops the replays
}

void CreateReplayManager() {
  if (g_ReplayManager) return;
  CallReported(nullptr, "CreateReplayManager Failed | ", [] { g_ReplayManager = new TReplayManager; });
}
// The global pointer is null before the deletion begins, and a second call deletes nullptr, which
// does nothing.
void DestroyReplayManager() { delete static_cast<TReplayManager*>(g_ReplayManager.exchange(nullptr)); }

// Ties each message to its handler. A new kind of answer needs an entry here, or ProcessMessage
// just logs it.
void TReplayManager::AddResults() {
  using T = TReplayManager;
  m_Results.OnRequest(WM_REPLAY_REQUEST_RESULT, this, &T::ReplayRequestResult);
  m_Results.OnRequest(WM_REPLAY_ACTION_RESULT, this, &T::ReplayActionResult);
  m_Results.OnRequest(WM_REPLAY_STATUS_RESULT, this, &T::ReplayStatusResult);
  m_Results.OnRequest(WM_REPLAY_REQUEST_TIMER, [this] { ReplayRequestTimeout(); });
  m_Results.OnRequest<DaysRequestResultRec>(
      WM_REPLAY_AVAILABLE_RESULT,
      [this](const DaysRequestResultRec& days) { m_Controller->ReplayDaysAvailableResult(days); });
  m_Results.OnMessage(WM_DOWNLOADED_INTRA_REPLAY_PROGRESS, [this](platform::Message& message) {
    const auto asset = message.Take<TAssetIdentifier>();
    for (const TSession& session : m_lstAssets) {
      // Without an asset in the message nothing matches. The progress itself comes in wParam.
      if (!asset || session->TranslatedAssetID != *asset) continue;
      m_Controller->ReplayIntraProgress(session->nReplayID, static_cast<int32_t>(message.wParam));
    }
  });
  m_Results.OnRequest(WM_REPLAY_ROOM_REQUEST_RESULT, this, &T::ReplayRoomRequestResult);
  m_Results.OnRequest(WM_REPLAY_ROOM_ACTION_RESULT, this, &T::ReplayRoomActionResult);
  m_Results.OnRequest(WM_REPLAY_ROOM_STATUS_RESULT, this, &T::ReplayRoomStatusResult);
  m_Results.OnRequest(WM_REPLAY_ROOM_ASSET_LIST_RESULT, this, &T::ReplayRoomAssetListResult);
  // The list that arrives replaces the former one; nothing is merged.
  m_Results.OnRequest<std::vector<ReplayRoomListItem>>(
      WM_REPLAY_ROOM_LIST_RESULT,
      [this](std::vector<ReplayRoomListItem> rooms) { m_Room.lstRooms = std::move(rooms); });
  m_Results.OnRequest<std::vector<ReplayRoomClientItem>>(
      WM_REPLAY_ROOM_CLIENT_LIST_RESULT,
      [this](std::vector<ReplayRoomClientItem> clients) { m_Room.lstClients = std::move(clients); });
}

void TReplayManager::ProcessMessage(platform::Message& message) {
  HandleMessage(this, "TReplayManager.ProcessMessage : Message=", message, [&] {
    if (m_Results.HandleRequest(message)) return;
    Log("ProcessMessage: MessageID=" + std::to_string(message.id) +
        " MessageName=" + GetWindowMessageName(static_cast<int32_t>(message.id)));
  });
}

// Questions

bool TReplayManager::HasActiveReplay() const {
  return std::ranges::any_of(
      m_lstAssets, [](const TSession& session) { return session->bActive && !session->bHasToDelete; });
}

bool TReplayManager::HasActiveReplay(const TAssetIdentifier& AssetID, bool bFromRef) const {
  return std::ranges::any_of(m_lstAssets, [&](const TSession& session) {
    return session->bActive && !session->bHasToDelete &&
           (bFromRef ? session->RefAssetID : session->TranslatedAssetID) == AssetID;
  });
}

std::optional<TDateTime> TReplayManager::GetReplayDate(const TAssetIdentifier& AssetID) const {
  // A session that still waits for its answer is found too, since its date is set with the
  // request.
  const auto found = std::ranges::find_if(
      m_lstAssets, [&](const TSession& session) { return session->TranslatedAssetID == AssetID; });
  if (found == m_lstAssets.end()) return std::nullopt;
  return (*found)->dtReplayDate;
}

// The session belongs to m_lstAssets. The pointer stays good when the vector grows, but not after
// the session is erased.
ActiveReplayRec* TReplayManager::FindSession(int32_t nReplayID) {
  const auto found = std::ranges::find_if(
      m_lstAssets, [&](const TSession& session) { return session->nReplayID == nReplayID; });
  return found != m_lstAssets.end() ? found->get() : nullptr;
}
const ActiveReplayRec* TReplayManager::GetReplay(int32_t nReplayID) const {
  // The cast lets both share one search, which changes nothing.
  return const_cast<TReplayManager*>(this)->FindSession(nReplayID);
}

// The clock. The first replay decides how fast it goes, and whether it goes at all.

TDateTime TReplayManager::ReplayClock() const {
  if (m_lstAssets.empty()) return 0;
  const ActiveReplayRec& first = *m_lstAssets.front();
  // Unless it plays, the clock stands at the last signal, however long ago that came.
  if (first.Status != TReplayStatus::resPlaying) return m_dtReplaySignal;
  // With a signal of 10:00:00 that came 4 seconds ago and a factor of 2, the clock shows 10:00:08.
  return m_dtReplaySignal + (SteadyNow() - m_dtReplaySignalRcvd) * CalcRealSpeed(first.nSpeed);
}

// Both values belong together: a new signal with the old time of receipt would count the time
// since then twice.
void TReplayManager::SetClock(TDateTime signal) {
  m_dtReplaySignal = signal;
  m_dtReplaySignalRcvd = SteadyNow();
}

// Whether it plays is taken from m_rsReplayStatus, so handlers have to set that before they call
// this. Without sessions the speed is 0.
void TReplayManager::PublishClock() {
  const TReplayClock clock{
      .dtReplaySignal = m_dtReplaySignal,
      .dtReplaySignalRcvd = m_dtReplaySignalRcvd,
      .bIsPlaying = m_rsReplayStatus == TReplayStatus::resPlaying,
      .dSpeed = m_lstAssets.empty() ? 0 : CalcRealSpeed(m_lstAssets.front()->nSpeed),
  };
  SetReplayClock(clock);
  if (const platform::ThreadId calculation = g_CalcDaemonThreadID) {
    // The other thread gets a copy of its own, since this one ends with the function.
    SafePostThreadMessage(calculation, WM_REPLAY_SYNC_CLOCK, std::make_unique<TReplayClock>(clock));
  }
  if (IDataFeedManager* const dataFeed = g_DataFeeder) {
    dataFeed->ReplayClockSync(
        {clock.dtReplaySignal, clock.dtReplaySignalRcvd, clock.bIsPlaying, clock.dSpeed});
  }
}

void TReplayManager::NewReplaySignal(TDateTime dtDate) {
  // A signal may lag the clock by a second but lead it by just half a second. At a clock of
  // 10:00:10.0, one of 10:00:09.3 is ignored and one of 10:00:10.7 moves the clock.
  constexpr int64_t kBehind = 1000, kAhead = 500, kFarOff = 5000;  // milliseconds
  // Written as a negation so that a NaN is refused too.
  if (!(dtDate > 0)) return;
  const TDateTime clock = ReplayClock();
  const bool sameDayOrLater = std::trunc(dtDate) >= std::trunc(m_dtReplaySignal);
  const bool later = CompareDateTimeMs(dtDate, m_dtReplaySignal) > 0;
  // An earlier time is taken as a real jump when it lies after the start and more than a second
  // away from the last signal; smaller steps back are signals out of order.
  const bool jumpsBack = CompareDateTimeMs(dtDate, m_dtReplayStart) > 0 &&
                         AbsMillisecondsBetween(dtDate, m_dtReplaySignal) > kBehind;
  const int64_t difference = AbsMillisecondsBetween(dtDate, clock);
  const bool astray = difference > (dtDate < clock ? kBehind : kAhead);
  // Without sessions the clock is 0 and signals are not taken. A signal from an earlier day is
  // refused even if it would pass as a jump.
  if (clock > 0 && sameDayOrLater && (later || jumpsBack) && astray) {
    const TDateTime before = m_dtReplaySignal;
    SetClock(dtDate);
    // The clock is set in any case, but passed on just when the second changes: from 10:00:05.1 to
    // 10:00:05.9 nothing is sent, to 10:00:06.1 it is.
    if (AbsMillisecondsBetween(before, dtDate) >= 1000 || SecondOfTime(before) != SecondOfTime(dtDate)) {
      m_Controller->UpdateClock();
      // A big difference is no error while the clock still stands at the start.
      if (difference > kFarOff && m_Controller->m_dtStart != clock) {
        LogError("TReplayManager.NewReplaySignal : DiffMilli:" + std::to_string(difference) +
                 " ClockWas:" + DateTimeToStr(clock) + " NewSignal:" + DateTimeToStr(dtDate));
      }
      PublishClock();
    }
  }
  // Done for signals that left the clock alone as well.
  CheckRoomGoTo();
}

// Requests

void TReplayManager::ReplayRequest(const TAssetIdentifier& AssetID, const TAssetIdentifier& RefAssetID,
                                   TDateTime dtDate) {
  auto session = std::make_unique<ActiveReplayRec>();
  session->TranslatedAssetID = AssetID;
  session->RefAssetID = RefAssetID;
  // Marks the session as waiting: ReplayRequestResult looks for this value, and
  // ReplayRequestTimeout removes what still has it.
  session->nReplayID = kNotAnswered;
  session->dtReplayDate = dtDate;
  m_lstAssets.push_back(std::move(session));
  // The controller counts the answers against the assets added here, so this comes before the
  // request is sent.
  m_Controller->AddAsset(AssetID);
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->ReplayRequest(AssetID, dtDate);
}

// True means that the action was sent, not that it was done; ReplayActionResult brings the
// outcome. On false strMessage holds the translated reason.
bool TReplayManager::ReplayAction(int32_t nReplayID, TReplayAction Action, int32_t nSpeed, TDateTime dtDate,
                                  std::string& strMessage, int32_t nAgentID) {
  const auto refuse = [&](std::string_view key) {
    strMessage = Text(key);
    return false;
  };
  ActiveReplayRec* const session = nReplayID < 0 ? nullptr : FindSession(nReplayID);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  IRoteamentoManager* const routing = Routing();
  // Checked before the session is, so open orders are the reason given even if the id is unknown.
  if (nReplayID >= 0 && Action == TReplayAction::repGoTo && routing && routing->HasOpenOrders(true)) {
    return refuse("CantGoToWithOpenOrders");
  }
  if (!session) return refuse("InvalidReplay");
  if (!m_bLogged || !dataFeed) return refuse("TimeOut");
  if (Action == TReplayAction::repStop) {
    // The replay leaves the program at once, while the session stays so that the server's answer
    // can still be matched to it.
    RemoveReplayFromKestro(*session);
  } else {
    const std::optional<TDateTime> time = QuoteTime(*session);
    // Remembers where a jump begins; ApplyGoTo compares its end with this to see whether it led
    // forward.
    if (time) session->dtGoToStart = *time;
    if (Action == TReplayAction::repGoTo) {
      IDataManager* const dataManager = g_DataManager;
      if (dataManager && time) {
        dataManager->PrepareReplayAction(session->TranslatedAssetID);
      } else {
        // The jump is still sent; just the preparation is left out.
        LogError("TReplayManager.ReplayAction : g_DataManager = nil or Asset = nil");
      }
    }
  }
  // The exchange comes from OriginalAssetID, the server's own name, which is filled in by the
  // answer to the request.
  dataFeed->ReplayAction({.nExchange = session->OriginalAssetID.nBolsa,
                          .nReplayID = nReplayID,
                          .Action = Action,
                          .nSpeed = nSpeed,
                          .dtDate = dtDate,
                          .nAgentID = nAgentID});
  return true;
}

void TReplayManager::ReplayStatus(uint8_t nBolsa, int32_t nReplayID) {
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (nReplayID >= 0 && dataFeed) dataFeed->ReplayStatus(nBolsa, nReplayID);
}

void TReplayManager::ClearlstAssets() {
  m_bCrossOrderFail = false;
  // The session is passed on before it is popped, since the call reads its ids. The server's
  // confirmation is not awaited.
  for (; !m_lstAssets.empty(); m_lstAssets.pop_back()) RemoveReplayFromKestro(*m_lstAssets.back());
}

void TReplayManager::ServerConnectionChange(TConnectionState state, int32_t, BrevantiServiceType service) {
  if (service != BrevantiServiceType::Replay) return;
  m_bLogged = state == TConnectionState::csConnectedLogged;
  for (const TSession& session : m_lstAssets) {
    // After a login the server is asked how the replays stand, as they may have changed meanwhile.
    // An exchange of 0 marks a session without the server's name.
    if (m_bLogged && session->OriginalAssetID.nBolsa != 0) {
      ReplayStatus(session->OriginalAssetID.nBolsa, session->nReplayID);
    }
    // States on the way to a login leave the status alone. Once it is unknown, ReplayClock stands
    // still.
    if (state == TConnectionState::csDisconnected) session->Status = TReplayStatus::repUnknown;
  }
  if (state == TConnectionState::csDisconnected) m_rsReplayStatus = TReplayStatus::repUnknown;
}

// Answers

// The server answers with a name of its own, which begins with the one that was asked for.
void TReplayManager::ReplayRequestResult(ReplayRequestResultRec request) {
  // PETR4+12 becomes PETR4; a name without a plus sign is taken whole.
  const std::string ticker = request.AssetID.strTicker.substr(0, request.AssetID.strTicker.find('+'));
  // Of two waiting sessions with the same ticker, the one requested first gets the answer.
  const auto found = std::ranges::find_if(m_lstAssets, [&](const TSession& session) {
    return !session->bActive && session->nReplayID == kNotAnswered &&
           session->TranslatedAssetID.strTicker == ticker;
  });
  if (found != m_lstAssets.end()) {
    if (request.bResult) {
      (*found)->OriginalAssetID = request.AssetID;
      (*found)->nReplayID = request.nReplayID;
      // Allows ConfigureReplayStartDate to set a new start, which it refuses while this is not 0.
      m_dtReplayStart = 0;
    } else {
      m_lstAssets.erase(found);
    }
    // Told after the session has its id, because the controller looks it up by that id for its
    // log.
    m_Controller->ReplayRequestResult(request);
  }
  PublishClock();
}

void TReplayManager::ReplayActionResult(const ReplayActionRequestResultRec& request) {
  ActiveReplayRec* const session = FindSession(request.nReplayID);
  if (!session) return;
  // An answer lifts the mark, so a replay whose stop was refused counts as active again. After a
  // granted stop the session is erased below.
  session->bHasToDelete = false;
  if (request.Action == TReplayAction::repGoTo) {
    // Refused jumps go there too, since the remembered start has to be cleared.
    ApplyGoTo(*session, request);
  } else if (request.bResult) {
    ApplyAction(*session, request);
  } else if (request.strMsg != kNoNextOffer && m_Controller->m_dtEnd > 0) {
    // Any other refusal puts the clock at the end, if one is known; a missing next offer leaves it
    // where it is.
    SetClock(m_Controller->m_dtEnd);
  }
  // Read before RemoveSession, which frees the session; the pointer must not be used after that.
  m_rsReplayStatus = session->Status;
  if (request.Action == TReplayAction::repStop && request.bResult) RemoveSession(request.nReplayID);
  m_Controller->ReplayActionResult(request);
  PublishClock();
}

void TReplayManager::ApplyAction(ActiveReplayRec& session, const ReplayActionRequestResultRec& request) {
  if (request.Action == TReplayAction::repPlay) {
    // The signal stays and the time of receipt is renewed, so the pause is not counted: stopped at
    // 10:00, the clock goes on from 10:00 even five minutes later.
    m_dtReplaySignalRcvd = SteadyNow();
    session.Status = TReplayStatus::resPlaying;
  } else if (request.Action == TReplayAction::repPause) {
    // Has to come before the change of status, because ReplayClock adds the time since the signal
    // just while the first session plays.
    m_dtReplaySignal = ReplayClock();
    session.Status = TReplayStatus::resPaused;
  } else if (request.Action == TReplayAction::repForward) {
    // What has passed is settled at the old speed first. After 10 seconds at 1 the signal moves
    // from 10:00:00 to 10:00:10, and the new speed counts from there.
    SetClock(ReplayClock());
    session.nSpeed = request.nSpeed;
  }
}

void TReplayManager::ApplyGoTo(ActiveReplayRec& session, const ReplayActionRequestResultRec& request) {
  if (!request.bResult) {
    session.dtGoToStart = 0;
    return;
  }
  const TAsset* const asset = GetMainAsset(session.TranslatedAssetID);
  if (asset && session.dtGoToStart > 0) {
    // True just for a bare date without a time that equals the day of the quote; the end is then
    // taken from the session's own date.
    const bool sameDay = request.dtDate == std::trunc(asset->Quote().Day().dtDate);
    session.dtGoToEnd = sameDay ? session.dtReplayDate : request.dtDate;
    IDataManager* const dataManager = g_DataManager;
    if (CompareDateTimeMs(session.dtGoToEnd, session.dtGoToStart) > 0) {
      if (dataManager) dataManager->UpdateAllDataSeries(session.TranslatedAssetID);
    } else {
      // A jump back, or to the same time, has no stretch to fill in, so both ends are cleared and
      // the progress is reported as complete.
      session.dtGoToStart = session.dtGoToEnd = 0;
      m_Controller->ReplayIntraProgress(session.nReplayID, 100);
    }
  }
  // The target passes the same tests as other signals, so it may leave the clock unchanged.
  NewReplaySignal(request.dtDate);
}

void TReplayManager::ReplayStatusResult(const ReplayStatusResultRec& status) {
  const auto found = std::ranges::find_if(
      m_lstAssets, [&](const TSession& session) { return session->nReplayID == status.nReplayID; });
  std::string line = "ReplayStatusResult : ReplayID=" + std::to_string(status.nReplayID) +
                     " Pos=" + std::to_string(found == m_lstAssets.end() ? -1 : found - m_lstAssets.begin()) +
                     " Status=" + ReplayStatusToString(status.Status) + " Controller=True";
  if (found != m_lstAssets.end()) {
    ActiveReplayRec& session = **found;
    // Noted before ApplyStatus overwrites the values, so the line shows the old status beside the
    // new one.
    line += " R.Active=" + BoolToText(session.bActive) + " R.Status=" + ReplayStatusToString(session.Status);
    if (status.Status != TReplayStatus::resNotAvailable) {
      ApplyStatus(session, status);
    } else {
      // After a stop from this side the replay has already been removed; this is for one that the
      // server ended by itself.
      if (!session.bHasToDelete) RemoveReplayFromKestro(session);
      // The reference session is no longer good after this call.
      RemoveSession(status.nReplayID);
    }
    m_rsReplayStatus = status.Status;
    m_Controller->ReplayStatusResult(status);
    PublishClock();
  }
  Log(line);
}

void TReplayManager::ApplyStatus(ActiveReplayRec& session, const ReplayStatusResultRec& status) {
  using enum TReplayStatus;
  // Guarded by bActive, so a repeated resOk does not enter the asset again.
  if (status.Status == resOk && !session.bActive) {
    session.bActive = true;
    // Goes first because it may change dtReplayDate, which the next two calls pass on.
    ConfigureReplayStartDate(session, status.dtStart);
    AddAssetToDB(session);
    SendKrellRequestReplay(session);
  } else if (status.Status == resPaused && status.dtStart != 0) {
    // The server names the time at which it paused, and that replaces the one worked out here.
    SetClock(status.dtStart);
    session.dtReplayDate = status.dtStart;
    m_Controller->UpdateClock();
  } else if (status.Status == resPaused && session.Status == resPlaying) {
    // Without a time from the server the clock is frozen at its own value, while session.Status
    // still says that it plays.
    m_dtReplaySignal = ReplayClock();
  } else if (status.Status == resPlaying && session.Status == resPaused) {
    m_dtReplaySignalRcvd = SteadyNow();
  }
  // Set last: the branches above compare with the old status, and ReplayClock depends on status
  // and speed.
  session.Status = status.Status;
  session.nSpeed = status.nSpeed;
}

// The replays that the server has confirmed go on.
void TReplayManager::ReplayRequestTimeout() {
  std::erase_if(m_lstAssets, [](const TSession& session) { return session->nReplayID == kNotAnswered; });
  // The controller hears of the failure just when no replay at all is left.
  if (m_lstAssets.empty()) m_Controller->ReplayStatusResult(TReplayStatus::resNotAvailable);
}

// The life of a replay in the program

std::optional<TDateTime> TReplayManager::QuoteTime(const ActiveReplayRec& session) {
  const TAsset* const asset = GetMainAsset(session.TranslatedAssetID);
  if (!asset) return std::nullopt;
  const TDateTime time = asset->Quote().Day().dtDate;
  // A quote at exactly midnight has no time of day, so the session's own date is used instead.
  return MillisecondsOfDay(time) != 0 ? time : session.dtReplayDate;
}

void TReplayManager::ConfigureReplayStartDate(ActiveReplayRec& session, TDateTime start) {
  // The replay that becomes active first sets the start for the group; a later one leaves it as it
  // is and is logged.
  if (m_dtReplayStart != 0) {
    return LogError(
        "TReplayManager.ConfigureReplayStartDate : a_ActiveReplay nil=False a_ReplayStatus nil=False "
        "m_dtReplayStart=" +
        DateTimeToStr(m_dtReplayStart));
  }
  // Replays of two assets as one take the start of the market session, not the time from the
  // server.
  if (start != 0 && !m_Controller->m_bCrossOrder) {
    SetClock(start);
    session.dtReplayDate = start;
  } else {
    StartClockAtSession(session);
  }
  // Copied after the clock is set. NewReplaySignal takes it as the lower limit for jumps back.
  m_dtReplayStart = m_dtReplaySignal;
  Log("ConfigureReplayStartDate : ReplayID=" + std::to_string(session.nReplayID) +
      " ReplayStartDate=" + DateTimeToStr(m_dtReplayStart));
}

void TReplayManager::StartClockAtSession(const ActiveReplayRec& session) {
  IDataLoader* const loader = g_DataLoader;
  TAsset* const asset = loader ? loader->GetAsset(session.RefAssetID, "TReplayManager") : nullptr;
  // Without an asset the signal keeps its value, but its time of receipt is renewed.
  SetClock(asset ? asset->GetMarketSession(session.dtReplayDate).dtStart : m_dtReplaySignal);
}

void TReplayManager::AddAssetToDB(const ActiveReplayRec& session) {
  LogPerformance("TReplayManager.AddAssetToDB (AddNewAsset): " + session.TranslatedAssetID.ToString(), 0,
                 PerformanceLogType::pltKestro, false, -1);
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddReplayAsset(session.TranslatedAssetID, session.RefAssetID, session.dtReplayDate);
  }
  // Called for its effect; the asset it returns is not needed here.
  if (IDataLoader* const loader = g_DataLoader) loader->GetAsset(session.TranslatedAssetID, "AddAssetToDB");
}

// The simulator has its orders filled by the replayed market.
void TReplayManager::SendKrellRequestReplay(const ActiveReplayRec& session) {
  LogRoteamento("TReplayManager.SendKrellRequestReplay: Start " + session.OriginalAssetID.ToString() + " | " +
                DateTimeToStr(session.dtReplayDate));
  IRoteamentoManager* const routing = Routing();
  IDataFeedManager* const dataFeed = g_DataFeeder;
  const auto request = routing ? routing->NewTestBrokerRequest() : std::nullopt;
  // Without routing, a request to fill or a data feed nothing is sent, and the log then has a
  // start line but no sent line.
  if (!request || !dataFeed) return;
  KrellRequestReplay(
      *dataFeed, {request->nBrokerID, request->nMessageID, session.OriginalAssetID, session.dtReplayDate});
  LogRoteamento("TReplayManager.SendKrellRequestReplay: Sent " + IdToStr(request->nBrokerID) + " | " +
                IdToStr(request->nMessageID));
}

// The session itself stays until the server has confirmed its end.
void TReplayManager::RemoveReplayFromKestro(ActiveReplayRec& session) {
  session.bHasToDelete = true;
  IDataLoader* const loader = g_DataLoader;
  // Once one asset has been accepted, the test refuses the rest, so the loader returns at most
  // one.
  bool isFound = false;  // one is enough
  const auto survives = [&](const TAssetIdentifier& id) {
    if (isFound) return false;
    // Neither the replay that goes nor an asset on a replay exchange will do.
    return isFound = id != session.TranslatedAssetID && !g_ExchangeManager.load()->IsReplay(id.nBolsa);
  };
  std::vector<TAssetIdentifier> survivors;
  if (loader) survivors = loader->GetAssetIDs(survives);
  // Makes sure that front() below has an element to return.
  if (survivors.empty()) survivors.push_back(TAssetIdentifier::Empty());
  Log("RemoveReplayFromKestro : Removing from forms with survivor=" + survivors.front().ToString() +
      " ReplayAssetID=" + session.TranslatedAssetID.ToString());
  if (loader) loader->ReleasePending();
  Log("RemoveReplayFromKestro : Removed");
}

void TReplayManager::RemoveSession(int32_t nReplayID) {
  std::erase_if(m_lstAssets, [&](const TSession& session) {
    if (session->nReplayID != nReplayID) return false;
    // Done before the session is freed, since the translation is looked up by its two ids.
    ForgetTranslation(*session);
    return true;
  });
}

}  // namespace kestro
