#include "background/IconManagerU.h"

#include <algorithm>
#include <cmath>

#include "background/FilesThreadU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/HandleMessageU.h"

namespace kestro {

TIconManager::TIconManager()
    : m_Window([this](platform::Message& message) {
        constexpr int64_t kSlow = 100'000'000;  // ns
        constexpr std::string_view kWhere = "TIconManager.ProcessMessage : ";
        HandleMessage(
            this, kWhere, message,
            [this] {
              m_mhUpdateIcons.Drain(15, 300, kWhere,
                                    [this](const TNotifyIcon& icon) { HandleProcessReadyIcon(icon); });
            },
            kSlow);
      }),
      m_mhUpdateIcons(m_Window.Id(), WM_NOTIFY_ICON_READY) {}

TPicture TIconManager::GetLogo(TIconKey key, const std::string& strResource, bool bDefault, bool bRequest) {
  if (key.nType == TIconType::itExchange) key.strTicker.insert(0, "Exchange");
  if (const auto found = m_dctIcons.find(key); found != m_dctIcons.end()) return found->second;
  if (bRequest) RequestServerIcon(key, strResource);
  if (!bDefault) return nullptr;
  const auto request = m_lstRequests.find(key);
  const bool hasOwn = request != m_lstRequests.end() && !request->second.empty();
  const TPicture picture = hasOwn ? LoadResourceIntoImage(request->second) : nullptr;
  return picture ? picture : LoadResourceIntoImage("PngIbovIconDEFAULT");
}

void TIconManager::RequestServerIcon(const TIconKey& key, const std::string& strResource) {
  TFilesThread* const files = g_FilesThread;
  if (files && m_lstRequests.emplace(key, strResource).second) files->RequestIconToServer({key, strResource});
}

TPicture TIconManager::AssetDecorateIcon(const TPicture& asset, const TPicture& currency) {
  if (!asset || !currency) return asset;
  constexpr int32_t kWidth = 24, kHeight = 14, kIcon = 14;
  auto icon = std::make_shared<TBitmap32>(kWidth, kHeight);
  DrawPicture(*icon, {kWidth - kIcon - 1, 0, kIcon, kIcon}, *currency, platform::Drawing::Over);
  // A clear ring, smooth at its edge, keeps the two apart.
  constexpr double kCentre = 6.5, kRadius = 8.5;
  for (int32_t y = 0; y < kHeight; ++y) {
    for (int32_t x = 0; x < kWidth; ++x) {
      const double outside = std::hypot(x + 0.5 - kCentre, y + 0.5 - kCentre) - kRadius + 0.5;
      uint8_t& alpha = icon->At(x, y)[3];
      alpha = static_cast<uint8_t>(std::lround(alpha * std::clamp(outside, 0.0, 1.0)));
    }
  }
  DrawPicture(*icon, {0, 0, kIcon, kIcon}, *asset, platform::Drawing::Over);
  return icon;
}

void TIconManager::HandleProcessReadyIcon(const TNotifyIcon& icon) {
  const TPicture picture = m_dctIcons.emplace(icon.Key, icon.tpIcon).first->second;  // the first one stays
  m_lstSubscribers.Notify({.strWhere = "TIconManager.HandleProcessReadyIcon: ", .nSlowCall = 500'000'000},
                          [&](IIconNotifiable& subscriber) { subscriber.IconReady(icon.Key, picture); });
}

void CreateIconManager() {
  if (TRunModeSettings::bConnectorMode || g_IconManager) return;
  CallReported(nullptr, "CreateIconManager Failed | ", [] { g_IconManager = new TIconManager; });
}
void DestroyIconManager() { delete g_IconManager.exchange(nullptr); }

}  // namespace kestro
