#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "algo/AlgoritmosDataTypesU.h"
#include "routing/client/KrellFrameU.h"
#include "routing/client/KrellServiceDecoderU.h"

namespace kestro {

class TKrellClientProcessor;

// The service of algorithmic orders, on the connection to the routing server: its states, tasks and care
// orders. What it reads goes to the manager of algorithmic orders.
class TVellundProtocolDecoder final : public TKrellServiceDecoder {
 public:
  // Takes its frames and all requests to the service from now on.
  static void AddTo(TKrellClientProcessor& processor);

  explicit TVellundProtocolDecoder(TKrellClientProcessor& processor);

  void ProcessMessage(std::string_view frame) override;
  void Disconnect() override { m_dctBrokers.clear(); }

  // To the manager, when there is one.
  template <class Record>
  static void ToManager(uint32_t nMessage, Record record) {
    IRoteamentoManager* const routing = g_Roteamento;
    const platform::WindowId window = routing ? routing->GetAlgoritmosManagerHandle() : 0;
    if (window) SafePostMessage(window, nMessage, std::make_unique<Record>(std::move(record)));
  }

 private:
  // Lists that come in several frames, until the last one.
  struct BrokerDecodingRec {
    std::unordered_map<std::string, KrellTaskHistoryListRec> dctAccounts;
    std::map<std::pair<std::string, int64_t>, std::vector<AlgoTaskEventDesc>>
        dctTaskEvents;  // by account and task
  };

  void ServiceStateChange(uint8_t nService, const KrellServiceStateRec& State) override;

  void ProcessVellundLoginResult(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundMessageResult(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundTask(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundTaskStatus(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundTaskEvents(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundCare(TBrokerID nBrokerID, TKrellFields& fields);
  void ProcessVellundCareStatus(TBrokerID nBrokerID, TKrellFields& fields);
  template <const auto& kKind>
  void ProcessHistoryResult(TBrokerID nBrokerID, TKrellFields& fields);

  void Answered(TMessageID nMessageID, TBrokerID nBrokerID, std::string_view strAccount = {});
  void PartlyAnswered(TMessageID nMessageID, TBrokerID nBrokerID, std::string_view strAccount = {});
  bool IsToday(TDateTime dtClose) const;

  TKrellClientProcessor& m_Processor;
  std::unordered_map<TBrokerID, BrokerDecodingRec> m_dctBrokers;
};

void LogVellundBypass(std::string_view strName, int32_t nBytes);

// Reads a group of fields that stands behind its length, and ends where that says: newer servers append
// fields, which is logged under the name of the block. `read` gets a question: how many bytes are left in it?
template <class Read>
void ReadVellundBlock(TKrellFields& fields, std::string_view strName, Read&& read) {
  const int32_t declared = fields.Take<uint16_t>();
  const int32_t start = fields.Position();
  if (fields.Failed() || declared > fields.RemainingSize()) return fields.Fail();
  const auto left = [&] { return declared - (fields.Position() - start); };
  read(left);
  if (left() != 0) LogVellundBypass(strName, left());
  fields.ResetPos(start + declared);
}

// What a task is to do, as the server tells it (VellundTaskDefinitionsU.cpp).
void DecodeInfoByType(TTaskRec& Task, TKrellFields& fields);

// The frames of type 10 that ask the service for something (VellundRequestsU.cpp).
void AddVellundRequests(TKrellClientProcessor& processor);

}  // namespace kestro
