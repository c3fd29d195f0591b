/*
 * Decides whether an order may go out, and puts prices on the tick. The Validate functions judge
 * price, quantity, total, asset and wallet separately; each clears strMessage first, and a refusal
 * returns false, as a rule with a text for the user. PriceToSendOrder is the arithmetic shared by
 * PriceOnTick and both price checks. The asset checks look things up through global managers that
 * may be null, and stop at the first reason they find, so their order decides which one the user
 * reads.
 */
#include "routing/rules/OrderRules.h"

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <utility>

#include "assets/DataU.h"
#include "assets/ITickerInfoManager.h"
#include "core/Format.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "records/AccountDescription.h"
#include "records/RecordText.h"
#include "records/TestTickersU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/ExchangeNamesU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

constexpr double kMaxValue = 2'147'483'647;  // of prices and amounts
constexpr int32_t kMaxDecimals = 20;

std::string Number(double value, int32_t decimals) {
  return Format("%.*n", std::clamp(decimals, 0, kMaxDecimals), value);
}

// The decimals that a step needs, so that its multiples are the numbers they should be.
int32_t DecimalsOf(double step) {
  // 0.25 changes when rounded to 0 or 1 decimals and stays itself at 2, which is the answer; a
  // step that never matches ends at 12.
  int32_t decimals = 0;
  while (decimals < 12 && !SameFloat(RoundToDecimals(step, decimals), step, step * 1e-9)) ++decimals;
  return decimals;
}

// What is assumed of an asset that the server has not described is no tick.
bool IsTickKnown(const TTradedAsset& asset) {
  IDataLoader* const loader = g_DataLoader;
  ITickerInfoManager* const infos = loader ? loader->GetTickerInfoManager() : nullptr;
  const TTickerInfoRef info = infos ? infos->GetTicker(asset.GetAssetID()) : nullptr;
  // Written as a negation so that NaN counts as unknown as well.
  if (!info || !(info->dMinOrderIncrement > 0)) return false;
  const double step = asset.IsRerize() ? info->dMinOrderIncrement : info->sMinPriceIncrement;
  // The asset's own increment has to match the described one to within a billionth of it; a
  // different value is taken for an assumption.
  return step > 0 && SameFloat(step, asset.MinOrderIncrement(), step * 1e-9);
}

// A price off the tick is an error, unless it may be rounded: then a warning.
bool IsOnTick(double price, double tick, double toSend) {
  return tick >= 1 ? CompareFloat(price, toSend) == 0 : SameFloat(price, toSend, tick);
}

// std::nearbyint follows this rounding mode of the thread, so PriceToSendOrder logs it beside its
// results.
std::string_view GetRoundModeText() {
  switch (std::fegetround()) {
    case FE_TONEAREST:
      return "rmNearest";
    case FE_DOWNWARD:
      return "rmDown";
    case FE_UPWARD:
      return "rmUp";
    case FE_TOWARDZERO:
      return "rmTruncate";
    default:
      return "None";
  }
}

bool Refuse(std::string& strMessage, std::string text) {
  strMessage = std::move(text);
  return false;
}
bool RefuseBy(std::string& strMessage, std::string_view strKey) {
  return Refuse(strMessage, RoutingText(strKey));
}

}  // namespace

// ---- Prices

std::optional<double> PriceToSendOrder(double dPrice, double dMinPriceIncrement, int32_t nFloatDigits) {
  const double quotient = dPrice / dMinPriceIncrement, nearest = std::nearbyint(quotient);
  // Dividing by a tick of 0 gives infinity or NaN, and both fail the comparison with 2^53, beyond
  // which a double can't hold every whole number of ticks.
  const bool isSound = dMinPriceIncrement > 0 && std::fabs(quotient) < 0x1p53 && nFloatDigits >= 0 &&
                       nFloatDigits <= kMaxDecimals;
  if (!isSound) return std::nullopt;
  // 201.999999999 ticks are 202: neither the price nor the tick is exact.
  const double tolerance = std::max(0.5e-8, std::fabs(quotient) * 4e-16);
  // 10.07 at a tick of 0.05 is 201.4 ticks, cut to 201 and sent as 10.05. The tolerance is 0.5e-8
  // up to 12.5 million ticks and grows with the quotient after that, as the error of a double
  // does.
  const double ticks = std::fabs(quotient - nearest) <= tolerance ? nearest : std::trunc(quotient);
  const double price = RoundToDecimals(ticks * dMinPriceIncrement, nFloatDigits);
  // At 201.6 ticks, for example, the nearest is 202 but 201 is used, and that is logged. The price
  // is returned all the same.
  if (nearest != ticks || !IsOnTick(dPrice, dMinPriceIncrement, price)) {
    LogRoteamento(RecordText(
        "RoteamentoUtilsU.PriceToSendOrder : Price=", Number(dPrice, 8), " AuxPrice=", Number(price, 8),
        " dDiv=", Number(quotient, 8), " strDiv=", Number(ticks, 0), " Trunc=", Trunc(quotient),
        " Round=", Round(quotient), " FromStr=", Trunc(ticks), " FloatDigits=", nFloatDigits, " Precision=",
        Number(dMinPriceIncrement >= 1 ? 0 : dMinPriceIncrement, 8), " RoundMode=", GetRoundModeText()));
  }
  return price;
}

