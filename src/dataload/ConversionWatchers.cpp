/*
 * Tells watchers of converted values that a rate they rest on may have changed. AddNotify files
 * them by asset and date and subscribes to the quote where that is of use. Changes, from quotes or
 * through AddPendingNotify, are gathered in a list until the timer calls OnTimerNotify, which
 * looks up the watchers and calls them. RemoveEmpty drops entries without watchers and gives back
 * their subscriptions.
 */
#include "dataload/ConversionWatchers.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "assets/AssetU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {

TConversionWatchers::~TConversionWatchers() {
  // Stopped first, so that no round of notices starts during the clean-up.
  m_NotifyTimer.SetEnabled(false);
  for (const auto& [AssetID, count] : m_dctSubscribed) {
    // Reported one by one, so that a failure with one asset does not keep the others subscribed.
    CallReported(nullptr, "TCurrencyConverter.Destroy Erro=", [&] { Unsubscribe(AssetID); });
  }
}

void TConversionWatchers::AddNotify(ICurrencyConverterNotifiable* a_iNotifiable, TAsset* Asset,
                                    TDateTime dtDate, TSourceConvType sctSource) {
  if (!a_iNotifiable || !Asset) return;
  const auto [entry, isNew] = m_dctNotifiable.try_emplace({Asset->GetAssetID(), dtDate});
  TInfoInterface& info = entry->second;
  info.lstInterfaces.Add(a_iNotifiable);
  if (std::ranges::find(info.lstSourceType, sctSource) == info.lstSourceType.end())
    info.lstSourceType.push_back(sctSource);
  // Past prices of crypto currencies come one by one, and not with the quote.
  if (!isNew || (Asset->IsRerize() && dtDate != 0)) return;
  info.bSubscribed = true;
  // Counts entries by asset, not watchers: an asset watched for two dates has 2 here but
  // subscribed to its quote once, at the step from 0 to 1.
  if (++m_dctSubscribed[Asset->GetAssetID()] == 1) Asset->GetQuote().AddCotationSubscriber(this);
}

void TConversionWatchers::RemoveNotifiable(const ICurrencyConverterNotifiable* a_iNotifiable) {
  for (auto& [key, info] : m_dctNotifiable) info.lstInterfaces.Remove(a_iNotifiable);
  RemoveEmpty();
}

// A list whose watchers are being told is not empty before the end of that.
void TConversionWatchers::RemoveEmpty() {
  std::erase_if(m_dctNotifiable, [&](const auto& entry) {
    const auto& [key, info] = entry;
    if (!info.lstInterfaces.Empty()) return false;
    // The counterpart of AddNotify: the quote is let go when the last subscribed entry of the
    // asset disappears. Entries that did not subscribe must not count down.
    if (info.bSubscribed && --m_dctSubscribed[key.AssetID] == 0) {
      m_dctSubscribed.erase(key.AssetID);
      Unsubscribe(key.AssetID);
    }
    return true;
  });
}

void TConversionWatchers::Unsubscribe(const TAssetIdentifier& AssetID) {
  if (TAsset* const asset = GetMainAsset(AssetID)) asset->GetQuote().RemoveCotationSubscriber(this);
}

void TConversionWatchers::AddPendingNotify(const TAssetIdentifier& AssetID, TDateTime dtDate) {
  const TAssetDate key{AssetID, dtDate};
  // Many changes of one asset and date within a round lead to a single notice.
  if (std::ranges::find(m_lstPendingNotify, key) != m_lstPendingNotify.end()) return;
  m_lstPendingNotify.push_back(key);
  m_NotifyTimer.SetEnabled(true);
}

// The entry of the asset; else that of the pair of currencies which it is about.
auto TConversionWatchers::FindInfo(const TAsset& asset, const TAssetDate& key) -> TInfoInterface* {
  const auto find = [&](const TAssetDate& entry) {
    const auto found = m_dctNotifiable.find(entry);
    return found != m_dctNotifiable.end() ? &found->second : nullptr;
  };
  if (TInfoInterface* const info = find(key)) return info;
  const std::string& base = asset.Info().strBaseAsset;
  // The asset names no pair of two different currencies, so there is nothing further to look for.
  if (base == asset.CurrencyAsset()) return nullptr;
  return find(
      {{CurrencyPair(asset.CurrencyAsset(), base), key.AssetID.nBolsa, key.AssetID.ftFeed}, key.dtDate});
}

void TConversionWatchers::OnTimerNotify() {
  // One shot for each batch; AddPendingNotify turns it on again.
  m_NotifyTimer.SetEnabled(false);
  std::unordered_set<const ICurrencyConverterNotifiable*> told;
  // The list is emptied before the first call, so a change reported by a watcher meanwhile goes
  // into the next round and does not disturb this loop.
  for (const TAssetDate& key : std::exchange(m_lstPendingNotify, {})) {
    TAsset* const asset = GetMainAsset(key.AssetID);
    TInfoInterface* const info = asset ? FindInfo(*asset, key) : nullptr;
    if (!info) continue;
    const auto report = [&](const TFailedSubscriber& failed) {
      const std::string text = fmt::format(
          "TCurrencyconverter.NotifyConversion : nIndex={}\r\nAssetID={}\r\nClass={}\r\nException=\"{}\"",
          failed.nIndex, key.AssetID.ToString(), failed.strName, failed.strError);
      LogError(text);
      TExceptionObject::SilentException(nullptr, text);
    };
    info->lstInterfaces.Notify({.evFailed = report}, [&](ICurrencyConverterNotifiable& watcher) {
      // A watcher found under several keys is called for the first of them in this round, and not
      // again for the rest.
      if (told.insert(&watcher).second)
        watcher.AssetCurrencyConverterChange(*asset, key.dtDate, info->lstSourceType);
    });
  }
  // Watchers may have left during the calls, and lists that were in use then can be dropped now.
  RemoveEmpty();
}

}  // namespace kestro
