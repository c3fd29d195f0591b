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
#include "routing/manager/ManagerMessages.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

// Applies what the back office reports of accounts and brokers, reached through the table of
// window messages that BackOfficeMessages gives out. Some messages only wake up a handler, which
// empties its queue through ProcessQueue; others bring their report along. A handler typically
// finds the broker and the account, lets the account take over the record, and tells the
// subscribers. Documents are passed on and not kept. Balances have a path of their own, in which
// one without an account waits until ProcessPendingList tries ApplyBalance again.
constexpr double kNoLeverage = -1;

// The result of a change of leverage or margin type, which the account takes over once it was accepted.
bool ApplyLeverageChange(TRoteamentoAccount& account, const TLeverageChangeRequest& request) {
  bool changed = false;
  const auto add = [&](double leverage, int32_t hedgeID) {
    // A side whose leverage is -1 is skipped. With |= the call is made for each other side,
    // whether or not a change is already known.
    if (leverage != kNoLeverage) changed |= account.AddLeverage(request.AssetID, leverage, hedgeID);
  };
  // With a position mode set, each side has its own leverage: 1 is the buy side, 2 the sell side.
  // A request with 10 for buying and -1 for selling thus changes only side 1. Without a mode there
  // is a single leverage, kept under 0 and taken from the buy field.
  if (request.pmPosition != TPositionMode{}) {
    add(request.dLeverBuy, 1);
    add(request.dLeverSell, 2);
  } else {
    changed |= account.AddLeverage(request.AssetID, request.dLeverBuy, 0);
  }
  // The request's margin type goes in together with the mode that the account already has, so that
  // the mode is kept.
  const TPositionMode mode = account.GetModeTickerConfig(request.AssetID, 0).pmPositionMode;
  // Stands before `changed` in the ||, so that the margin type is taken over even if a leverage
  // has changed already.
  return account.AddPositionTickerConfig(request.AssetID, request.mtMargin, mode, false) || changed;
}

bool IsRefused(TOrderEventStatus result) {
  return result == TOrderEventStatus::RejectedBroker || result == TOrderEventStatus::MarginTypeChangeRejected;
}

// How the logs say that the account of a queued report is not known.
struct TQueueText {
  // The handler's name, used in the log of a missing account and in the report after the loop.
  std::string_view strName;
  std::string_view strAccount = " Conta=", strEnd = {};
  // An empty text leaves that id out of the report, and with both empty there is nothing to add
  // for the queue.
  std::string_view strMissing = " AccountID", strMissingBroker = {};  // in the report behind the last one
};

// Applies what waits of one kind. `apply` gets the broker, the account and the record.
template <class Queue, class IdsOf, class Apply>
void ProcessQueue(TRoteamentoManager& manager, Queue& queue, const TQueueText& text, IdsOf&& idsOf,
                  Apply&& apply) {
  const std::string where = RecordText("TRoteamentoManager.", text.strName, " : Error=");
  std::string missing;
  // The limit is the number of records waiting when the call begins, so new arrivals do not
  // prolong the run. Each record comes by value, and `apply` may move out of it.
  ApplyWaiting(queue, queue.GetCount(), 0, where, [&](auto record) {
    const auto [brokerID, accountID] = idsOf(record);
    // No broker means that there is nothing to apply. An empty statement is passed over this way.
    if (brokerID == TBrokerID::None) return;
    TCorretora& broker = *manager.GetCorretoraByID(brokerID, true);
    // The broker is asked for in any case, but the account has to exist: a record without one is
    // not parked here, only reported.
    if (TRoteamentoAccount* const account = manager.FindReported(
            broker, accountID, text.strName, kQueuedNotFound, {text.strAccount, accountID, text.strEnd})) {
      return apply(broker, *account, record);
    }
    // The ids are gathered over the whole queue and reported once after the loop, instead of one
    // report for each record.
    if (!text.strMissing.empty()) missing += RecordText(text.strMissing, accountID);
    if (!text.strMissingBroker.empty()) missing += RecordText(text.strMissingBroker, brokerID);
  });
  ReportMissing(&manager, where, missing);
}

