#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "platform/BootClock.h"
#include "records/AccountDescription.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderValues.h"
#include "records/SpecialOrderDataTypesU.h"

namespace kestro {

class IOrderAccount;
class TOrderList;
class TBinaryReader;
class TBinaryWriter;

// Whether an order belongs to a special-order strategy: it closes what another one opened, it will have such
// orders itself, or neither.
enum class TOCOType : uint8_t { ocoExit, ocoStart, ocoNone };

// Which statuses mean what. Whether an order is still open is decided by its close date, not by these.
bool IsActiveStatus(TKrellOrderStatus status);   // in the market
bool IsClosedStatus(TKrellOrderStatus status);   // over
bool IsPendingStatus(TKrellOrderStatus status);  // a report is awaited
bool IsOpenStatus(TKrellOrderStatus status);     // counts as open quantity
bool IsRefusal(TOrderEventStatus result);        // the request came to nothing

// What hosts are told of an order by a report alone; `strTitular` holds the account.
TOrderValues ValuesOf(const KrellOrderRec& Order, const std::string& strTitular);

// An order of an account: what the server last reported of it, and what was asked for since.
//
// A request that waits for its answer shows in status and message at once. It ends with the next report,
// which decides, or with a refusal, after which the order is again as it was reported. Orders are made and
// changed by the account that owns them; nothing else keeps a pointer beyond its call.
class TRoteamentoOrder final {
 public:
  // An order that the server has told of.
  TRoteamentoOrder(const IOrderAccount& Account, const KrellOrderRec& KrellOrder);
  // One that is about to be sent.
  TRoteamentoOrder(const IOrderAccount& Account, const KrellNewOrderRec& Request, bool bOCOExit);
  // Reads what ToStream wrote; throws EStreamError when that is not there whole.
  TRoteamentoOrder(const IOrderAccount& Account, TBinaryReader& reader);
  // The same from a packet of older files, whose executions may go on in packets of their own.
  TRoteamentoOrder(const IOrderAccount& Account, std::string_view packet);
  ~TRoteamentoOrder();
  TRoteamentoOrder(const TRoteamentoOrder&) = delete;
  TRoteamentoOrder& operator=(const TRoteamentoOrder&) = delete;

  // ---- Changes. After one of these the account puts the order in its place: see TOrderList::Update.

  void UpdateOrder(const KrellOrderRec& KrellOrder);
  void NewMessageResult(const KrellMessageResultRec& MessageResult);
  // A request was made. False, and nothing changes, while another one waits for its answer.
  bool AddCancel(TMessageID nMessageID);
  bool AddOrderChange(TMessageID nMessageID, int64_t nNewQtd, double dNewPrice, double dNewStopPrice);
  void SetNotCreated();  // the server does not know it
  // Nor does it know this one any more, whose time is over.
  void SetExpired(TDateTime dtClose);
  void ForgetRequest();  // its answer will not come: the order is as it was reported
  void SetRefusal(std::string strText) { m_strRefusal = std::move(strText); }  // of an earlier request
  // The server has refused to change or to cancel it: the order goes on, though it may be reported as pending
  // for that request.
  void EndRequest(TMessageID nMessageID, std::string strText);
  // It was sent by another clock than the server's.
  void SetDate(TDateTime dtDate) { m_Rec.dtCreationDate = m_Rec.dtLastUpdate = m_dtLastQueueEvent = dtDate; }
  void SetUnlisted();  // the server keeps it in no list: it counts in no checksum
  void SetNamed();     // the server still has it
  void SetMissing();   // it does not name it any more, as if it had ended unheard
  void Distrust();     // the next report counts, however old it is
  void UpdateProtocolVersion(uint8_t nProtocolVersion);

  // ---- What it is

