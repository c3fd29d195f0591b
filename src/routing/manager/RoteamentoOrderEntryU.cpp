// New orders, changes and cancellations on their way to the broker, and the questions that the server asks
// about them. Hosts call these on their own threads, under the routing lock.
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/KestroAPIPersistent.h"
#include "records/RecordText.h"
#include "records/WalletCodes.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/KrellReports.h"
#include "routing/manager/ManagerParts.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

constexpr std::string_view kIntercepted =
    "###QUILLSET-INTERCEPTED###";  // failed, and nobody is to hear of it

std::string BrokerText(const TCorretora* broker, TBrokerID id, std::string_view strAccountID) {
  return RecordText("Corretora=", broker ? broker->Nome() : std::string(), " BrokerID=", id,
                    " Conta=", strAccountID);
}

template <class... Parts>
void LogConfirmed(std::string_view operation, TOrderSourceType source, bool isConfirmed,
                  const Parts&... parts) {
  LogRoteamento(RecordText("TRoteamentoManager.", operation, " : Origem=", OrderSourceTypeToString(source),
                           " Janela= ConfirmForm=False Confirmed=", isConfirmed, parts...));
}

// An order at the market's price is held against the last close, as far as there is one, and one for an
// amount of money gets its quantity.
bool ValidateMarketValue(SendOrderRec& order, std::string& strMessage) {
  if (order.TipoOrdem != TKrellOrderType::Market || !order.AssetID.IsCryptoExchange()) return true;
  const TTradedAsset* const asset = FindTradedAsset(order.AssetID);
  const double close = asset ? asset->Quote().GetClose() : 0;
  if (close != 0 && !ValidateTotalValueOrder(strMessage, close, order.nQtd, order.AssetID, TBrokerID::None)) {
    return false;
  }
  if (order.bIsFinancial) order.nQtd = GetOrderTotalValue(order);
  return true;
}

}  // namespace

std::string FollowerWalletText(TWalletType type) {
  return ManagerText(type == TWalletType::FollowerMAM ? "ErrorFollowWalletLink" : "ErrorFollowWallet");
}

void TRoteamentoManager::SetConnectorRoutingError(std::string_view strText) {
  TKestroAPIPersistent::SetLastRoutingError(strText);
  CallKrellResultCallback(strText);
}

void TRoteamentoManager::KeepPassword(const TSecretText& strPassword) {
  if (!strPassword.empty()) SetPassword(strPassword);
}

void TRoteamentoManager::TellMissingStrategy() {
  SetConnectorRoutingError(TTranslator::Translate("SpecialOrderManagerU", "CantFindStrategy"));
}

void TRoteamentoManager::SetStrategyStopOrderType(StrategyDefinitionRec& Strategy, const TAccountDescription&,
                                                  const TAssetIdentifier&) const {
  for (StrategyOrderRule& rule : Strategy.lstLossRules) {
    rule.OrderType = GetStopOrderType();
    if (rule.OrderType == TKrellOrderType::Stop) rule.dStopOffset = 0;
  }
}

