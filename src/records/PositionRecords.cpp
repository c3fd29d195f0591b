/*
 * Turns position and trade records into text for logs, decides which of two reported positions is
 * older, works out the point from which a position list speaks, and maintains a list of
 * operations. That list belongs to the caller and is kept by close time with the open operations
 * last; RepositionOperationPerformance puts one entry back in its place after its close time has
 * changed. Positions in the list are plain indexes, so one found earlier may point to another
 * operation once an entry has been moved or cleared.
 */
#include "records/PositionRecords.h"

#include <algorithm>

#include "core/KestroDateUtils.h"
#include "logging/FmtBlock.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {

std::string TAccPosRec::ToString() const {
  return Format("AccPosRec=(Side=%s Qtd=%d AvgPrice=%f)", KrellOrderSideToString(Side), nQtd, dAvgPrice);
}

// The arguments are matched to the placeholders by position, so a new field has to go into both at
// the same place.
TFmtBlock AccountOpenPositionRec::ToFmtBlock() const {
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s WalletID=%d AssetID=%s PriceStatus=%s Date=%s SellOpenQtd=%d "
      "BuyOpenQtd=%d IsCollateral=%d HedgeID=%d LastEventID=%d sqsQtdStatus=%d HasYeasterdayCons=%d "
      "apIntraday=%s apConsolidated=%s apYeasterdayCons=%s",
      nBrokerID, strAccountID, strSubAccountID, nWalletID, AssetID.ToString(),
      PriceStatusToString(tpPriceStatus), TimestampText(dtPositionDate), nSellOpenQtd, nBuyOpenQtd,
      bIsCollateral, nHedgeID, nLastEventID, sqsQtdStatus, bHasYeasterdayCons, apIntraday.ToString(),
      apConsolidated.ToString(), apYeasterdayCons.ToString());
}

bool TToldPosition::IsOlderThan(const TToldPosition& Other) const {
  // For the same ID the order of events outranks age: an earlier event makes this position older,
  // whatever the ages say.
  if (ID == Other.ID && HasEarlierEventThan(Other)) return true;
  // Age decides for different IDs, or when events give no order. The second half stops a position
  // with the later event from being called older because of its age.
  return Age.IsOlderThan(Other.Age) && !(ID == Other.ID && Other.HasEarlierEventThan(*this));
}

TPositionListEnd::TPositionListEnd(TReportEndType EndType, const std::vector<AccountOpenPositionRec>& lstOpen,
                                   const std::vector<AccountTotalPositionRec>& lstDaily,
                                   const TPositionAge& Age)
    : Type(EndType) {
  // Starts from the age of the list itself, which the entries below can only move back.
  Begin.Age = Age;
  // Nobody knows when the server made an empty one. What it has told since the login stays.
  if (lstOpen.empty() && lstDaily.empty()) Begin.Age.nArrival = Age.nLogin;
  const auto begin = [this](const TPositionAge& first) {
    if (first.IsOlderThan(Begin.Age)) Begin.Age = first;
  };
  // Just the first entry of each list is looked at, so Begin.Age covers the whole list only if the
  // oldest entry stands in front.
  if (!lstOpen.empty()) begin(lstOpen.front().Age);
  if (!lstDaily.empty()) begin(lstDaily.front().Age);
  // Takes the highest event among the open positions: 5, 9 and 7 raise a lower start value to 9.
  // Daily positions contribute no event.
  for (const AccountOpenPositionRec& position : lstOpen)
    Begin.nEventID = std::max(Begin.nEventID, position.nLastEventID);
}

TFmtBlock AccountTotalPositionRec::ToFmtBlock() const {
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s WalletID=%d AssetID=%s PriceStatus=%s LastTrade=%s "
      "SwingQtdStatus=%d ConsolidatedBuyQtd=%d ConsolidatedSellQtd=%d ConsolidatedBuyAvgPrice=%f "
      "ConsolidatedSellAvgPrice=%f HedgeID=%d curTodayServerBrokerage=%f",
      nBrokerID, strAccountID, strSubAccountID, nWalletID, AssetID.ToString(),
      PriceStatusToString(tpPriceStatus), TimestampText(dtLastTrade), sqsQtdStatus, nConsolBuyQtd,
      nConsolSellQtd, dConsolBuyAvgPrice, dConsolSellAvgPrice, nHedgeID, curTodayServerBrokerage);
}

TFmtBlock PositionTradeRec::ToFmtBlock() const {
  return TFmtBlock(
      "ClOrdID=%s AccountID=%s WalletID=%d AssetID=%s Date=%s Side=%s Qtd=%d Price=%f Pos=%d IsTransfer=%d",
      strClOrdID, strAccID, nWalletID, AssetID.ToString(), TimestampText(dtDate),
      KrellOrderSideToString(Side), nQtd, dPrice, nPos, bIsTransfer);
}

