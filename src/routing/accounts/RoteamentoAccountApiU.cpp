// Fills the records in which programs that embed the account objects read accounts and positions.

#include "core/Text.h"
#include "records/ConnectorRecords.h"
#include "records/KestroAPIRoutingDataTypesU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

// Copies the figures of an account into records that the caller owns and has partly filled in. For
// a position the record is also the question: its asset, hedge id and position type choose what is
// read, and its version chooses which fields are written. Populate does the common work of looking
// up the asset, checking the version and adding custody, while the open and daily methods hand it
// a callable for their own figures. The counts of an account are filled in two layers, the basic
// account first.
constexpr uint8_t kLastVersion = 3;

// Older versions show it in one unit alone.
template <class Record>
void FillResult(Record& to, const TRoteamentoBasicAsset& asset,
                const std::optional<TPositionResult>& result) {
  // A missing result is written as a default TPositionResult, so old figures never stay in the
  // record. Versions 0 and 1 get what InItsUnit makes of it, later ones the values as they are.
  const TPositionResult all = result.value_or(TPositionResult{}),
                        values = to.Version < 2 ? InItsUnit(asset, all) : all;
  to.Result = values.dResult;
  to.ResultConverted = values.dResultRS;
  to.ResultPoints = values.dResultPt;
  to.ResultPerc = values.dResultPerc;
  to.ResultPip = values.dResultPip;
  // In a record below version 2 this field stays as the caller passed it.
  if (to.Version >= 2) to.ResultTick = values.dResultTick;
}

// What the broker holds in custody; trades of today are not there yet.
template <class Record>
void FillCustody(Record& to, TRoteamentoAccountAsset& asset) {
  // For ptIntraday the quantities are left as they came, but from version 1 on the wallet code and
  // the length are still set to 0.
  const bool hasCustody = to.PositionType != TPositionType::ptIntraday;
  const KrellAccountPositionRec& custody = asset.Custody();
  if (hasCustody) {
    to.QuantityDisp = asset.GetQtdDisp();
    to.QuantityD1 = custody.nQtdD1;
    to.QuantityD2 = custody.nQtdD2;
    to.QuantityD3 = custody.nQtdD3;
    to.QuantityBlocked = custody.nQtdBlocked;
    to.QuantityPending = custody.nQtdPending;
    to.QuantityAlloc = custody.nQtdAlloc;
    to.QuantityProvision = custody.nQtdProvision;
  }
  if (to.Version == 0) return;
  to.BackOfficeWalletCode = hasCustody ? custody.nCodCarteira : 0;
  // The length field goes into the copy and is then overwritten with its result, so a caller who
  // uses the record again has to set it again.
  to.BackOfficeWalletDescriptionLength =
      hasCustody ? CopyStringToBuffer(custody.strDescCarteira, to.BackOfficeWalletDescription,
                                      to.BackOfficeWalletDescriptionLength)
                 : 0;
}

// False for a version that is not known.
template <class Record, class Fill>
bool Populate(const TRoteamentoAccount& account, Record& record, Fill&& fill) {
  const TAssetIdentifier id{TextFromHost(record.AssetID.Ticker), record.AssetID.Exchange,
                            record.AssetID.FeedType};
  TRoteamentoAccountPosition* const position = account.Position();
  TRoteamentoAccountAsset* const asset = position ? position->GetPositionAsset(id, record.HedgeID) : nullptr;
  // No position or no such asset is no failure: the record stays untouched, and true does not tell
  // that something was found.
  if (!asset) return true;
  // Checked before the first write, so a refused record is unchanged.
  if (record.Version > kLastVersion) return false;
  fill(*asset);
  FillCustody(record, *asset);
  return true;
}

}  // namespace

void TRoteamentoBasicAccount::FillAccountRec(TAccountRec& a_Account) const {
  a_Account.OwnerNameLength =
      CopyStringToBuffer(m_strTitular, a_Account.OwnerName, a_Account.OwnerNameLength);
  a_Account.UserType = m_utUserType;
  a_Account.Currency = m_pcCurrency;
  a_Account.PositionCount = m_Position ? static_cast<int32_t>(m_Position->AssetCount()) : 0;
  a_Account.OrderTodayCount = static_cast<int32_t>(m_lstOrdersToday.Count());
  a_Account.OrderHistoryCount = static_cast<int32_t>(m_lstOrdersHistory.Count());
  a_Account.OrderReplayCount = static_cast<int32_t>(m_lstOrdersReplay.Count());
  a_Account.TradesCount = static_cast<int32_t>(m_lstTrades.size());
  a_Account.OrderRequestCount = 0;
}

void TRoteamentoAccount::FillAccountRec(TAccountRec& a_Account) const {
  // Has to come first, as it sets OrderRequestCount to 0 and would wipe the sum below.
  TRoteamentoBasicAccount::FillAccountRec(a_Account);
  a_Account.OrderRequestCount = static_cast<int32_t>(m_Days.RequestCount() + m_Days.LoadedCount());
  // Tallowmere counts exchanges, not the entries in their tables: 3 Bovespa types, 2 BMF prefixes
  // and one exchange with 4 entries give 6.
  a_Account.CommissionCount =
      static_cast<int32_t>(m_Brokerage.m_lstBrokerageBovespa.Count() + m_Brokerage.m_lstBrokerageBMF.Count() +
                           m_Brokerage.m_dctBrokerageTallowmere.Count());
  a_Account.RerizeCommissionCount = static_cast<int32_t>(m_Brokerage.m_lstBrokerageRerize.Count());
}

bool TRoteamentoAccount::PopulateOpenPositionAPI(TOpenPositionRec& a_Position) const {
  return Populate(*this, a_Position, [&](TRoteamentoAccountAsset& asset) {
    const TPositionType type = a_Position.PositionType;
    FillResult(a_Position, asset, asset.GetOpenResult(type));
    a_Position.PositionSide = asset.GetSideOpenPosition(type);
    a_Position.AveragePrice = asset.GetAvgPriceOpenPosition(type);
    a_Position.Quantity = asset.GetQtdOpenPosition(type);
    // Leaves the callable alone; Populate still goes on to fill the custody.
    if (a_Position.Version < 3) return;
    a_Position.Brokerage = asset.OpenBrokerage().ToDouble();
    a_Position.ServerBrokerage = asset.OpenServerBrokerage().ToDouble();
  });
}

bool TRoteamentoAccount::PopulateDailyPositionAPI(TDailyPositionRec& a_Position) const {
  return Populate(*this, a_Position, [&](TRoteamentoAccountAsset& asset) {
    const TPositionType type = a_Position.PositionType;
    // The same position type goes to each getter below, so the result, prices and quantities of
    // one record belong together.
    FillResult(a_Position, asset, asset.GetDailyResult(type));
    a_Position.AverageBuyPrice = asset.GetBuyAvgPriceDaily(type);
    a_Position.AverageSellPrice = asset.GetSellAvgPriceDaily(type);
    a_Position.QuantityBuy = asset.GetBuyQtdDaily(type);
    a_Position.QuantitySell = asset.GetSellQtdDaily(type);
    if (a_Position.Version < 3) return;
    a_Position.Brokerage = asset.TodayBrokerage().ToDouble();
    a_Position.ServerBrokerage = asset.TodayServerBrokerage().ToDouble();
  });
}

}  // namespace kestro
