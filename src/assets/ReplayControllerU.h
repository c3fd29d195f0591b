#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/KestroTimerU.h"
#include "records/ReplayRecords.h"

namespace kestro {

class TReplayManager;

// How the replays go that the user started together: their speed, their time and which days can be replayed.
// Lives on the connector thread, with the replay manager.
class TReplayController final {
 public:
  explicit TReplayController(TReplayManager& manager);
  ~TReplayController();
  TReplayController(const TReplayController&) = delete;
  TReplayController& operator=(const TReplayController&) = delete;

  void AddAsset(const TAssetIdentifier& AssetID) { m_lstAssetIDs.push_back(AssetID); }  // asked for
  void ResetOnlyAsset();                 // the first one alone stays
  void SetStartDate(TDateTime dtStart);  // the whole day
  bool Stop();                           // false when a replay could not be told
  void UpdateClock();

  TDateTime GetCurrentTime();
  bool GetReplayActive() const;
  std::string GetSpeedString() const;
  std::string GetAssetIDsReplay() const;  // "PETR4+12_85_0, VALE3+13_85_0"
  TAssetIdentifier GetAssetID() const;    // the first one
  uint32_t GetClockInterval() const;      // milliseconds
  TReplayStatus Status() const { return m_rsStatus; }
  int32_t Availability() const { return m_nAvailability; }
  const TKestroTimer& Clock() const { return m_tmrClock; }

  // What the servers answered
  void ReplayRequestResult(const ReplayRequestResultRec& request);
  void ReplayActionResult(const ReplayActionRequestResultRec& request);
  void ReplayStatusResult(const ReplayStatusResultRec& status);
  void ReplayStatusResult(TReplayStatus status) { m_rsStatus = status; }
  void ReplayIntraProgress(int32_t nReplayID, int32_t nProgress);
  void ReplayDaysAvailableResult(const DaysRequestResultRec& Days);
  void ReplayRoomAssetResult(const ActiveReplayRec& Replay);

  bool m_bCrossOrder = false;      // two assets are replayed as one
  bool m_bMultipleAssets = false;  // several at once
  TDateTime m_dtStart, m_dtEnd = 0;

 private:
  struct TReplayReqFail {
    TAssetIdentifier AssetID;
    int32_t nID = 0;
  };

  bool Follows(int32_t nReplayID) const;
  std::string ReplayText(int32_t nReplayID) const;
  void RunClock();

  TReplayManager& m_Manager;
  std::vector<int32_t> m_lstReplayIDs;  // in the order of the answers
  std::vector<TAssetIdentifier> m_lstAssetIDs;
  std::vector<TReplayReqFail> m_lstFailedReqs;
  int32_t m_nSpeed = 1;
  int32_t m_nProgress = 0;
  int32_t m_nAvailability = -1;  // a bit for each day on which all assets can be replayed
  TDateTime m_dtCurrent = 0;
  TReplayStatus m_rsStatus = TReplayStatus::repUnknown;
  std::string m_strMessage;  // of the last answer
  TKestroTimer m_tmrClock;
};

}  // namespace kestro
