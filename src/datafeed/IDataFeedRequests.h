#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "net/ClientDataTypesU.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

class TCustomLumeranClient;

// A request for market data, as logs name it and the queue of waiting requests tells it from others.
struct TServerRequest {
  std::string_view strName;  // of the operation, a literal: "SubscribeBook"
  uint8_t nExchange = ' ';   // whose client serves it; a blank: any client without replays
  TAssetIdentifier AssetID = TAssetIdentifier::Empty();
  std::string strParameters = {};        // the others: "StartDate=... EndDate=..."
  std::function<void()> evRefused = {};  // no server serves the exchange, or none of the login does
};

// The roads to the servers, which the operations of the other families take.
class IDataFeedRequests {
 public:
  using TLumeranCall = std::function<void(TCustomLumeranClient&)>;

  // For requests that want market data. Waits until the servers of the exchange are known, and makes the
  // client that serves it when there is none. Dropped, with a line in the log, when no server serves the
  // exchange. The call runs on the thread of the caller or, after a wait, on the connector thread; it only
  // hands the request to the client.
  virtual void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) = 0;
  // For requests that stop or refresh something: neither waits nor makes a client.
  virtual void TellLumeran(const TServerRequest& request, const TLumeranCall& call) = 0;
  // Takes back the requests that still wait and are the same, as far as the parameters go that are given
  // here; false when there are none.
  virtual bool CancelPendingRequest(const TServerRequest& request) = 0;
  virtual void TellAllLumerans(const TLumeranCall& call) = 0;
  virtual TServerExchangeRec GetExchange(uint8_t a_nExchange) const = 0;  // as the user's login has it

  virtual void TellInfo(platform::Message request) = 0;
  virtual TConnectionState GetInfoState() const = 0;

  // False when no routing client will read it, which frees it.
  virtual bool TellKrell(platform::Message request) = 0;
  virtual bool HasKrellClient() const = 0;

  template <class T>
  void TellInfo(uint32_t message, T record) {
    TellInfo(MessageWith(message, std::make_unique<T>(std::move(record))));
  }
  void TellInfo(uint32_t message) { TellInfo(platform::Message{.id = message}); }
  template <class T>
  bool TellKrell(uint32_t message, T record) {
    return TellKrell(MessageWith(message, std::make_unique<T>(std::move(record))));
  }
  bool TellKrell(uint32_t message) { return TellKrell(platform::Message{.id = message}); }

 protected:
  ~IDataFeedRequests() = default;
};

// A request that is one record under one message number. It stands beside the subsystem that makes it, as a
// function of the data feed and the record:
//
//   KESTRO_TO_KRELL(RoteamentoSendOrderCancel, KrellOrderCancelRec, WM_KRELL_ORDER_CANCEL)
//   RoteamentoSendOrderCancel(*dataFeed, {.nBrokerID = broker});
//
// A template, so that only those who call it need the record, which the first of these declares.
#define KESTRO_TO_KRELL(Operation, Record, message)                          \
  struct Record;                                                             \
  template <class T = Record>                                                \
  void Operation(IDataFeedRequests& feed, std::type_identity_t<T> request) { \
    feed.TellKrell(message, std::move(request));                             \
  }
#define KESTRO_TO_INFO(Operation, Record, message)                           \
  template <class T = Record>                                                \
  void Operation(IDataFeedRequests& feed, std::type_identity_t<T> request) { \
    feed.TellInfo(message, std::move(request));                              \
  }

}  // namespace kestro
