/*
 * Keeps a wallet's position in one asset, leaving the arithmetic to the basic asset and changing
 * what differs for wallets. Updates from the server go through the base class first and are then
 * logged. For valuation it chooses which pair and which closing price count, and it turns the sign
 * of some results for interest-rate futures. Changed results go to the financial subscribers of
 * the wallet that it refers to, which must outlive it.
 */
#include "wallets/RoteamentoWalletAssetU.h"

#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/rules/RoutingAssets.h"
#include "wallets/WalletNotifiableU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {

// With the view "Day" the labels read SideDay, QtdDay and PriceDay; with an empty one just Side,
// Qtd and Price.
std::string OpenSideText(const TAccPosRec& Position, std::string_view strView) {
  return RecordText(" Side", strView, "=", KrellOrderSideToString(Position.Side), " Qtd", strView, "=",
                    Position.nQtd, " Price", strView, "=", Format("%.2n", Position.dAvgPrice));
}

TRoteamentoWalletAsset::TRoteamentoWalletAsset(TWalletPosition& Position, TAssetIdentifier AssetID)
    : TRoteamentoBasicAsset(Position, std::move(AssetID), 0), m_Wallet(Position) {
  // Counts the living objects; the destructor takes the same one off again.
  ++RotWallAssetCount;
}
TRoteamentoWalletAsset::~TRoteamentoWalletAsset() { --RotWallAssetCount; }

bool TRoteamentoWalletAsset::UpdateOpenPosition(const AccountOpenPositionRec& Position) {
  const bool hasChanged = TRoteamentoBasicAsset::UpdateOpenPosition(Position);
  // The flag is asked before the text is put together, so that an update costs no formatting while
  // this log is off.
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TRoteamentoWalletAsset.UpdateOpenPosition : WalletID=", m_Wallet.WalletID(), " Ticker=",
        m_AssetID.ToString(), "\r Intraday    ", OpenSideText(Position.apIntraday), "\r Cons Adjust ",
        OpenSideText(Position.apYeasterdayCons), " PriceStatus=", PriceStatusToString(Position.tpPriceStatus),
        " QtdStatus=", SwingQtdStatusToString(Position.sqsQtdStatus), "\r Consolidado ",
        OpenSideText(Position.apConsolidated), " HasChanged=", hasChanged, " SellOpenQtd=",
        Position.nSellOpenQtd, " BuyOpenQtd=", Position.nBuyOpenQtd, " LastEventID=", Position.nLastEventID));
  }
  return hasChanged;
}

bool TRoteamentoWalletAsset::UpdateDailyPosition(const AccountTotalPositionRec& Position) {
  // The base class has to run first: the log below reads the intraday and total figures from the
  // members, not from the message.
  const bool hasChanged = TRoteamentoBasicAsset::UpdateDailyPosition(Position);
  if (!g_bLogRotOptional) return hasChanged;
  const auto text = [](int64_t bought, int64_t sold, double buyPrice, double sellPrice) {
    return RecordText(" BuyQtd=", bought, " SellQtd=", sold, " AvgPriceBuy=", Format("%.2n", buyPrice),
                      " AvgPriceSell=", Format("%.2n", sellPrice));
  };
  LogRotOptional(RecordText(
      "TRoteamentoWalletAsset.UpdateDailyPosition : WalletID=", m_Wallet.WalletID(),
      " Ticker=", m_AssetID.ToString(), " Intraday",
      text(m_Intraday.nBuyQtd, m_Intraday.nSellQtd, m_Intraday.dBuyAvgPrice, m_Intraday.dSellAvgPrice),
      " Consolidado  PriceStatus=", PriceStatusToString(Position.tpPriceStatus),
      " QtdStatus=", SwingQtdStatusToString(Position.sqsQtdStatus),
      text(m_Total.nBuyQtd, m_Total.nSellQtd, m_Total.dBuyAvgPrice, m_Total.dSellAvgPrice),
      " HasChanged=", hasChanged));
  // Reached only while the optional log is on, because of the early return above.
  if (hasChanged) LogDailyResult({}, {});
  return hasChanged;
}

int64_t TRoteamentoWalletAsset::GetQtdAvailablePosition(TPositionType ptPositionType) const {
  const int64_t available = GetQtdOpenPosition(ptPositionType);
  // Although the method is const, it remembers the last quantity to log changes only. From 0, an
  // answer of 5 is logged, a second 5 is not. All position types share this one memory, so asking
  // for two types in turn with different quantities logs each time.
  if (const int64_t last = std::exchange(m_nLoggedQtd, available); last != available) {
    LogRoteamento(RecordText("TRoteamentoWalletAsset.GetQtdAvailablePosition : NewQtdAvailable=", available,
                             " LastQtdAvailable=", last));
  }
  return available;
}

// The account has the trades of earlier days itself, a wallet only those that it is given.
void TRoteamentoWalletAsset::DateChanged() {
  // In a replay neither the trades nor the day move on.
  if (IsReplay()) return;
  // Today's trades join the history before the base class changes the day. The log line comes last
  // and so shows the date as the base class has left it.
  m_TradesToday.MoveTo(m_lstTradesHistory);
  TRoteamentoBasicAsset::DateChanged();
  LogRotOptional(RecordText("TRoteamentoWalletAsset.DateChanged : Ticker=", m_AssetID.ToString(),
                            " RefDate=", DateTimeToStr(m_dtRefToday)));
}

