/*
 * Splits the routing notifications into small abstract interfaces by subject, so that a subscriber
 * implements just the subjects it follows and may inherit several at once. A call says what
 * changed and for which broker, account, group or order. Some calls also carry the result as a
 * record, while others pass just the objects, from which the subscriber reads the new state. In
 * the signatures a reference means the object is there on each call, and a pointer means the
 * subscriber must allow for null. No state is held here.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "records/RoutingCodes.h"

// Who is told of brokers, accounts and orders by the routing manager. These subscribers belong to the trading
// model: they are called on the connector thread, under the routing lock, and see the objects themselves, for
// the length of the call. Hosts are told copies instead, after the release (api/IHostRouting.h).
namespace kestro {

// Forward declarations are enough because these types appear just behind pointers and references,
// even KrellOrderEventRec inside its vector. An implementer that looks into one of them must
// include its definition.
class TCorretora;
class TRoteamentoAccount;
class TRoteamentoBasicAccount;
class TRoteamentoBasicAsset;
class TRoteamentoGroupAccount;
class TRoteamentoOrder;
struct KrellBackOfficeMsgResultRec;
struct KrellBalanceReturnRec;
struct KrellCorretagemReturnRec;
struct KrellExtratoCCReturnRec;
struct KrellNotasListReturnRec;
struct KrellNotasReturnRec;
struct KrellOrderEventRec;
struct KrellProventosReturnRec;
struct StrategyResultRec;

class IRoteamentoNotifiable {
 public:
  virtual void OnConnectionStateChange(TCorretora& Corretora, TBrokerConnectionState State,
                                       TBrokerConnectionService csService) = 0;
  // Without a broker all accounts may have changed, without an account all of the broker's.
  virtual void OnAccountChange(TCorretora* Corretora, TRoteamentoAccount* Account) = 0;
  // Broker and account can each be null by this signature, so test both before use; the order is
  // always given.
  virtual void OnOrderChange(TCorretora* Corretora, TRoteamentoAccount* Account, TRoteamentoOrder& Order,
                             TOrderUpdateType outType) = 0;
  virtual void OnOrderListChange(TCorretora& Corretora, TRoteamentoAccount* Account) = 0;
  // A null order leaves the events tied to the account alone. The vector is borrowed: copy the
  // events that must outlive the call.
  virtual void OnOrderEventListChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                                      TRoteamentoOrder* Order,
                                      const std::vector<KrellOrderEventRec>& lstEvents) = 0;
  // The view does not own its characters, so a subscriber that keeps the password needs its own
  // std::string.
  virtual void OnPasswordChange(TRoutingLoginResult Result, bool bSavePassword,
                                std::string_view strPassword) = 0;
  virtual void OnGHPInfoChange(TCorretora& Corretora) = 0;  // its operators

  // For those who tell these changes apart
  virtual void OnBrokerDeleted(TCorretora& Corretora) { OnAccountChange(&Corretora, nullptr); }
  // The three broker calls fall back to OnAccountChange with a null account, so a subscriber that
  // overrides none of them sees a deletion as "all accounts of this broker may have changed". An
  // override replaces that fallback: OnAccountChange is then not reached from here unless the
  // override calls it.
  virtual void OnBrokerAccountListChanged(TCorretora& Corretora) { OnAccountChange(&Corretora, nullptr); }
  virtual void OnBrokerChanged(TCorretora& Corretora) { OnAccountChange(&Corretora, nullptr); }
  virtual void OnAccountTradeHistory(TCorretora& Corretora, TRoteamentoAccount& Account) {
    // Trade history counts as a change of the account's order list, so the account passed on here
    // is not null.
    OnOrderListChange(Corretora, &Account);
  }
  // Empty rather than pure, so subscribers with no interest in this state need not implement it.
  // No broker comes with it.
  virtual void OnQuellarStateChange(TBrokerConnectionState /*State*/) {}

 protected:
  // Protected and not virtual: a subscriber cannot be deleted through this interface, so its
  // lifetime stays with whoever holds the concrete type. The other interfaces below do the same.
  ~IRoteamentoNotifiable() = default;
};

class IGroupNotifiable {
 public:
  virtual void OnGroupChange(TRoteamentoGroupAccount& Group) = 0;
  // Names no group, so a subscriber that mirrors the list has to read it again.
  virtual void OnGroupListChanged() = 0;
  // The old name lets a subscriber that keys its entries by name find the one to move.
  virtual void OnGroupRenamed(TRoteamentoGroupAccount& Group, const std::string& strOldName) = 0;

 protected:
  ~IGroupNotifiable() = default;
};