TRoteamentoOrder* TRoteamentoManager::SendOrder(SendOrderRec soOrderRec) {
  const int64_t start = HighResNowNs();
  const size_t digest = soOrderRec.strPassword.Reveal().size();
  if (digest != 32 && digest != 0) {
    TExceptionObject::SilentException(
        this, "TRoteamentoManager.SendOrder : Password not in MD5: " + std::to_string(digest));
  }
  soOrderRec.ClientDefinition = StrategyOf(soOrderRec);
  const bool isStrategyMissing = !soOrderRec.ClientDefinition && !soOrderRec.strEntyExitStrategy.empty();
  if (soOrderRec.AssetID.IsCrypto()) {
    if (IsStopOrder(soOrderRec.TipoOrdem)) soOrderRec.TipoOrdem = GetStopOrderType();
    if (soOrderRec.ClientDefinition)
      SetStrategyStopOrderType(*soOrderRec.ClientDefinition, soOrderRec.AccDesc, soOrderRec.AssetID);
  }
  TRotConfigManager* const settings = g_RotConfigManager;

  TCorretora* const broker = GetCorretoraByID(soOrderRec.AccDesc.nCorretoraID);
  TWalletType wallet{};
  const bool isRestricted = IsRestrictedWalletAccount(soOrderRec.AccDesc, wallet);
  std::string text;
  const bool isWalletRight = ValidateWalletAsset(soOrderRec.AccDesc, soOrderRec.AssetID, text);
  TRoteamentoOrder* order = nullptr;
  if (!broker) {
    text = ManagerText("ErrorCantComplete");
  } else if (soOrderRec.nQtd <= 0) {
    text = ManagerText("QtdInvalid");
  } else if (isRestricted) {
    text = FollowerWalletText(wallet);
  } else if (isWalletRight) {
    text.clear();
    if (soOrderRec.strPassword.empty()) {
      text = ManagerText("PasswordMustNotBeEmpty");
    } else if (ValidateMarketValue(soOrderRec, text)) {
      if (soOrderRec.nQtd > 0) {
        order = broker->SendOrder(soOrderRec, text);
      } else {
        text = ManagerText("ErrorCantComplete");  // for that money there is nothing to be had
      }
    }
    if (order) m_bShowLoginMessage = true;
    if (order && isStrategyMissing) TellMissingStrategy();
    KeepPassword(soOrderRec.strPassword);
    if (settings) {
      settings->OperationSummary().UpdateOperationSummary(soOrderRec.AssetID, soOrderRec.nQtd,
                                                          soOrderRec.bifValidade, soOrderRec.AccDesc);
    }
    if (!order && soOrderRec.nMaxFloor < 0) text = ManagerText("MaxFloorInvalid");
    if (text == kIntercepted) text.clear();
  }
  if (settings) {
    LogConfirmed("ConfirmSendOrderWitParam", soOrderRec.ostOrderSource, true,
                 " UseGraphicAutoStop=", settings->GetBool("UseGraphicAutoStop"),
                 " GraphicAutoStopByBook=", settings->GetBool("GraphicAutoStopByBook"),
                 " GraphicAutoStopLevels=", settings->GetInteger("GraphicAutoStopLevels"));
  }

  if (!order) {
    ReportRefusal(text);
    LogRoteamento(RecordText(
        "TRoteamentoManager.SendOrder : ",
        BrokerText(broker, soOrderRec.AccDesc.nCorretoraID, soOrderRec.AccDesc.strAccountID),
        " ClOrdID= Origem=", OrderSourceTypeToString(soOrderRec.ostOrderSource),
        " Ticker=", soOrderRec.AssetID.ToString(), " HedgeID=", soOrderRec.nHedgeID,
        " Preco=", Format("%.4n", soOrderRec.dPrice), " Qtd=", soOrderRec.nQtd,
        " MaxFloor=", soOrderRec.nMaxFloor, " Validade=", GetValidityText(soOrderRec.bifValidade),
        " DataValidade=", DateTimeToStr(soOrderRec.dtValidityDate), " Tipo=",
        KrellOrderTypeToString(soOrderRec.TipoOrdem), " Lado=", KrellOrderSideToString(soOrderRec.Side),
        " StopPrice=", Format("%.4n", soOrderRec.dStopPrice), " Estrategia=",
        GetPositionKindText(soOrderRec.Strategy), " Janela= CallID=", soOrderRec.nCallID, " ERROR=", text));
  }
  LogPerformance("TRoteamentoManager.SendOrder : PassForm=" + BoolToText(digest == 0), HighResNowNs() - start,
                 PerformanceLogType::pltRoteamento);
  return order;
}

// Ids may repeat at another broker: the account that the request names decides.
TRoteamentoOrder* TRoteamentoManager::FindOrderOf(const TAccountDescription& AccDesc,
                                                  std::string_view strClOrdID) {
  TCorretora* const broker = GetCorretoraByID(AccDesc.nCorretoraID);
  const TRoteamentoAccount* const account = broker ? broker->GetAccountByID(AccDesc.strAccountID) : nullptr;
  return account ? account->GetOrder(strClOrdID, TLocalOrderID::None) : nullptr;
}

