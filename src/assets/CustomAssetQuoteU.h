#pragma once

#include <functional>

#include "records/AssetNotifiableU.h"
#include "records/MarketDataRecords.h"

namespace kestro {

struct TFailedSubscriber;

// What is known of an asset's prices: the session so far, the closes before it, the best offers and the state
// of trading.
struct TQuoteValues {
  TDayQuote m_Day;
  FullLastCloseAssetSignal m_Closes;
  TinyBookAggregatedData m_TinyBook;  // the best offers as they came
  TTickerState m_tsTickerState = TTickerState::tsStateNone;
  TDateTime m_dtReinicio = 0;
  double m_dTheoreticalPrice = 0;
  int64_t m_nTheoreticalQtd = 0;
  // For the log of those who trade by them: when they changed last, and whether somebody keeps the price book
  // subscribed.
  TDateTime m_dtLastTinyUpdate = 0;
  TDateTime m_dtLastQuoteUpdate = 0;
  bool m_bHasPriceBook = false;
};

// The asset of the connector thread and that of the calculation thread have one each.
class TCustomAssetQuote : public IAssetSender, protected TQuoteValues {
 public:
  virtual ~TCustomAssetQuote() = default;
  TCustomAssetQuote(const TCustomAssetQuote&) = delete;
  TCustomAssetQuote& operator=(const TCustomAssetQuote&) = delete;

  // The last price, adjusted for corporate events when that is known; 0 when there is none.
  virtual double GetClose() const {
    return m_Day.curAdjustedClose != 0 ? m_Day.curAdjustedClose : m_Day.curClose;
  }

  const TDayQuote& Day() const { return m_Day; }
  const FullLastCloseAssetSignal& Closes() const { return m_Closes; }
  TTickerState TickerState() const { return m_tsTickerState; }
  TDateTime AssetReOpen() const { return m_dtReinicio; }              // when trading resumes
  double GetTheoreticalPrice() const { return m_dTheoreticalPrice; }  // of the auction
  int64_t GetTheoreticalQtd() const { return m_nTheoreticalQtd; }
  bool IsInvalidTheoricPrice() const { return m_dTheoreticalPrice == kInvalidPrice; }
  const TinyBookAggregatedData& TinyBook() const { return m_TinyBook; }
  TDateTime LastTinyUpdate() const { return m_dtLastTinyUpdate; }
  TDateTime LastQuoteUpdate() const { return m_dtLastQuoteUpdate; }
  bool HasPriceBook() const { return m_bHasPriceBook; }

 protected:
  TCustomAssetQuote() = default;
  // Reports a subscriber that threw. The text begins with `pass`, a literal.
  std::function<void(const TFailedSubscriber&)> FailureReport(const char* pass) const;
  void Forget() {
    static_cast<TQuoteValues&>(*this) = {};
    m_bBuyIsOld = m_bSellIsOld = false;
  }
  void LineLost() {
    m_bBuyIsOld = m_TinyBook.dBuyPrice != 0;
    m_bSellIsOld = m_TinyBook.dSellPrice != 0;
  }

  // The best offers are from before the line was lost: whatever comes next is news.
  bool m_bBuyIsOld = false, m_bSellIsOld = false;
};

}  // namespace kestro
