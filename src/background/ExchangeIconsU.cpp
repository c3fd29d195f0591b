#include "background/ExchangeIconsU.h"

#include <string>

#include "records/MarketDataRecords.h"
#include "reference/ExchangeManagerU.h"
#include "reference/ExchangeNamesU.h"

namespace kestro {
namespace {

constexpr int32_t kIconSide = 14, kDeferredWidth = 18;  // an exchange with late data has room for a mark
constexpr int32_t kCellsPerSide = 16;

}  // namespace

TExchangeIcons::TExchangeIcons(TIconManager& icons, TExchangeManager& exchanges)
    : m_Icons(icons), m_Exchanges(exchanges), m_iaIconAtlas(kDeferredWidth, kIconSide, kCellsPerSide) {
  m_Icons.AddSubscriber(this);
}

TExchangeIcons::~TExchangeIcons() {
  m_Exchanges.RemoveInfoSubscriberAll(this);
  m_Icons.RemoveSubscriber(this);
}

int32_t TExchangeIcons::GetItem(uint8_t nExchange) {
  const auto [found, isNew] = m_dctItems.try_emplace(nExchange);
  TItem& item = found->second;
  if (isNew) {
    const auto info = m_Exchanges.GetExchangeInfo(nExchange);
    item.bIsDeferred = info && info->bIsDeferred;
    m_Exchanges.AddInfoSubscriber(nExchange, this, true);
    Draw(nExchange, item);
  }
  return item.nItem;
}

TIconKey TExchangeIcons::KeyOf(uint8_t nExchange) const {
  return {std::to_string(m_Exchanges.GetReplayOrigExchange(nExchange)), TIconType::itExchange,
          TIconFormat::ifPNG, TIconDimension::id16x16, TIconTheme::ithColor};
}

bool TExchangeIcons::Draw(uint8_t nExchange, TItem& item) {
  m_iaIconAtlas.Release(item.nItem);
  item.nItem = -1;
  const std::string resource(GetExchangeIconName(nExchange));
  const TPicture served = m_Icons.GetLogo(KeyOf(nExchange), resource, false, true);
  const TPicture icon = served ? served : LoadResourceIntoGDIPImage(resource);
  if (!icon) return false;
  if (item.bIsDeferred) {
    TBitmap32 wide(kDeferredWidth, kIconSide);
    DrawPicture(wide, {0, 0, kIconSide, kIconSide}, *icon, platform::Drawing::Replace);
    item.nItem = m_iaIconAtlas.AddImage(wide);
  } else {
    item.nItem = m_iaIconAtlas.AddImage(*icon, icon->width, icon->height);
  }
  return served != nullptr;
}

void TExchangeIcons::IconReady(const TIconKey& key, const TPicture&) {
  for (auto& [exchange, item] : m_dctItems) {
    TIconKey own = KeyOf(exchange);
    own.strTicker.insert(0, "Exchange");
    if (own != key || !Draw(exchange, item)) continue;
    m_lstSubscribers.Notify(
        {.strWhere = "TExchangeIcons.IconReady: "},
        [&](IExchangeIconNotifiable& subscriber) { subscriber.ExchangeIconReady(exchange); });
  }
}

void TExchangeIcons::UpdateExchangeInfo(const ExchangeInfoRec& Info) {
  const auto found = m_dctItems.find(Info.nExchange);
  if (found == m_dctItems.end() || found->second.bIsDeferred == Info.bIsDeferred) return;
  found->second.bIsDeferred = Info.bIsDeferred;
  Draw(found->first, found->second);
}

}  // namespace kestro