bool TRoteamentoManager::SendCancel(CancelOrderRec coOrderRec, bool bIgnoreConfirmation) {
  const TRoteamentoOrder* const order = FindOrderOf(coOrderRec.AccDesc, coOrderRec.strClOrdID);
  TWalletType wallet{};
  const bool isRestricted = order && IsRestrictedWalletAccount(order->AccDesc(), wallet);
  const bool isConfirmed = bIgnoreConfirmation || !g_RoutingSettings.ConfirmCancel || !order || isRestricted;
  m_bShowLoginMessage = true;

  TCorretora* const broker = GetCorretoraByID(coOrderRec.AccDesc.nCorretoraID);
  bool isSent = false;
  std::string text;
  if (!broker) {
    text = ManagerText("ErrorSendCancel");
  } else if (!isConfirmed) {
    text = ManagerText("ErrorUserAbort");
  } else if (isRestricted) {
    text = FollowerWalletText(wallet);
  } else if (coOrderRec.strPassword.empty()) {
    text = ManagerText("PasswordMustNotBeEmpty");
  } else {
    isSent = broker->SendCancel(coOrderRec, text);
    KeepPassword(coOrderRec.strPassword);
  }
  LogConfirmed("SendCancel", coOrderRec.ostOrderSource, isConfirmed);
  if (isSent) return true;
  LogRoteamento(
      RecordText("TRoteamentoManager.SendCancel : ",
                 BrokerText(broker, coOrderRec.AccDesc.nCorretoraID, coOrderRec.AccDesc.strAccountID),
                 " ClOrdID=", coOrderRec.strClOrdID,
                 " TaskID=-1 Origem=", OrderSourceTypeToString(coOrderRec.ostOrderSource), " ERROR=", text));
  ReportRefusal(text);
  return false;
}

// Whether the order closes a position.
bool TRoteamentoManager::IsZeroOrder(const TRoteamentoOrder& Order) {
  const TRoteamentoBasicAsset* const position =
      FindPosition(Order.AccDesc(), Order.AssetID(), Order.HedgeID());
  return position && position->IsZeroOrder(Order);
}

bool TRoteamentoManager::SendOrderChange(ChangeOrderRec coOrderRec, bool bIgnoreConfirmation) {
  const TRoteamentoOrder* order = FindOrderOf(coOrderRec.AccDesc, coOrderRec.strClOrdID);
  m_bShowLoginMessage = true;
  TWalletType wallet{};
  const bool isFixed = order && ((IsStopOrder(order->TipoOrdem()) && !order->CanEditStopPrice()) ||
                                 IsRestrictedWalletAccount(order->AccDesc(), wallet));
  if (isFixed) order = nullptr;

  TCorretora* const broker = GetCorretoraByID(coOrderRec.AccDesc.nCorretoraID);
  const int64_t task = order ? order->TaskID() : -1;
  bool isSent = false;
  std::string text;
  if (!order) {
    text = isFixed ? ManagerText("CannotChangeStop")
                   : TTranslator::Translate("RoteamentoAccountU", "ErrorOrderNotFound");
  } else if (!broker) {
    text = ManagerText("ErrorSendModify");
  } else {
    const bool isConfirmed = bIgnoreConfirmation || !g_RoutingSettings.ConfirmChange;
    const double price = coOrderRec.dNewPrice < 0 ? order->Price() : coOrderRec.dNewPrice;
    const int64_t quantity = coOrderRec.nNewQtd < 0 ? order->Qtd() : coOrderRec.nNewQtd;
    if (quantity == 0) {
      text = ManagerText("QtdInvalid");
    } else if (!ValidateTotalValueOrder(text, price, quantity, order->AssetID(),
                                        coOrderRec.AccDesc.nCorretoraID,
                                        quantity <= order->Qtd() && IsZeroOrder(*order))) {
      // its own text
    } else if (!isConfirmed) {
      text = ManagerText("ErrorUserAbort");
    } else if (coOrderRec.strPassword.empty()) {
      text = ManagerText("PasswordMustNotBeEmpty");
    } else {
      isSent = broker->SendOrderChange(coOrderRec, text);
      KeepPassword(coOrderRec.strPassword);
    }
    LogConfirmed("SendOrderChange", coOrderRec.ostOrderSource, isConfirmed);
  }
  if (isSent) return true;
  LogRoteamento(
      RecordText("TRoteamentoManager.SendOrderChange : ",
                 BrokerText(broker, coOrderRec.AccDesc.nCorretoraID, coOrderRec.AccDesc.strAccountID),
                 " ClOrdID=", coOrderRec.strClOrdID, " TaskID=", task, " Origem=",
                 OrderSourceTypeToString(coOrderRec.ostOrderSource), " ERROR=", text, " Order nil=", !order));
  ReportRefusal(text);
  return false;
}