void ProcessBackOfficeAccountDesc(TRoteamentoManager& manager) {
  ProcessQueue(
      manager, manager.Queues().BackOfficeAccDesc, {"ProcessBackOfficeAccountDesc"},
      [](const auto& job) { return std::pair(job.first, job.second.strAccountID); },
      [&](TCorretora& broker, TRoteamentoAccount& account, const auto& job) {
        // Subscribers are told only if the description differed from what the account had.
        if (account.UpdateBackOfficeDefinition(job.second))
          manager.Subscribers().NotifyAccountInfoChange(broker, account);
      });
}

void ProcessBackOfficeAccountLeverages(TRoteamentoManager& manager) {
  ProcessQueue(
      manager, manager.Queues().BackOfficeAccLeverage,
      {.strName = "ProcessBackOfficeAccountLeverages",
       .strMissing = " AccountID=",
       .strMissingBroker = " BrokerID="},
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [&](TCorretora& broker, TRoteamentoAccount& account, const auto& leverages) {
        // Leverages belong to the positions, so a change is told as a change of position.
        if (account.UpdateBackOfficeLeverages(leverages))
          manager.Subscribers().NotifyPositionChange(broker, account);
      });
}

void ProcessBackOfficeAccountExposure(TRoteamentoManager& manager) {
  ProcessQueue(
      manager, manager.Queues().BackOfficeAccExposure, {"ProcessBackOfficeAccountExposure", " Account="},
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [&](TCorretora& broker, TRoteamentoAccount& account, const TAccountExposure& exposure) {
        // Type 0 updates the credit and type 1 the margin. Any other type is reported as an error
        // and leaves the account as it is.
        if (exposure.UtilizationType == 0) {
          account.UpdateAccountCredit(exposure);
        } else if (exposure.UtilizationType == 1) {
          account.UpdateAccountMargin(exposure);
        } else {
          TExceptionObject::SilentException(
              &manager,
              RecordText("TRoteamentoManager.ProcessBackOfficeAccountExposure : Error=Account Utilization "
                         "Unknown:  BrokerID=",
                         exposure.nBrokerID, " Account=", exposure.strAccountID));
        }
        manager.Subscribers().NotifyCindralExposureChange(broker, account);
      });
}

void ProcessBackOfficeCindralExtrato(TRoteamentoManager& manager) {
  // One record is a whole statement, and its first line tells broker and account for all of it.
  // With strMissing empty, an unknown account is left out of the report after the loop.
  ProcessQueue(
      manager, manager.Queues().CindralExtrato,
      {.strName = "ProcessBackOfficeCindralExtrato", .strEnd = " CorretoraIsNil=False", .strMissing = {}},
      [](const auto& list) {
        return list.empty() ? std::pair(TBrokerID::None, std::string())
                            : std::pair(list[0].nBrokerID, list[0].strAccount);
      },
      [&](TCorretora& broker, TRoteamentoAccount& account, auto& list) {
        // The list is moved into the account, so the record must not be used after this.
        account.UpdateCindralExtrato(std::move(list));
        manager.Subscribers().NotifyAccountInfoChange(broker, account);
      });
}

void ProcessBackOfficeTags(TRoteamentoManager& manager) {
  ProcessQueue(
      manager, manager.Queues().BackOfficeGeneric, {"ProcessBackOfficeTags", " Account="},
      [](const auto& record) { return std::pair(record.nBrokerID, record.strAccountID); },
      [&](TCorretora& broker, TRoteamentoAccount& account, const auto& tags) {
        // Gives no word on whether something changed, so subscribers hear of each record.
        account.UpdateAccountBackOfficeTags(tags);
        manager.Subscribers().NotifyAccountInfoChange(broker, account);
      });
}

// Results, modes and descriptions