  const std::string& SubConta() const { return m_Rec.strSubAccountID; }  // empty for the account itself
  const TAssetIdentifier& AssetID() const { return m_Rec.AssetID; }
  // The asset whose position is closed by cancelling this order.
  const TAssetIdentifier& CancelingAssetID() const { return m_CancelingAssetID; }
  void SetCancelingAssetID(const TAssetIdentifier& AssetID) { m_CancelingAssetID = AssetID; }
  int32_t HedgeID() const { return m_Rec.nHedgeID; }
  const std::string& ClOrdID() const { return m_Rec.strClOrdID; }  // empty until the server has given it
  const std::string& OrderID() const { return m_Rec.strOrderID; }  // at the exchange
  const std::string& SecondaryOrderID() const { return m_Rec.strSecondaryOrderID; }
  TMessageID MessageID() const { return m_nMessageID; }  // of the last request
  bool HasAsked(TMessageID id) const { return id == m_nCreationID || id == m_nRequestID; }  // from here
  TLocalOrderID KestroID() const { return m_Rec.nKestroID; }
  TKrellOrderType TipoOrdem() const { return m_Rec.TipoOrdem; }
  TKrellOrderSide Side() const { return m_Rec.Side; }
  TKrellStopType TipoStop() const { return m_Rec.TipoStop; }
  TOrderValidity Validade() const { return m_Rec.Validade; }
  TDateTime ValidityDate() const { return m_Rec.dtValidityDate; }
  TKrellTradeStrategy TradeStrategy() const { return m_Rec.TradeStrategy; }
  double Price() const { return m_Rec.dPrice; }
  double StopPrice() const { return m_Rec.sStopPrice; }
  double StopLossPrice() const { return m_Rec.sStopLossPrice; }
  double LossPrice() const { return m_Rec.sLossPrice; }
  double StopGainPrice() const { return m_Rec.sStopGainPrice; }
  double GainPrice() const { return m_Rec.sGainPrice; }
  int64_t Qtd() const { return m_Rec.nQtd; }
  int64_t MaxFloor() const { return m_Rec.nMaxFloor; }
  int64_t WalletID() const { return m_Rec.nWalletID; }
  void SetWalletID(int64_t nWalletID) { m_Rec.nWalletID = nWalletID; }
  int64_t TaskID() const { return m_Rec.nTaskID; }  // algorithmic order; -1 for none
  TOrderSourceType Origin() const { return m_Rec.ostOrigin; }
  TOrderSourceType LastUserOrigin() const { return m_ostLastUserOrigin; }
  void SetLastUserOrigin(TOrderSourceType ostOrigin) { m_ostLastUserOrigin = ostOrigin; }
  const std::string& OperatorID() const { return m_Rec.strOperatorID; }
  const std::string& CrossID() const { return m_Rec.strCrossID; }
  const std::string& SenderName() const { return m_Rec.strSenderName; }
  TVellundSourceType VellundSource() const { return m_Rec.cstVellundSource; }
  bool IsFinancial() const;  // its quantity is an amount of money
  bool IsEncilhado() const;

  // ---- What became of it

