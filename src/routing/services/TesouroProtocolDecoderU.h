#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "records/AccountRecords.h"
#include "records/BackOfficeRecords.h"
#include "routing/client/KrellServiceDecoderU.h"

namespace kestro {

class TKrellClientProcessor;
struct TransactionTitleRec;

// Government bonds, on the connection to the routing server.
class TTesouroProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames and treasury orders from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TTesouroProtocolDecoder(IKrellSession& session) : TKrellServiceDecoder(session) {}

  void ProcessMessage(std::string_view frame) override;
  void Disconnect() override { m_dctBrokers.clear(); }

 private:
  // Lists until their end is announced.
  struct BrokerDecodingRec {
    std::vector<TesouroMarketRec> lstMarkets;
    std::vector<TesouroTitleRec> lstTitles;
    std::unordered_map<std::string, std::vector<TesouroUserOrderRec>> dctOrders;  // by account
  };

  static void SendOrder(IKrellSession& session, const TransactionTitleRec& order);
  void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) override;
  void ProcessMarket(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessTitle(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessUserOrder(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessListEnd(TBrokerID nBrokerID, TKrellFields& fields);

  std::unordered_map<TBrokerID, BrokerDecodingRec> m_dctBrokers;
};

}  // namespace kestro
