// The exports that list accounts and read positions.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <stdexcept>
#include <string>
#include <vector>

#include "api/ApiErrorU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/HostCallU.h"
#include "api/RoutingExportU.h"
#include "core/Text.h"
#include "records/ConnectorRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/accounts/RoteamentoSubAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

// What names an account to hosts.
struct TAccountName {
  // Own copies of the texts rather than references into the model, so that a list can still be
  // read once the model has been let go. strSubAccountID stays empty for a master account.
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
};

// All master accounts, as hosts count them: broker by broker.
size_t CountAccounts(const TRoutingModel& model) {
  size_t count = 0;
  for (const auto& broker : model->Brokers().Values()) count += broker->AccountItems().Count();
  return count;
}
std::vector<TAccountName> ListAccounts(const TRoutingModel& model) {
  std::vector<TAccountName> accounts;
  accounts.reserve(CountAccounts(model));
  // startSource of GetAccounts counts along this walk. With brokers of 3 and 2 accounts, index 3
  // is the first account of the second broker. An index stays valid only while no account comes or
  // goes between two calls.
  for (const auto& broker : model->Brokers().Values()) {
    for (const std::string& id : broker->AccountItems().Keys())
      accounts.push_back({broker->CorretoraID(), id, {}});
  }
  return accounts;
}

// Fills the host's array from `startDest` on. Answers how many.
int32_t FillIdentifiers(const std::vector<TAccountName>& accounts, int32_t startSource, int32_t startDest,
                        int32_t count, TConnectorAccountIdentifierOut* array) {
  // Tested even when nothing is to be copied: a negative startDest fails in any case, while a null
  // array passes as long as count asks for nothing.
  RequireArgument(startDest >= 0 && (array || count <= 0));
  const auto available = static_cast<int32_t>(accounts.size());
  if (count <= 0 || available == 0 || startSource >= available) return 0;
  // Shortens the request to what is left, by subtraction, so that a huge count can't overflow.
  // With 5 accounts, startSource 3 and count 10, 2 are copied. startSource must not be negative
  // here, and both callers see to that.
  count = std::min(count, available - startSource);
  for (int32_t i = 0; i < count; ++i) {
    TConnectorAccountIdentifierOut& element = array[startDest + i];
    // The host sets Version in each element before the call. If one is refused midway, the
    // elements before it have already been filled.
    RequireArgument(element.Version == 0, BX_VERSION_NOT_SUPPORTED);
    const TAccountName& name = accounts[static_cast<size_t>(startSource + i)];
    FillAccountIdentifier(element, name.nBrokerID, name.strAccountID, name.strSubAccountID);
  }
  return count;
}

template <class Call>
int32_t AccountExport(std::string_view context, Call&& call) {
  return Export(
      context,
      [&] {
        // The lease is taken before the model and, as locals end in reverse, given back after it.
        // Both live inside the lambda, so an exception that leaves it has released them before
        // HandleApiException runs, which wants no lock held.
        const TReadingLease session;
        const TRoutingModel model;
        return call(model);
      },
      HandleApiException);
}
// For long answers: only `read` holds up others, `use` gets what it has copied.
template <class Read, class Use>
int32_t AccountExport(std::string_view context, Read&& read, Use&& use) {
  return Export(
      context,
      [&] {
        const auto copy = [&] {
          const TReadingLease session;
          const TRoutingModel model;
          return read(model);
        };
        // Lease and model are gone by the time `use` starts, so `read` must answer with a value
        // that owns its data, as both list functions do.
        return use(copy());
      },
      HandleApiException);
}

// Of a master account only.
std::vector<TAccountName> ListSubAccounts(const TRoutingModel& model,
                                          const TConnectorAccountIdentifier* master) {
  RequireArgument(master);
  const TRoteamentoBasicAccount& account = model.Account(*master);
  // Must come before the cast below, which is valid only for a master account.
  RequireArgument(!account.IsSubAccount(), BX_NOT_MASTER_ACCOUNT);
  std::vector<TAccountName> subAccounts;
  for (const std::string& id : static_cast<const TRoteamentoAccount&>(account).SubAccountItems().Keys())
    subAccounts.push_back({account.CorretoraID(), account.AccountID(), id});
  return subAccounts;
}

// The position in an asset, or null while the server has not told of it.
TRoteamentoAccountAsset* FindPosition(const TRoteamentoBasicAccount& account, const TAssetIdentifier& asset) {
  TRoteamentoAccountAsset* const found =
      account.Position() ? account.Position()->GetPositionAsset(asset, 0) : nullptr;
  // An entry can exist before the server has told of it, and callers then act as if there were no
  // position.
  return found && found->IsKnown() ? found : nullptr;
}

