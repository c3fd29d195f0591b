#include "marketdata/LumeranManagerU.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "assets/ITickerInfoManager.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

void LogFrom(const ICustomClient* client, std::string_view text) {
  const std::string line = "TLumeranManager." + std::string(text);
  client ? LogConnection(line, client->GetServiceType(), client->GetClientIndex()) : LogKestro(line);
}

int32_t ClientIndex(const ICustomClient* client) { return client ? client->GetClientIndex() : -1; }

std::string CountText(size_t count) { return " AssetTranslationCount=" + std::to_string(count); }

template <class List, class Member, class Value>
auto FindNewest(List& list, Member member, const Value& value) {
  const auto found = std::ranges::find(list | std::views::reverse, value, member);
  return found == std::ranges::rend(list) ? list.end() : std::prev(found.base());
}

}  // namespace

// Assets

TLumeranManager::TLumeranManager(std::shared_ptr<ITickerInfoManager> a_TickerInfoManager)
    : m_TickerInfoManager(std::move(a_TickerInfoManager)) {}
TLumeranManager::~TLumeranManager() = default;

bool TLumeranManager::TRefusal::HoldsToday() const { return dtDay == std::floor(GetSynchronizedNow()); }

bool TLumeranManager::SetValidAsset(const TAssetIdentifier& a_AssetID, const ICustomClient* a_LumeranClient) {
  std::lock_guard lock(m_csTickerList);
  const bool wasInvalid = m_dctInvalidAsset.erase(a_AssetID) > 0;
  LogFrom(a_LumeranClient,
          std::string("SetValidAsset: ") + (wasInvalid ? "[InvalidFound] | " : "") + a_AssetID.ToString());
  return wasInvalid;
}

bool TLumeranManager::SetInvalidAsset(const TAssetIdentifier& a_AssetID,
                                      const ICustomClient* a_LumeranClient) {
  std::lock_guard lock(m_csTickerList);
  const auto known = m_dctInvalidAsset.find(a_AssetID);
  const bool isNew = known == m_dctInvalidAsset.end() || !known->second.HoldsToday();
  m_dctInvalidAsset.insert_or_assign(
      a_AssetID, TRefusal{ClientIndex(a_LumeranClient), std::floor(GetSynchronizedNow())});
  LogFrom(a_LumeranClient,
          std::string("SetInvalidAsset: ") + (isNew ? "[Found] | " : "[NotFound] | ") + a_AssetID.ToString());
  return isNew;
}

void TLumeranManager::ForgetInvalidAssets(const ICustomClient* a_LumeranClient) {
  std::lock_guard lock(m_csTickerList);
  std::erase_if(m_dctInvalidAsset, [index = ClientIndex(a_LumeranClient)](const auto& refused) {
    return refused.second.nClientIndex == index;
  });
}

bool TLumeranManager::IsAssetValid(const TAssetIdentifier& a_AssetID) const {
  std::lock_guard lock(m_csTickerList);
  const auto known = m_dctInvalidAsset.find(a_AssetID);
  return known == m_dctInvalidAsset.end() || !known->second.HoldsToday();
}

void TLumeranManager::AddSyntheticAsset(const TAssetIdentifier& a_AssetID) {
  std::lock_guard lock(m_csTickerList);
  m_lstSyntheticAsset.insert(a_AssetID);
}

bool TLumeranManager::CanSubscribeByRules(const TAssetIdentifier& a_AssetID) const {
  std::lock_guard lock(m_csTickerList);
  if (m_lstSyntheticAsset.contains(a_AssetID)) return false;
  const TTickerInfoRef info = m_TickerInfoManager->GetTicker(a_AssetID);
  return !info || (info->ctCryptoType != TCryptoType::ctSyntetic &&
                   (info->ctCryptoType != TCryptoType::ctReference ||
                    info->cstCryptoSubType != TCryptoSubType::csInfo));
}

void TLumeranManager::AddTickerInfo(const TNewTickerInfo& a_tiTickerInfo) {
  m_TickerInfoManager->AddTickerInfo(a_tiTickerInfo);
}

// Replays

std::string TLumeranManager::TAssetIDTranslation::Describe() const {
  const std::string translated = "Translated=" + TranslatedAssetID.ToString();
  return OriginalAssetID == TranslatedAssetID ? translated + " ReplayID=" + std::to_string(nReplayID)
                                              : "Original=" + OriginalAssetID.ToString() + " " + translated;
}

