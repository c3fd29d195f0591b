#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/RoutingCodes.h"

namespace kestro {

class TRoteamentoAccount;
class TRoteamentoBasicAccount;
struct SubAccountPlanDesc;
struct SubAccountPlanListRequest;
struct TAccountDescription;
struct TAssetIdentifier;
struct TKestroRiskInner;

// The day of a moment as a number.
inline int64_t DayOf(TDateTime date) { return static_cast<int64_t>(date); }

// What accounts, positions and orders ask the broker that owns them.
class IAccountBroker {
 public:
  virtual TBrokerID CorretoraID() const = 0;
  virtual const std::string& Nome() const = 0;
  virtual const std::string& NomeCompleto() const = 0;
  virtual uint8_t FeedID() const = 0;
  virtual int32_t AgentID() const = 0;
  virtual uint8_t ProtocolVersion() const = 0;  // of the routing link; 0 while it is not connected
  virtual TBrokerConnectionState ConnectionState() const = 0;
  virtual bool IsTest() const = 0;  // simulated, of whatever kind
  virtual bool IsSimulator() const = 0;
  virtual bool IsMocked() const = 0;
  virtual bool GetIsNewTest(std::string_view strAccountID) const = 0;
  virtual bool IsDayTrade() const = 0;
  virtual bool HasDayTrade(uint8_t nBolsa) const = 0;
  virtual bool HasOCOSupport() const = 0;
  virtual bool HasBackOffice() const = 0;
  virtual bool HasRealTimeBalance() const = 0;
  virtual bool HasRealTimeMargin() const = 0;
  virtual TMarginType MarginAllowed() const = 0;
  virtual TPositionMode PositionAllowed() const = 0;
  virtual TDateTime LastConsistent() const = 0;  // from when on its history is complete
  // Now, as its orders are dated: by the server's clock, at some brokers in universal time. Its day is today
  // for orders, their histories and whoever asks for them.
  virtual TDateTime Clock() const = 0;
  virtual TDateTime ClockAt(TDateTime dtServer) const = 0;  // the same at a moment of the server's clock

  // What it accepts on an exchange. The lists are texts for the user.
  virtual bool CanSendOrder(uint8_t nBolsa, TKrellOrderType OrderType) const = 0;
  virtual bool CanEditStop(uint8_t nBolsa) const = 0;
  virtual bool HasMarketOrder(uint8_t nBolsa) const = 0;
  virtual bool HasValidity(uint8_t nBolsa, TOrderValidity Validity) const = 0;
  virtual std::vector<std::string> GetListValidity(uint8_t nBolsa) const = 0;
  virtual std::vector<std::string> GetListOrderTypes(uint8_t nBolsa) const = 0;

  // Remembers for whom the id was given, so that the request's result finds its account.
  virtual TMessageID GetNewMessageID(std::string_view strAccountID, int64_t nWalletID = 0) = 0;
  // Null when unknown.
  virtual TRoteamentoAccount* GetAccountByID(std::string_view strAccountID) = 0;
  virtual TRoteamentoBasicAccount* GetBasicAccountByID(std::string_view strAccountID,
                                                       std::string_view strSubAccountID) = 0;

  // Each answers whether the request left.
  virtual bool SendCancel(std::string_view strAccountID, std::string_view strClOrdID,
                          const TSecretText& strSenha, TOrderSourceType Origin,
                          std::string_view strOperatorID, int64_t nWalletID, std::string& strMessage) = 0;
  virtual bool SendAccountPositionConfigRequest(std::string_view strAccountID, uint8_t nBolsa,
                                                std::string_view strTicker) = 0;
  virtual bool SendSubAccountPlanAssetList(std::string_view strAccountID, const SubAccountPlanDesc& Plan,
                                           std::string& strMessage, SubAccountPlanListRequest Request) = 0;
  virtual bool RequestPairPosition(std::string_view strAccountID, std::string_view strSubAccountID,
                                   std::string_view strTicker, uint8_t nBolsa, bool bSubscribe) = 0;
  virtual void SendKestroRiskInnerAction(const TAccountDescription& AccDesc,
                                         TKestroRiskActionType Action) = 0;
  virtual void SendKestroRiskInnerCreate(TKestroRiskInner Rule) = 0;

 protected:
  ~IAccountBroker() = default;
};

}  // namespace kestro
