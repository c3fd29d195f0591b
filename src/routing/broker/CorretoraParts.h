#pragma once

#include <string>
#include <string_view>

#include "core/TranslatorU.h"
#include "datafeed/IDataFeedManager.h"
#include "records/KrellOrderRecords.h"
#include "routing/manager/IRoutingEvents.h"

// What the source files of TCorretora share.
namespace kestro {

inline std::string BrokerText(std::string_view strKey) {
  return TTranslator::Translate("CorretoraU", strKey);
}

// Sends something, if there is a data feed.
template <class Send>
void WithDataFeed(Send&& send) {
  if (IDataFeedManager* const feed = g_DataFeeder) send(*feed);
}

// Of a service.
inline bool CanBeAsked(TBrokerConnectionState state) {
  return state == TBrokerConnectionState::hcsConnected || state == TBrokerConnectionState::hcsBrokerConnected;
}

// Why something is refused, or goes without a part of it, for the host.
inline void ReportRoutingError(std::string_view strText) {
  if (IRoutingEvents* const events = g_RoutingEvents) events->SetConnectorRoutingError(strText);
}

// Brings the six prices of an order onto the tick of its asset, where that is known. False when one cannot
// be a price; it stays as it is then.
bool CheckAndChangePriceOrder(KrellNewOrderRec& Order);

// A request for its log line, in two parts. `strDetail` stands behind the quantity.
std::string OrderText(const KrellNewOrderRec& Order, std::string_view strDetail);
std::string StopText(const KrellNewOrderRec& Order);

}  // namespace kestro
