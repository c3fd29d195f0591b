#include "marketdata/LumeranManagerU.h"

#include <algorithm>
#include <ranges>

#include "logging/LogU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

void LogFrom(const ICustomClient* client, std::string_view text) {
  const std::string line = "TLumeranManager." + std::string(text);
  client ? LogConnection(line, client->GetServiceType(), client->GetClientIndex()) : LogKestro(line);
}

std::string CountText(size_t count) { return " AssetTranslationCount=" + std::to_string(count); }

template <class List, class Member, class Value>
auto FindNewest(List& list, Member member, const Value& value) {
  const auto found = std::ranges::find(list | std::views::reverse, value, member);
  return found == std::ranges::rend(list) ? list.end() : std::prev(found.base());
}

}  // namespace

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