void ProcessBackOfficeMsgResult(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                const KrellBackOfficeMsgResultRec& result) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  TRoteamentoAccount* account = broker.GetAccountByID(result.strAccountID);
  auto& requests = broker.LeverageRequests();
  // Requests for leverage or margin type wait at the broker under their message id. A result with
  // another id belongs to something else and goes to the subscribers.
  const auto request = requests.find(static_cast<int32_t>(IdValue(result.nMessageID)));
  const bool isAwaited = request != requests.end();
  // If the result does not name a known account, the one from the request is taken. It can still
  // be null after this, so each use below checks it.
  if (isAwaited && !account) account = broker.GetAccountByID(request->second.strAccountID);
  if (!isAwaited) {
    // The account may be null here, and subscribers have to expect that.
    manager.Subscribers().NotifyBackOfficeMsgResult(broker, account, result);
  } else if (result.ResultCode == TOrderEventStatus::Accepted) {
    // Only now, once accepted, does the account take over what was asked for.
    if (account && ApplyLeverageChange(*account, request->second))
      manager.Subscribers().NotifyPositionChange(broker, *account);
    // Comes last, as it destroys the request that was read just above. An accepted request is done
    // with, even if its account is not known.
    requests.erase(request);
  } else if (result.ResultCode == TOrderEventStatus::NeedUpdateFromServer) {
    // Not an answer yet: the account is asked for its configuration of this asset, and the request
    // goes on waiting.
    if (account) account->AccountPositionConfig(request->second.AssetID, true);
  } else if (IsRefused(result.ResultCode)) {
    // The account was never changed, so there is nothing to take back; the host just gets the
    // message.
    manager.CallKrellResultCallback(result.strMessage);
  }
  LogRotOptional(RecordText("TRoteamentoManager.ProcessBackOfficeMsgResult : BrokerID=", nBrokerID,
                            " Conta=", account ? account->AccountID() : result.strAccountID, " Code=",
                            OrderEventStatusToString(result.ResultCode), " MessageID=", result.nMessageID));
}

void ProcessBackOfficeDesc(TRoteamentoManager& manager, TBrokerID nBrokerID,
                           const BackOfficeDesc& description) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  if (broker.UpdateBackOfficeDefinition(description)) manager.Subscribers().NotifyBrokerChanged(broker);
  // Runs whether or not the description was new, unlike the notice to subscribers.
  manager.UpdateShowBackoffice();
}

