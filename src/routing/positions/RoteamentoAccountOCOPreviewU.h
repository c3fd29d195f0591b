#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "records/KrellOrderRecords.h"
#include "records/RoutingIds.h"

namespace kestro {

// One leg of a special-order strategy that a user is about to send.
struct TOCOPreviewInfo {
  double dParentPrice = 0;  // of the order that it belongs to
  double dPrice = 0;
  int64_t nQtd = 0;
  TKrellOrderSide bosSide{};
  TKrellOrderType botType{};
};

// The legs that an asset's position shows until the server has answered the request that creates them.
// Nothing in this library fills it.
class TRoteamentoAccountOCOPreview final {
 public:
  const std::vector<TOCOPreviewInfo>& List() const { return m_lstOCOPreview; }
  void SetPreview(TMessageID nMessageID, std::vector<TOCOPreviewInfo> lstPreview) {
    m_nOCOMessageID = nMessageID;
    m_lstOCOPreview = std::move(lstPreview);
  }
  void OnOCOStrategyResult(const StrategyResultRec& StrategyResult) {
    if (m_nOCOMessageID != TMessageID::None && StrategyResult.nMessageID == m_nOCOMessageID) *this = {};
  }

 private:
  TMessageID m_nOCOMessageID = TMessageID::None;
  std::vector<TOCOPreviewInfo> m_lstOCOPreview;
};

}  // namespace kestro