std::optional<double> PriceOnTick(double dPrice, const TTradedAsset* Asset) {
  // -1 passes through untouched, before the tick is looked at.
  if (dPrice == -1) return dPrice;
  if (!std::isfinite(dPrice)) return std::nullopt;
  // Without a described tick the price goes out as it came: putting it on an assumed one could
  // change a valid price.
  if (!Asset || !IsTickKnown(*Asset)) return dPrice;
  const double tick = Asset->MinOrderIncrement();
  const std::optional<double> price = PriceToSendOrder(dPrice, tick, DecimalsOf(tick));
  // Less than one tick is no price: at 0 an order would sell at any.
  return price == 0 && dPrice != 0 ? std::nullopt : price;
}

bool ValidateOrderPrice(std::string& strMessage, double dPreco, double dStopPrice, double dLastPrice,
                        TKrellOrderSide Side, int32_t nFloatDigits, double dMinPriceIncrement,
                        const TAssetIdentifier& AssetID, bool bIsStop, bool bRoundToTick) {
  strMessage.clear();
  // Test tickers pass here with no check at all, even for NaN.
  if (IsTestTicker(AssetID.strTicker)) return true;

  const auto check = [&] {
    if (dPreco > kMaxValue) return RefuseBy(strMessage, "ErroMaxPrice");
    if (dPreco <= 0) return RefuseBy(strMessage, "PriceMustBeGreaterZero");
    const double rounded = RoundToDecimals(dPreco, nFloatDigits);
    const std::optional<double> toSend = PriceToSendOrder(rounded, dMinPriceIncrement, nFloatDigits);
    if (!toSend) return false;
    if (bRoundToTick ? CompareFloat(rounded, *toSend) != 0
                     : !IsOnTick(rounded, dMinPriceIncrement, *toSend)) {
      const std::string price = Number(rounded, nFloatDigits),
                        tick = Number(dMinPriceIncrement, nFloatDigits);
      if (!bRoundToTick)
        return Refuse(strMessage, Format(RoutingText("PriceMustBeMultipleOf"), price) + tick);
      // True together with a message is a warning that names the price it will be rounded to, so
      // success doesn't imply an empty message.
      strMessage = Format(RoutingText("PriceMustBeMultipleAndWillBeRounded"), price, tick,
                          Number(*toSend, nFloatDigits));
      return true;
    }
    // The limit has to lie at the stop or beyond it: with a stop of 10.00 a sell limit may be
    // 10.00 or lower, a buy limit 10.00 or higher.
    if (bIsStop && dStopPrice >= 0) {
      if (dStopPrice > kMaxValue) return RefuseBy(strMessage, "ErroMaxStopPrice");
      if (Side == TKrellOrderSide::Sell && dPreco > dStopPrice)
        return RefuseBy(strMessage, "PriceMustBeLowerThanStop");
      if (Side == TKrellOrderSide::Buy && dStopPrice > dPreco)
        return RefuseBy(strMessage, "PriceMustBeGreaterThanStop");
      return true;
    }
    return dStopPrice < 0 && dStopPrice != -1 ? RefuseBy(strMessage, "InvalidStopPrice") : true;
  };
  // A NaN stop price would slip through the lambda, because `>= 0` and `< 0` are both false for
  // it.
  const bool isValid = !std::isnan(dPreco) && !std::isnan(dStopPrice) && check();
  if (!isValid) {
    LogRoteamento(RecordText("TRoteamentoUtils.ValidateOrderPrice : AssetID=", AssetID.ToString(),
                             " | Message=", strMessage, " | dPreco=", dPreco, " | dStopPrice=", dStopPrice,
                             " | dLastPrice=", dLastPrice, " | Side=", Side, " | nFloatDigits=", nFloatDigits,
                             " | dMinPriceIncrement=", dMinPriceIncrement, " | bIsStop=", bIsStop));
  }
  return isValid;
}

