/*
 * Answers what a broker accepts on an exchange, and which clock it follows. An exchange code is
 * first mapped to its permission group, then the records of m_lstPermission for that group are
 * read, either the first one or several in turn. Where no record matches, the fallback differs
 * from method to method: a fixed list of agents, a plain no, or default values.
 */
#include <algorithm>
#include <initializer_list>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "reference/ExchangeManagerU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"

// What a broker accepts: its permissions tell, and where they say nothing of a group of exchanges what is
// known of the broker.
namespace kestro {
namespace {

template <class T>
bool Contains(const std::vector<T>& list, T value) {
  return std::ranges::count(list, value) > 0;
}
bool IsOneOf(int32_t agent, std::initializer_list<int32_t> agents) {
  return std::ranges::count(agents, agent) > 0;
}

}  // namespace

// The result tells whether the group has a record at all, not what visit found, so a caller can
// tell a refusal from silence. A visit that returns false ends the scan.
template <class Visit>
bool TCorretora::ForPermissions(TBrokerPermissionGroup group, Visit&& visit) const {
  bool isFound = false;
  for (const BrokerPermissionRec& permission : m_lstPermission) {
    if (permission.PermissionGroup != group) continue;
    isFound = true;
    if (!visit(permission)) break;
  }
  return isFound;
}

// Gives the first record of the group, or null. The pointer leads into m_lstPermission and must
// not outlive a change to that list.
const BrokerPermissionRec* TCorretora::FindPermission(uint8_t nBolsa) const {
  const auto first = std::ranges::find(m_lstPermission, GetBrokerPermissionGroup(nBolsa),
                                       &BrokerPermissionRec::PermissionGroup);
  return first != m_lstPermission.end() ? &*first : nullptr;
}

// A record overrules the agent list: agent 74 is refused without one, but with one bEditStop
// decides.
bool TCorretora::CanEditStop(uint8_t nBolsa) const {
  if (const BrokerPermissionRec* const permission = FindPermission(nBolsa)) return permission->bEditStop;
  return !IsOneOf(AgentID(), {37, 74, 82, 86, 88, 115});
}

bool TCorretora::HasIceberg(uint8_t nBolsa) const {
  const BrokerPermissionRec* const permission = FindPermission(nBolsa);
  return permission && permission->bHasIceberg;
}

// Without a record the answer is no; the defaults of GetValidities are not consulted.
bool TCorretora::HasValidity(uint8_t nBolsa, TOrderValidity Validity) const {
  const BrokerPermissionRec* const permission = FindPermission(nBolsa);
  return permission && Contains(permission->arValidateType, Validity);
}

// Of several records the last one decides.
bool TCorretora::HasMarketOrder(uint8_t nBolsa) const {
  bool hasMarketOrder = false;
  const bool isTold = ForPermissions(GetBrokerPermissionGroup(nBolsa), [&](const auto& permission) {
    hasMarketOrder = Contains(permission.arOrderType, TKrellOrderType::Market);
    return true;
  });
  if (isTold) return hasMarketOrder;
  if (IsOneOf(AgentID(), {15, 90, 93, 107})) return false;
  // Without a record these agents take market orders on 'B' alone: agent 3 gets true for 'B' and
  // false for 'F', while an unlisted agent gets true for both.
  const bool isOnlyStocks = IsOneOf(AgentID(), {3, 37, 74, 82, 86, 88, 115, 186, 227, 232, 262, 386});
  return !isOnlyStocks || nBolsa == 'B';
}

// One record that lists the type is enough. No record means no, because the result of
// ForPermissions is dropped.
bool TCorretora::CanSendOrder(uint8_t nBolsa, TKrellOrderType OrderType) const {
  bool canSend = false;
  ForPermissions(GetBrokerPermissionGroup(nBolsa), [&](const auto& permission) {
    canSend = Contains(permission.arOrderType, OrderType);
    return !canSend;
  });
  return canSend;
}

bool TCorretora::HasDayTrade(uint8_t nBolsa) const {
  // Overrules the records: for these brokers a listed DayTrade still gives false.
  const bool hasNone = m_nCorretoraID == TBrokerID{54} || AgentID() == 85;
  bool hasDayTrade = false;
  const bool isTold = ForPermissions(GetBrokerPermissionGroup(nBolsa), [&](const auto& permission) {
    hasDayTrade = !hasNone && Contains(permission.arStrategyType, TKrellTradeStrategy::DayTrade);
    return !hasDayTrade;
  });
  return isTold ? hasDayTrade : IsOneOf(AgentID(), {308, 4090}) || IsTest();
}

std::vector<TOrderValidity> TCorretora::GetValidities(uint8_t nBolsa) const {
  using enum TOrderValidity;
  // A record with an empty list yields an empty result, not the defaults.
  if (const BrokerPermissionRec* const permission = FindPermission(nBolsa)) return permission->arValidateType;
  std::vector<TOrderValidity> validities{Day, GoodTillDate};
  if (AgentID() != 308) validities.insert(validities.end(), {FillOrKill, GoodTillCancel});
  return validities;
}

std::vector<std::string> TCorretora::GetListValidity(uint8_t nBolsa) const {
  std::vector<std::string> texts;
  for (const TOrderValidity validity : GetValidities(nBolsa))
    texts.push_back(GetValidityDisplayText(validity));
  return texts;
}

// Joins the types of the group's records in their order, so a type found in two records appears
// twice.
std::vector<std::string> TCorretora::GetListOrderTypes(uint8_t nBolsa) const {
  std::vector<std::string> texts;
  ForPermissions(GetBrokerPermissionGroup(nBolsa), [&](const auto& permission) {
    for (const TKrellOrderType type : permission.arOrderType)
      texts.push_back(KrellOrderTypeToDisplayString(type));
    return true;
  });
  return texts;
}

bool TCorretora::IsDayTrade() const { return m_strNome.find("DayTrade") != std::string::npos; }

bool TCorretora::BrokerUseUTC() const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const uint8_t exchange = GetBrokerExchange(m_nCorretoraID, false);
  if (exchanges && (exchanges->IsRerize(exchange) || exchanges->IsTallowmere(exchange))) return true;
  return FindPermission('W') != nullptr;
}

TDateTime TCorretora::Clock() const {
  const IRoutingEvents* const routing = g_RoutingEvents;
  return ClockAt(routing ? routing->ServerClock(false) : GetSynchronizedNow());
}

// The offset is in minutes and is subtracted: with g_nTimeZoneServer at -180, 10:00 becomes 13:00.
TDateTime TCorretora::ClockAt(TDateTime dtServer) const {
  return BrokerUseUTC() ? AddMinutesTo(dtServer, -g_nTimeZoneServer) : dtServer;
}

}  // namespace kestro
