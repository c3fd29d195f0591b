#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "platform/SteadySettings.h"
#include "records/SpecialOrderDataTypesU.h"
#include "routing/manager/ISpecialOrderManager.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"

// What the source files of the routing manager share.
namespace kestro {

enum class TWalletType : uint8_t;

template <class Call>
void TRoteamentoManager::InModel(Call&& call) {
  {
    const platform::SteadySettings settings;
    const TRoutingGuard guard(g_RoutingLock);
    std::forward<Call>(call)();
  }
  m_Notices.Deliver();
}

// Applies what waits in a queue, and answers whether more does. Hosts may send between two records, so that
// an order never waits for a whole batch: nothing of the model but ids may be kept from one record to the
// next.
template <class Queue, class Handler>
bool ApplyWaiting(Queue& queue, size_t limit, int32_t resendAfter, std::string_view where, Handler&& handle) {
  return queue.Drain(limit, resendAfter, where, [&](auto record) {
    handle(std::move(record));
    g_RoutingLock.LetOthersIn();
  });
}

// What the reports of a batch were about and nobody knows, behind the last of them. `where` as above.
inline void ReportMissing(TSender sender, std::string_view where, const std::string& strMissing) {
  if (!strMissing.empty())
    TExceptionObject::SilentException(sender, std::string(where) + " Missing=" + strMissing);
}

// The user's text of that key.
inline std::string ManagerText(std::string_view key) {
  return TTranslator::Translate("RoteamentoManagerU", key);
}

// The strategy that a request carries or names. Nothing when there is none of that name.
template <class Request>
std::optional<StrategyDefinitionRec> StrategyOf(const Request& request) {
  const ISpecialOrderManager* const strategies = g_SpecialOrderManager;
  if (request.ClientDefinition || request.strEntyExitStrategy.empty() || !strategies)
    return request.ClientDefinition;
  const StrategyDefinitionRec* const known = strategies->GetStrategyDefinition(request.strEntyExitStrategy);
  return known ? std::optional(*known) : std::nullopt;
}

// Why an account that follows another one sends no orders.
std::string FollowerWalletText(TWalletType type);

// By how many days the routing server's clock was behind universal time, for the next run.
double GetDeltaTimeWithServer();
void SetDeltaTimeWithServer(double a_dDeltaInDays);

}  // namespace kestro
