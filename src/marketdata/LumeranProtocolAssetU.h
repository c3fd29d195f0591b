#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

#include "calc/IDataManager.h"
#include "net/ProtocolFieldDecoderU.h"
#include "records/BookRecords.h"
#include "records/DataSerieRecords.h"
#include "records/LumeranProtocolDataTypesU.h"
#include "records/MarketDataRecords.h"
#include "records/SerieItems.h"

namespace kestro {

// Turns the date numbers of the wire, DDMMYYYYhhmmssmmm, into date-times. The calendar is asked once a day,
// and the number taken apart once a minute.
class TWireDates final {
 public:
  TDateTime Of(int64_t number);  // throws when it is no date

 private:
  int64_t m_nDay = -1;
  TDateTime m_dtDay = 0;
  int64_t m_nMinute = -1;        // with its day
  uint32_t m_nMinuteStarts = 0;  // ms of the day
};

// Lets the changes of a book through once the whole book has come. That comes in parts, and those of a
// subscription before this one may still be on their way: then nothing tells where the new book begins.
template <class Update>
class TBookIntake final {
 public:
  void Subscribe() {
    if (std::exchange(m_bSubscribed, true)) return;
    m_bWhole = false;
    m_bOld = m_Parts != nullptr;
  }
  void Unsubscribe() { m_bSubscribed = m_bWhole = false; }
  void Reset() { *this = {}; }  // for a new connection
  bool IsSubscribed() const { return m_bSubscribed; }
  bool TakesChanges() const { return m_bSubscribed && m_bWhole; }
  // True once when the book that has just ended may be the new one: it has to be asked for again.
  bool TakeDoubt() { return std::exchange(m_bDoubtful, false); }

  // Answers the book with its last part. The entries are of one side.
  template <class Entry>
  std::unique_ptr<Update> Add(std::unique_ptr<Update> empty, TBookSide side, std::vector<Entry> entries,
                              bool bLast) {
    if (!m_Parts) m_Parts = std::move(empty);
    std::vector<Entry>& all = side == TBookSide::Buy ? m_Parts->lstBuy : m_Parts->lstSell;
    if (all.size() + entries.size() <= kMostEntries) all.insert(all.end(), entries.begin(), entries.end());
    if (!bLast) return nullptr;
    std::unique_ptr<Update> book = std::move(m_Parts);
    const bool isOld = std::exchange(m_bOld, false);
    m_bDoubtful = m_bSubscribed && isOld;
    m_bWhole = m_bSubscribed && !isOld;
    return m_bWhole ? std::move(book) : nullptr;
  }

 private:
  static constexpr size_t kMostEntries = 1'000'000;  // of a side

  bool m_bSubscribed = false, m_bWhole = false;
  bool m_bOld = false;  // the first parts are of an earlier subscription
  bool m_bDoubtful = false;
  std::unique_ptr<Update> m_Parts;
};

// How the server's messages about one asset are to be read on one connection. It names the asset by a number
// and sends most values as differences from the last ones, which are kept here.
//
// The decoders get the payload behind the asset's number, without the end of the frame. They answer nothing
// when the message cannot be read with what came before it.
class TLumeranProtocolAsset final {
 public:
  // Of the exchange: what it replays counts, for a replay.
  struct TMarket {
    bool bReplay = false, bBMF = false, bBovespa = false, bRerize = false, bDeferred = false;
  };

  TLumeranProtocolAsset(TAssetIdentifier AssetID, int64_t nAssetNumberID, int32_t nQtdMultiplier,
                        int32_t nFloatDigits, TMarket market);

  void SetTranslateID(TAssetIdentifier AssetID);
  void SetScaling(int32_t nQtdMultiplier, int32_t nFloatDigits);
  // Forgets the books and what their differences refer to; series go on.
  void Reset();
  TBookIntake<BookOfferUpdateSignal>& OfferBook() { return m_OfferBook; }
  TBookIntake<BookPriceDepthUpdateSignal>& PriceBook() { return m_PriceBook; }

  // ---- Offer book
  std::unique_ptr<BookOfferUpdateSignal> ProcessBookAddOffer(TProtocolFieldDecoder& decoder);
  void ForgetAddedOffer() { m_LastBookAddOffer.reset(); }  // differences from it lead nowhere
  std::unique_ptr<BookOfferUpdateSignal> ProcessBookEditOffer(TProtocolFieldDecoder& decoder);
  std::unique_ptr<BookOfferUpdateSignal> ProcessBookDeleteOffer(TProtocolFieldDecoder& decoder);
  std::unique_ptr<BookOfferUpdateSignal> ProcessFullBook(
      TProtocolFieldDecoder& decoder);  // with the last part

  // ---- Price book
  std::unique_ptr<BookPriceDepthUpdateSignal> ProcessPriceDepthBookAddGroup(TProtocolFieldDecoder& decoder);
  std::unique_ptr<BookPriceDepthUpdateSignal> ProcessPriceDepthBookEditGroup(TProtocolFieldDecoder& decoder);
  std::unique_ptr<BookPriceDepthUpdateSignal> ProcessPriceDepthBookDeleteGroup(
      TProtocolFieldDecoder& decoder);
  std::unique_ptr<BookPriceDepthUpdateSignal> ProcessFullPriceDepthBook(TProtocolFieldDecoder& decoder);

