/*
 * Finds the exchanges whose synthetic assets matter to one broker and asks for the list of each.
 * Request starts with the broker's own exchange and adds those of the Rerize assets its accounts
 * hold; m_Lists reports back to OnSecurityList, which passes the assets to the data loader under
 * the exchange of the request.
 */
#include "routing/manager/BrokerSecurityListsU.h"

#include <set>

#include "dataload/IDataLoader.h"
#include "reference/ExchangeManagerU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"

namespace kestro {

void TBrokerSecurityLists::Request(TCorretora& Broker) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (!exchanges || !IsRerizeBroker(Broker.CorretoraID())) return;
  // A set, so three assets held at one exchange still lead to a single request.
  std::set<uint8_t> wanted{GetBrokerExchange(Broker.CorretoraID(), true)};
  ForEachAccount(Broker, [&](TRoteamentoAccount& account) {
    if (!account.Position()) return;
    account.Position()->ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
      if (asset.IsRerize()) wanted.insert(asset.AssetID().nBolsa);
    });
  });
  for (const uint8_t exchange : wanted) {
    if (!exchanges->HasExchange(exchange)) continue;
    m_Lists.RequestSecurityList(
        this,
        {.nBolsa = exchange, .slType = TSecurityListType::slslSynthetic, .ntType = TBrevantiType::ntUnknown});
  }
}

void TBrokerSecurityLists::OnSecurityList(const TSecurityAssetIDList& List, const SecurityList& Request) {
  // Without a data loader the list is dropped.
  if (IDataLoader* const loader = g_DataLoader) loader->SetSyntheticAssets(Request.nBolsa, List);
}

}  // namespace kestro
