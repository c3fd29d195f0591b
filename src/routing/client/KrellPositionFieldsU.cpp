/*
 * Decodes open positions, daily positions and traded operations, field by field in the order in
 * which they arrive. The reading functions run through all their fields and ask for a failure
 * afterwards, so what they filled in counts only after a good answer. Operations come singly or in
 * a compressed page: the page's constructor unpacks the block, and ReadOperation then runs over it
 * once per operation. The trades of one operation may be spread over several parts, and the
 * caller's `begun` carries them from one call to the next.
 */
#include "routing/client/KrellPositionFieldsU.h"

#include <iterator>
#include <utility>

#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using krell::Ansi;
using krell::Unused;
using krell::Widened;

// Without the flag the message holds no bytes for this side, and reading them anyway would shift
// every later field. Side then stays Unknown.
TAccPosRec ReadSide(TKrellFields& fields, bool isThere) {
  TAccPosRec position{.Side = TKrellOrderSide::Unknown};
  if (isThere) fields.Read(position.Side, position.nQtd, position.dAvgPrice);
  return position;
}

}  // namespace

// The three flags come before the first side, and the sides follow as intraday, consolidated,
// yesterday. With only the last flag set, the first two calls of ReadSide take nothing and the
// third starts right after sqsQtdStatus.
bool ReadOpenPosition(TKrellFields& fields, AccountOpenPositionRec& Position, bool& bInList) {
  bool hasIntraday = false, hasConsolidated = false;
  fields.Read(Ansi{Position.strAccountID}, Ansi{Position.strSubAccountID}, bInList,
              Ansi{Position.AssetID.strTicker}, Position.AssetID.nBolsa, hasIntraday, hasConsolidated,
              Position.bHasYeasterdayCons, Position.tpPriceStatus, Position.sqsQtdStatus);
  Position.apIntraday = ReadSide(fields, hasIntraday);
  Position.apConsolidated = ReadSide(fields, hasConsolidated);
  Position.apYeasterdayCons = ReadSide(fields, Position.bHasYeasterdayCons);
  Position.AssetID = FromServerAsset(Position.AssetID);
  return !fields.Failed();
}

bool ReadDailyPosition(TKrellFields& fields, AccountTotalPositionRec& Position, bool& bInList) {
  fields.Read(Position.strAccountID, Position.strSubAccountID, bInList, Position.AssetID.strTicker,
              Position.AssetID.nBolsa, Position.nIntradayBuyQtd, Position.nIntradaySellQtd,
              Position.dIntradayBuyAvgPrice, Position.dIntradaySellAvgPrice, Position.tpPriceStatus,
              Position.sqsQtdStatus, Position.nConsolBuyQtd, Position.nConsolSellQtd,
              Position.dConsolBuyAvgPrice, Position.dConsolSellAvgPrice);
  Position.AssetID = FromServerAsset(Position.AssetID);
  return !fields.Failed();
}

// Whole days: a server time of 45000.75 has the date part 45000 and gives 44999, the day before.
TDateTime DateOfOldPosition(TDateTime dtServerNow) { return DatePartOf(dtServerNow) - 1; }

std::optional<TOperationPart> ReadOperation(TKrellFields& fields, std::optional<OperationPerformance>& begun,
                                            TOperationForm form) {
  constexpr int32_t kLeastTrade = 32;
  TOperationPart part;
  OperationPerformance& operation = part.Operation;
  fields.Read(part.bIsLast, operation.AssetID.strTicker, operation.AssetID.nBolsa, operation.nOperationID,
              operation.dtOpen, operation.dtClose, operation.Side, operation.nBuyQtd, operation.nSellQtd,
              operation.dBuyPrice, operation.dSellPrice, operation.dBrokerage);
  if (form.bReserved) fields.Read(Unused{4});
  if (form.bSubAccount) fields.Read(operation.strSubAccID);
  for (int32_t left = fields.ReadCount(kLeastTrade); left > 0 && !fields.Failed(); --left) {
    TradesOperation& trade = operation.lstTrades.emplace_back();
    fields.Read(Widened{trade.nTradeID}, trade.strClOrdID, trade.strTicker, trade.nQtd, trade.dPrice,
                trade.psPriceStatus, trade.poPriceOrigem, trade.dtExecDate);
  }
  // Has to come before `begun` is touched, or a damaged part would cost the trades already
  // collected.
  if (fields.Failed()) return std::nullopt;
  operation.AssetID = FromServerAsset(operation.AssetID);
  operation.dtCloseVis = operation.dtClose;
  // Counted before the earlier trades are joined: with 3 from before and 2 in this part it is 2,
  // while the list ends up with 5.
  part.nNewTrades = operation.lstTrades.size();
  if (begun && begun->nOperationID == operation.nOperationID) {
    // The new trades go behind the earlier ones and the joined list is taken back, which keeps
    // them in order of arrival. Amounts, prices and dates stay those of the newest part; only the
    // trades and the asset come from `begun`.
    begun->lstTrades.insert(begun->lstTrades.end(), std::make_move_iterator(operation.lstTrades.begin()),
                            std::make_move_iterator(operation.lstTrades.end()));
    operation.lstTrades = std::move(begun->lstTrades);
    operation.AssetID = std::move(begun->AssetID);
  }
  begun.reset();
  return part;
}

void LogOperation(std::string_view strClass, const TOperationPart& part, const std::string& strAmounts) {
  if (!g_bLogRotOptional) return;
  const OperationPerformance& operation = part.Operation;
  LogRotOptional(RecordText(
      strClass, ".DecodeOperation : OperationID=", operation.nOperationID, " SubAcc=", operation.strSubAccID,
      " AssetID=", operation.AssetID.ToString(), " dtOpen=", DateTimeToStr(operation.dtOpen),
      " dtClose=", DateTimeToStr(operation.dtClose), strAmounts,
      " AcumTrades=", operation.lstTrades.size() - part.nNewTrades, " TotalTrades=", part.nNewTrades,
      " Brokerage=", operation.dBrokerage, " TimeStamp=", HighResNowNs()));
}

TOperationPage::TOperationPage(TKrellFields& fields, bool bReserved) : m_Form{.bReserved = bReserved} {
  constexpr size_t kLargestPage = size_t{1} << 20;  // unpacked
  int32_t packed = 0;
  fields.Read(m_nCount, m_Form.bSubAccount, packed);
  // A negative length would turn into a huge size_t in the cast below.
  if (packed < 0) fields.Fail();
  const std::string_view block =
      fields.Failed() ? std::string_view() : fields.GetBytes(static_cast<size_t>(packed));
  // An empty page is no failure; its block has been read by now and is just not unpacked.
  if (fields.Failed() || m_nCount <= 0) return;
  if (auto operations = Inflate(block, kLargestPage)) {
    m_Operations = std::move(*operations);
  } else {
    fields.Fail();
  }
}

// Uses a reader of its own, so AddTo still starts at the first operation. The skipped fields must
// match the beginning of ReadOperation: the flag for the last part, the ticker, then the exchange.
uint8_t TOperationPage::Exchange() const {
  if (m_nCount <= 0) return ' ';
  TKrellFields first(m_Operations);
  first.Take<bool>();
  first.Take<std::string>();  // the ticker
  return first.Take<uint8_t>();
}

}  // namespace kestro