// Interest-rate futures: pips, ticks and percents follow the money, which moves against the price. Those of
// an open position do so here, those of a day don't.
std::optional<TPositionResult> TRoteamentoWalletAsset::CalculateOpenResult(
    TPositionType ptPositionType, const TAssetIdentifier* AssetIDRef) const {
  std::optional<TPositionResult> result =
      TRoteamentoBasicAsset::CalculateOpenResult(ptPositionType, AssetIDRef);
  // An empty result passes through untouched. For these futures 4 pips become -4, while the money
  // stays as the base class worked it out.
  if (result && m_bIsDI1) {
    result->dResultPip = -result->dResultPip;
    result->dResultTick = -result->dResultTick;
  }
  return result;
}

std::optional<TPositionResult> TRoteamentoWalletAsset::CalculateDailyResult(
    TPositionType ptPositionType, std::string_view strConversionCoin, TCurrencyConvertResult& ccrRes,
    const TAssetIdentifier* AssetIDRef) const {
  std::optional<TPositionResult> result =
      TRoteamentoBasicAsset::CalculateDailyResult(ptPositionType, strConversionCoin, ccrRes, AssetIDRef);
  if (result && m_bIsDI1) {
    result->dResultPip = -result->dResultPip;
    result->dResultPerc = -result->dResultPerc;
  }
  return result;
}

TTradedAsset* TRoteamentoWalletAsset::FindOtherPair() const {
  const TTradedAsset* const own = Asset();
  // Another pair is looked for only when the asset is known, is a spot coin and has no valid data
  // of its own. As soon as its own data arrive, the answer is null again.
  const bool isNeeded = own && own->IsRerizeSpot() && !own->HasValidDataFromServer();
  return isNeeded ? GetAssetReference(m_AssetID, GetDefaultPriceCurrency()) : nullptr;
}

TTradedAsset* TRoteamentoWalletAsset::GetAssetRef(TPositionType ptPositionType) const {
  // The other pair counts only once it has valid data; until then the base class chooses.
  // ReferenceToFollow does name it before that, so that it can be followed and its data can come.
  TTradedAsset* const other = FindOtherPair();
  return other && other->HasValidDataFromServer() ? other
                                                  : TRoteamentoBasicAsset::GetAssetRef(ptPositionType);
}

// Also one of which nothing is known yet: the server answers for it last.
std::optional<TAssetIdentifier> TRoteamentoWalletAsset::ReferenceToFollow() const {
  const TTradedAsset* const other = FindOtherPair();
  return other ? std::optional(other->GetAssetID()) : TRoteamentoBasicAsset::ReferenceToFollow();
}

// Wallets are kept in the local currency, with what their coins have cost.
std::string TRoteamentoWalletAsset::AccountCurrency() const {
  return std::string(CurrencyIdToCode(GetDefaultPriceCurrency()));
}
std::string TRoteamentoWalletAsset::GetCurrencyOrigin() const {
  // For a spot coin the origin is thus the same as the account's currency.
  const TTradedAsset* const asset = Asset();
  return asset && asset->IsRerizeSpot() ? AccountCurrency() : TRoteamentoBasicAsset::GetCurrencyOrigin();
}

// Custody is worth what it was when the last day ended.
double TRoteamentoWalletAsset::ValuePrice(const TTradedAsset& ref, TPositionType ptPositionType,
                                          bool /*bAllowOpposite*/) const {
  // A close of 0 means no trade yet. If the last day closed at 10 and today has no close, the
  // price is 10; once today's close is 12 it is 12, but custody stays at 10.
  const bool hasTraded = ref.Quote().GetClose() != 0;
  return hasTraded && ptPositionType != TPositionType::ptCustody ? GetClose(ref) : GetLastClose(ref);
}

bool TRoteamentoWalletAsset::AreResultsFollowed() const {
  // Asked anew each time, so a subscriber that joins or leaves counts at once.
  return !m_Wallet.Subscribers().m_lstFinancial.Empty();
}

// What is not held has results of the day: they are told once a day has begun.
bool TRoteamentoWalletAsset::IsPriceTold(const TTradedAsset& Quoted, bool bHeld) {
  const TDateTime date = Quoted.Quote().Day().dtDate;
  // The exchange must stay left of the "or", so that the date is stored for held positions, too.
  // For one that is not held, the first price of a day gives true and further ones of that day
  // give false; a held one gives true each time.
  return CompareTruncatedDays(std::exchange(m_dtQuoteDate, date), date) != 0 || bHeld;
}

void TRoteamentoWalletAsset::UpdateFinancialResult() {
  // Cleared before the subscribers are told, so that if one of them causes the flag to be set
  // again, it stays set.
  m_bHasSendUpdate = false;
  m_Wallet.Subscribers().NotifyWalletFinancialResultChange(m_Wallet, this, ResultChangeType());
}

}  // namespace kestro