// Of the trades only their number is written, not their contents.
TFmtBlock OperationPerformance::ToFmtBlock() const {
  return TFmtBlock(
      "OperationID=%d AssetID=%s DateOpen=%s DateClose=%s DateCloseVis=%s Side=%s SellQtd=%d BuyQtd=%d "
      "SellPrice=%f BuyPrice=%f Brokerage=%f TradeCount=%d HedgeID=%d",
      nOperationID, AssetID.ToString(), TimestampText(dtOpen), TimestampText(dtClose),
      TimestampText(dtCloseVis), KrellOrderSideToString(Side), nSellQtd, nBuyQtd, dSellPrice, dBuyPrice,
      dBrokerage, lstTrades.size(), nHedgeID);
}

namespace {

// Whether an operation stands behind another: by close time, the open ones last.
bool BelongsAfter(const OperationPerformance& operation, const OperationPerformance& other) {
  const bool isOpen = operation.dtClose == 0;
  const bool isOtherOpen = other.dtClose == 0;
  // If exactly one of the two is open, that one goes behind, without comparing times.
  if (isOpen != isOtherOpen) return isOpen;
  // Equal times count as behind, so a repositioned operation lands after those that closed at the
  // same moment. Two open ones both have 0 here, which sends a repositioned open one to the very
  // end.
  return CompareDateTimeMs(operation.dtClose, other.dtClose) >= 0;
}

}  // namespace

// Looks through the whole list and so doesn't depend on its order. The answer is 0 when nothing
// has closed.
uint64_t GetLastClosedOperationID(const TOperationList& operations) {
  uint64_t id = 0;
  TDateTime latest = 0;
  for (const OperationPerformance& operation : operations) {
    // Open operations have a close time of 0, which is not later than the initial 0, so they are
    // skipped. On a tie the first one found stays.
    if (CompareDateTimeMs(operation.dtClose, latest) <= 0) continue;
    latest = operation.dtClose;
    id = operation.nOperationID;
  }
  return id;
}

// Searches from the back, so with duplicate IDs the last one is found. The answer is an index, or
// -1 if there is none.
int32_t FindOperationPerformance(const TOperationList& operations, uint64_t operationID) {
  const auto found = std::find_if(
      operations.rbegin(), operations.rend(),
      [&](const OperationPerformance& operation) { return operation.nOperationID == operationID; });
  // With four operations and a match at index 2, rend() - found is 3 and the result 2. Without a
  // match the distance is 0, which gives -1.
  return static_cast<int32_t>(operations.rend() - found) - 1;
}

// Expects the other operations to be in order already, since the search stops at the first one
// that this operation belongs behind. An index past the end is ignored.
void RepositionOperationPerformance(TOperationList& operations, size_t index) {
  if (index >= operations.size()) return;
  // Taken out before the search, so that the operation isn't compared with itself and the
  // iterators are fetched after the erase has invalidated older ones.
  OperationPerformance operation = std::move(operations[index]);
  operations.erase(operations.begin() + index);
  auto place = operations.end();
  while (place != operations.begin() && !BelongsAfter(operation, *std::prev(place))) --place;
  // Inserts in front of place: with closes at 10, 12, 15 and an open one, an operation closed at
  // 13 goes between 12 and 15.
  operations.insert(place, std::move(operation));
}

// The last trade of an operation decides whether it counts as confirmed. Without keepConfirmed the
// list ends up empty.
void ClearReportPerformance(TOperationList& operations, bool keepConfirmed) {
  // Runs backwards so that an erase shifts only entries already visited. For three operations the
  // body sees 2, 1 and 0, and the test before the decrement ends the loop without using a wrapped
  // index.
  for (size_t i = operations.size(); i-- > 0;) {
    const std::vector<TradesOperation>& trades = operations[i].lstTrades;
    // A copy, with default values standing in when there are no trades, because back() on an empty
    // vector is undefined.
    const TradesOperation last = trades.empty() ? TradesOperation{} : trades.back();
    const bool isConfirmed = last.poPriceOrigem == TPriceOrigem::poServer;
    LogRoteamento(RecordText("ClearReportPerformance: ", last.nTradeID, " ClOrdID=", last.strClOrdID,
                             " Ticker=", last.strTicker, " Qtd=", last.nQtd,
                             " ExecDate=", DateTimeToStr(last.dtExecDate), " Clear=", !isConfirmed,
                             " PriceOrigin=", last.poPriceOrigem, " PriceStatus=", last.psPriceStatus));
    if (!isConfirmed || !keepConfirmed) operations.erase(operations.begin() + i);
  }
}

}  // namespace kestro
