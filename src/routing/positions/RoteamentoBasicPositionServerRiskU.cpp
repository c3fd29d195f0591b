// The limits that the routing server watches in place of this library, and how both are kept alike.
#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {
namespace {

// Kept beside the limits in the registry. UpdateKestroRiskInnerInfo reads it, and the Inoperative
// state deletes it.
constexpr const char* kHasMergedCfg = "HasMergedCfg";  // both were alike once: later changes are taken over

constexpr std::array<std::string_view, 5> kCurrencies = {"BRL", "USD", "EUR", "USDC", "USDT"};  // by code

// Fields that both sides have, as they are.
template <class Copy>
void ForEachCommonField(Copy&& copy) {
  using S = TKestroRiskInner;
  using L = TControlRisk;
  // Each pair is a field of the server's rule and the one of TControlRisk that it matches. The
  // callers assign in either direction, so the two types must convert both ways.
  copy(&S::bMarketPriceBaseline, &L::bBlockMarketBelow);
  copy(&S::bEnableMaxLoss, &L::bBlockLossPosition);
  copy(&S::dMaxLoss, &L::dLossPosition);
  copy(&S::bEnableMaxGain, &L::bBlockGainPosition);
  copy(&S::dMaxGain, &L::dGainPosition);
  copy(&S::bEnableMaxDrawDown, &L::bBlockDrawDown);
  copy(&S::dMaxDrawDown, &L::dDrawDown);
  copy(&S::bEnableMaxConsecutiveLosses, &L::bBlockConsecutiveLosses);
  copy(&S::nMaxConsecutiveLosses, &L::nConsecutiveLosses);
  copy(&S::bEnableMaxClosedOperations, &L::bBlockOperationLimit);
  copy(&S::nMaxClosedOperations, &L::nOperationLimit);
  copy(&S::bEnableRejectOrders, &L::bBlockTimeLimit);
  copy(&S::dtRejectOrders, &L::dtTimeLimit);
  copy(&S::dtRejectChanges, &L::dtTimeDelayed);
  copy(&S::bNotifyNear, &L::bNotifyProximity);
  copy(&S::bPlotRisk, &L::bShowPositions);
  copy(&S::bEnableBatchQty, &L::bEnableBatchQty);
  copy(&S::dBatchQty, &L::dBatchQty);
  copy(&S::bEnableBatchPos, &L::bEnableBatchPos);
  copy(&S::dBatchPos, &L::dBatchPos);
}

// What only this side knows stays as it is in `local`.
TControlRisk ServerRiskToControlRisk(const TKestroRiskInner& rule, TControlRisk local) {
  ForEachCommonField([&](auto server, auto own) { local.*own = rule.*server; });
  // Only the time of day counts as a delay: a value of 2.25 days becomes 0.25, six hours.
  local.dtTimeDelayed -= DatePartOf(local.dtTimeDelayed);
  // A code beyond the table, such as 7, falls back to the first entry, BRL.
  const auto currency = static_cast<size_t>(rule.pcCurrency);
  local.strRiskCurrency = kCurrencies[currency < kCurrencies.size() ? currency : 0];
  // bBlockDay matters only while changes are rejected at all.
  local.TypeEdit = !rule.bEnableRejectChanges ? TTypeEditRisk::terCanEdit
                   : rule.bBlockDay           ? TTypeEditRisk::terBlockUntilEndDay
                                              : TTypeEditRisk::terTimeLock;
  // Comes before the caller compares these settings with its own, so that validated ones are
  // compared.
  local.Validate();
  return local;
}

// The way back from ServerRiskToControlRisk. A currency that is not in the table leaves the rule's
// own default.
TKestroRiskInner ControlRiskToServerRisk(const TControlRisk& settings, const TAccountDescription& account) {
  TKestroRiskInner rule;
  rule.strAccount = account.strAccountID;
  rule.strSubAccount = account.strSubAccountID;
  rule.nWalletID = account.nWalletID;
  ForEachCommonField([&](auto server, auto own) { rule.*server = settings.*own; });
  const auto currency = std::ranges::find(kCurrencies, settings.strRiskCurrency);
  if (currency != kCurrencies.end())
    rule.pcCurrency = TKestroRiskCurrency{static_cast<uint8_t>(currency - kCurrencies.begin())};
  rule.bEnableRejectChanges = settings.TypeEdit != TTypeEditRisk::terCanEdit;
  rule.bBlockDay = settings.TypeEdit == TTypeEditRisk::terBlockUntilEndDay;
  return rule;
}

}  // namespace

