/*
 * Finds what a routing export works on, and turns what is missing into result codes. A
 * TRoutingModel gets the manager, then holds the routing lock for as long as it lives; its lookups
 * go from broker to account to sub-account. The Find methods return null for an unknown account,
 * the others throw a TRefusal, which Export catches as a TResultCode.
 */
#include "api/RoutingExportU.h"

#include "core/Text.h"
#include "core/TextUtilsU.h"
#include "records/ConnectorRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"

namespace kestro {
namespace {

TRoteamentoManager& RequireManager(int32_t nMissing) {
  // Copied once, so that the pointer tested is the pointer returned.
  TRoteamentoManager* const manager = g_RoteamentoManager;
  if (!manager) throw TResultCode{nMissing};
  return *manager;
}

TRoteamentoAccount* FindAccount(TRoteamentoManager& manager, TBrokerID broker, const std::string& account) {
  TCorretora* const corretora = manager.GetCorretoraByID(broker);
  return corretora ? corretora->GetAccountByID(account) : nullptr;
}

template <class Account>
Account& Require(Account* account, int32_t nMissing) {
  RequireArgument(account, nMissing, kUnknownAccount);
  return *account;
}

}  // namespace

// m_Manager is declared before m_Guard and so is initialised first: without a manager this throws
// before the lock is taken.
TRoutingModel::TRoutingModel(int32_t nMissing) : m_Manager(RequireManager(nMissing)) {}

TRoteamentoAccount* TRoutingModel::FindAccount(const char16_t* broker, const char16_t* account) const {
  // A broker text that is not a number is looked up as TBrokerID::None instead of being an error
  // of its own.
  const TBrokerID id{TextToInt32(TextFromHost(broker)).value_or(IdValue(TBrokerID::None))};
  // Qualified, since the plain name would find the member functions and not the helper above.
  return kestro::FindAccount(m_Manager, id, TextFromHost(account));
}

TRoteamentoAccount& TRoutingModel::Account(const char16_t* broker, const char16_t* account,
                                           int32_t nMissing) const {
  return Require(FindAccount(broker, account), nMissing);
}

TRoteamentoAccount& TRoutingModel::MasterAccount(const TConnectorAccountIdentifier& id) const {
  return Require(kestro::FindAccount(m_Manager, TBrokerID{id.BrokerID}, TextFromHost(id.AccountID)),
                 BX_NOT_FOUND);
}

TRoteamentoAccount* TRoutingModel::FindAccount(const TConnectorAccountIdentifierOut& id) const {
  constexpr auto kMostLength = static_cast<int32_t>(std::size(TConnectorAccountIdentifierOut{}.AccountID));
  // The length is checked before it is used to read the array; one equal to the room is accepted.
  // FillAccountIdentifier stores whole lengths, so an account whose text was cut there is longer
  // than the room and gives null here.
  if (id.AccountIDLength <= 0 || id.AccountIDLength > kMostLength) return nullptr;
  const std::u16string_view account(id.AccountID, static_cast<size_t>(id.AccountIDLength));
  return kestro::FindAccount(m_Manager, TBrokerID{id.BrokerID}, TextFromUtf16(account));
}

TRoteamentoBasicAccount& TRoutingModel::Account(const TConnectorAccountIdentifier& id) const {
  TRoteamentoAccount& account = MasterAccount(id);
  // A null or an empty sub-account means the account itself. One that is named but unknown is
  // refused, not replaced by its account.
  if (!id.SubAccountID || !*id.SubAccountID) return account;
  return Require(account.GetSubAccountByID(TextFromHost(id.SubAccountID)), BX_NOT_FOUND);
}

TAssetIdentifier AssetArgument(const char16_t* ticker, const char16_t* exchange) {
  // Comes first, so that the calls below get two texts that are neither null nor empty.
  RequireTexts(kUnknownAsset, ticker, exchange);
  RequireArgument(FitAssetID(ticker, exchange), BX_INVALID_ARGS, kUnknownAsset);
  return MakeAssetIDFromStrings(ticker, exchange);
}

void FillAccountIdentifier(TConnectorAccountIdentifierOut& out, TBrokerID broker, std::string_view account,
                           std::string_view subAccount) {
  out.BrokerID = IdValue(broker);
  CopyStringToFixedArray(account, out.AccountID);
  // A length above the room of the array tells the caller that the text was cut.
  out.AccountIDLength = static_cast<int32_t>(TextLength(account));
  CopyStringToFixedArray(subAccount, out.SubAccountID);
  out.SubAccountIDLength = static_cast<int32_t>(TextLength(subAccount));
}

}  // namespace kestro
