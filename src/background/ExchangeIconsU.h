#pragma once

#include <cstdint>
#include <map>

#include "background/IconManagerU.h"
#include "background/ImageAtlasU.h"
#include "reference/ExchangeInfoNotifiableU.h"

namespace kestro {

class TExchangeManager;

class IExchangeIconNotifiable {
 public:
  virtual void ExchangeIconReady(uint8_t nExchange) = 0;  // it came from the server

 protected:
  ~IExchangeIconNotifiable() = default;
};

// The small icons of exchanges that a program shows beside assets, drawn into one atlas. This library shows
// nothing and makes none.
//
// Belongs to the thread that makes it; both managers must outlive it.
class TExchangeIcons final : IIconNotifiable, IExchangeInfoNotifiable {
 public:
  TExchangeIcons(TIconManager& icons, TExchangeManager& exchanges);
  ~TExchangeIcons();
  TExchangeIcons(const TExchangeIcons&) = delete;
  TExchangeIcons& operator=(const TExchangeIcons&) = delete;

  // The number of its cell. -1: it has no icon yet; the server is asked for one.
  int32_t GetItem(uint8_t nExchange);
  const TImageAtlas& Atlas() const { return m_iaIconAtlas; }

  void AddSubscriber(IExchangeIconNotifiable* a_Subscriber) { m_lstSubscribers.Add(a_Subscriber); }
  void RemoveSubscriber(IExchangeIconNotifiable* a_Subscriber) { m_lstSubscribers.Remove(a_Subscriber); }

 private:
  struct TItem {
    int32_t nItem = -1;
    bool bIsDeferred = false;
  };

  void IconReady(const TIconKey& key, const TPicture& icon) override;
  void UpdateExchangeInfo(const ExchangeInfoRec& Info) override;
  bool Draw(uint8_t nExchange, TItem& item);  // false: without the server's icon
  TIconKey KeyOf(uint8_t nExchange) const;

  TIconManager& m_Icons;
  TExchangeManager& m_Exchanges;
  TImageAtlas m_iaIconAtlas;
  std::map<uint8_t, TItem> m_dctItems;
  TListSubscriber<IExchangeIconNotifiable> m_lstSubscribers;
};

}  // namespace kestro
