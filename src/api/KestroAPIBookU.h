/*
 * Gives price books and offer books the same interface for clients. TKestroAPIBook holds the
 * clients, subscribes itself to its own book while there are any, and wraps each operation in
 * Export. It knows its final class as Self and takes from it the name for error contexts, the
 * entries of a side and the way to copy one. Changes reach the final class, which passes them to
 * the clients through NotifyClients.
 */
#pragma once

#include <string>

#include "api/ApiErrorU.h"
#include "api/ExportFrameU.h"
#include "api/KestroAPIMarketDataInterfacesU.h"
#include "assets/OfferBookU.h"
#include "assets/PriceBookU.h"

namespace kestro {

// What the books of both kinds offer to clients. While there are any, the book is subscribed.
template <class Self, class Book, class Notifiable, class Entry>
class TKestroAPIBook : public Book, public IBookDepth<Notifiable, Entry>, private IAssetBookNotifiable {
 public:
  using Book::Book;
  // Unsubscribes while the Book base, which is destroyed after this body, still exists.
  ~TKestroAPIBook() override { this->RemoveBookSubscriber(this); }

  int32_t APIAddNotifiable(Notifiable* a_Notifiable) final {
    return Call("APIAddNotifiable", [&] {
      // When Add returns false the subscription stays as it is, and the answer is still BX_OK.
      if (m_lstNotifiables.Add(a_Notifiable)) this->AddBookSubscriber(this);
      return BX_OK;
    });
  }
  int32_t APIRemoveNotifiable(Notifiable* a_Notifiable) final {
    return Call("APIRemoveNotifiable", [&] {
      m_lstNotifiables.Remove(a_Notifiable);
      LeaveWhenAlone();
      return BX_OK;
    });
  }
  int32_t APIGetAssetID(TAssetIdentifierIn& a_AssetID) const final {
    return Call("APIGetAssetID", [&] {
      ToAssetIdentifierIn(this->GetAssetID(), a_AssetID);
      return BX_OK;
    });
  }
  int32_t APIGetEntryCount(TBookSide a_nSide, int32_t& a_nCount) const final {
    return Call("APIGetEntryCount", [&] {
      a_nCount = Entries(a_nSide).Count();
      return BX_OK;
    });
  }
  int32_t APIGetEntries(TBookSide a_nSide, int32_t a_nStartSource, int32_t a_nStartDest, int32_t a_nCount,
                        Entry* a_pBuffer) const final {
    return Call("APIGetEntries", [&] {
      const auto& entries = Entries(a_nSide);
      if (!entries.Has(a_nStartSource)) throw TResultCode{BX_OUT_OF_RANGE};
      // Cuts the request to what is left from the start on: with 10 entries, a start of 8 and a
      // count of 5, min(5, 2) copies 2 entries.
      const int32_t count = std::min(a_nCount, entries.Count() - a_nStartSource);
      for (int32_t i = 0; i < count; ++i) {
        // Each entry of the buffer is checked as its turn comes. If the third is refused, the
        // first two have already been written, though the caller gets an error instead of a count.
        if (!Self::Copy(entries[a_nStartSource + i], a_pBuffer[a_nStartDest + i])) {
          throw TResultCode{BX_VERSION_NOT_SUPPORTED};
        }
      }
      return count;
    });
  }

 protected:
  template <class Tell>
  void NotifyClients(Tell&& tell) {
    m_lstNotifiables.Notify({.strWhere = Self::kClass, .Order = TNotifyOrder::FirstToLast}, tell);
    LeaveWhenAlone();
  }

 private:
  // Unlike the Call of the asset, this returns what the body returns, since APIGetEntries answers
  // a count. The joined text, such as "TKestroAPIPriceBook.APIGetEntries", is a temporary that
  // lives until Export has returned, so the view of it stays valid.
  template <class Body>
  static int32_t Call(std::string_view operation, Body&& body) {
    return Export(std::string(Self::kClass).append(operation), body, HandleApiException);
  }
  const auto& Entries(TBookSide side) const {
    // The side comes from the caller and may hold any number, so it is checked before a book is
    // indexed with it. This throws, and so belongs inside Call.
    if (side != TBookSide::Buy && side != TBookSide::Sell) throw TResultCode{BX_OUT_OF_RANGE};
    return static_cast<const Self*>(this)->BookEntries(side);
  }
  void LeaveWhenAlone() {
    if (m_lstNotifiables.Empty()) this->RemoveBookSubscriber(this);
  }

  TListSubscriber<Notifiable> m_lstNotifiables;
};

// The book by prices: an entry is a group of offers, and a change names one position.
class TKestroAPIPriceBook final
    : public TKestroAPIBook<TKestroAPIPriceBook, TPriceBook, IPriceDepthNotifiable, TPriceDepthEntry> {
 public:
  static constexpr std::string_view kClass = "TKestroAPIPriceBook.";
  using TKestroAPIBook::TKestroAPIBook;

  static bool Copy(const BookPriceGroup& group, TPriceDepthEntry& entry) {
    return TryPriceLevelToDepthEntry(group, entry);
  }
  const TBookEntries<BookPriceGroup>& BookEntries(TBookSide side) const { return GetGroups(side); }

 private:
  // IAssetBookNotifiable is a private base of the template, but its virtual functions can still be
  // overridden here.
  void PriceBookChange(IAssetSender&, TBookSide side, int32_t position, TBookChangeKind kind,
                       double price) override {
    NotifyClients(
        [&](IPriceDepthNotifiable& client) { client.PriceDepthChange(*this, side, position, kind, price); });
  }
  // Empty, because clients of this book hear of price groups alone.
  void OfferBookChange(IAssetSender&, TBookSide, const TBookUpdateRange&, TBookChangeKind) override {}
};

// The book by single offers. It ignores changes of price groups, and its clients get the first and
// last position of a changed range instead of one position and a price.
class TKestroAPIOfferBook final
    : public TKestroAPIBook<TKestroAPIOfferBook, TOfferBook, IMarketDepthNotifiable, TMarketDepthEntry> {
 public:
  static constexpr std::string_view kClass = "TKestroAPIOfferBook.";
  using TKestroAPIBook::TKestroAPIBook;

  static bool Copy(const BookOffer& offer, TMarketDepthEntry& entry) {
    return TryBookOfferToMarketDepthEntry(offer, entry);
  }
  const TBookEntries<BookOffer>& BookEntries(TBookSide side) const { return GetOffers()[side]; }

 private:
  void PriceBookChange(IAssetSender&, TBookSide, int32_t, TBookChangeKind, double) override {}
  void OfferBookChange(IAssetSender&, TBookSide side, const TBookUpdateRange& range,
                       TBookChangeKind kind) override {
    NotifyClients([&](IMarketDepthNotifiable& client) {
      client.MarketDepthChange(*this, side, range.nFirst, range.nLast, kind);
    });
  }
};

}  // namespace kestro