// The block of GetPosition: packed, little-endian, texts with their length in front.
class TPositionBlock final {
 public:
  template <class T>
  void Add(T value) {
    m_Bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void AddLow32(int64_t value) { Add(static_cast<int32_t>(value)); }
  void AddText(std::string_view text) {
    const std::string bytes = AnsiFromText(text);
    Add(static_cast<uint16_t>(bytes.size()));
    m_Bytes += bytes;
  }
  void* Release(int32_t count) const {
    // The size counts the whole block, its two leading numbers included: 100 bytes of content give
    // 108, and an empty block gives 8.
    const auto size = static_cast<int32_t>(m_Bytes.size() + 2 * sizeof(int32_t));
    const std::string block = std::string(reinterpret_cast<const char*>(&count), sizeof count)
                                  .append(reinterpret_cast<const char*>(&size), sizeof size) +
                              m_Bytes;
    void* const copy = malloc(block.size());  // the host's: see FreePointer
    if (!copy) throw std::bad_alloc();
    return memcpy(copy, block.data(), block.size());
  }

 private:
  std::string m_Bytes;
};

}  // namespace
}  // namespace kestro

using namespace kestro;

// Accounts

int32_t KCALL GetAccount(void) {
  struct TOfBroker {
    int32_t nCorretora;
    std::string strCorretora;
    std::vector<std::pair<std::string, std::string>> lstAccounts;  // with their holders
  };
  return Export("ConnectorLibraryU.GetAccount", [&] {
    std::vector<TOfBroker> brokers;
    TAccountCallback callback = nullptr;
    {
      // This scope ends lease and model before the first callback, so the host's code works on a
      // copy with neither held, however long it takes.
      const TReadingLease session(TSessionState::Started);
      const TRoutingModel model;
      callback = g_ConnectorCallback.load()->m_AccountCallback;
      for (const auto& broker : model->Brokers().Values()) {
        const TCorretora::TAccounts& accounts = broker->AccountItems();
        // Brokers without accounts are not listed, so an empty list at the end means that there is
        // no account at all and gives BX_NOT_FOUND.
        if (accounts.Count() == 0) continue;
        auto& listed =
            brokers.emplace_back(IdValue(broker->CorretoraID()), broker->NomeCompleto()).lstAccounts;
        listed.reserve(accounts.Count());
        for (const auto& account : accounts.Values())
          listed.emplace_back(account->AccountID(), account->NomeTitular());
      }
    }
    for (const TOfBroker& broker : brokers) {
      const std::u16string name = Utf16FromText(broker.strCorretora);
      for (const auto& [account, holder] : broker.lstAccounts) {
        // The converted account and holder are temporaries that last until the call returns, so
        // the host has to copy what it wants to keep.
        CallHost("TConnectorCallbackManager.InvokeAccountCallback", callback, broker.nCorretora, name.c_str(),
                 Utf16FromText(account).c_str(), Utf16FromText(holder).c_str());
      }
    }
    return brokers.empty() ? BX_NOT_FOUND : BX_OK;
  });
}

int32_t KCALL GetAccountCount(void) {
  return AccountExport("ConnectorLibraryU.GetAccountCount",
                       [](const TRoutingModel& model) { return static_cast<int32_t>(CountAccounts(model)); });
}

int32_t KCALL GetAccounts(int32_t startSource, int32_t startDest, int32_t count,
                          TConnectorAccountIdentifierOut* array) {
  return AccountExport("ConnectorLibraryU.GetAccounts", ListAccounts, [&](const auto& accounts) {
    // A negative startSource is taken as 0 here, whereas GetSubAccounts refuses it.
    return FillIdentifiers(accounts, std::max(startSource, 0), startDest, count, array);
  });
}

int32_t KCALL GetAccountDetails(TConnectorAccountDetails* details) {
  return AccountExport("ConnectorLibraryU.GetAccountDetails", [&](const TRoutingModel& model) {
    RequireArgument(details);
    const TRoteamentoBasicAccount& account = model.Account(details->AccountID);
    RequireArgument(details->Version == 0, BX_VERSION_NOT_SUPPORTED);
    const auto fill = [](const std::string& text, char16_t* buffer, int32_t& length) {
      // The length goes both ways: the host gives the room of its buffer and finds there what
      // CopyStringToBuffer answers, so it has to be set again before each call.
      length = CopyStringToBuffer(text, buffer, length);
    };
    fill(account.NomeTitular(), details->OwnerName, details->OwnerNameLength);
    fill(account.CorretoraName(), details->BrokerName, details->BrokerNameLength);
    fill(account.GetSubAccountTitular(), details->SubOwnerName, details->SubOwnerNameLength);
    // A master account gives 0, a disabled sub-account 1 and an enabled one 3. So 0 doesn't mean
    // that a master account is disabled.
    constexpr uint32_t kSubAccount = 1, kEnabled = 2;
    details->AccountFlags = 0;
    if (account.IsSubAccount()) {
      const bool enabled = static_cast<const TRoteamentoSubAccount&>(account).Habilitado();
      details->AccountFlags = kSubAccount | (enabled ? kEnabled : 0);
    }
    return BX_OK;
  });
}

int32_t KCALL GetSubAccountCount(const TConnectorAccountIdentifier* master) {
  return AccountExport("ConnectorLibraryU.GetSubAccountCount", [&](const TRoutingModel& model) {
    return static_cast<int32_t>(ListSubAccounts(model, master).size());
  });
}

