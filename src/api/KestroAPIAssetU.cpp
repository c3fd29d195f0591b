/*
 * Lets clients follow an asset and read its values. Clients of all kinds go into one list; the
 * interfaces they implement decide whether the asset subscribes itself to the prices or to the
 * state of its quote. A change comes from the quote to one of the private change methods, which
 * passes it through NotifyClients to the clients with the matching interface. Once the list is
 * empty, the asset leaves the quote again. The APIGet methods copy current values into the
 * caller's record.
 */
#include "api/KestroAPIAssetU.h"

#include "api/KestroAPIBookU.h"
#include "records/ConnectorRecords.h"

namespace kestro {
namespace {

// Answers BX_OK whenever the body returns, early returns included. A body reports another result
// by throwing TResultCode; other exceptions derived from std::exception go to HandleApiException.
template <class Body>
int32_t Call(std::string_view context, Body&& body) {
  return Export(
      context,
      [&] {
        body();
        return BX_OK;
      },
      HandleApiException);
}

// Must come before the first write to the record, so that one of an unknown version stays as it
// was. Only version 0 is known: a record with Version 1 is answered with BX_VERSION_NOT_SUPPORTED.
template <class Record>
void RequireKnownVersion(const Record& record) {
  if (record.Version != 0) throw TResultCode{BX_VERSION_NOT_SUPPORTED};
}

}  // namespace

// The quote must not keep a pointer to an asset that is gone. The base classes still exist while
// this body runs, so GetQuote can be used here.
TKestroAPIAsset::~TKestroAPIAsset() {
  GetQuote().RemoveCotationSubscriber(this);
  GetQuote().RemoveStateSubscriber(this);
}

// Both factories return the kinds of book that take clients of their own, in place of plain ones.
// The caller owns the result.
std::unique_ptr<TPriceBook> TKestroAPIAsset::CreatePriceBook() {
  return std::make_unique<TKestroAPIPriceBook>(Info(), IsInCalc());
}
std::unique_ptr<TOfferBook> TKestroAPIAsset::CreateOfferBook() {
  return std::make_unique<TKestroAPIOfferBook>(Info(), IsInCalc());
}

// ---- Notifications

int32_t TKestroAPIAsset::APIAddNotifiable(IAssetNotifiable* a_Notifiable) {
  return Call("TKestroAPIAsset.APIAddNotifiable", [&] {
    // IAssetNotifiable tells nothing by itself, so the client is asked for each interface. A null
    // pointer yields null from every cast and ends in the return below, with BX_OK.
    const bool wantsState = dynamic_cast<IStatusNotifiable*>(a_Notifiable) != nullptr;
    const bool wantsPrices = dynamic_cast<IBidAskNotifiable*>(a_Notifiable) ||
                             dynamic_cast<IQuoteNotifiable*>(a_Notifiable) ||
                             dynamic_cast<ITheoricalPriceNotifiable*>(a_Notifiable);
    // The left side is tested first, so a client that wants nothing is never put into the list.
    // When Add returns false, no subscription is made either.
    if ((!wantsState && !wantsPrices) || !m_lstNotifiables.Add(a_Notifiable)) return;
    if (wantsPrices) GetQuote().AddCotationSubscriber(this);
    if (wantsState) GetQuote().AddStateSubscriber(this);
  });
}

int32_t TKestroAPIAsset::APIRemoveNotifiable(IAssetNotifiable* a_Notifiable) {
  return Call("TKestroAPIAsset.APIRemoveNotifiable", [&] {
    m_lstNotifiables.Remove(a_Notifiable);
    LeaveWhenAlone();
  });
}

void TKestroAPIAsset::LeaveWhenAlone() {
  // Both subscriptions stay until the last client of any kind has gone. If a client for prices
  // leaves and one for the state remains, price changes still arrive and NotifyClients finds
  // nobody for them.
  if (!m_lstNotifiables.Empty()) return;
  GetQuote().RemoveCotationSubscriber(this);
  GetQuote().RemoveStateSubscriber(this);
}

// The type parameter Call hides the function Call above; here it is what to do with each client
// that fits.
template <class Notifiable, class Call>
void TKestroAPIAsset::NotifyClients(Call&& call) {
  m_lstNotifiables.Notify({.strWhere = "TKestroAPIAsset.", .Order = TNotifyOrder::FirstToLast},
                          [&](IAssetNotifiable& client) {
                            if (auto* const wanted = dynamic_cast<Notifiable*>(&client)) call(*wanted);
                          });
  // The list may have become empty during the round, so the subscriptions are looked at once more.
  LeaveWhenAlone();
}

void TKestroAPIAsset::AssetTinyBookChange(IAssetSender&) {
  // The change itself does not carry the side, so it is read from the quote while the clients are
  // told.
  NotifyClients<IBidAskNotifiable>(
      [this](IBidAskNotifiable& client) { client.BidAskChange(*this, GetQuote().NotifiedSide()); });
}
void TKestroAPIAsset::AssetCotationChange(IAssetSender&) {
  NotifyClients<IQuoteNotifiable>([this](IQuoteNotifiable& client) { client.QuoteChange(*this); });
}
void TKestroAPIAsset::AssetTheoreticalChange(IAssetSender&) {
  NotifyClients<ITheoricalPriceNotifiable>(
      [this](ITheoricalPriceNotifiable& client) { client.TheoricalPriceChange(*this); });
}
void TKestroAPIAsset::AssetStateChange(IAssetSender&, TTickerState previousState) {
  NotifyClients<IStatusNotifiable>(
      [&](IStatusNotifiable& client) { client.StatusChange(*this, previousState); });
}

// ---- Values

int32_t TKestroAPIAsset::APIGetAssetID(TAssetIdentifierIn& a_AssetID) const {
  return Call("TKestroAPIAsset.APIGetAssetID", [&] { ToAssetIdentifierIn(GetAssetID(), a_AssetID); });
}

int32_t TKestroAPIAsset::APIGetTheoricalPrice(TTheoreticalRec& a_Theorical) const {
  return Call("TKestroAPIAsset.APIGetTheoricalPrice", [&] {
    RequireKnownVersion(a_Theorical);
    a_Theorical.Price = Quote().GetTheoreticalPrice();
    a_Theorical.Quantity = Quote().GetTheoreticalQtd();
  });
}

int32_t TKestroAPIAsset::APIGetBidAsk(TBidAsk& a_BidAsk) const {
  return Call("TKestroAPIAsset.APIGetBidAsk", [&] {
    RequireKnownVersion(a_BidAsk);
    a_BidAsk.BuyOfferPrice = Quote().BuyOfferPrice();
    a_BidAsk.BuyOfferQuantity = Quote().BuyOfferQtd();
    a_BidAsk.SellOfferPrice = Quote().SellOfferPrice();
    a_BidAsk.SellOfferQuantity = Quote().SellOfferQtd();
  });
}

int32_t TKestroAPIAsset::APIGetStatus(TTickerState& a_nStatus) const {
  return Call("TKestroAPIAsset.APIGetStatus", [&] { a_nStatus = Quote().TickerState(); });
}

int32_t TKestroAPIAsset::APIGetQuote(TLastQuote& a_Price) const {
  return Call("TKestroAPIAsset.APIGetQuote", [&] {
    RequireKnownVersion(a_Price);
    const TDayQuote& day = Quote().Day();
    // The right side is complete before anything is assigned, so a failure while reading leaves
    // the record untouched. Members that are not named, Version among them, get their defaults.
    // Close comes from GetClose and not from the day's values.
    a_Price = {.DateTime = DateTimeToSystemTime(day.dtDate),
               .Open = day.curOpen,
               .Max = day.curMax,
               .Min = day.curMin,
               .Close = Quote().GetClose(),
               .Volume = day.curVol,
               .Adjust = day.curAjuste,
               .VolumeBuyer = day.curVolBuyer,
               .VolumeSeller = day.curVolSeller,
               .Quantity = day.nQtd,
               .Trades = day.nNegocios,
               .OpenContracts = day.nContratosOpen,
               .BuyerQuantity = day.nQtdBuyer,
               .SellerQuantity = day.nQtdSeller,
               .BuyerTrades = day.nNegociosBuyer,
               .SellerTrades = day.nNegociosSeller};
  });
}

}  // namespace kestro
