#pragma once

namespace kestro {

struct ExchangeInfoRec;

class IExchangeInfoNotifiable {
 public:
  virtual void UpdateExchangeInfo(const ExchangeInfoRec& Info) = 0;  // new or changed

 protected:
  ~IExchangeInfoNotifiable() = default;
};

}  // namespace kestro
