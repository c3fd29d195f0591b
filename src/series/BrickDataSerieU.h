#pragma once

#include "series/BuiltDataSerieU.h"

namespace kestro {

// Items that follow the price alone, without regard to time. sMax and sMin are the prices at which the last
// item ends, or goes on with others; sLast is where it began, or its extreme.
class TBrickDataSerie : public TBuiltDataSerie {
 protected:
  using TBuiltDataSerie::TBuiltDataSerie;

  virtual void AddTrade(const IntraSignal& trade, double dPrice) = 0;
  static QuoteRec NewBar(const IntraSignal& trade, double dPrice);

 private:
  void AddBaseItem(int32_t nBaseIndex) override;
};

// Bricks of one height. The price has to turn by two of them to make one the other way.
class TRenkoDataSerie : public TBrickDataSerie {
 public:
  using TBrickDataSerie::TBrickDataSerie;

 protected:
  double BrickSize() const { return RoundPrice(m_sPriceIncrement * (m_DataSerieID.Offset - 1)); }
  void SetEdges(double dLast, double dUp, double dDown);

 private:
  void AddTrade(const IntraSignal& trade, double dPrice) override;
  virtual void FinalizeCandle(QuoteRec& brick, bool bUp);
  void ReportSideBySide(const QuoteRec& brick) const;
  virtual void Grow(const QuoteRec& /*brick*/) {}
  void Append(const IntraSignal& trade);
  void Anchor(double dPrice);
};

// Bars whose high and low are at most so far apart.
class TRangeDataSerie final : public TRenkoDataSerie {
 public:
  using TRenkoDataSerie::TRenkoDataSerie;

 private:
  void FinalizeCandle(QuoteRec& brick, bool bUp) override;
  void Grow(const QuoteRec& brick) override;
};

// Legs that end when the price turns back by an amount.
class TKagiChartDataSerie final : public TBrickDataSerie {
 public:
  using TBrickDataSerie::TBrickDataSerie;

 private:
  void AddTrade(const IntraSignal& trade, double dPrice) override;
  void Follow(double dPrice);
};

// Columns of boxes, which end when the price turns back by `Factor` boxes.
class TPointFigureDataSerie final : public TBrickDataSerie {
 public:
  using TBrickDataSerie::TBrickDataSerie;

 private:
  void AddTrade(const IntraSignal& trade, double dPrice) override;
  void TrimSerie() override {}
};

}  // namespace kestro