  TKrellOrderStatus Status() const { return m_Status; }
  bool IsOrderActive() const { return IsActiveStatus(m_Status); }
  bool IsClosed() const { return m_Rec.dtCloseDate != 0; }
  // For a later session, whatever was asked of it since.
  bool IsScheduled() const { return m_Rec.Status == TKrellOrderStatus::ScheduledOrder; }
  bool IsReported() const { return m_bReported; }  // the server has told of it
  // Not of files alone.
  bool IsOfThisRun() const { return m_nClockSent != 0 || m_ClockNamed != platform::kNever; }
  bool IsRefused() const;                                    // and nothing of it was ever traded
  bool IsOutdated(const KrellOrderRec& KrellOrder) const;    // the order has gone on since that report
  bool IsAsReported(const KrellOrderRec& KrellOrder) const;  // as far as its time and sums tell
  // Whether a report says what hosts cannot know yet.
  bool IsNews(const KrellOrderRec& KrellOrder) const;
  // What a report says of it, without a request that was refused since.
  TKrellOrderStatus StatusBy(const KrellOrderRec& KrellOrder) const;
  bool IsRequestPending() const { return m_bRequestPending; }
  // It is open, and waits for its first report or for one that ends a request.
  bool IsUnanswered() const { return !IsClosed() && (!m_bReported || m_bRequestPending); }
  // It was sent, changed or cancelled from here since then, and server and exchange have not decided about
  // that yet. Many a report comes before.
  bool IsUndecidedSince(platform::BootTime Clock) const {
    return !IsClosed() && m_ClockUndecided != platform::kNever && m_ClockUndecided >= Clock;
  }
  // Whether the server takes such a request now; else the next report has to be awaited.
  bool CanBeChanged() const;
  bool CanBeCancelled() const;
  int64_t ClockSent() const { return m_nClockSent; }  // HighResNowNs(); 0: it was not sent from here
  platform::BootTime ClockLastStatus() const { return m_ClockLastStatus; }  // of the last change
  // Of the last report, though it brought nothing new.
  platform::BootTime ClockNamed() const { return m_ClockNamed; }
  TKrellExecType ExecType() const { return m_Rec.ExecType; }
  TOrderEventStatus MessageResult() const { return m_MessageResult; }  // of the last request
  uint8_t RejectReason() const { return m_Rec.brrRejectReason; }
  bool IsMissing() const { return m_bMissing; }
  TKrellClosingType Closing() const { return m_Rec.octClosing; }
  // Whether it was sent to close a position or to turn it round, from wherever.
  bool IsClosing() const;
  void SetClosing(TKrellClosingType octClosing) { m_Rec.octClosing = octClosing; }
  int64_t LeavesQtd() const { return m_Rec.nLeavesQtd; }
  // The same once the server takes a change that it has been asked for.
  int64_t MostLeavesQtd() const { return std::max(LeavesQtd(), m_nChangingQtd - TradedQtd()); }
  int64_t TradedQtd() const { return m_Rec.nCumQtd; }
  int64_t PrevTradedQtd() const { return m_nPrevTradedQtd; }  // before the last change
  // The most that was told, less what the exchange has taken back: a late report may say less.
  int64_t MostTradedQtd() const { return std::max(m_nMostTradedQtd, TradedQtd()); }
  bool NewTrade() const { return m_bNewTrade; }  // the last report brought an execution
  double AvgPrice() const { return m_Rec.sAvgPrice; }
  const std::vector<BrokerOrderTradeRec>& ExecutionList() const { return m_Rec.lstTrade; }
  TDateTime GetLastTradeTime() const;  // 0 without executions
  TDateTime Date() const { return m_Rec.dtCreationDate; }
  TDateTime LastUpdate() const { return m_Rec.dtLastUpdate; }
  TDateTime CloseDate() const { return m_Rec.dtCloseDate; }        // 0 while it is open
  TDateTime LastQueueEvent() const { return m_dtLastQueueEvent; }  // when it lost its place in the queue
  bool QueueChanged() const { return m_bQueueChanged; }
  int64_t LastEventID() const { return m_Rec.nEventID; }
  // What a pending change asks for; -1 for what it leaves.
  double ChangingPrice() const { return m_dChangingPrice; }
  double ChangingStopPrice() const { return m_dChangingStopPrice; }
  int64_t ChangingQtd() const { return m_nChangingQtd; }

  // For the user: what a caller set or why a request was refused, else the server's text.
  const std::string& TextMessage() const;
  const std::string& Message() const { return m_strMessage; }
  const std::string& CustomErrorTitle() const { return m_strCustomErrorTitle; }
  void SetCustomMessage(std::string strTitle, std::string strMessage);
  bool HasSendStatistic() const { return m_bHasSendStatistic; }
  void SetHasSendStatistic(bool value) { m_bHasSendStatistic = value; }

  // ---- Money

  double CalcOrderValue(double dPrice, int64_t nQtd) const;
  double TotalValue() const { return CalcOrderValue(Price(), Qtd()); }
  double TotalLeaveValue() const {
    return CalcOrderValue(StopPrice() > 0 ? StopPrice() : Price(), LeavesQtd());
  }
  double TotalTradedValue() const { return CalcOrderValue(AvgPrice(), TradedQtd()); }
  Currency Brokerage() const;                    // the server's, else by the account's tables
  Currency CalculateBrokerage(bool bLog) const;  // by the tables
  bool IsServerBrokerage() const { return m_Rec.curBrokerage.raw > 0; }

  // ---- Of its account

  TBrokerID Corretora() const;
  int32_t Agent() const;
  const std::string& Conta() const;
  const std::string& Titular() const;
  std::string SubTitular() const;
  TUserType UserType() const;
  bool CanEditStopPrice() const;
  bool BrokerIsTest() const;
  TAccountDescription AccDesc() const;

  // ---- Special-order strategy