bool ValidateBasketOrderPrice(std::string& strMessage, double dStopPrice, double dLastPrice,
                              TKrellOrderSide Side, int32_t nFloatDigits, double dMinPriceIncrement,
                              const TAssetIdentifier& AssetID, bool bRoundToTick) {
  strMessage.clear();
  if (IsTestTicker(AssetID.strTicker)) return true;
  // The negated comparisons, here and for the last price, refuse NaN along with 0 and below.
  if (!(dStopPrice > 0)) return RefuseBy(strMessage, "MustBeGreaterThanZero");
  const std::optional<double> toSend = PriceToSendOrder(dStopPrice, dMinPriceIncrement, nFloatDigits);
  if (!toSend) return RefuseBy(strMessage, "InvalidStopPrice");
  const bool isOnTick = bRoundToTick ? CompareFloat(dStopPrice, *toSend) == 0
                                     : IsOnTick(dStopPrice, dMinPriceIncrement, *toSend);
  if (!isOnTick) {
    const std::string price = Number(dStopPrice, nFloatDigits),
                      tick = Number(dMinPriceIncrement, nFloatDigits);
    if (!bRoundToTick) return Refuse(strMessage, Format(RoutingText("StopMustBeMultiple"), price) + tick);
    strMessage = Format(RoutingText("PriceMustBeMultipleAndWillBeRounded"), price, tick,
                        Number(*toSend, nFloatDigits));
    return true;
  }
  if (!(dLastPrice > 0)) return RefuseBy(strMessage, "SymbolWithoutPrice");
  // A buy stop waits for a rise and a sell stop for a fall, so one that the last price has already
  // reached would trigger at once. With a last price of 20, a buy needs more than 20 and a sell
  // less.
  if (Side == TKrellOrderSide::Buy && dStopPrice <= dLastPrice)
    return RefuseBy(strMessage, "StopMustBeGreaterThanLast");
  if (Side == TKrellOrderSide::Sell && dStopPrice >= dLastPrice)
    return RefuseBy(strMessage, "StopMustBeLowerThanLast");
  return true;
}

// ---- Quantities and amounts

bool ValidateOrderQtd(std::string& strMessage, int64_t nQtd, int64_t nMaxFloor, int64_t nLote,
                      const TAssetIdentifier& AssetID, int64_t nMinQtd, int64_t nMaxQtd) {
  strMessage.clear();
  if (IsTestTicker(AssetID.strTicker)) return true;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool hasNewInfo =
      exchanges && exchanges->IsThisExchange(AssetID.nBolsa, TExchangeGroup::HasNewInfoData);
  // Quantities are whole numbers of this step: 1,500 at a step of 0.001 is shown as 1.5. The rules
  // compare the whole numbers; the step serves the messages.
  const double step = asset ? asset->QtdRotIncrement() : 1;

  if (nMaxQtd <= 0) return RefuseBy(strMessage, "SymbolBlocked");
  if (nQtd <= 0) return RefuseBy(strMessage, "QtyMustBeGreaterZero");
  if (nLote <= 0) return RefuseBy(strMessage, "SymbolWithoutLotInfo");
  // A lot of 0 has been refused above, so the remainder can't divide by zero. Assets that are
  // unknown, or for which IsLoteVol holds, are let off.
  if (nQtd % nLote != 0 && asset && !asset->IsLoteVol()) {
    const int32_t digits = std::max(asset->QtdDigits(), 2);
    const std::string lot =
        hasNewInfo ? Number(asset->LoteDouble(), digits) : Number(static_cast<double>(nLote), 0);
    const std::string quantity = hasNewInfo ? Number(static_cast<double>(nQtd) * step, digits)
                                            : Number(static_cast<double>(nQtd), asset->FloatDigits());
    strMessage = RoutingText("QtyMustBeMultipleOfLot") + " (" + lot + "). " +
                 Format(RoutingText("InputedQtd"), quantity);
    LogRoteamento(RecordText("BaseRoteamentoUtilsU.ValidateOrderQtd : nQtd=", nQtd, " nLote=", nLote));
    return false;
  }
  if (nQtd < nMinQtd && asset) {
    const double least = static_cast<double>(nMinQtd) * step;
    // A least quantity of 0.001 gives -log10 = 3 and so 3 decimals in the last case. Whole values
    // leave first, among them 0, whose logarithm would be infinite.
    const int32_t digits = least == std::trunc(least) ? 0
                           : AssetID.nBolsa == '3'    ? 4
                           : hasNewInfo               ? std::max(asset->QtdDigits(), 2)
                                                      : static_cast<int32_t>(Round(-std::log10(least)));
    return Refuse(strMessage, RoutingText("MinQtyMustBe") + " (" + Number(least, digits) + ")");
  }
  if (nMaxQtd < nQtd && asset) {
    const int32_t digits = AssetID.nBolsa == '$' ? asset->QtdDigits() : asset->RealQtdDigits();
    return Refuse(strMessage, Format(RoutingText("QtyExceedsMaxQty"),
                                     Number(static_cast<double>(nMaxQtd) * step, digits), asset->Ticker()));
  }
  return ValidateMaxFloor(strMessage, nQtd, nMaxFloor, nLote, AssetID);
}