// Missing counts as active here: the server watches limits but has none for this account, and just
// then SendServerRiskCreate must get through.
bool TRoteamentoBasicPosition::ServerRiskActive() const {
  return m_RiskSummary.State != TKestroRiskState::Inoperative &&
         m_RiskSummary.State != TKestroRiskState::Unknown;
}

bool TRoteamentoBasicPosition::ServerRiskConfig() const {
  return ServerRiskActive() && m_RiskSummary.State != TKestroRiskState::Missing;
}

// Limits like the local ones only set the mark. Different ones are taken over if both sides were
// alike before or the installation is new. Otherwise m_bIsMerging is set, the local limits stay,
// and while it is set later calls return at once.
void TRoteamentoBasicPosition::UpdateKestroRiskInnerInfo(const TKestroRiskInner& Risk) {
  const std::string path = GetPathControlRisk(false);
  if (m_bIsMerging || path.empty()) return;
  TControlRisk settings = ServerRiskToControlRisk(Risk, m_crLocalRiskCfg);
  const bool wereAlike = RegistryEntryExists(path, kHasMergedCfg);
  if (settings == m_crLocalRiskCfg) {
    if (!wereAlike) ChangeStoredRisk([](const auto& key) { RegWriteBool(key, kHasMergedCfg, true); });
    return;
  }
  if (!wereAlike && !IsNewInstallation()) {
    m_bIsMerging = true;
    return;
  }
  // Must come before SaveControlRisk, which writes the member.
  m_crLocalRiskCfg = std::move(settings);
  SaveControlRisk();
  // The check may send corrected limits back to the server. As the flag is set first and the check
  // runs only once, the two sides cannot go on correcting each other.
  if (!std::exchange(m_bHasRiskInnerInfo, true)) CheckControlRiskDateLimit();
}

void TRoteamentoBasicPosition::UpdateKestroRiskInnerSummary(const TKestroRiskInnerSummaryItem& Summary) {
  LogRoteamento(RecordText("TRoteamentoBasicPosition.UpdateKestroRiskInnerSummary : BrokerID=",
                           GetAccDesc().nCorretoraID, Summary.ToString()));
  // Kept first, since ServerRiskActive and ServerRiskConfig below go by it.
  m_RiskSummary = Summary;
  switch (Summary.State) {
    case TKestroRiskState::Unblock:
      m_crLocalRiskCfg.dtControlTime = 0;
      SaveControlRisk();
      break;
    case TKestroRiskState::Nearing:
    case TKestroRiskState::Block:
      // A negative end leaves the present block as it is.
      if (Summary.dtUntil < 0) break;
      m_crLocalRiskCfg.dtControlTime = Summary.dtUntil;
      m_Block = {.strMessage = Summary.strMessage};
      SaveControlRisk();
      // SaveControlRisk writes the limits; the message and the end of the block are written here.
      StoreBlock();
      break;
    case TKestroRiskState::Missing:
      if (HasControlRiskInRegister()) SendServerRiskCreate();
      break;
    case TKestroRiskState::Inoperative:
      // Without the mark, limits that differ later are no longer simply taken over, except on a
      // new installation.
      ChangeSettingsLater(GetPathControlRisk(false),
                          [](const auto& key) { DeleteRegistryValue(key, kHasMergedCfg); });
      break;
    default:
      break;
  }
  // The limits themselves are asked for separately, until the server's have been taken over once.
  IAccountBroker* const broker = GetCorretora();
  if (ServerRiskConfig() && !m_bHasRiskInnerInfo && broker)
    broker->SendKestroRiskInnerAction(GetAccDesc(), TKestroRiskActionType::praInfo);
}

// Sends the whole of m_crLocalRiskCfg, so a change must be in it before the call.
void TRoteamentoBasicPosition::SendServerRiskCreate() const {
  IAccountBroker* const broker = GetCorretora();
  if (ServerRiskActive() && broker)
    broker->SendKestroRiskInnerCreate(ControlRiskToServerRisk(m_crLocalRiskCfg, GetAccDesc()));
}

}  // namespace kestro
