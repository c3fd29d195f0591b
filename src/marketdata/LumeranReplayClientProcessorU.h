#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/KestroTimerU.h"
#include "marketdata/LumeranClientRTProcessorU.h"
#include "records/LumeranRequestRecords.h"
#include "records/ReplayRecords.h"

namespace kestro {

// The protocol of the replay server: that of market data, with requests for past sessions and commands to
// them. What is answered goes to the replay manager.
class TLumeranReplayClientProcessor final : public TLumeranClientRTProcessor {
 public:
  explicit TLumeranReplayClientProcessor(TCustomLumeranClient& AOwner);

  void ReplayRequest(const TAssetIdentifier& AssetID, TDateTime dtDate);  // waits for the login if need be
  // These are dropped while the server cannot be told.
  void ReplayAction(const ReplayActionRequestRec& Req);
  void ReplayStatus(uint8_t nBolsa, int32_t nReplayID);
  void ReplayRoomRequest(std::string_view strRoomName, uint8_t nExchange);
  void ReplayRoomAction(const ReplayRoomActionRequestRec& Request);
  // Two assets are asked for and replayed as one. Ends the wait for earlier requests.
  void SetIsCrossOrder(bool value);
  void SetReplayClock(const TReplayClockRec& clock);
  // The next request logs in with it.
  void KeepTokenForNextRequest(const TSecretText& strToken);

  void ExecuteCreate() override;
  void ExecuteDestroy() override;
  void StartDataRequest() override;

 private:
  struct TWaitingRequest {
    TAssetIdentifier OriginalAssetID;    // as the server calls it, once it has answered
    TAssetIdentifier TranslatedAssetID;  // as it was asked for
    int32_t nReplayID = -1;
  };

  void ProcessMessage(std::string_view frame, uint8_t id) override;
  std::string_view GetHandlerName(uint8_t id) const override;
  void FreeHistoricLists() override;
  // There are no checksums of replays.
  void DataSerieChecksumRequest(const kestro::DataSerieChecksumRequest&) override {}

  void ProcessReplayRequest(TProtocolFieldDecoder& fields);
  void ProcessReplayAction(TProtocolFieldDecoder& fields);
  void ProcessReplayStatus(TProtocolFieldDecoder& fields);
  void ProcessExchangeInfo(TProtocolFieldDecoder& fields);
  void ProcessReplayRoom(TProtocolFieldDecoder& fields);
  void SettleRequest(const ReplayStatusResultRec& status);
  void UpdateRequestTimer(TReplayStatus status);
  void OnRequestReplayClock();
  void StopRequestTimer();

  TKestroTimer m_tmrRequest;
  std::vector<TReplayRequestParam> m_lstPendingRequest;  // for the next login
  std::vector<TWaitingRequest> m_lstWaitingRequest;      // sent, and neither confirmed nor refused yet
  bool m_bIsCrossOrder = false;
  int32_t m_nAssets = 0;  // confirmed of a pair
  bool m_bHasUnusedToken = false;
  bool m_bFirstServerExchange = true;
  // Lists that come in parts
  std::vector<ReplayRoomListItem> m_lstRcvdReplayRoomList;
  std::vector<ReplayRoomClientItem> m_lstRcvdReplayRoomClientList;
  std::vector<ReplayRoomAssetItem> m_lstRcvdReplayRoomAssetList;
};

}  // namespace kestro