bool ValidateMaxFloor(std::string& strMessage, int64_t nQtd, int64_t nMaxFloor, int64_t nLote,
                      const TAssetIdentifier& AssetID) {
  strMessage.clear();
  if (IsTestTicker(AssetID.strTicker) || nMaxFloor == 0) return true;
  if (nMaxFloor < 0) return RefuseBy(strMessage, "MaxFloorMustBePositive");
  // Ten lots at least: with a lot of 10, 99 / 10 = 9 is refused and 100 / 10 = 10 passes.
  if (nMaxFloor / 10 < nLote)
    return Refuse(strMessage, Format(RoutingText("MaxFloorMustBeAtLeast"), std::to_string(10 * nLote)));
  if (nMaxFloor >= nQtd) return RefuseBy(strMessage, "QtdMustBeHigherThanMaxFloor");
  // This function can be called directly, without ValidateOrderQtd having refused a lot of 0,
  // hence the test before the remainder.
  if (nLote > 0 && nMaxFloor % nLote != 0) {
    return Refuse(strMessage, RoutingText("MaxFloorMustBeMultipleOfLot") + " (" +
                                  Number(static_cast<double>(nLote), 0) + ")");
  }
  return true;
}

bool ValidateTotalValueOrder(std::string& strMessage, double dPrice, int64_t nQtd,
                             const TAssetIdentifier& AssetID, TBrokerID nCorretoraID, bool bClosing) {
  strMessage.clear();
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  // An unknown asset passes, since neither its minimum nor its step can be had; so does closed
  // crypto at a simulator.
  if (!asset || (IsClosedCryptoAsset(asset) && IsSimulatorBroker(nCorretoraID))) return true;

  const double least = asset->Info().dMinNotional;
  const double total = dPrice * (static_cast<double>(nQtd) * asset->QtdRotIncrement());
  // Negated, so that a NaN total counts as too much. Closing a position lifts the upper limit but
  // not the asset's minimum, for which 0 means none.
  const bool isTooMuch = !bClosing && !(total <= kMaxValue), isTooLittle = least != 0 && total < least;
  if (!isTooMuch && !isTooLittle) return true;
  if (isTooMuch) strMessage = RoutingText("ErroTotal");
  if (isTooLittle) {
    // A minimum of 0.0001 is shown with 4 decimals; 10 would give -1 and is raised to 2.
    const auto digits = static_cast<int32_t>(std::clamp<int64_t>(Round(-std::log10(least)), 2, kMaxDecimals));
    strMessage = Format(RoutingText("ValueTotalMsg"), Number(least, digits), asset->CurrencyCode());
  }
  LogRoteamento(RecordText("TRoteamentoUtils.ValidateTotalValueOrder : AssetID=", AssetID.ToString(),
                           " | Message=", strMessage, " | dPrice=", dPrice, " | nQtd=", nQtd,
                           " | dTotal=", total, " | dMinNotional=", least));
  return false;
}

// ---- Assets

