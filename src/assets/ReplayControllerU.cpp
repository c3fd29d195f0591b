/*
 * Keeps one speed, one status, one time and one clock timer for a group of replays. Assets are
 * added first; the ids in the answers to their requests then decide which later results count for
 * the group, and results with other ids are logged or dropped. The sessions stay with the manager,
 * which is asked for them by id and brings its own state up to date before it hands a result on.
 * Stop goes the other way and sends an action through the manager for the ids in the list.
 */
#include "assets/ReplayControllerU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "assets/ReplayManagerU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "reference/QuorvUtils.h"

namespace kestro {
namespace {

void Log(std::string_view text) {
  LogPerformance("TReplayController." + std::string(text), 0, PerformanceLogType::pltKestro);
}

// A paused replay counts as running too; just a missing status and one that says not available do
// not.
bool IsRunning(TReplayStatus status) {
  return status != TReplayStatus::resNotAvailable && status != TReplayStatus::repUnknown;
}

}  // namespace

// The time of day is cut off before the step back by one working day, so the start is a whole day.
TReplayController::TReplayController(TReplayManager& manager)
    : m_dtStart(IncWorkingDays('B', std::trunc(GetSynchronizedNow()), -1)),
      m_Manager(manager),
      m_tmrClock(
          "TReplayController.m_tmrClock", 800, [this] { UpdateClock(); }, false) {}

// Stop calls into the manager, so the controller has to go while the manager's sessions still
// exist.
TReplayController::~TReplayController() { Stop(); }

void TReplayController::ResetOnlyAsset() {
  m_bCrossOrder = m_bMultipleAssets = false;
  if (m_lstAssetIDs.size() > 1) m_lstAssetIDs.resize(1);
}

void TReplayController::SetStartDate(TDateTime dtStart) { m_dtStart = std::trunc(dtStart); }
void TReplayController::UpdateClock() { m_dtCurrent = GetSynchronizedNow(true); }

TDateTime TReplayController::GetCurrentTime() {
  // Outside a run the start is returned, and m_dtCurrent goes back to it as well.
  m_dtCurrent = IsRunning(m_rsStatus) ? GetSynchronizedNow(true) : m_dtStart;
  return m_dtCurrent;
}

bool TReplayController::GetReplayActive() const {
  // Ids stay in the list after their replay has ended, so the manager is asked whether the session
  // still exists.
  return std::ranges::any_of(m_lstReplayIDs,
                             [this](int32_t id) { return id != -1 && m_Manager.GetReplay(id); });
}

std::string TReplayController::GetSpeedString() const {
  if (m_nSpeed >= 0) return std::to_string(m_nSpeed);
  // Negative speeds are codes that CalcRealSpeed turns into a factor; a factor of 0.5 is shown as
  // 0,5.
  std::string text = InvariantFloatToStrF(TReplayManager::CalcRealSpeed(m_nSpeed), 1);
  std::ranges::replace(text, '.', ',');
  return text;
}

std::string TReplayController::GetAssetIDsReplay() const {
  std::string text;
  for (const int32_t id : m_lstReplayIDs) text += (text.empty() ? "" : ", ") + ReplayText(id);
  return text;
}

TAssetIdentifier TReplayController::GetAssetID() const {
  return m_lstAssetIDs.empty() ? TAssetIdentifier::Empty() : m_lstAssetIDs.front();
}

uint32_t TReplayController::GetClockInterval() const {
  constexpr double kInterval = 800, kLongest = 1500;
  const double speed = TReplayManager::CalcRealSpeed(m_nSpeed);
  // A factor of 2 gives 400 ms; 0.5 would give 1600 and is held at 1500. A factor of 0 or less
  // takes the longest interval, which also keeps zero out of the division.
  return speed > 0 ? static_cast<uint32_t>(std::min(std::nearbyint(kInterval / speed), kLongest))
                   : static_cast<uint32_t>(kLongest);
}

void TReplayController::RunClock() {
  // The interval is worked out from m_nSpeed, so a new speed has to be stored before this call.
  m_tmrClock.SetInterval(GetClockInterval());
  m_tmrClock.SetEnabled(true);
}

bool TReplayController::Follows(int32_t nReplayID) const {
  return std::ranges::find(m_lstReplayIDs, nReplayID) != m_lstReplayIDs.end();
}

std::string TReplayController::ReplayText(int32_t nReplayID) const {
  const ActiveReplayRec* const replay = m_Manager.GetReplay(nReplayID);
  if (!replay) return "";
  const TAssetIdentifier& asset = replay->TranslatedAssetID;
  return asset.strTicker + "+" + std::to_string(nReplayID) + "_" + std::to_string(asset.nBolsa) + "_" +
         std::to_string(asset.ftFeed);
}

// Answers

void TReplayController::ReplayRequestResult(const ReplayRequestResultRec& request) {
  // A failed request adds its id too, since the length of this list tells how many answers have
  // come.
  m_lstReplayIDs.push_back(request.nReplayID);
  m_dtCurrent = m_dtStart;
  m_nSpeed = 1;
  m_strMessage = request.strMsg;
  if (!request.bResult) m_lstFailedReqs.push_back({request.AssetID, request.nReplayID});
  // With three assets and the second refused, the third answer makes 3 >= 3; the refused id is
  // then taken out and two remain.
  if (m_lstReplayIDs.size() >= m_lstAssetIDs.size() && !m_lstFailedReqs.empty()) {  // all are answered
    std::string failed;
    for (const TReplayReqFail& fail : std::exchange(m_lstFailedReqs, {})) {
      failed += " " + fail.AssetID.ToString();
      // One entry goes for each failure, so two failures with the same id remove two entries.
      const auto found = std::ranges::find(m_lstReplayIDs, fail.nID);
      if (found != m_lstReplayIDs.end()) m_lstReplayIDs.erase(found);
    }
    LogError("TReplayController.ReplayRequestResult: Failed to request some assets: " + failed);
  }
  const std::string last = m_lstReplayIDs.empty() ? "" : ReplayText(m_lstReplayIDs.back());
  Log(std::string("ReplayRequestResult : ") + (request.bResult ? "Success : " : "Failed  : ") + last);
}

void TReplayController::ReplayActionResult(const ReplayActionRequestResultRec& request) {
  using enum TReplayAction;
  const std::string action = ReplayActionToString(request.Action);
  if (!Follows(request.nReplayID)) {
    return Log("ReplayActionResult : NotFound: " + std::to_string(request.nReplayID) + " in " +
               GetAssetIDsReplay() + " : " + action);
  }
  const std::string text = ReplayText(request.nReplayID) + " : " + action;
  if (!request.bResult) return Log("ReplayActionResult : Failed  : " + text);
  m_strMessage = request.strMsg;
  // Stands before the switch because RunClock needs the new speed.
  if (request.Action == repForward) m_nSpeed = request.nSpeed;
  switch (request.Action) {
    case repPlay:
    case repForward:
      RunClock();
      m_rsStatus = TReplayStatus::resPlaying;
      break;
    case repStop:
      // The status keeps its value here; an answer about the status may change it later.
      m_tmrClock.SetEnabled(false);
      break;
    case repGoTo:
      m_tmrClock.SetEnabled(false);
      m_rsStatus = TReplayStatus::resOk;
      break;
    case repPause:
    // A step to the next trade or offer ends in a pause, so the clock stands still after it.
    case repNextTrade:
    case repNextOffer:
    case repNextOfferBuy:
    case repNextOfferSell:
      m_tmrClock.SetEnabled(false);
      m_rsStatus = TReplayStatus::resPaused;
      break;
    default:
      break;
  }
  Log("ReplayActionResult : Success :  (View not assigned) " + text);
}

void TReplayController::ReplayStatusResult(const ReplayStatusResultRec& status) {
  using enum TReplayStatus;
  const std::string text = ReplayStatusToString(status.Status);
  if (!Follows(status.nReplayID)) {
    return Log("ReplayStatusResult : NotFound: " + std::to_string(status.nReplayID) + " in " +
               GetAssetIDsReplay() + " : " + text);
  }
  m_nProgress = status.nProgress;
  m_nSpeed = status.nSpeed;
  m_rsStatus = status.Status;
  if (m_rsStatus == resOk) {
    // The manager has already handled this status and may have set a start with a time of day. 0
    // means that it has none, and the chosen day stays.
    if (m_Manager.ReplayStartDate() != 0) m_dtStart = m_Manager.ReplayStartDate();
    m_dtCurrent = m_dtStart;
  } else if (m_rsStatus == resPaused || m_rsStatus == resWaitingGoTo) {
    m_tmrClock.SetEnabled(false);
  } else if (m_rsStatus == resPlaying) {
    RunClock();
  }
  if (m_rsStatus != resWaitingGoTo) {
    Log("ReplayStatusResult : Success :  (View not assigned) " + ReplayText(status.nReplayID) + " : " + text);
  }
}

void TReplayController::ReplayIntraProgress(int32_t nReplayID, int32_t nProgress) {
  if (!Follows(nReplayID)) return;
  m_nProgress = nProgress;
  m_tmrClock.SetInterval(GetClockInterval());
  // Progress switches the clock on in every state but paused, even if it was off before.
  m_tmrClock.SetEnabled(m_rsStatus != TReplayStatus::resPaused);
}

void TReplayController::ReplayDaysAvailableResult(const DaysRequestResultRec& Days) {
  // The mask starts with all bits set, so answers can just clear days: 0111 and then 0101 leave
  // 0101.
  m_nAvailability &= Days.nResult;
}

void TReplayController::ReplayRoomAssetResult(const ActiveReplayRec& Replay) {
  // The id is followed although no asset was added for it here.
  m_lstReplayIDs.push_back(Replay.nReplayID);
  m_nSpeed = 1;
  m_dtCurrent = m_dtStart;
}

bool TReplayController::Stop() {
  bool stopped = true;
  if (IsRunning(m_rsStatus)) {
    for (const int32_t id : m_lstReplayIDs) {
      // The call stands before && so that the remaining replays are told even after one could not
      // be.
      stopped = m_Manager.ReplayAction(id, TReplayAction::repStop, 1, 0, m_strMessage) && stopped;
    }
  }
  if (stopped) m_dtCurrent = m_dtStart;
  Log("Stop : " + GetAssetIDsReplay() + " Status : " + ReplayStatusToString(m_rsStatus));
  // ClearlstAssets resets this flag and drops the sessions without waiting for the server, so the
  // status is set to unknown here as well.
  if (m_Manager.m_bCrossOrderFail) {
    if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->ReplayParams(GetAssetID().nBolsa, false);
    m_Manager.ClearlstAssets();
    m_rsStatus = TReplayStatus::repUnknown;
  }
  return stopped;
}

}  // namespace kestro