// ---- Questions of the server about an order. Nobody is asked here: the answer is yes.

bool TRoteamentoManager::SendOrderConfirmation(TBrokerID nCorretora, std::string_view strAccountID,
                                               std::string_view strResultID, bool bConfirm) {
  return Answer("SendOrderConfirmation", &TCorretora::SendOrderConfirmation, nCorretora, strAccountID,
                strResultID, bConfirm);
}
bool TRoteamentoManager::SendRLPConfirmation(TBrokerID nCorretora, std::string_view strAccountID,
                                             std::string_view strResultID, bool bConfirm) {
  return Answer("SendRLPConfirmation", &TCorretora::SendRLPConfirmation, nCorretora, strAccountID,
                strResultID, bConfirm);
}

bool TRoteamentoManager::Answer(std::string_view strName, TAnswerOperation operation, TBrokerID nCorretora,
                                std::string_view strAccountID, std::string_view strResultID, bool bConfirm) {
  TCorretora* const broker = GetCorretoraByID(nCorretora);
  std::string text = broker ? std::string() : ManagerText("ErrorSendCancel");
  if (broker && (broker->*operation)(strAccountID, strResultID, bConfirm, text) != TMessageID::None)
    return true;
  LogRoteamento(RecordText("TRoteamentoManager.", strName, " : ",
                           BrokerText(broker, nCorretora, strAccountID), " ResultID=", strResultID,
                           " ERROR=", text));
  return false;
}

// Until the start after the login is done there are no accounts: the question waits.
bool TRoteamentoManager::HoldConfirmation(platform::Message& message) {
  if (g_bLoginDone) return false;
  m_lstMsgFromKrellPending.push_back(std::move(message));
  return true;
}

void TRoteamentoManager::ReplayPendingConfirmation() {
  if (m_lstMsgFromKrellPending.empty()) return;
  SafePostMessage(m_Window.Id(), std::move(m_lstMsgFromKrellPending.front()));
  m_lstMsgFromKrellPending.pop_front();
}

void TRoteamentoManager::ProcessOrderConfirmation(platform::Message& message) {
  auto question = message.Take<ConfirmationRec>();
  if (!question) return ReplayPendingConfirmation();
  const ConfirmationRec asked = *question;
  const std::string name = "TRoteamentoManager.ProcessOrderConfirmation : ",
                    text = RecordText("BrokerID=", asked.nBrokerID, " Conta=", asked.strAccount,
                                      " ClOrdID=", asked.strResultID);
  message.payload = platform::MakePayload(std::move(question));
  if (HoldConfirmation(message)) return LogRoteamento(name + "DELAYED : " + text);
  TCorretora* const broker = GetCorretoraByID(asked.nBrokerID);
  const bool isKnown = broker && broker->GetAccountByID(asked.strAccount);
  if (isKnown) SendOrderConfirmation(asked.nBrokerID, asked.strAccount, asked.strResultID, true);
  LogRoteamento(name + (isKnown ? text + " Response=True" : "NOT FOUND : " + text));
  ReplayPendingConfirmation();
}

void TRoteamentoManager::ProcessRLPConfirmation(platform::Message& message) {
  if (HoldConfirmation(message)) return;
  if (const auto question = message.Take<ConfirmationRec>()) {
    TCorretora& broker = *GetCorretoraByID(question->nBrokerID, true);
    if (FindReported(broker, question->strAccount, "ProcessRLPConfirmation")) {
      SendRLPConfirmation(question->nBrokerID, question->strAccount, question->strResultID, true);
      LogRoteamento(RecordText("TRoteamentoManager.ProcessRLPConfirmation : BrokerID=", question->nBrokerID,
                               " Conta=", question->strAccount, " Response=True"));
      SendStatistic(TStatisticType::stRLPClick, "Aceito");
    }
  }
  ReplayPendingConfirmation();
}

}  // namespace kestro