// Shared by position modes and account configurations. `update` is the member of the account that
// takes the record and returns whether it changed anything; only then are subscribers told.
template <class Record, class Update>
void UpdatePositionConfig(TRoteamentoManager& manager, const Record& record, std::string_view strName,
                          Update update) {
  // The broker is taken from the record itself, which is why the handlers below leave their broker
  // parameter unnamed.
  TCorretora& broker = *manager.GetCorretoraByID(record.nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(record.strAccountID);
  if (!account) {
    return LogError(RecordText("TRoteamentoManager.", strName, " : AccountNotFound : BrokerID=",
                               record.nBrokerID, " Conta=", record.strAccountID));
  }
  if ((account->*update)(record)) manager.Subscribers().NotifyPositionChange(broker, *account);
}

void ProcessAddPositionMode(TRoteamentoManager& manager, TBrokerID, const TPositionModeRequest& mode) {
  // A refusal goes to the host as a message, and the account is left untouched.
  if (mode.ResultCode != TOrderEventStatus::Accepted) return manager.CallKrellResultCallback(mode.strMessage);
  UpdatePositionConfig(manager, mode, "ProcessAddPositionMode",
                       &TRoteamentoAccount::UpdateBackOfficePositionMode);
}

void ProcessAddAccountConfig(TRoteamentoManager& manager, TBrokerID, const TPositionAccoutConfig& config) {
  // Unlike a refused position mode, a refused configuration ends here without a word to the host.
  if (config.ResultCode != TOrderEventStatus::Accepted) return;
  UpdatePositionConfig(manager, config, "ProcessAddAccountConfig",
                       &TRoteamentoAccount::UpdateBackOfficeAccountConfig);
}

// Documents. Nothing is kept of them: they go to whoever shows them.

template <class Document, class Notify>
void TellDocument(TRoteamentoManager& manager, const Document& document, std::string_view strName,
                  const std::string& strWhat, Notify notify) {
  // The broker and account come from the document. `notify` is the subscribers' method for this
  // kind of document, and strWhat is added to the log only.
  TCorretora& broker = *manager.GetCorretoraByID(document.nBrokerID, true);
  TRoteamentoAccount* const account = manager.FindReported(broker, document.strAccountID, strName);
  // Without an account nobody is told. FindReported gets the handler's name for its report.
  if (!account) return;
  (manager.Subscribers().*notify)(broker, *account, document);
  LogRoteamento(RecordText("TRoteamentoManager.", strName, " : BrokerID=", broker.CorretoraID(),
                           " Conta=", account->AccountID(), strWhat, " MessageID=", document.nMessageID));
}

void ProcessBackOfficeNotasListReturn(TRoteamentoManager& manager, TBrokerID,
                                      const KrellNotasListReturnRec& list) {
  TellDocument(manager, list, "ProcessBackOfficeNotasListReturn", {}, &TRoutingSubscribers::NotifyNotasList);
}

// Once for each market.
void ProcessBackOfficeNotasReturn(TRoteamentoManager& manager, TBrokerID, KrellNotasReturnRec notas) {
  // Tells the notes of one market. `notas` is this handler's own copy, and its market and date are
  // rewritten before each call.
  const auto tell = [&](const auto& list, char exchange) {
    // A market that is not part of the answer is skipped. One with an empty list is still told, so
    // that it can be shown as having no notes.
    if (!list) return;
    notas.nBolsa = static_cast<uint8_t>(exchange);
    // The first note gives the date for the whole list, and 0 stands for a list without notes.
    notas.dtDate = list->empty() ? 0 : list->front().dtDate;
    TellDocument(manager, notas, "ProcessBackOfficeNotasReturn",
                 RecordText(" Bolsa=", exchange, " Data=", DateTimeToStr(notas.dtDate)),
                 &TRoutingSubscribers::NotifyNotaCorretagem);
  };
  // If both markets are present, subscribers get the document twice, first marked 'F' and then
  // 'B'. With only the first list present there is one call.
  tell(notas.lstBMFNotas, 'F');
  tell(notas.lstBovespaNotas, 'B');
  // With neither list the document is still passed on once, its market and date as they came, and
  // the log line is marked as an error.
  if (!notas.lstBMFNotas && !notas.lstBovespaNotas)
    TellDocument(manager, notas, "ProcessBackOfficeNotasReturn", " ERROR",
                 &TRoutingSubscribers::NotifyNotaCorretagem);
}

void ProcessBackOfficeExtratoCCReturn(TRoteamentoManager& manager, TBrokerID,
                                      const KrellExtratoCCReturnRec& extrato) {
  // The start date of the statement goes into the log, to tell apart several statements of one
  // account.
  TellDocument(manager, extrato, "ProcessBackOfficeExtratoCCReturn",
               " Data=" + DateTimeToStr(extrato.dtDateStart), &TRoutingSubscribers::NotifyExtratoCC);
}

void ProcessBackOfficeProventosReturn(TRoteamentoManager& manager, TBrokerID,
                                      const KrellProventosReturnRec& proventos) {
  TellDocument(manager, proventos, "ProcessBackOfficeProventosReturn", {},
               &TRoutingSubscribers::NotifyProventos);
}

void ProcessBackOfficeCorretagemReturn(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                       const KrellCorretagemReturnRec& report) {
  // This report is about a broker and not about an account, so it does not go through
  // TellDocument, which would look for one.
  manager.Subscribers().NotifyRelCorretagem(*manager.GetCorretoraByID(nBrokerID, true), report);
  LogRoteamento(RecordText("TRoteamentoManager.ProcessBackOfficeCorretagemReturn : BrokerID=", nBrokerID,
                           " MessageID=", report.nMessageID));
}

}  // namespace