  bool IsOCO() const { return m_otOCOType == TOCOType::ocoExit || OCOStrategy(); }
  TOCOType OCOType() const { return m_otOCOType; }
  void SetOCOType(TOCOType value) { m_otOCOType = value; }
  bool IsManualOCO() const { return m_bManualOco; }
  void SetIsManualOCO(bool value) { m_bManualOco = value; }
  int64_t StrategyID() const { return m_Rec.nStrategyID; }  // the server's; -1 for none
  void SetStrategyID(int64_t nStrategyID) { m_Rec.nStrategyID = nStrategyID; }
  const StrategyDefinitionRec* OCOStrategy() const;  // null for none
  void SetOCOStrategy(std::optional<StrategyDefinitionRec> Value);
  const StrategyDefinitionRec* ManualOCOStrategy() const;
  void SetManualOCOStrategy(std::optional<StrategyDefinitionRec> Value);
  void NewOCOStrategyResult(const StrategyResultRec& StrategyResult);
  const PreviewOrders* PreviewOrdersOCO() const;  // what its exits will take

  // ---- Copies and texts

  TOrderValues Values() const;  // for hosts
  // As the server last reported it, with what was asked for since.
  KrellOrderRec GetKrellOrderRec() const;
  void ToStream(TBinaryWriter& writer) const;
  size_t FromStreamExecution(std::string_view packet);  // more executions; answers how many bytes they took
  std::string ToString() const;
  std::string ToStringShort() const;

  // By which account and server compare what they know: of the last report, 0 before there was one.
  uint32_t Checksum() const { return m_nChecksum; }

 private:
  friend class TOrderList;
  friend class TOrderSnapshot;

  // Where it stands in its list.
  struct TPlace {
    bool bOpen = false;
    int64_t nLastUpdate = 0;  // ms
    uint64_t nTurn = 0;       // later arrivals stand behind

    auto operator<=>(const TPlace&) const = default;
  };
  struct TOCO {
    std::optional<StrategyDefinitionRec> Strategy, Manual;
    std::optional<StrategyDefinitionRec> Backup;  // until the server has accepted the new one
    std::optional<PreviewOrders> Preview;
  };

  explicit TRoteamentoOrder(const IOrderAccount& Account);
  void SetStatus(TKrellOrderStatus NewStatus);
  void RefreshChecksum();
  bool IsDecided() const;  // by the last report
  bool BeginRequest(TMessageID nMessageID, std::string strMessage);
  uint8_t ReadFields(TBinaryReader& reader);
  void FinishReading();
  void UpdatePreviewOrdersOCO(bool bRebuild);

  const IOrderAccount& m_Account;
  KrellOrderRec m_Rec;  // as reported, or as it was sent
  TAssetIdentifier m_CancelingAssetID;
  TKrellOrderStatus m_Status = TKrellOrderStatus::ClientCreated;
  std::string m_strMessage;
  TMessageID m_nMessageID = TMessageID::None;
  TMessageID m_nCreationID = TMessageID::None;  // the request that created it, when that was sent from here
  TMessageID m_nRequestID = TMessageID::None;   // the last one from here to change or cancel it
  std::optional<TMessageID> m_RefusedID;        // the last one that came to nothing
  TOrderEventStatus m_MessageResult = TOrderEventStatus::Unknown;
  bool m_bReported = false, m_bRequestPending = false, m_bMissing = false;
  bool m_bRoundedPrices = false;  // in checksums, for older servers
  uint32_t m_nChecksum = 0;
  int64_t m_nClockSent = 0;
  platform::BootTime m_ClockLastStatus = platform::BootClock::now(), m_ClockNamed, m_ClockUndecided;
  int64_t m_nPrevTradedQtd = 0, m_nMostTradedQtd = 0;
  bool m_bNewTrade = false;
  TDateTime m_dtLastQueueEvent = 0;
  bool m_bQueueChanged = false;
  double m_dChangingPrice = -1, m_dChangingStopPrice = -1;
  int64_t m_nChangingQtd = -1;
  TOrderSourceType m_ostLastUserOrigin{};
  bool m_bHasSendStatistic = false;
  std::string m_strCustomErrorTitle, m_strCustomMessage;
  std::string m_strRefusal;  // why the last request was refused
  int32_t m_nLogCount = 0;   // reports that came too late
  TOCOType m_otOCOType = TOCOType::ocoNone;
  bool m_bManualOco = false;
  std::unique_ptr<TOCO> m_OCO;
  TOrderList* m_List = nullptr;  // that owns it
  TPlace m_Place;
};

}  // namespace kestro
