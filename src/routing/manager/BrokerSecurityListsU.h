#pragma once

#include "routing/positions/SecurityListManagerU.h"

namespace kestro {

class TCorretora;

// Exchanges of crypto currencies make up assets of their own. Where a broker trades there, the server is
// asked which ones; the data loader takes them over. On the connector thread.
class TBrokerSecurityLists final : private ISecurityListNotifiable {
 public:
  // Of the broker's own exchange and of those where its accounts hold something, as far as they are known.
  void Request(TCorretora& Broker);

 private:
  void OnSecurityList(const TSecurityAssetIDList& List, const SecurityList& Request) override;

  TSecurityListManager m_Lists;
};

}  // namespace kestro
