#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "records/AccountRecords.h"
#include "records/BackOfficeRecords.h"
#include "records/BrokerRecords.h"
#include "routing/client/KrellServiceDecoderU.h"

namespace kestro {

class TKrellClientProcessor;

// The back office of the brokers, on the connection to the routing server: custody positions, balances,
// leverage, statements and brokerage notes.
class TBackOfficeProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames and all requests to the back office from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TBackOfficeProtocolDecoder(IKrellSession& session) : TKrellServiceDecoder(session) {}

  void ProcessMessage(std::string_view frame) override;
  void Disconnect() override { m_dctBrokers.clear(); }

 private:
  // Lists that come in several frames, until the last one.
  struct AccountDecodingRec {
    std::optional<KrellAccountPositionReturnRec> ReceivingPosition;
    std::optional<KrellNotasListReturnRec> ReceivingNotasList;
    std::optional<KrellNotasReturnRec> ReceivingNotas;
    std::optional<KrellExtratoCCReturnRec> ReceivingExtratoCC;
    std::optional<KrellProventosReturnRec> ReceivingProventos;
    std::optional<BackOfficeAccountLeverage> ReceivingLeverage;
    std::vector<TesouroUserTitleRec> lstTitles;
    std::vector<KrellCindralExtrato> lstCindralExtrato;
  };
  struct BrokerDecodingRec {
    TBrokerID nBrokerID{};
    std::unordered_map<std::string, AccountDecodingRec> dctAccounts;
    std::optional<KrellCorretagemReturnRec> ReceivingCorretagem;
  };
  using TBroker = BrokerDecodingRec;
  struct TAnswerKind;

  void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) override;
  template <class T>
  static T& Collect(const TBroker& broker, const std::string& account, std::optional<T>& receiving);

  // Results, accounts and positions
  void ProcessBackOfficeErrorMessageResult(TBroker& broker, TKrellFields& fields);
  void ProcessBrokerBackOfficeDesc(TBroker& broker, TKrellFields& fields);
  void DecodeBackOfficeAccountDesc(TBroker& broker, TKrellFields& fields);
  void ProcessBackOfficeAccountInfoHistory(TBroker& broker, TKrellFields& fields);
  void ProcessPositionList(TBroker& broker, TKrellFields& fields);
  void ProcessAccountLeverages(TBroker& broker, TKrellFields& fields);
  void ProcessAccountExposure(TBroker& broker, TKrellFields& fields);
  void ProcessGenericPacketResult(TBroker& broker, TKrellFields& fields);
  void ProcessPositionModeChange(TBroker& broker, TKrellFields& fields);
  void ProcessAccountConfig(TBroker& broker, TKrellFields& fields);
  void ProcessCindralExtrato(TBroker& broker, TKrellFields& fields);
  void ProcessRLPConfirmation(TBroker& broker, TKrellFields& fields);

  // Statements and reports (BackOfficeStatementsU.cpp)
  void ProcessNotasList(TBroker& broker, TKrellFields& fields);
  void ProcessBMFNotas(TBroker& broker, TKrellFields& fields);
  void ProcessBovespaNotas(TBroker& broker, TKrellFields& fields);
  void ProcessBackOfficeExtratoCCResult(TBroker& broker, TKrellFields& fields);
  void ProcessFinancialBalance(TBroker& broker, TKrellFields& fields);
  void ProcessFinancialBalanceHistory(TBroker& broker, TKrellFields& fields);
  void ProcessProventos(TBroker& broker, TKrellFields& fields);
  void ProcessCorretagem(TBroker& broker, TKrellFields& fields);
  void ProcessUserTitles(TBroker& broker, TKrellFields& fields);

  template <class Nota>
  void ProcessNotas(TBroker& broker, TKrellFields& fields,
                    std::optional<std::vector<Nota>> KrellNotasReturnRec::*list);

  std::unordered_map<TBrokerID, TBroker> m_dctBrokers;
};

// The frames of type 5 that ask the back office for something: AddBackOfficeRequests lets the session take
// them.
void AddBackOfficeRequests(TKrellClientProcessor& processor);

// The list that is being collected for an account, begun when there was none.
template <class T>
T& TBackOfficeProtocolDecoder::Collect(const TBroker& broker, const std::string& account,
                                       std::optional<T>& receiving) {
  if (!receiving) {
    receiving.emplace();
    receiving->nBrokerID = broker.nBrokerID;
    receiving->strAccountID = account;
  }
  return *receiving;
}

}  // namespace kestro