bool IsClosedCryptoAsset(const TTradedAsset* Asset) {
  return Asset && Asset->IsRerize() &&
         (Asset->Quote().TickerState() == TTickerState::tsClosed || !Asset->IsValid());
}

bool IsSimulatorBroker(TBrokerID nCorretoraID) {
  IRoutingEvents* const routing = g_RoutingEvents;
  const IAccountBroker* const broker = routing ? routing->FindBroker(nCorretoraID) : nullptr;
  // An unknown broker is no simulator, so the stricter rules hold for it.
  return broker && broker->IsSimulator();
}

bool GetHasCrossOrder(std::string_view strTicker) {
  if (strTicker == "DOLPRO") return true;
  // Cutting at root.size() instead of 3 keeps substr from throwing on a ticker of fewer than 3
  // characters.
  const std::string_view root = strTicker.substr(0, 3), rest = strTicker.substr(root.size());
  if (root == "DOL" || root == "IND" || root == "ISP") return true;
  constexpr std::string_view roots[] = {"WDO", "WIN", "CCM", "ICF", "BGI", "WSP", "SJC", "BIT"};
  // Unlike the three roots above, these need an exact ending: "WINFUT" has a cross order, "WIN"
  // with a contract month behind it has none.
  return std::ranges::count(roots, root) > 0 && (rest == "FUT" || rest == "FUTV");
}

namespace {

// The key of the text that says why the asset can't be traded now; empty when it can.
std::string_view WhyNotTradable(const TTradedAsset& asset, const TNewTickerInfo& info, bool isReplay,
                                TBrokerID nCorretoraID, int64_t nWalletID) {
  using enum TTipoAtivo;
  // The first reason found is the one the user reads. Replay exchanges are spared the tests for
  // series, kind, expiry and closing, but not those for indexes and for assets that can't be
  // traded.
  const TTipoAtivo kind = info.atAtivoType;
  if (!isReplay && kind == SerieHistorica) {
    if (!g_bAllowAssetData) return "SymbolCannotBeHistoricalSeries";
    return GetHasCrossOrder(asset.Ticker()) ? "SymbolCannotBeHistoricalSeriesUseCross"
                                            : "SymbolCannotBeHistoricalSeriesUseCurrent";
  }
  if (kind == Indice || kind == ETFIndex) return "SymbolCannotBeIndex";
  constexpr TTipoAtivo tradable[] = {Ativo, Opcao, Fracionario, AtivoBMF, FII, ETF, TradeableUnknown, BDR};
  if (isReplay) {
    if (nWalletID != 0) return "NotReplayInWallet";
  } else {
    if (std::ranges::count(tradable, kind) == 0) return "SymbolMustBeStockOptionFrac";
    // A validity of 0 is no expiry; with developer diagnostics an expired asset gets past this
    // test.
    const bool isExpired = info.dtValidity != 0 && GetSynchronizedNow() > info.dtValidity;
    if (isExpired && !IsDeveloperDiagnostics()) return "SymbolExpiredIn";
    if (IsClosedCryptoAsset(&asset) && !IsSimulatorBroker(nCorretoraID)) return "SymbolExpired";
    if (asset.Ticker() == "DOLPRO") return "SymbolCannotBeHistoricalSeriesUseCross";
  }
  return (asset.IsRerize() || asset.IsOXR()) && !asset.IsTradable() ? "SymbolNonTradable" : "";
}

bool IsTradedExchange(uint8_t exchange) {
  using enum TExchangeGroup;
  // Without the manager no exchange counts as traded, and CheckAtivo relies on that when it uses
  // its own pointer later without a test.
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges &&
         std::ranges::any_of(
             std::initializer_list<TExchangeGroup>{Bovespa, BMF, BMFSynthetic, Rerize, Tallowmere, Bee4},
             [&](auto group) { return exchanges->IsThisExchange(exchange, group); });
}

bool CheckAtivo(std::string& strMessage, const TAssetIdentifier& AssetID, TBrokerID nCorretoraID,
                int64_t nWalletID, bool bIgnoreDeferred) {
  if (AssetID.nBolsa == ' ') return RefuseBy(strMessage, "UnknownSymbol");
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const std::optional<ExchangeInfoRec> exchange =
      exchanges ? exchanges->GetExchangeInfo(AssetID.nBolsa) : std::nullopt;
  if (exchange && exchange->bIsDeferred && !bIgnoreDeferred) return RefuseBy(strMessage, "SymbolNonTradable");
  if (!IsTradedExchange(AssetID.nBolsa)) {
    if (AssetID.strTicker == "DOLPRO") return RefuseBy(strMessage, "SymbolCannotBeHistoricalSeriesUseCross");
    return Refuse(strMessage, Format(RoutingText("SymbolMustBeValidStock"), GetAssetExchangeName(AssetID)));
  }

  const auto missing = [&](std::string_view what) {
    RefuseBy(strMessage, "SymbolNonTradable");
    LogError(
        RecordText("RoteamentoUtilsU.ValidateAtivo ", strMessage, " ", what, " = nil ", AssetID.ToString()));
    return false;
  };
  TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset) return missing("Asset");
  IDataLoader* const loader = g_DataLoader;
  ITickerInfoManager* const infos = loader ? loader->GetTickerInfoManager() : nullptr;
  const TTickerInfoRef info = infos ? infos->GetTicker(AssetID) : nullptr;
  if (!info) {
    // The order is refused, but the description is requested, so that a later attempt can find it.
    asset->RequestInfoTicker();
    return missing("Info");
  }

