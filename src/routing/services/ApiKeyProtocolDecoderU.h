#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "routing/client/KrellServiceDecoderU.h"
#include "routing/services/ApiRoutingDataTypesU.h"

namespace kestro {

class TKrellClientProcessor;

// API-trading accounts on the connection to the routing server, which passes the requests on to the service
// that links them. Answers go to the files thread, the catalogue of brokers to the account manager.
class TApiKeyProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames and requests from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TApiKeyProtocolDecoder(IKrellSession& session) : TKrellServiceDecoder(session) {}

  void ProcessMessage(std::string_view frame) override;
  void Disconnect() override;

  void GetBrokerList();
  void GetAccountList();
  void GetAccountStatus(int32_t nRequestID);
  void AddAccount(const TApiAddAcount& Account);
  void UpdateAccountName(const TApiAddAcount& Account);
  void CancelActiveAccount(const TApiCancelAccount& Account);
  void CancelRequest(const TApiCancelAccount& Account);
  void DeleteRequest(const TApiCancelAccount& Account);
  void GenerateRSAKey(const TApiKeyRSARequest& Request);

 private:
  void ServiceStateChange(uint8_t, const KrellServiceStateRec&) override {}
  // Whether the request has left. Its id is m_nMessageID then.
  template <class... Fields>
  bool Ask(uint8_t nKind, uint8_t nFormat, const Fields&... fields);
  void LogAccount(std::string_view strBuilder, const TApiAddAcount& Account) const;

  void DecodeResultApiGateway(TKrellFields& fields);
  void DecodeBrokerListPacket(TKrellFields& fields);
  void DecodeBrokerList(std::string_view catalogue);
  void DecodeAccountListPacket(TKrellFields& fields);
  void DecodeAccountStatusPacket(TKrellFields& fields);
  void DecodeRequestResult(TKrellFields& fields, uint32_t nMessage);
  void DecodeUpdateAccountRequestPacket(TKrellFields& fields);
  void DecodeStatusDornvaleAccountPacket(TKrellFields& fields);
  void DecodeGenerateRSAKeyPacket(TKrellFields& fields);

  int64_t m_nMessageID = 0;
  // The last request for each list. What answers an older one is dropped.
  int64_t m_nBrokerListMessageID = -1, m_nAccountListMessageID = -1;
  std::map<int32_t, std::string> m_dctBrokersChunks;  // by their place
  std::vector<TApiAcountInfo> m_lstAccountInfo;
  std::map<int64_t, TApiKeyRSAPending> m_dctPendingApiKeyRSA;
};

}  // namespace kestro
