#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"

namespace kestro {

class TCustomLumeranClient;

// A request for market data, as logs name it and the queue of waiting requests tells it from others.
struct TServerRequest {
  std::string_view strName;  // of the operation, a literal: "SubscribeBook"
  uint8_t nExchange = ' ';   // whose client serves it; a blank: any client without replays
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  std::string strParameters = {};  // the others: "StartDate=... EndDate=..."

  bool operator==(const TServerRequest&) const = default;
};

// The roads that all requests for market data take. The call runs on the thread of the caller or, after a
// wait, on the connector thread; it only hands the request to the client.
class IDataFeedRequests {
 public:
  using TLumeranCall = std::function<void(TCustomLumeranClient&)>;

  // For requests that want data. Waits until the servers of the exchange are known, and makes the client that
  // serves it when there is none. Dropped, with a line in the log, when no server serves the exchange.
  virtual void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) = 0;
  // For requests that stop or refresh something: neither waits nor makes a client.
  virtual void TellLumeran(const TServerRequest& request, const TLumeranCall& call) = 0;
  // Takes back a request that still waits; false when it does not.
  virtual bool CancelPendingRequest(const TServerRequest& request) = 0;
  virtual void TellAllLumerans(const TLumeranCall& call) = 0;

 protected:
  ~IDataFeedRequests() = default;
};

}  // namespace kestro
