#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "records/SubAccountRecords.h"

namespace kestro {

class IAccountBroker;

// The plans that limit the sub-accounts of an account: what they may trade, and how much they may lose. The
// server tells each part of them in a list of its own. All updates answer whether something has changed.
class TSubAccountPlans final {
 public:
  explicit TSubAccountPlans(IAccountBroker& broker) : m_Broker(broker) {}

  const std::vector<SubAccountPlanDesc>& Items() const { return m_lstPlans; }

  bool UpdateSubAccountPlanDefinition(std::vector<SubAccountPlanDesc> lstPlans);
  bool UpdateSubAccountPnlBlock(const std::vector<SubAccountPlanDesc>& lstPlans);
  bool UpdateSubAccountAssetClass(const std::vector<SubAccountAsset>& lstAssetClass);
  bool UpdateAssetRiskRerize(const std::vector<SubAssetRisk>& lstAssetRisk);
  bool UpdateSubAccountPlanPrefix(const std::vector<ForexPrefixRequest>& lstPrefix);
  bool UpdateSubAccountPlanAssetList(int32_t nProfileID, const std::vector<AssetAllowedRequest>& lstAssets);
  // Waits until the plan of that name has an id of the server.
  void SetPendingPlanAssetList(std::string a_PlanName, SubAccountPlanListRequest a_Request);
  // The same of other lists, by plan name, which programs around the library keep here until they send them.
  auto& PendingListPrefix() { return m_dctPendingPrefixes; }
  auto& PendingListAssetClass() { return m_dctPendingAssetClasses; }
  bool VerifyPendingListPrefix(const std::string& a_PlanName) const {
    return m_dctPendingPrefixes.contains(a_PlanName);
  }
  bool VerifyPendingListAssetRisk(const std::string& a_PlanName) const {
    return m_dctPendingAssetClasses.contains(a_PlanName);
  }
  void ExpectNewList() { m_bCanErase = true; }

 private:
  SubAccountPlanDesc* FindPlan(int32_t nProfileID);
  bool ErasePlansOnce();
  bool ErasePlan(int32_t nProfileID);

  IAccountBroker& m_Broker;
  std::vector<SubAccountPlanDesc> m_lstPlans;
  std::unordered_map<std::string, SubAccountPlanListRequest> m_dctPendingAssetLists;  // by plan name
  std::unordered_map<std::string, std::vector<AssetPrefix>> m_dctPendingPrefixes;
  std::unordered_map<std::string, std::vector<SubAccountAsset>> m_dctPendingAssetClasses;
  bool m_bCanErase = true;  // the next list replaces all that is known
};

}  // namespace kestro
