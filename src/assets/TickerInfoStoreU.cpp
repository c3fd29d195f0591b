#include "assets/TickerInfoStoreU.h"

#include <algorithm>
#include <utility>

#include "assets/LumeranDataTypesU.h"
#include "core/TranslateUtilsU.h"

namespace kestro {
namespace {

auto FindAsset(auto& infos, const TAssetIdentifier& asset) {
  return std::ranges::find_if(infos, [&](const TTickerInfoRef& info) { return info->AssetID == asset; });
}

}  // namespace

TTickerInfoRef TTickerInfoStore::GetTicker(const TAssetIdentifier& AssetID) const {
  std::lock_guard lock(m_Lock);
  const auto ticker = m_dctTickers.find(AssetID.strTicker);
  if (ticker == m_dctTickers.end()) return nullptr;
  const auto info = FindAsset(ticker->second, AssetID);
  return info != ticker->second.end() ? *info : nullptr;
}

std::vector<TTickerInfoRef> TTickerInfoStore::GetTickers(std::string_view strTicker) const {
  std::lock_guard lock(m_Lock);
  const auto ticker = m_dctTickers.find(std::string(strTicker));
  return ticker != m_dctTickers.end() ? ticker->second : std::vector<TTickerInfoRef>();
}

std::vector<TTickerInfoRef> TTickerInfoStore::GetAll() const {
  std::lock_guard lock(m_Lock);
  std::vector<TTickerInfoRef> all;
  all.reserve(m_dctTickers.size());
  for (const auto& [_, infos] : m_dctTickers) all.insert(all.end(), infos.begin(), infos.end());
  return all;
}

TTickerInfoRef& TTickerInfoStore::Slot(const TAssetIdentifier& AssetID) {
  std::vector<TTickerInfoRef>& infos = m_dctTickers[AssetID.strTicker];
  const auto known = FindAsset(infos, AssetID);
  return known != infos.end() ? *known : infos.emplace_back();
}

void TTickerInfoStore::Add(TTickerInfoRef info) {
  std::lock_guard lock(m_Lock);
  Slot(info->AssetID).swap(info);  // the old one is freed after the lock
}

TTickerInfoRef TTickerInfoStore::Add(TNewTickerInfo Info) {
  TTickerInfoRef info = Classified(std::move(Info));
  Add(info);
  return info;
}

TTickerInfoRef TTickerInfoStore::Classified(TNewTickerInfo Info) const {
  Info.atAtivoType = GetTipoAtivo(m_ExchangeManager, Info);
  return std::make_shared<const TNewTickerInfo>(std::move(Info));
}

void TTickerInfoStore::Remove(const TAssetIdentifier& AssetID) {
  std::lock_guard lock(m_Lock);
  const auto ticker = m_dctTickers.find(AssetID.strTicker);
  if (ticker == m_dctTickers.end()) return;
  std::erase_if(ticker->second, [&](const TTickerInfoRef& info) { return info->AssetID == AssetID; });
  if (ticker->second.empty()) m_dctTickers.erase(ticker);
}

void TTickerInfoStore::Change(const TAssetIdentifier& AssetID,
                              const std::function<void(TNewTickerInfo&)>& change) {
  std::lock_guard lock(m_Lock);
  TTickerInfoRef& slot = Slot(AssetID);
  TNewTickerInfo info = slot ? *slot : TNewTickerInfo{.AssetID = AssetID};
  change(info);
  slot = Classified(std::move(info));
}

void AdaptServerInfo(TNewTickerInfo& Info) {
  Info.bImport = false;
  Info.bIsInvalid = false;
  for (std::string* const name : {&Info.strSetor, &Info.strSubSetor, &Info.strSegmento}) {
    *name = TranslateSectorName(*name);
  }
  if (Info.bHistoric && Info.strNiceName.empty()) Info.strNiceName = Info.strDescription;
}

}  // namespace kestro