std::span<const TManagerMessage> BackOfficeMessages() {
  // Static, because the span that is returned points into it. WakeUp entries name handlers that
  // take the manager alone; ReportTo entries name those that also take a broker's id and a record.
  static constexpr TManagerMessage kMessages[] = {
      WakeUp<WM_KRELL_BACKOFFICE_ACCCOUNT_DESC, ProcessBackOfficeAccountDesc>(),
      WakeUp<WM_KRELL_BACKOFFICE_ACCCOUNT_LEVERAGE, ProcessBackOfficeAccountLeverages>(),
      WakeUp<WM_KRELL_BACKOFFICE_ACCOUNT_EXPOSURE, ProcessBackOfficeAccountExposure>(),
      WakeUp<WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO, ProcessBackOfficeCindralExtrato>(),
      WakeUp<WM_KRELL_BACKOFFICE_TAGS, ProcessBackOfficeTags>(),
      ReportTo<WM_KRELL_BACKOFFICE_MESSAGE_RESULT, ProcessBackOfficeMsgResult>(),
      ReportTo<WM_KRELL_BACKOFFICE_DESC, ProcessBackOfficeDesc>(),
      ReportTo<WM_KRELL_BACKOFFICE_POSITION_MODE_RETURN, ProcessAddPositionMode, TPositionModeRequest>(),
      ReportTo<WM_KRELL_BACKOFFICE_ACCOUNT_CONFIG_RETURN, ProcessAddAccountConfig, TPositionAccoutConfig>(),
      ReportTo<WM_KRELL_BACKOFFICE_NOTAS_LIST_RETURN, ProcessBackOfficeNotasListReturn>(),
      ReportTo<WM_KRELL_BACKOFFICE_NOTAS_RETURN, ProcessBackOfficeNotasReturn>(),
      ReportTo<WM_KRELL_BACKOFFICE_EXTRATO_CC_RETURN, ProcessBackOfficeExtratoCCReturn>(),
      ReportTo<WM_KRELL_BACKOFFICE_PROVENTOS_RETURN, ProcessBackOfficeProventosReturn>(),
      ReportTo<WM_KRELL_BACKOFFICE_CORRETAGEM_RETURN, ProcessBackOfficeCorretagemReturn>(),
  };
  return kMessages;
}

// Balances may come before their account: the last one waits.
void TRoteamentoManager::ProcessBackOfficeBalanceReturn() {
  // The least number of balances for one run, so that a short queue is emptied in one go.
  constexpr int64_t kLeast = 500;
  auto& queue = m_Queues->BackOfficeReturn;
  // Half of what waits, but at least 500, and one more. With 1,200 waiting the limit is 601, with
  // 300 it is 501 and so covers them all.
  const int64_t budget = std::max(Round(static_cast<double>(queue.GetCount()) / 2), kLeast) + 1;
  ApplyWaiting(
      queue, static_cast<size_t>(budget), 0,
      "TRoteamentoManager.ProcessBackOfficeBalanceReturn : Error=", [this](KrellBalanceReturnMsgRec message) {
        // False means that the account is not known yet. The balance is then logged and parked
        // below.
        if (ApplyBalance(message)) return;
        // The number of pending balances is logged before this one is added.
        LogError(
            RecordText("TRoteamentoManager.ProcessBackOfficeBalanceReturn : AccountNotFound "
                       "AddingToPending : BrokerID=",
                       message.nBrokerID, " Conta=", message.Balance.strClientCode,
                       " Pending=", m_dctPendingFinancialBalance.size()));
        // Made in a step of its own, since the message is moved from in the next one, and its
        // client code must be copied before that.
        auto key = std::pair(message.nBrokerID, message.Balance.strClientCode);
        // Replaces a balance that already waits for the same account, so the newest one is
        // applied. ProcessPendingList takes it from here.
        m_dctPendingFinancialBalance.insert_or_assign(std::move(key), std::move(message));
      });
}

// Called for fresh balances and for parked ones. The result tells the caller whether to park the
// balance or let it go.
bool TRoteamentoManager::ApplyBalance(const KrellBalanceReturnMsgRec& message) {
  const KrellBalanceReturnRec& b = message.Balance;
  TCorretora& broker = *GetCorretoraByID(message.nBrokerID, true);
  TRoteamentoAccount* const account = broker.GetAccountByID(b.strClientCode);
  // Comes before any change or notice, so the same message can be tried again later without having
  // left a trace.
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
  // Told after the account has taken the balance over, so subscribers who read the account see the
  // new values. The record itself goes along too.
  m_Subscribers.NotifyFinancialBalance(broker, *account, b);
  return true;
}

}  // namespace kestro
