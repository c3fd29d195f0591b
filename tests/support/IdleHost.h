#pragma once

#include "api/ConnectorSenderU.h"
#include "pages/DataSerieHistoryU.h"

namespace kestro::test {

// A host's side that does nothing, for tests to override what they look at.
class TIdleHost : public IConnectorSender {
 public:
  void AddQuoteRTSafe(std::vector<TRealtimeTrade>&&) override {}
  void AddQuoteHistorySafe(DataSerieHistorySignal) override {}
  void AddProgressSafe(TDataSerieProgress) override {}
  void AddOfferBookSafe(std::unique_ptr<BookOfferUpdateSignal>) override {}
  void AddPriceBookSafe(std::unique_ptr<BookPriceDepthUpdateSignal>) override {}
  void AddAdjustments(AdjustMessageResultRec) override {}
  void AddInvalidTicker(TRefusedTicker) override {}
  size_t CountWaiting() const override { return 0; }

 protected:
  ~TIdleHost() = default;
};

}  // namespace kestro::test
