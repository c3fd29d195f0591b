#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "net/CustomClientProcessorU.h"
#include "net/RequestHandlers.h"
#include "records/KrellOrderRecords.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/IKrellSubDecoder.h"
#include "routing/client/KrellFrameU.h"
#include "routing/client/KrellHistoriesU.h"
#include "routing/client/KrellPendingMessagesU.h"
#include "routing/client/KrellProtocolDecoderU.h"

namespace kestro {

class TKrellClient;
struct KrellOrderStrategyRec;

// The session with the routing server: login, keep-alives, and the roads of all requests. An order, change or
// cancel is answered to the routing manager at once, whether or not it could leave; none is ever sent twice.
class TKrellClientProcessor final : public TCustomClientProcessor,
                                    public TRequestHandlers,
                                    public IKrellSession {
 public:
  explicit TKrellClientProcessor(TKrellClient& parent);
  ~TKrellClientProcessor() override;

  // Gives a service its frames, and those of type 4 that tell the state of the services with these numbers.
  void AddDecoder(std::unique_ptr<IKrellSubDecoder> decoder, std::initializer_list<uint8_t> frameTypes,
                  std::initializer_list<uint8_t> services);

  // A request that needs no more than its frame: it is dropped while nobody is logged in. What there is to
  // log of it is logged when it has left; of some even when it could not.
  template <class Record>
  void OnPlainRequest(uint32_t message, TKrellFrame (*build)(const Record& request),
                      void (*log)(const Record& request) = nullptr, bool bLogUnsent = false) {
    OnRequest<Record>(message, [=, this](const Record& request) {
      if (!CanSend()) return;
      const bool hasLeft = Send(build(request));
      if (log && (hasLeft || bLogUnsent)) log(request);
    });
  }

  bool IsConnected() const { return m_Socket && m_Socket->State() == platform::SocketState::Connected; }

  // What parts of this connection and services on it ask for
  bool CanSend() const override { return CanSendMessage(); }
  std::string WhyNotReady() const override;
  bool Send(const TKrellFrame& frame) override;
  bool HasSentAll() const override { return !m_Socket || m_Socket->BytesToLeave() == 0; }
  void RegisterPendingMessage(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount,
                              TMessageType mtType) override {
    m_Pending.Register(nMsgID, nBrokerID, strAccount, mtType);
  }
  void PendingMsgIDReceived(TMessageID nMsgID, TBrokerID nBrokerID) override {
    PendingMsgIDReceived(nMsgID, nBrokerID, {}, TAnswerKind::Routing);
  }
  void PendingMsgIDReceived(TMessageID nMsgID, TBrokerID nBrokerID, std::string_view strAccount,
                            TAnswerKind kind);
  void ForgetPendingMessage(TMessageID nMsgID, TBrokerID nBrokerID, TMessageType mtType) override {
    m_Pending.Forget(nBrokerID, mtType, nMsgID);
  }
  void Reconnect() override;
  TDateTime ServerNow() const override { return GetServerDateTime(); }
  TPositionAge NextPositionAge() override;
  bool IsReplayExchange(uint8_t nExchange) const override;

  void ExecuteDestroy() override;
  void Connected() override;
  void Disconnect() override;
  void DoLogIn() override;
  void SendAckRequest() override;
  void SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText = {}) override;

  TKrellPendingMessages m_Pending;
  TKrellOrderHistories m_OrderHistories;
  TKrellDownloads<KrellTradeHistoryRec> m_TradeHistories;
  TKrellDownloads<TTaskHistoryRequest> m_TaskHistories, m_CareHistories;  // sent by their service
  std::unordered_map<uint8_t, int32_t> m_dctTimeZoneOffsets;              // of exchanges, as we were told

 private:
  struct TFrameKind;
  static const TFrameKind* FindFrame(uint8_t id);

  int32_t GetMessageLength(std::string_view data, uint8_t id) const override;
  void ProcessMessage(std::string_view frame, uint8_t id) override;
  void SendImAlive(TDateTime dtNow, std::string_view strText) override;
  std::string GetMessageName(uint8_t id) const override;

  void ProcessImAlive(std::string_view frame);
  void ProcessAuthResult(std::string_view frame);
  void ProcessHardlogout(std::string_view frame);
  void ProcessBrokerConnectionState(std::string_view frame);
  void ToKrellDecoder(std::string_view frame) { m_KrellDecoder.ProcessFrame(frame); }
  void Ignore(std::string_view) {}
  void ToSubDecoder(IKrellSubDecoder* decoder, std::string_view frame, bool isState);

  bool SendLoginMessage();
  void BeginLogin();  // or the time without one
  void LoggedIn();
  void LoginFailed(TLoginResultType result, const std::string& message);
  void PostState(TConnectionState state);
  void HandOverBrokers(std::vector<TBrokerID> brokers);
  void HandOverInstances(std::vector<int64_t> instances);

  // Orders
  struct TStatusTexts {
    std::string strOrderSent, strCancelSent, strChangeSent, strNotConnected, strNotLogged, strNotValid;
  };
  struct TOutcome {
    TOrderEventStatus ResultCode;
    const std::string& strMessage;
    bool HasLeft() const { return ResultCode == TOrderEventStatus::SentToKrellProxy; }
  };
  void AddOrderRequests();
  template <class Build>
  TOutcome SendOrderFrame(TMessageID nMessageID, TBrokerID nBrokerID, const std::string& strSent,
                          bool bNeedsVersion, Build&& build);
  void AnswerOrder(TBrokerID nBrokerID, TMessageID nMessageID, TLocalOrderID nKestroID,
                   const TOutcome& outcome);
  void KrellNewOrder(KrellNewOrderRec Order);
  void KrellOrderChange(KrellNewOrderRec Order);
  void KrellOrderCancel(KrellOrderCancelRec Cancel);
  void KrellBoletaDireta(TSendBoletaDireta sbdOrder);
  void KrellOrderStrategy(KrellOrderStrategyRec Request);
  void KrellPositionStrategy(StrategyPositionRec Request, bool bGoodTillCancel);
  void KrellOCOStrategyChange(StrategyModifyRec Request);
  void RequestOCOStrategies(KrellOrderHistoryRec Request);
  void AddHistoryRequests();
  void OnMsgEventsProc(std::vector<TPendingMessage> pending, bool byTimer);
  void NoteUnsent(TMessageID nMessageID, TBrokerID nBrokerID);
  void AnswerUnsent();

  TKrellClient& Client();

  // Requests about orders that may still be in the socket, with the byte of the stream that ends each.
  struct TUnsent {
    uint64_t nEnd;
    TMessageID nMessageID;
    TBrokerID nBrokerID;
  };
  std::deque<TUnsent> m_lstUnsent;
  const TStatusTexts m_Texts;
  TKrellProtocolDecoder m_KrellDecoder;
  std::vector<std::unique_ptr<IKrellSubDecoder>> m_lstSubDecoders;
  std::array<IKrellSubDecoder*, 256> m_arDecoderOfFrame{};
  std::array<IKrellSubDecoder*, 256> m_arDecoderOfService{};
  std::pair<double, int32_t> m_DayMinute;  // of the server, with its time zone, for which the next one holds
  int64_t m_nDay = 0;                      // by which events are numbered; 0: close to midnight
};

}  // namespace kestro
