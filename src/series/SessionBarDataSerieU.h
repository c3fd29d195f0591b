#pragma once

#include "series/BuiltDataSerieU.h"

namespace kestro {

// Bars that end when enough has happened in them. None spans two sessions, and the after-market of a session
// is one bar however much happens in it.
class TSessionBarDataSerie : public TBuiltDataSerie {
 protected:
  using TBuiltDataSerie::TBuiltDataSerie;

  // Whether the trade belongs to the next bar.
  virtual bool IsFull(const QuoteRec& bar, const IntraSignal& next) const = 0;
  // Ends the last bar, if there is one, and answers at which price the next one opens.
  virtual double OpenBar(QuoteRec* last, const IntraSignal& trade, bool bNewSession);
  // The trade is part of a bar now, which is not that of an after-market.
  virtual void Count(const IntraSignal& /*trade*/, bool /*bOpened*/) {}

 private:
  void AddBaseItem(int32_t nBaseIndex) override;
};

// So many trades.
class TTradeQuoteDataSerie final : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 private:
  bool IsFull(const QuoteRec& bar, const IntraSignal&) const override {
    return int64_t{bar.nNegocios} >= m_DataSerieID.Offset;
  }
};

// Buyers have started so much more than sellers, or the reverse.
class TAgressorDataSerie final : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 private:
  bool IsFull(const QuoteRec& bar, const IntraSignal& next) const override;
};

// So many shares or contracts.
class TQtdDataSerie final : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 private:
  bool IsFull(const QuoteRec& bar, const IntraSignal&) const override {
    return bar.nQtd >= m_DataSerieID.Offset;
  }
};

// So many lots; of each trade only whole ones count.
class TLoteDataSerie final : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 private:
  bool IsFull(const QuoteRec&, const IntraSignal&) const override {
    return m_State.nCount >= m_DataSerieID.Offset;
  }
  void Count(const IntraSignal& trade, bool bOpened) override;
};

// The price has moved so many steps from where the bar began. The bar ends exactly there.
class TVariationDataSerie : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 protected:
  bool IsFull(const QuoteRec& bar, const IntraSignal& next) const override;

 private:
  double OpenBar(QuoteRec* last, const IntraSignal& trade, bool bNewSession) override;
};

// The same, but only a trade that was started against the move ends the bar.
class TVariationInversionDataSerie final : public TVariationDataSerie {
 public:
  using TVariationDataSerie::TVariationDataSerie;

 private:
  bool IsFull(const QuoteRec& bar, const IntraSignal& next) const override;
};

// The price has turned back so many steps from its extreme.
class TInversionDataSerie final : public TSessionBarDataSerie {
 public:
  using TSessionBarDataSerie::TSessionBarDataSerie;

 private:
  bool IsFull(const QuoteRec&, const IntraSignal&) const override {
    return m_State.nCount >= m_DataSerieID.Offset;
  }
  double OpenBar(QuoteRec* last, const IntraSignal& trade, bool bNewSession) override;
  void Count(const IntraSignal& trade, bool bOpened) override;
};

}  // namespace kestro
