#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "records/AccountRecords.h"
#include "records/BackOfficeRecords.h"
#include "records/BrokerRecords.h"
#include "routing/client/KrellFrameU.h"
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
  // A list that comes in several frames, until the last one.
  template <class T>
  struct TReceiving {
    T List{};
    bool bDamaged = false;
  };
  struct AccountDecodingRec {
    TReceiving<KrellAccountPositionReturnRec> ReceivingPosition;
    TReceiving<KrellNotasListReturnRec> ReceivingNotasList;
    TReceiving<KrellNotasReturnRec> ReceivingNotas;
    TReceiving<KrellExtratoCCReturnRec> ReceivingExtratoCC;
    TReceiving<KrellProventosReturnRec> ReceivingProventos;
    TReceiving<BackOfficeAccountLeverage> ReceivingLeverage;
    TReceiving<std::vector<TesouroUserTitleRec>> ReceivingTitles;
    TReceiving<std::vector<KrellCindralExtrato>> ReceivingCindralExtrato;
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
  static T& Collect(const TBroker& broker, const std::string& account, TReceiving<T>& receiving);
  template <class T>
  static std::optional<T> EndFrame(TReceiving<T>& receiving, const TKrellFields& fields, bool isLast);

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

// The list that is being collected for an account.
template <class T>
T& TBackOfficeProtocolDecoder::Collect(const TBroker& broker, const std::string& account,
                                       TReceiving<T>& receiving) {
  receiving.List.nBrokerID = broker.nBrokerID;
  receiving.List.strAccountID = account;
  return receiving.List;
}

// The list, once it is complete. None if a frame was damaged: half a list would show less than there is.
template <class T>
std::optional<T> TBackOfficeProtocolDecoder::EndFrame(TReceiving<T>& receiving, const TKrellFields& fields,
                                                      bool isLast) {
  receiving.bDamaged |= fields.Failed();
  if (!isLast) return std::nullopt;
  TReceiving<T> received = std::exchange(receiving, {});
  return received.bDamaged ? std::nullopt : std::optional(std::move(received.List));
}

}  // namespace kestro