int32_t KCALL GetSubAccounts(const TConnectorAccountIdentifier* master, int32_t startSource,
                             int32_t startDest, int32_t count, TConnectorAccountIdentifierOut* array) {
  const auto read = [&](const TRoutingModel& model) { return ListSubAccounts(model, master); };
  return AccountExport("ConnectorLibraryU.GetSubAccounts", read, [&](const auto& subAccounts) {
    // A negative start is an error only if something would be read. Otherwise FillIdentifiers
    // answers 0 before it uses the index.
    if (count > 0 && startSource < 0 && !subAccounts.empty())
      throw std::out_of_range("There is no sub-account " + std::to_string(startSource));
    return FillIdentifiers(subAccounts, startSource, startDest, count, array);
  });
}

// Positions

void* KCALL GetPosition(const char16_t* account, const char16_t* broker, const char16_t* ticker,
                        const char16_t* exchange) {
  return Export<void*>("ConnectorLibraryU.GetPosition", [&] {
    const TReadingLease session(TSessionState::Started);
    // The texts are tested before the model is taken, so a call with bad arguments doesn't hold up
    // others.
    const TAssetIdentifier assetID = AssetArgument(ticker, exchange);
    RequireTexts(account, broker);
    const TRoutingModel model;
    TPositionBlock block;
    const TRoteamentoAccount* const found = model.FindAccount(broker, account);
    TRoteamentoAccountAsset* const asset = found ? FindPosition(*found, assetID) : nullptr;
    // An unknown account and an unknown position both give a block of 8 bytes with count 0, not
    // null, and the host has to free that one, too.
    if (!asset) return block.Release(0);
    constexpr auto kType = TPositionType::ptIntraday;
    // The block carries no field names: a reader finds each value by its place and width, so order
    // and types from here to Release are the contract with the host.
    block.Add(IdValue(found->CorretoraID()));
    block.AddText(found->AccountID());
    block.AddText(found->NomeTitular());
    block.AddText(assetID.strTicker);
    block.AddLow32(asset->GetQtdOpenPosition(kType));
    block.Add(asset->GetAvgPriceOpenPosition(kType));
    block.Add(asset->GetSellAvgPriceDaily(kType));
    block.AddLow32(asset->GetSellQtdDaily(kType));
    block.Add(asset->GetBuyAvgPriceDaily(kType));
    block.AddLow32(asset->GetBuyQtdDaily(kType));
    const KrellAccountPositionRec& custody = asset->Custody();
    for (const int64_t quantity :
         {custody.nQtdD1, custody.nQtdD2, custody.nQtdD3, custody.nQtdBlocked, custody.nQtdPending,
          custody.nQtdAlloc, custody.nQtdProvision, custody.nQtd, asset->GetQtdDisp()}) {
      block.AddLow32(quantity);
    }
    block.Add(static_cast<uint8_t>(asset->GetSideOpenPosition(kType)));
    return block.Release(1);
  });
}

int32_t KCALL GetPositionV2(TConnectorTradingAccountPosition* position) {
  return AccountExport("ConnectorLibraryU.GetPositionV2", [&](const TRoutingModel& model) {
    RequireArgument(position);
    TRoteamentoAccountAsset* const asset =
        FindPosition(model.Account(position->AccountID), ConnectorAssetToAssetIdentifier(position->AssetID));
    // Unlike GetPosition, which hands out an empty block, a position that isn't known is an error
    // code here.
    RequireArgument(asset, BX_NOT_FOUND);
    // With version 0, PositionType is left unread and the figures are the intraday ones, as in
    // GetPosition.
    auto type = TPositionType::ptIntraday;
    if (position->Version != 0) {
      type = TPositionType{position->PositionType};
      RequireArgument(type == TPositionType::ptIntraday || type == TPositionType::ptConsolidated,
                      BX_OUT_OF_RANGE);
      RequireArgument(position->Version == 1, BX_VERSION_NOT_SUPPORTED);
    }
    // The structure is first written here, after all checks of the arguments, so a refused call
    // leaves it as the host gave it.
    position->OpenQuantity = asset->GetQtdOpenPosition(type);
    position->OpenAveragePrice = asset->GetAvgPriceOpenPosition(type);
    position->OpenSide = static_cast<uint8_t>(asset->GetSideOpenPosition(type));
    position->DailyAverageSellPrice = asset->GetSellAvgPriceDaily(type);
    position->DailySellQuantity = asset->GetSellQtdDaily(type);
    position->DailyAverageBuyPrice = asset->GetBuyAvgPriceDaily(type);
    position->DailyBuyQuantity = asset->GetBuyQtdDaily(type);
    const KrellAccountPositionRec& custody = asset->Custody();
    position->QuantityD1 = custody.nQtdD1;
    position->QuantityD2 = custody.nQtdD2;
    position->QuantityD3 = custody.nQtdD3;
    position->QuantityBlocked = custody.nQtdBlocked;
    position->QuantityPending = custody.nQtdPending;
    position->QuantityAlloc = custody.nQtdAlloc;
    position->QuantityProvision = custody.nQtdProvision;
    position->Quantity = custody.nQtd;
    position->QuantityDisp = asset->GetQtdDisp();
    return BX_OK;
  });
}
