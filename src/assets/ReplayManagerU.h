#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assets/ReplayControllerU.h"
#include "assets/ReplayListsU.h"
#include "marketdata/IReplayManager.h"
#include "net/NetInterfaces.h"
#include "net/RequestHandlers.h"
#include "platform/Thread.h"
#include "records/ReplayRecords.h"

namespace kestro {

// Knows which past sessions are being replayed, how far they are and how fast they go. The replay server has
// a name of its own for each asset; the rest of the program only sees the asset that it asked for.
//
// Lives on the connector thread. The replay connection posts its results to the window.
class TReplayManager final : public IReplayManager, public IServerConnectionNotifiable {
 public:
  TReplayManager();
  ~TReplayManager();
  TReplayManager(const TReplayManager&) = delete;
  TReplayManager& operator=(const TReplayManager&) = delete;

  // Replays the asset from that day on; the session of the other asset says at what time it begins.
  void ReplayRequest(const TAssetIdentifier& AssetID, const TAssetIdentifier& RefAssetID, TDateTime dtDate);
  // False, with a text for the user, when the server is not asked.
  bool ReplayAction(int32_t nReplayID, TReplayAction Action, int32_t nSpeed, TDateTime dtDate,
                    std::string& strMessage, int32_t nAgentID = -1);
  void ReplayStatus(uint8_t nBolsa, int32_t nReplayID);
  void ClearlstAssets();  // forgets them all

  bool HasActiveReplay() const override;
  bool HasActiveReplay(const TAssetIdentifier& AssetID, bool bFromRef) const override;
  std::optional<TDateTime> GetReplayDate(const TAssetIdentifier& AssetID) const;
  const ActiveReplayRec* GetReplay(int32_t nReplayID) const;
  TDateTime ReplayStartDate() const { return m_dtReplayStart; }  // 0 until the server has said it
  TDateTime ReplayClock() const;                                 // 0 without a replay
  // How much faster than real time: codes below 0 are tenths, -5 is 0.5.
  static double CalcRealSpeed(int32_t nSpeed) { return nSpeed < 0 ? (nSpeed + 10) / 10.0 : nSpeed; }
  // The time of a replayed trade, by which the clock is set when it has gone astray.
  void NewReplaySignal(TDateTime dtDate) override;

  TReplayController& Controller() { return *m_Controller; }
  TReplayLists& Lists() { return m_Lists; }
  TReplayRecentAgents& RecentAgents() { return m_RecentAgents; }

  // ---- The room in which others follow the same replay
  struct TRoom {
    std::string strName;
    std::string strID;
    uint8_t nExchange = 'U';
    bool bClient = false;  // this program follows the room's replays
    bool bAdded = false;   // a request for a room was granted
    std::vector<ReplayRoomListItem> lstRooms;
    std::vector<ReplayRoomClientItem> lstClients;
    std::vector<ReplayRoomAssetItem> lstAssets;
  };
  const TRoom& Room() const { return m_Room; }
  void SetReplayRoomExchange(uint8_t value) { m_Room.nExchange = value; }

  bool m_bCrossOrderFail = false;

 private:
  using TSession = std::unique_ptr<ActiveReplayRec>;

  static constexpr int32_t kNotAnswered = -1;  // the id of a replay that was just asked for

  void AddResults();
  void ProcessMessage(platform::Message& message);
  void ServerConnectionChange(TConnectionState state, int32_t clientIndex,
                              BrevantiServiceType service) override;

  void ReplayRequestResult(ReplayRequestResultRec request);
  void ReplayActionResult(const ReplayActionRequestResultRec& request);
  void ApplyAction(ActiveReplayRec& session, const ReplayActionRequestResultRec& request);
  void ApplyGoTo(ActiveReplayRec& session, const ReplayActionRequestResultRec& request);
  void ReplayStatusResult(const ReplayStatusResultRec& status);
  void ApplyStatus(ActiveReplayRec& session, const ReplayStatusResultRec& status);
  void ReplayRequestTimeout();

  void ConfigureReplayStartDate(ActiveReplayRec& session, TDateTime start);
  void StartClockAtSession(const ActiveReplayRec& session);
  void AddAssetToDB(const ActiveReplayRec& session);
  void SendKrellRequestReplay(const ActiveReplayRec& session);
  void RemoveReplayFromKestro(ActiveReplayRec& session);
  void RemoveSession(int32_t nReplayID);  // with its translation
  ActiveReplayRec* FindSession(int32_t nReplayID);
  // Where the replay of the asset is; nothing when nobody holds it.
  static std::optional<TDateTime> QuoteTime(const ActiveReplayRec& session);
  void SetClock(TDateTime signal);  // the replay is there now
  void PublishClock();

  void ReplayRoomRequestResult(const ReplayRoomRequestResultRec& result);
  void ReplayRoomActionResult(const ReplayRoomActionResultRec& result);
  void ReplayRoomStatusResult(const ReplayRoomStatusResultRec& status);
  void ReplayRoomAssetListResult(std::vector<ReplayRoomAssetItem> lstList);
  void UpdateRoomAsset(ReplayRoomAssetItem& item);
  void AddRoomSession(const ReplayRoomAssetItem& item);
  void TellRoomStatus(const ActiveReplayRec& session, int32_t nProgress);
  bool FetchAfterGoTo(ActiveReplayRec& session);
  void CheckRoomGoTo();

  std::vector<TSession> m_lstAssets;  // in the order of their requests; the first gives the clock
  bool m_bLogged = false;             // the replay connection
  TReplayStatus m_rsReplayStatus = TReplayStatus::repUnknown;
  TDateTime m_dtReplaySignal = 0;      // where the replay was,
  TDateTime m_dtReplaySignalRcvd = 0;  // and when that was said
  TDateTime m_dtReplayStart = 0;
  TRoom m_Room;
  TRequestHandlers m_Results;
  TReplayLists m_Lists;
  TReplayRecentAgents m_RecentAgents;
  std::unique_ptr<TReplayController> m_Controller;
  std::optional<platform::Window> m_Window;
};

void CreateReplayManager();
void DestroyReplayManager();

}  // namespace kestro
