#pragma once

#include <cstddef>

#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {

// Calls it for each account that a broker has, and lets hosts in after each: a broker may have thousands.
// Nothing of the model but ids, brokers and accounts, which only the connector thread makes and frees, may be
// kept from one call to the next.
template <class Call>
void ForEachAccount(TCorretora& Corretora, Call&& call) {
  const TCorretora::TAccounts& accounts = Corretora.AccountItems();
  for (size_t i = 0; i < accounts.Count(); ++i) {
    call(*accounts.GetValueByIndex(i));
    g_RoutingLock.LetOthersIn();
  }
}

}  // namespace kestro
