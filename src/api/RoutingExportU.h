#pragma once

#include <string>
#include <string_view>

#include "KestroDLL.h"
#include "api/ExportFrameU.h"
#include "records/AssetDataTypesU.h"
#include "records/OrderValues.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {

class TCorretora;
class TRoteamentoAccount;
class TRoteamentoBasicAccount;
class TRoteamentoManager;

// Brokers, accounts, orders and positions for the length of one export: nobody else changes them meanwhile.
// What an export returns is copied out, since any of it may be freed as soon as this ends. Call no host code
// inside.
//
// Throws the given result code where the session has no order routing.
class TRoutingModel final {
 public:
  explicit TRoutingModel(int32_t nMissing = BX_MARKET_ONLY);

  TRoteamentoManager& operator*() const { return m_Manager; }
  TRoteamentoManager* operator->() const { return &m_Manager; }

  TRoteamentoAccount* FindAccount(const char16_t* broker,
                                  const char16_t* account) const;  // null when unknown
  // These throw the given result code then, or BX_NOT_FOUND.
  TRoteamentoAccount& Account(const char16_t* broker, const char16_t* account, int32_t nMissing) const;
  // The sub-account when one is named, else the account.
  TRoteamentoBasicAccount& Account(const TConnectorAccountIdentifier& id) const;
  TRoteamentoAccount& MasterAccount(const TConnectorAccountIdentifier& id) const;
  TRoteamentoAccount* FindAccount(const TConnectorAccountIdentifierOut& id) const;  // null when unknown

 private:
  TRoteamentoManager& m_Manager;
  TRoutingGuard m_Guard{g_RoutingLock};
};

// Why a request is refused before the routing manager was asked, which tells its own reasons: a text of
// resources/texts, for the host's user. Empty where the result code says it all.
struct TReason {
  std::string_view strModule, strKey;
};
inline constexpr TReason kUnknownAccount{"CorretoraU", "ErrorCantFindAccount"},
    kUnknownAsset{"RoteamentoUtilsU", "UnknownSymbol"};
struct TRefusal : TResultCode {
  TReason Reason;
};

inline void RequireArgument(bool condition, int32_t nCode = BX_INVALID_ARGS, TReason Reason = {}) {
  if (!condition) throw TRefusal{{nCode}, Reason};
}
// Texts that may neither be missing nor empty.
template <class... Text>
void RequireTexts(TReason Reason, const Text*... texts) {
  RequireArgument(((texts && *texts) && ...), BX_INVALID_ARGS, Reason);
}
template <class... Text>
void RequireTexts(const Text*... texts) {
  RequireTexts(TReason{}, texts...);
}

// The asset that two texts of a host name; refuses a ticker of more than 10 characters, an exchange of more
// than one, and either where it is missing.
TAssetIdentifier AssetArgument(const char16_t* ticker, const char16_t* exchange);

// The texts are cut to the room there is, the lengths are whole.
void FillAccountIdentifier(TConnectorAccountIdentifierOut& out, TBrokerID broker, std::string_view account,
                           std::string_view subAccount);

}  // namespace kestro
