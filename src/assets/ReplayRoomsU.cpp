// Replay rooms: several programs follow one replay, and a guest mirrors the room's assets as its own.
#include <algorithm>

#include "assets/AssetU.h"
#include "assets/ReplayManagerU.h"
#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "marketdata/LumeranManagerU.h"

namespace kestro {
namespace {

// Progress of an asset in the room: up to 99 while the room jumps in time, 100 afterwards. When the jump has
// just ended, its trades are still to be fetched.
constexpr int32_t kDone = 100, kToFetch = 101;

bool IsIn(const std::vector<ReplayRoomAssetItem>& items, int32_t replayID) {
  return std::ranges::find(items, replayID, &ReplayRoomAssetItem::nReplayID) != items.end();
}

}  // namespace

// A refusal clears only the name and ID; bClient and the mirrored sessions stay as they were.
void TReplayManager::ReplayRoomRequestResult(const ReplayRoomRequestResultRec& result) {
  if (result.bResult) {
    m_Room.strID = result.strID;
    m_Room.bClient = m_Room.bAdded = true;
  } else {
    m_Room.strName.clear();
    m_Room.strID.clear();
  }
}

void TReplayManager::ReplayRoomActionResult(const ReplayRoomActionResultRec& result) {
  if (!result.bResult) return;
  if (result.Action == TReplayRoomAction::EnterRoom) {
    m_Room.strID = result.strRoomID;
    m_Room.bClient = true;
  } else if (result.Action == TReplayRoomAction::ExitRoom ||
             result.Action == TReplayRoomAction::DestroyRoom) {
    // The empty list removes the mirrored sessions, which happens only while bClient is still set.
    ReplayRoomAssetListResult({});
    m_Room.strName.clear();
    m_Room.strID.clear();
  }
}

void TReplayManager::ReplayRoomStatusResult(const ReplayRoomStatusResultRec& status) {
  m_Room.strName = status.strRoomName;
  m_Room.strID = status.strRoomID;
  // Must run before bClient takes its new value: if the status that ends the room also carries
  // false, setting that first would make the list function return before it removes the sessions.
  if (m_Room.strID.empty()) ReplayRoomAssetListResult({});
  m_Room.bClient = status.bClient;
}

void TReplayManager::ReplayRoomAssetListResult(std::vector<ReplayRoomAssetItem> lstList) {
  for (ReplayRoomAssetItem& item : lstList) {
    const auto before = std::ranges::find(m_Room.lstAssets, item.nReplayID, &ReplayRoomAssetItem::nReplayID);
    // A pending fetch outlives a new list: if the room now says 100 for an asset that still waits
    // at 101, it goes back to 101 until a fetch succeeds or the next trade settles it.
    if (before != m_Room.lstAssets.end() && before->nProgress == kToFetch) item.nProgress = kToFetch;
  }
  // Collected while the old list still exists, since the move below replaces it.
  std::vector<int32_t> left;
  for (const ReplayRoomAssetItem& item : m_Room.lstAssets) {
    if (!IsIn(lstList, item.nReplayID)) left.push_back(item.nReplayID);
  }
  m_Room.lstAssets = std::move(lstList);
  // Without bClient the list is only stored; no session is added, changed or removed.
  if (!m_Room.bClient) return;
  for (ReplayRoomAssetItem& item : m_Room.lstAssets) UpdateRoomAsset(item);
  for (const int32_t replayID : left) RemoveSession(replayID);
}

void TReplayManager::UpdateRoomAsset(ReplayRoomAssetItem& item) {
  ActiveReplayRec* const session = FindSession(item.nReplayID);
  if (!session) return AddRoomSession(item);
  session->Status = item.Status;
  session->nSpeed = item.nSpeed;
  TellRoomStatus(*session, item.nProgress);
  // The first progress of a jump notes where the asset was, and later ones leave that alone: 20
  // sets the start, 60 does not move it. Without a quote the start stays 0 and the next progress
  // tries again.
  if (item.nProgress >= 1 && item.nProgress < kDone && session->dtGoToStart == 0) {
    session->dtGoToStart = QuoteTime(*session).value_or(0);
  } else if (item.nProgress == kToFetch && FetchAfterGoTo(*session)) {
    item.nProgress = kDone;
  }
}

void TReplayManager::AddRoomSession(const ReplayRoomAssetItem& item) {
  auto session = std::make_unique<ActiveReplayRec>();
  // Copies just the TReplayAsset part of the item; the session's other fields are set separately.
  static_cast<TReplayAsset&>(*session) = item;
  session->bActive = true;
  if (TLumeranManager* const manager = g_LumeranManager) {
    manager->AddAssetIDTranslation(item.OriginalAssetID, item.TranslatedAssetID, item.nReplayID, nullptr);
  }
  m_lstAssets.push_back(std::move(session));
  const ActiveReplayRec& added = *m_lstAssets.back();
  // Comes before the data request, which passes ReplayClock().
  StartClockAtSession(added);
  AddAssetToDB(added);
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->RequestAllDataSeries(added.TranslatedAssetID, ReplayClock(), 0);
  }
  PublishClock();
  m_Controller->ReplayRoomAssetResult(added);
  TellRoomStatus(added, item.nProgress);
}

void TReplayManager::TellRoomStatus(const ActiveReplayRec& session, int32_t nProgress) {
  m_Controller->ReplayStatusResult(ReplayStatusResultRec{.nExchange = session.TranslatedAssetID.nBolsa,
                                                         .nReplayID = session.nReplayID,
                                                         .Status = session.Status,
                                                         .nProgress = nProgress,
                                                         .nSpeed = session.nSpeed});
}

// Fetches what lies between the begin and the end of a jump. False while no trade has come from there.
bool TReplayManager::FetchAfterGoTo(ActiveReplayRec& session) {
  if (session.dtGoToStart == 0) return true;
  session.dtGoToEnd = QuoteTime(session).value_or(0);
  // A quote still at the start, or before it after a jump back, leaves nothing to fetch: from
  // 10:00 to 10:00 or 9:30 is false, to 10:30 asks for the series from 10:00. The start is kept on
  // false, so a later call can try again.
  if (CompareDateTimeMs(session.dtGoToEnd, session.dtGoToStart) <= 0) return false;
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->RequestAllDataSeries(session.TranslatedAssetID, session.dtGoToStart, 0);
  }
  session.dtGoToStart = session.dtGoToEnd = 0;
  return true;
}

// A trade has come: the jumps that were waiting for one are over.
void TReplayManager::CheckRoomGoTo() {
  for (ReplayRoomAssetItem& item : m_Room.lstAssets) {
    if (item.nProgress != kToFetch) continue;
    // Marked before the attempt, so a waiting jump gets one try here, whatever comes of it.
    item.nProgress = kDone;
    ActiveReplayRec* const session = FindSession(item.nReplayID);
    if (!session || FetchAfterGoTo(*session)) continue;
    // No later time even now, as after a jump back: the start is dropped so that the next jump
    // notes its own, and the controller hears that this one is done.
    session->dtGoToStart = session->dtGoToEnd = 0;
    m_Controller->ReplayIntraProgress(item.nReplayID, kDone);
  }
}

}  // namespace kestro
