// What the back office says of accounts.
#include <algorithm>
#include <string>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/BackOfficeRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

constexpr double kNoLeverage = -1;

// The result of a change of leverage or margin type, which the account takes over once it was accepted.
bool ApplyLeverageChange(TRoteamentoAccount& account, const TLeverageChangeRequest& request) {
  bool changed = false;
  const auto add = [&](double leverage, int32_t hedgeID) {
    if (leverage != kNoLeverage) changed |= account.AddLeverage(request.AssetID, leverage, hedgeID);
  };
  if (request.pmPosition != TPositionMode{}) {
    add(request.dLeverBuy, 1);
    add(request.dLeverSell, 2);
  } else {
    changed |= account.AddLeverage(request.AssetID, request.dLeverBuy, 0);
  }
  const TPositionMode mode = account.GetModeTickerConfig(request.AssetID, 0).pmPositionMode;
  return account.AddPositionTickerConfig(request.AssetID, request.mtMargin, mode, false) || changed;
}

bool IsRefused(TOrderEventStatus result) {
  return result == TOrderEventStatus::RejectedBroker || result == TOrderEventStatus::MarginTypeChangeRejected;
}

}  // namespace

// Applies what waits of one kind. `apply` gets the broker, the account and the record; an account that is not
// known is told to the log and the statistics.
template <class Queue, class IdsOf, class Apply>
void TRoteamentoManager::ProcessBackOfficeQueue(Queue& queue, std::string_view strName, IdsOf&& idsOf,
                                                Apply&& apply) {
  const std::string where = "TRoteamentoManager." + std::string(strName) + " : Error=";
  ApplyWaiting(queue, queue.GetCount(), 0, where, [&](auto record) {
    const auto [brokerID, accountID] = idsOf(record);
    if (brokerID == TBrokerID::None) return;
    TCorretora& broker = *GetCorretoraByID(brokerID, true);
    if (TRoteamentoAccount* const account = FindReported(broker, accountID, strName))
      apply(broker, *account, record);
  });
}

void TRoteamentoManager::ProcessBackOfficeAccountDesc() {
  ProcessBackOfficeQueue(
      m_Queues->BackOfficeAccDesc, "ProcessBackOfficeAccountDesc",
      [](const auto& job) { return std::pair(job.first, job.second.strAccountID); },
      [this](TCorretora& broker, TRoteamentoAccount& account, const auto& job) {
        if (account.UpdateBackOfficeDefinition(job.second))
          m_Subscribers.NotifyAccountInfoChange(broker, account);
      });
}

void TRoteamentoManager::ProcessBackOfficeAccountLeverages() {
  ProcessBackOfficeQueue(
      m_Queues->BackOfficeAccLeverage, "ProcessBackOfficeAccountLeverages",
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [this](TCorretora& broker, TRoteamentoAccount& account, const auto& leverages) {
        if (account.UpdateBackOfficeLeverages(leverages)) m_Subscribers.NotifyPositionChange(broker, account);
      });
}

void TRoteamentoManager::ProcessBackOfficeAccountExposure() {
  ProcessBackOfficeQueue(
      m_Queues->BackOfficeAccExposure, "ProcessBackOfficeAccountExposure",
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [this](TCorretora& broker, TRoteamentoAccount& account, const TAccountExposure& exposure) {
        if (exposure.UtilizationType == 0) {
          account.UpdateAccountCredit(exposure);
        } else if (exposure.UtilizationType == 1) {
          account.UpdateAccountMargin(exposure);
        } else {
          TExceptionObject::SilentException(
              this,
              RecordText("TRoteamentoManager.ProcessBackOfficeAccountExposure : Error=Account Utilization "
                         "Unknown:  BrokerID=",
                         exposure.nBrokerID, " Account=", exposure.strAccountID));
        }
        m_Subscribers.NotifyCindralExposureChange(broker, account);
      });
}

void TRoteamentoManager::ProcessBackOfficeCindralExtrato() {
  ProcessBackOfficeQueue(
      m_Queues->CindralExtrato, "ProcessBackOfficeCindralExtrato",
      [](const auto& list) {
        return list.empty() ? std::pair(TBrokerID::None, std::string())
                            : std::pair(list[0].nBrokerID, list[0].strAccount);
      },
      [this](TCorretora& broker, TRoteamentoAccount& account, auto& list) {
        account.UpdateCindralExtrato(std::move(list));
        m_Subscribers.NotifyAccountInfoChange(broker, account);
      });
}