  const std::string_view reason =
      WhyNotTradable(*asset, *info, exchanges->IsReplay(AssetID.nBolsa), nCorretoraID, nWalletID);
  if (reason.empty()) return true;
  strMessage = RoutingText(reason);
  // Compared by key and not by translated text; a key renamed in WhyNotTradable has to be renamed
  // here too, or the date is lost from the message.
  if (reason == "SymbolExpiredIn") {
    strMessage += DateToLogString(info->dtValidity);
    LogError(RecordText("RoteamentoUtilsU.ValidateAtivo ", strMessage, " ServerClock=",
                        DateToLogString(GetSynchronizedNow()), " Now=", DateToLogString(Now())));
  } else if (reason == "SymbolNonTradable") {
    LogError("RoteamentoUtilsU.ValidateAtivo " + strMessage + " nBolsa = ExchangeAggregator");
  }
  return false;
}

}  // namespace

bool ValidateAtivo(std::string& strMessage, const TAssetIdentifier& AssetID, bool bAcceptTestTicker,
                   TBrokerID nCorretoraID, int64_t nWalletID, bool bIgnoreDeferred) {
  strMessage.clear();
  // Runs for test tickers as well: its log entries and its request for the description still
  // happen, and a test ticker that is let through keeps the refusal's text in strMessage.
  const bool isTradable = CheckAtivo(strMessage, AssetID, nCorretoraID, nWalletID, bIgnoreDeferred);
  return isTradable || (bAcceptTestTicker && IsTestTicker(AssetID.strTicker));
}

// ---- Wallets

bool IsRestrictedWalletAccount(const TAccountDescription& AccDesc, TWalletType& wtWalletType) {
  IWalletManager* const wallets = g_WalletManager;
  // Set for every account, not just restricted ones, with UnknownWallet where there is no wallet;
  // ValidateWalletAsset calls this for the type alone.
  wtWalletType =
      wallets && AccDesc.nWalletID != 0 ? wallets->GetWalletType(AccDesc) : TWalletType::UnknownWallet;
  return IsFollowerWalletType(wtWalletType);
}

bool ValidateWalletAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                         std::string& strMessage) {
  strMessage.clear();
  TWalletType type{};
  IsRestrictedWalletAccount(AccDesc, type);
  // Only these two types are limited in what they may trade; all others pass before any asset is
  // looked up.
  if (type != TWalletType::SignalAdmin && type != TWalletType::SignalMAM) return true;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (exchanges && exchanges->IsReplay(AssetID.nBolsa))
    return RefuseBy(strMessage, "ErrorWalletCantSendAssetOrder");
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (asset && asset->Info().ssSecuritySubType == TSecuritySubType::Fractionary)
    return RefuseBy(strMessage, "ErrorWalletCantSendFracOrder");
  std::string allowed;
  // These types can only have come from a wallet manager, so one was there. `allowed` receives the
  // text that is put behind the refusal.
  if (g_WalletManager.load()->IsAllowedAsset(AccDesc, AssetID, allowed)) return true;
  return Refuse(strMessage, RoutingText("ErrorWalletCantSendAssetOrder") + allowed);
}

}  // namespace kestro
