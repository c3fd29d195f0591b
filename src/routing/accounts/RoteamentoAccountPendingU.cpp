// What the back office, performance reports and brokerage tables do before their own files are there.

#include "routing/accounts/RoteamentoAccountU.h"

namespace kestro {

// Keeps the extract that is handed in and gives a fixed answer to questions of leverage, while
// loading, saving and configuring have no effect here.
void TRoteamentoBasicAccount::LoadLeveragesFromFile() {}
void TRoteamentoBasicAccount::SaveLeveragesToFile() const {}
void TRoteamentoBasicAccount::LoadPreferencesFromReg() {}
void TRoteamentoBasicAccount::AccountPositionConfig(const TAssetIdentifier&, bool) {}
void TRoteamentoBasicAccount::UpdateCindralExtrato(std::vector<KrellCindralExtrato> lstCindralExtrato) {
  // The new list replaces the old one as a whole, and an empty one clears it.
  m_lstCindralExtrato = std::move(lstCindralExtrato);
}
TLeverageInfo TRoteamentoBasicAccount::GetLeverage(const TAssetIdentifier& AssetID, int32_t) const {
  // The answer depends on the asset alone: the number that is passed changes nothing.
  return {AssetID, 1, 0};
}

void TRoteamentoBasicAccount::SubscribeResultReportPerformance(const KrellReportPerformance&, bool) {}
void TRoteamentoBasicAccount::HistoryResultReportPerformance(KrellReportPerformance) {}
bool TRoteamentoBasicAccount::UpdateReportPerformance(OperationPerformance) { return false; }

void TRoteamentoAccount::LoadFromReg() {}
void TRoteamentoAccount::RefreshAccountBrokerage() {}

}  // namespace kestro