void TRoteamentoManager::ProcessBackOfficeTags() {
  ProcessBackOfficeQueue(
      m_Queues->BackOfficeGeneric, "ProcessBackOfficeTags",
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [this](TCorretora& broker, TRoteamentoAccount& account, const auto& tags) {
        account.UpdateAccountBackOfficeTags(tags);
        m_Subscribers.NotifyAccountInfoChange(broker, account);
      });
}

// Balances may come before their account: the last one waits.
void TRoteamentoManager::ProcessBackOfficeBalanceReturn() {
  constexpr int64_t kLeast = 500;
  auto& queue = m_Queues->BackOfficeReturn;
  const int64_t budget = std::max(Round(static_cast<double>(queue.GetCount()) / 2), kLeast) + 1;
  ApplyWaiting(
      queue, static_cast<size_t>(budget), 0,
      "TRoteamentoManager.ProcessBackOfficeBalanceReturn : Error=", [this](KrellBalanceReturnMsgRec message) {
        if (ApplyBalance(message)) return;
        LogError(
            RecordText("TRoteamentoManager.ProcessBackOfficeBalanceReturn : AccountNotFound "
                       "AddingToPending : BrokerID=",
                       message.nBrokerID, " Conta=", message.Balance.strClientCode,
                       " Pending=", m_dctPendingFinancialBalance.size()));
        auto key = std::pair(message.nBrokerID, message.Balance.strClientCode);
        m_dctPendingFinancialBalance.insert_or_assign(std::move(key), std::move(message));
      });
}

bool TRoteamentoManager::ApplyBalance(const KrellBalanceReturnMsgRec& message) {
  const KrellBalanceReturnRec& b = message.Balance;
  TCorretora& broker = *GetCorretoraByID(message.nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(b.strClientCode);
  if (!account) return false;
  account->UpdateAccountBalance(b);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessBackOfficeBalanceReturn : BrokerID=",
                           broker.CorretoraID(), " Conta=", account->AccountID()) +
                Format(" Available=%.2n Total=%.2n ProjD1=%.2n ProjD2=%.2n ProjD3=%.2n MessageID=%d "
                       "RendaFixaTotalBruto=%.2n "
                       "RendaFixaTotalLiquido=%.2n RendaFixaDiariaBruto=%.2n RendaFixaDiariaLiquida=%.2n",
                       b.curAvailable, b.curTotal, b.curProj_D1, b.curProj_D2, b.curProj_D3, b.nMessageID,
                       b.curRendaFixaTotalBruto, b.curRendaFixaTotalLiquido, b.curRendaFixaDiariaBruto,
                       b.curRendaFixaDiariaLiquido));
  m_Subscribers.NotifyFinancialBalance(broker, *account, b);
  return true;
}

// Results, modes and descriptions

void TRoteamentoManager::ProcessBackOfficeMsgResult(TBrokerID nBrokerID,
                                                    const KrellBackOfficeMsgResultRec& result) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  TRoteamentoAccount* account = broker.GetAccountByID(result.strAccountID);
  auto& requests = broker.LeverageRequests();
  const auto request = requests.find(static_cast<int32_t>(IdValue(result.nMessageID)));
  if (request == requests.end()) {
    m_Subscribers.NotifyBackOfficeMsgResult(broker, account, result);
  } else if (result.ResultCode == TOrderEventStatus::Accepted) {
    if (!account) account = broker.GetAccountByID(request->second.strAccountID);
    if (account && ApplyLeverageChange(*account, request->second))
      m_Subscribers.NotifyPositionChange(broker, *account);
    requests.erase(request);
  } else if (result.ResultCode == TOrderEventStatus::NeedUpdateFromServer) {
    const TLeverageChangeRequest& r = request->second;
    broker.SendAccountPositionConfigRequest(r.strAccountID, r.AssetID.nBolsa, r.AssetID.strTicker);
  } else if (IsRefused(result.ResultCode)) {
    CallKrellResultCallback(result.strMessage);
  }
  LogRotOptional(RecordText("TRoteamentoManager.ProcessBackOfficeMsgResult : BrokerID=", nBrokerID,
                            " Conta=", account ? account->AccountID() : result.strAccountID, " Code=",
                            OrderEventStatusToString(result.ResultCode), " MessageID=", result.nMessageID));
}