// The four calls share one signature and carry no data beyond the two objects, so the method
// called is what tells which part changed.
class ISubAccountNotifiable {
 public:
  virtual void OnSubAccountList(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void OnSubAccountPlan(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void OnSubAccountGroup(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void OnSubAccountBrokerage(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;

 protected:
  ~ISubAccountNotifiable() = default;
};

class IRiskNotifiable {
 public:
  virtual void OnRiskInfoMargemChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  // Unlike the margin call above, the account may be null here.
  virtual void OnRiskAccountChange(TCorretora& Corretora, TRoteamentoAccount* Account) = 0;
  virtual void OnRiskGroupChange(TCorretora& Corretora) = 0;

 protected:
  ~IRiskNotifiable() = default;
};

class IRiskLimitsNotifiable {
 public:
  // The account comes without its broker, unlike in the other risk calls.
  virtual void OnRiskLimitsChange(TRoteamentoAccount& Account) = 0;

 protected:
  ~IRiskLimitsNotifiable() = default;
};

// The user's own limits, as the routing server enforces them.
class IKestroRiskInnerNotifiable {
 public:
  virtual void OnKestroRiskInnerInfoChange(TCorretora& Corretora) = 0;
  virtual void OnKestroRiskInnerSummaryChange(TCorretora& Corretora) = 0;

 protected:
  ~IKestroRiskInnerNotifiable() = default;
};

class IFinancialNotifiable {
 public:
  // Broker, account and asset are each nullable, so test each one before narrowing an update to
  // it.
  virtual void OnFinancialResultChange(TCorretora* Corretora, TRoteamentoBasicAccount* Account,
                                       TRoteamentoBasicAsset* AccountAsset,
                                       TFinancialResultChangeType frcType, bool bUpdateBrokerage) = 0;

 protected:
  ~IFinancialNotifiable() = default;
};

class IReportNotifiable {
 public:
  virtual void OnReportUpdate(TRoteamentoBasicAccount& Account, uint64_t nOperationID, bool bCleared) = 0;
  // Progress is keyed by message ID and updates by operation ID, and neither call carries both. A
  // subscriber that shows the two together must keep its own link between them.
  virtual void OnReportProgressUpdate(TMessageID nMessageID, int32_t nPercent) = 0;

 protected:
  ~IReportNotifiable() = default;
};

class IBackOfficeNotifiable {
 public:
  // The account may be null, in which case the result can be placed by broker alone.
  virtual void BackOfficeMsgResult(TCorretora& Corretora, TRoteamentoAccount* Account,
                                   const KrellBackOfficeMsgResultRec& MessageResult) = 0;
  virtual void AccountInfoChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  // Without an asset: any position of the account.
  virtual void PositionChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                              TRoteamentoBasicAsset* AccountAsset) = 0;
  virtual void NotaCorretagem(TCorretora& Corretora, TRoteamentoAccount& Account,
                              const KrellNotasReturnRec& Notas) = 0;
  virtual void NotasList(TCorretora& Corretora, TRoteamentoAccount& Account,
                         const KrellNotasListReturnRec& NotasLista) = 0;
  virtual void ExtratoCC(TCorretora& Corretora, TRoteamentoAccount& Account,
                         const KrellExtratoCCReturnRec& Extrato) = 0;
  virtual void FinancialBalance(TCorretora& Corretora, TRoteamentoAccount& Account,
                                const KrellBalanceReturnRec& Balance) = 0;
  virtual void PrevisaoProventos(TCorretora& Corretora, TRoteamentoAccount& Account,
                                 const KrellProventosReturnRec& Provento) = 0;
  // The one call of this interface with no account parameter, so it cannot be filed under an
  // account from its arguments alone.
  virtual void RelatorioCorretagem(TCorretora& Corretora, const KrellCorretagemReturnRec& Corretagem) = 0;

 protected:
  ~IBackOfficeNotifiable() = default;
};

class IOrderTesouroNotifiable {
 public:
  virtual void OnUserTitlesChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void OnUserOrdersChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;

 protected:
  ~IOrderTesouroNotifiable() = default;
};

class IRoteamentoAccountExposureNotifiable {
 public:
  virtual void OnAccountMarginChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void OnAccountBalanceChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;

 protected:
  ~IRoteamentoAccountExposureNotifiable() = default;
};

class IRoteamentoStrategyNotibiable {
 public:
  // Only the record is passed, with no broker or account object beside it.
  virtual void OnOCOStrategyResult(const StrategyResultRec& StrategyResult) = 0;

 protected:
  ~IRoteamentoStrategyNotibiable() = default;
};

class IRoteamentoCindralExposureNotifiable {
 public:
  virtual void OnCindralExposureChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;

 protected:
  ~IRoteamentoCindralExposureNotifiable() = default;
};

}  // namespace kestro