  // ---- Best offers
  std::optional<NewTinyBookSignal> ProcessTinyBook(TProtocolFieldDecoder& decoder);

  // ---- Series
  struct TSerieValue {
    TDataSerieIdentifier DataSerieID;
    TDataSerieDataType DataType{};
    TSerieSignalItem Item;
    bool bFirst = false;     // a full value, the first of a subscription
    bool bNewSerie = false;  // the first one of the connection
    bool bIsUpdate = false;  // of the day so far, sent again
  };
  std::optional<TSerieValue> ProcessDataSerieQuote(TProtocolFieldDecoder& decoder);
  // A trade of the asset, into the caller's record.
  enum class TTradeResult { None, Full, Difference };
  TTradeResult ProcessDataSerieTrade(TProtocolFieldDecoder& decoder, IntraSignal& trade);
  struct TQuoteDelete {
    TDataSerieIdentifier DataSerieID;
    TQuoteIdentifier QuoteID;
  };
  TQuoteDelete ProcessQuoteDelete(TProtocolFieldDecoder& decoder);

  // ---- Events
  AssetCloseRec ProcessAssetClose(TProtocolFieldDecoder& decoder) const;
  TickState ProcessAssetState(TProtocolFieldDecoder& decoder) const;
  TheoreticalPrice ProcessTheoreticalPrice(TProtocolFieldDecoder& decoder) const;
  TradeCancel ProcessTradeCancel(TProtocolFieldDecoder& decoder) const;
  TTunnelSignal ProcessTunnel(TProtocolFieldDecoder& decoder) const;

  const TAssetIdentifier m_AssetID;     // as the server names it
  TAssetIdentifier m_AssetTranslateID;  // as the library knows it; differs for replays
  const TAssetIdentifier* m_pKeptID;    // the same, for trades (see KeepAssetID)
  const int64_t m_nAssetNumberID;
  const TMarket m_Market;
  const bool m_bCheckTinyBook;  // best offers that stall are worth a report
  bool m_bLogsDaily = true;
  bool m_bSubscribed = false;       // somebody wants its trades
  bool m_bNotify = true;            // false: a later number stands for the same replay
  int32_t m_nDailyLog = 0;          // lines written about its daily values
  int64_t m_nLastTinyReceived = 0;  // HighResNowNs()
  int64_t m_nLastTradeReceived = 0;
  int64_t m_nTinyRcvdQtdBuy = 0, m_nTinyRcvdQtdSell = 0;
  std::unordered_set<TIVRankKey> m_hshIVRankLogged;

 private:
  static constexpr size_t kMostFields = 20;
  using TFieldValues = std::array<int64_t, kMostFields>;
  struct TSerieState {  // what the differences of a series refer to
    TDataSerieLevel Level;
    int32_t Offset, Factor;
    TDataSerieDataType DataType;
    TFieldValues Values{};
  };

  double Price(int64_t mantissa, double scale) const;
  double Price(int64_t mantissa) const { return Price(mantissa, m_dPriceScale); }
  double AddToPrice(double price, double difference) const;
  int64_t ReadQuantity(TProtocolFieldDecoder& decoder) const;
  void ReportUnread(std::string_view strOperation, const TDataSerieIdentifier& DataSerieID,
                    TDataSerieDataType DataType, bool bFull, int64_t nPrevDate, int64_t nLastDate,
                    bool bFound, std::string_view strError) const;
  TDataSerieIdentifier ReadSerie(TProtocolFieldDecoder& decoder) const;
  IntraSignal MakeTrade(std::span<const int64_t> values);
  TSerieSignalItem MakeItem(const TSerieState& state);
  void ReadFields(TProtocolFieldDecoder& decoder, TDataSerieDataType type, bool isDaySerie, uint32_t mask,
                  int64_t multiplier, std::span<int64_t> values);
  std::unique_ptr<BookOfferUpdateSignal> NewBookOfferUpdate(TActionType action) const;
  std::unique_ptr<BookPriceDepthUpdateSignal> NewPriceDepthUpdate(TActionType action) const;

  int32_t m_nQtdMultiplier = 1;
  int32_t m_nFloatDigits = 0;
  double m_dPriceScale = 1, m_dVolumeScale = 1;
  TWireDates m_Dates;

  TBookIntake<BookOfferUpdateSignal> m_OfferBook;
  TBookIntake<BookPriceDepthUpdateSignal> m_PriceBook;
  std::optional<BookOfferUpdateSignal> m_LastBookAddOffer;
  int64_t m_nLastBookAddOfferDate = 0;

  struct TTinySide {
    bool bHasFull = false;
    double dPrice = 0;
    int64_t nQtd = 0;
  };
  TTinySide m_TinyBuy, m_TinySell;

  std::vector<TSerieState> m_Series;
  bool m_bHasTrades = false;
  std::array<int64_t, 8> m_Trade{};  // of the trades that come in messages of their own
  bool m_bWrongTradeMessageLog = true;
};

}  // namespace kestro