void TRoteamentoManager::ProcessBackOfficeDesc(TBrokerID nBrokerID, const BackOfficeDesc& description) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  if (broker.UpdateBackOfficeDefinition(description)) m_Subscribers.NotifyBrokerChanged(broker);
  UpdateShowBackoffice();
}

void TRoteamentoManager::ProcessAddPositionMode(TBrokerID, const TPositionModeRequest& mode) {
  if (mode.ResultCode != TOrderEventStatus::Accepted) return CallKrellResultCallback(mode.strMessage);
  UpdatePositionConfig(mode, "ProcessAddPositionMode", &TRoteamentoAccount::UpdateBackOfficePositionMode);
}

void TRoteamentoManager::ProcessAddAccountConfig(TBrokerID, const TPositionAccoutConfig& config) {
  if (config.ResultCode != TOrderEventStatus::Accepted) return;
  UpdatePositionConfig(config, "ProcessAddAccountConfig", &TRoteamentoAccount::UpdateBackOfficeAccountConfig);
}

template <class Record, class Update>
void TRoteamentoManager::UpdatePositionConfig(const Record& record, std::string_view strName, Update update) {
  TCorretora& broker = *GetCorretoraByID(record.nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(record.strAccountID);
  if (!account) {
    return LogError(RecordText("TRoteamentoManager.", strName, " : AccountNotFound : BrokerID=",
                               record.nBrokerID, " Conta=", record.strAccountID));
  }
  if ((account->*update)(record)) m_Subscribers.NotifyPositionChange(broker, *account);
}

// Documents. Nothing is kept of them: they go to whoever shows them.

template <class Document, class Notify>
void TRoteamentoManager::TellDocument(const Document& document, std::string_view strName,
                                      const std::string& strWhat, Notify notify) {
  TCorretora& broker = *GetCorretoraByID(document.nBrokerID, true);
  TRoteamentoAccount* const account = FindReported(broker, document.strAccountID, strName);
  if (!account) return;
  (m_Subscribers.*notify)(broker, *account, document);
  LogRoteamento(RecordText("TRoteamentoManager.", strName, " : BrokerID=", broker.CorretoraID(),
                           " Conta=", account->AccountID(), strWhat, " MessageID=", document.nMessageID));
}

void TRoteamentoManager::ProcessBackOfficeNotasListReturn(TBrokerID, const KrellNotasListReturnRec& list) {
  TellDocument(list, "ProcessBackOfficeNotasListReturn", {}, &TRoutingSubscribers::NotifyNotasList);
}

// Once for each market.
void TRoteamentoManager::ProcessBackOfficeNotasReturn(TBrokerID, KrellNotasReturnRec notas) {
  const auto tell = [&](const auto& list, char exchange) {
    if (!list) return;
    notas.nBolsa = static_cast<uint8_t>(exchange);
    notas.dtDate = list->empty() ? 0 : list->front().dtDate;
    TellDocument(notas, "ProcessBackOfficeNotasReturn",
                 RecordText(" Bolsa=", exchange, " Data=", DateTimeToStr(notas.dtDate)),
                 &TRoutingSubscribers::NotifyNotaCorretagem);
  };
  tell(notas.lstBMFNotas, 'F');
  tell(notas.lstBovespaNotas, 'B');
  if (!notas.lstBMFNotas && !notas.lstBovespaNotas)
    TellDocument(notas, "ProcessBackOfficeNotasReturn", " ERROR", &TRoutingSubscribers::NotifyNotaCorretagem);
}

void TRoteamentoManager::ProcessBackOfficeExtratoCCReturn(TBrokerID, const KrellExtratoCCReturnRec& extrato) {
  TellDocument(extrato, "ProcessBackOfficeExtratoCCReturn", " Data=" + DateTimeToStr(extrato.dtDateStart),
               &TRoutingSubscribers::NotifyExtratoCC);
}

void TRoteamentoManager::ProcessBackOfficeProventosReturn(TBrokerID,
                                                          const KrellProventosReturnRec& proventos) {
  TellDocument(proventos, "ProcessBackOfficeProventosReturn", {}, &TRoutingSubscribers::NotifyProventos);
}

void TRoteamentoManager::ProcessBackOfficeCorretagemReturn(TBrokerID nBrokerID,
                                                           const KrellCorretagemReturnRec& report) {
  m_Subscribers.NotifyRelCorretagem(*GetCorretoraByID(nBrokerID, true), report);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessBackOfficeCorretagemReturn : BrokerID=", nBrokerID,
                           " MessageID=", report.nMessageID));
}

}  // namespace kestro