void TLumeranManager::AddAssetIDTranslation(const TAssetIdentifier& OriginalAssetID,
                                            const TAssetIdentifier& TranslatedAssetID, int32_t a_nReplayID,
                                            const ICustomClient* a_Sender) {
  std::lock_guard lock(m_csTranslation);
  const auto found =
      FindNewest(m_lstAssetTranslation, &TAssetIDTranslation::TranslatedAssetID, TranslatedAssetID);
  const std::string to = " New=" + OriginalAssetID.ToString();
  if (found == m_lstAssetTranslation.end()) {
    m_lstAssetTranslation.push_back({OriginalAssetID, TranslatedAssetID, a_nReplayID});
    m_nTranslations = m_lstAssetTranslation.size();
    return LogFrom(a_Sender, "AddAssetIDTranslation: [New] | " + m_lstAssetTranslation.back().Describe() +
                                 to + CountText(m_lstAssetTranslation.size()));
  }
  const std::string count = CountText(m_lstAssetTranslation.size());
  if (found->OriginalAssetID == OriginalAssetID) {
    LogFrom(a_Sender, "AddAssetIDTranslation: [Same] | " + found->Describe() + count);
  } else {
    LogFrom(a_Sender, "AddAssetIDTranslation: [Replace] | " + found->Describe() + to + count);
    found->OriginalAssetID = OriginalAssetID;
  }
  found->nReplayID = a_nReplayID;
}

void TLumeranManager::RemoveAssetIDTranslation(const TAssetIdentifier& OriginalAssetID,
                                               const TAssetIdentifier& TranslatedAssetID,
                                               const ICustomClient* a_Sender) {
  std::lock_guard lock(m_csTranslation);
  const auto found =
      FindNewest(m_lstAssetTranslation, &TAssetIDTranslation::TranslatedAssetID, TranslatedAssetID);
  if (found == m_lstAssetTranslation.end()) return;
  const size_t count = m_lstAssetTranslation.size();
  if (found->OriginalAssetID != OriginalAssetID) {
    return LogFrom(a_Sender, "RemoveAssetIDTranslation: [Failed] | " + found->Describe() +
                                 " Old=" + OriginalAssetID.ToString() + CountText(count));
  }
  LogFrom(a_Sender, "RemoveAssetIDTranslation: [Removed] | " + found->Describe() +
                        " AssetTranslationCountBefore=" + std::to_string(count));
  m_lstAssetTranslation.erase(found);
  m_nTranslations = m_lstAssetTranslation.size();
}

bool TLumeranManager::RemoveAssetIDTranslation(int32_t a_nReplayID, const ICustomClient* a_Sender) {
  std::lock_guard lock(m_csTranslation);
  const auto found = FindNewest(m_lstAssetTranslation, &TAssetIDTranslation::nReplayID, a_nReplayID);
  if (found == m_lstAssetTranslation.end()) return false;
  LogFrom(a_Sender, "RemoveAssetIDTranslation: [RemovedByID] | " + found->Describe() +
                        " AssetTranslationCountBefore=" + std::to_string(m_lstAssetTranslation.size()));
  m_lstAssetTranslation.erase(found);
  m_nTranslations = m_lstAssetTranslation.size();
  return true;
}

TAssetIdentifier TLumeranManager::TranslateAssetID(const TAssetIdentifier& OriginalAssetID) const {
  std::string known;
  size_t count = 0;
  if (m_nTranslations != 0) {
    std::lock_guard lock(m_csTranslation);
    count = m_lstAssetTranslation.size();
    for (const TAssetIDTranslation& entry : m_lstAssetTranslation | std::views::reverse) {
      if (entry.OriginalAssetID == OriginalAssetID) return entry.TranslatedAssetID;
      known += "(" + entry.OriginalAssetID.ToString() + ") ";
    }
  }
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (exchanges && exchanges->IsReplay(OriginalAssetID.nBolsa)) {
    LogError("TLumeranManager.TranslateAssetID : Translation Not Found : OriginalAssetID=" +
             OriginalAssetID.ToString() + " TranslatedAssetsID=" + known + CountText(count));
  }
  return OriginalAssetID;
}

TAssetIdentifier TLumeranManager::DeTranslateAssetID(const TAssetIdentifier& TranslatedAssetID) const {
  if (m_nTranslations == 0) return TranslatedAssetID;
  std::lock_guard lock(m_csTranslation);
  const auto found =
      FindNewest(m_lstAssetTranslation, &TAssetIDTranslation::TranslatedAssetID, TranslatedAssetID);
  return found == m_lstAssetTranslation.end() ? TranslatedAssetID : found->OriginalAssetID;
}

bool TLumeranManager::HasTranslation(int32_t a_nReplayID) const {
  std::lock_guard lock(m_csTranslation);
  const auto found = FindNewest(m_lstAssetTranslation, &TAssetIDTranslation::nReplayID, a_nReplayID);
  return found != m_lstAssetTranslation.end() && found->OriginalAssetID != found->TranslatedAssetID &&
         found->OriginalAssetID != TAssetIdentifier::Empty();
}

}  // namespace kestro
