// Orders for a whole position, and cancellations of many orders at once.
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/OpenOrders.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// -1: all of it. Crypto currencies are closed in whole lots.
int64_t QuantityToClose(const TRoteamentoBasicAsset& position, const TTradedAsset* asset, bool isCrypto,
                        TPositionType type) {
  const int64_t open = std::abs(position.GetQtdToClose(type));
  if (!isCrypto) return open > 0 && open < std::abs(position.GetQtdHeld(type)) ? open : -1;
  const int64_t lot = std::max<int64_t>(asset->RotLote(), 1);
  const int64_t quantity = open / lot * lot;
  return quantity > 0 ? quantity : -1;
}

// Who tries again later gets an answer.
void AskWhenInDoubt(TCorretora* broker, const TRoteamentoBasicAsset* position, TPositionType type) {
  if (broker && position && position->IsInDoubt(type)) broker->AskForPositionsInDoubt();
}

// Nobody is asked here, whatever there is to ask. Logged when the orders have left, which wait for no text.
constexpr std::string_view kConfirmed = " Janela= ConfirmForm=False Confirmed=True";
constexpr std::string_view kConfirmedZero =
    " Janela= ConfirmForm=False Confirmed=True ZeroSwing=False AuctionConfirm=False ConfirmWallet=False";
void LogOperation(std::string_view name, TOrderSourceType source, std::string_view how = kConfirmed) {
  LogRoteamento(RecordText("TRoteamentoManager.", name, " : Origem=", OrderSourceTypeToString(source), how));
}

template <class... Parts>
void LogRequest(std::string_view name, const TCorretora* broker, const TAccountDescription& AccDesc,
                const Parts&... parts) {
  LogRoteamento(RecordText("TRoteamentoManager.", name,
                           " : Corretora=", broker ? broker->Nome() : std::string(),
                           " BrokerID=", AccDesc.nCorretoraID, " Conta=", AccDesc.strAccountID, parts...));
}

}  // namespace

TRoteamentoBasicAsset* TRoteamentoManager::FindPosition(const TAccountDescription& AccDesc,
                                                        const TAssetIdentifier& AssetID, int32_t nHedgeID) {
  if (AccDesc.nWalletID != 0) {
    IWalletManager* const wallets = g_WalletManager;
    return wallets ? wallets->GetPositionAsset(AccDesc, AssetID) : nullptr;
  }
  TRoteamentoBasicAccount* const account = FindAccount(AccDesc);
  return account && account->Position() ? account->Position()->GetBasicAsset(AssetID, nHedgeID) : nullptr;
}

TCorretora* TRoteamentoManager::FindTradingBroker(const TAccountDescription& AccDesc,
                                                  const TSecretText& strPassword,
                                                  std::string_view strNoBroker, std::string& strMessage) {
  m_bShowLoginMessage = true;
  strMessage.clear();
  TCorretora* const broker = GetCorretoraByID(AccDesc.nCorretoraID);
  TWalletType wallet{};
  if (!broker) {
    strMessage = ManagerText(strNoBroker);
  } else if (IsRestrictedWalletAccount(AccDesc, wallet)) {
    strMessage = FollowerWalletText(wallet);
  } else if (strPassword.empty()) {
    strMessage = ManagerText("PasswordMustNotBeEmpty");
  } else {
    KeepPassword(strPassword);
    return broker;
  }
  return nullptr;
}

// A wallet whose position is the opposite of what lies in the account's default wallet needs no order: the
// two are put together.
bool TRoteamentoManager::TryZeroByWalletTransfer(const TAccountDescription& AccDesc,
                                                 const TAssetIdentifier& AssetID) {
  constexpr auto kAll = TPositionType::ptUndefined;
  IWalletManager* const wallets = AccDesc.nWalletID != 0 ? g_WalletManager.load() : nullptr;
  TCorretora* const broker = wallets ? GetCorretoraByID(AccDesc.nCorretoraID) : nullptr;
  const TRoteamentoBasicPosition* const home = broker ? wallets->GetWalletDefault(AccDesc) : nullptr;
  if (!home || home->GetAccDesc().nWalletID == AccDesc.nWalletID) return false;
  TAccountDescription account = AccDesc;
  account.nWalletID = 0;
  const TRoteamentoBasicAsset* const whole = FindPosition(account, AssetID, 0);
  const TRoteamentoBasicAsset* const here = wallets->GetPositionAsset(AccDesc, AssetID);
  const TRoteamentoBasicAsset* const there = home->GetBasicAsset(AssetID, 0);
  if (!here || !there) return false;
  std::string text;
  for (const TRoteamentoBasicAsset* const asset : {whole, here, there}) {
    if (asset && (asset->ParentPosition().IsOld(asset, text) || asset->IsInDoubt(kAll))) return false;
  }
  const int64_t quantity = here->GetQtdHeld(kAll);
  if (quantity == 0 || there->GetQtdHeld(kAll) != -quantity || (whole && whole->GetQtdHeld(kAll) != 0))
    return false;

  const TWalletType type = wallets->GetWalletType(AccDesc);
  const bool isSignal = type == TWalletType::SignalMAM;
  if (isSignal && wallets->HasWalletFollowerActive(AccDesc.nWalletID))
    return false;  // they copy an order only
  if (!isSignal && !IsFollowerWalletType(type))
    return wallets->RequestWalletAssetTransfer(AccDesc, home->GetAccDesc(), std::abs(quantity), AssetID);
  return broker->SendZeroTransferWallet(AccDesc, 0, AccDesc.nWalletID, AccDesc.nInstanceID, AssetID, text);
}

bool TRoteamentoManager::ZeroPosition(ZeroOrderRec zorZeroRec, TRoteamentoOrder*& Order) {
  Order = nullptr;
  ZeroOrderRec& zero = zorZeroRec;
  const TAccountDescription& account = zero.AccDesc;
  zero.AssetID = GetRoutingAssetID(zero.AssetID);
  if (TryZeroByWalletTransfer(account, zero.AssetID)) return false;
  const TRoteamentoBasicAsset* const position = FindPosition(account, zero.AssetID, zero.nHedgeID);
  const TTradedAsset* const asset = FindTradedAsset(zero.AssetID);
  if (zero.btfValidity == TOrderValidity::Unknown) {
    zero.btfValidity = BrokerHasValidity(zero.AssetID.nBolsa, account.nCorretoraID)
                           ? TOrderValidity::GoodTillCancel
                           : TOrderValidity::Day;
  }

  std::string text;
  if (TCorretora* const broker = FindTradingBroker(account, zero.strPassword, "ErrorSendZero", text)) {
    const bool isCrypto = asset && zero.AssetID.IsCrypto();
    if (position && zero.nParcQtd == -1)
      zero.nParcQtd = QuantityToClose(*position, asset, isCrypto, zero.ptPositionType);
    Order = broker->ZeroPosition(zero, text);
  }
  LogOperation("ConfirmeZero", zero.ostOrderSource, kConfirmedZero);
  if (Order) {
    using enum TOrderSourceType;
    const bool isByUser = zero.ostOrderSource != RobotManager && zero.ostOrderSource != LanguageProcessor &&
                          zero.ostOrderSource != CopyTrade;
    IWalletManager* const wallets = g_WalletManager;
    if (wallets && isByUser) wallets->AfterZeroWalletPosition(account, zero.AssetID);
    return true;
  }
  AskWhenInDoubt(GetCorretoraByID(account.nCorretoraID), position, zero.ptPositionType);
  std::string link;
  GetRejectionHelpLink(text, link);
  LogRequest("ZeroPosition", GetCorretoraByID(account.nCorretoraID), account,
             " SubConta=", account.strSubAccountID, " WalletID=", account.nWalletID,
             " Ativo=", zero.AssetID.strTicker, " Bolsa=", ExchangeToStr(zero.AssetID.nBolsa),
             " Origem=", OrderSourceTypeToString(zero.ostOrderSource),
             " Lote=", asset ? std::to_string(asset->RotLote()) : std::string("Asset is nil"),
             " Qtd=", zero.nParcQtd, " ERROR=", text);
  if (zero.ostOrderSource != TOrderSourceType::CopyTrade) ReportRefusal(text);
  return false;
}

TRoteamentoOrder* TRoteamentoManager::ReversePosition(ReverseOrderRec Reverse) {
  Reverse.AssetID = GetRoutingAssetID(Reverse.AssetID);
  std::optional<StrategyDefinitionRec> strategy = StrategyOf(Reverse);
  const bool isStrategyMissing = !strategy && !Reverse.strEntyExitStrategy.empty();
  std::string text;
  TRoteamentoOrder* order = nullptr;
  if (TCorretora* const broker =
          FindTradingBroker(Reverse.AccDesc, Reverse.strSenha, "ErrorSendReverse", text)) {
    order = broker->ReversePosition(Reverse, text, std::move(strategy));
  }
  LogOperation("ConfirmeReverse", Reverse.ostOrderSource);
  if (order && isStrategyMissing) TellMissingStrategy();
  if (order) return order;
  AskWhenInDoubt(GetCorretoraByID(Reverse.AccDesc.nCorretoraID),
                 FindPosition(Reverse.AccDesc, Reverse.AssetID, 0), Reverse.ptPositionType);
  LogRequest("ReversePosition", GetCorretoraByID(Reverse.AccDesc.nCorretoraID), Reverse.AccDesc,
             " Ativo=", Reverse.AssetID.strTicker, " Bolsa=", ExchangeToStr(Reverse.AssetID.nBolsa),
             " Origem=", OrderSourceTypeToString(Reverse.ostOrderSource), " ERROR=", text);
  ReportRefusal(text);
  return nullptr;
}

bool TRoteamentoManager::CancelOrders(const CancelOrdersRec& corParam) {
  std::string text;
  TCorretora* const broker =
      FindTradingBroker(corParam.AccDesc, corParam.strPassword, "ErrorSendCancel", text);
  const bool isSent = broker && broker->CancelOrders(corParam, text);
  LogOperation("CancelOrders", corParam.ostOrderSource);
  if (isSent) return true;
  std::string link;
  GetRejectionHelpLink(text, link);
  LogRequest("CancelOrders", GetCorretoraByID(corParam.AccDesc.nCorretoraID), corParam.AccDesc,
             " Ativo=", corParam.AssetID.strTicker, " Bolsa=", ExchangeToStr(corParam.AssetID.nBolsa),
             " Origem=", OrderSourceTypeToString(corParam.ostOrderSource), " ERROR=", text);
  ReportRefusal(text);
  return false;
}

bool TRoteamentoManager::CancelAllOrders(const TAccountDescription& AccDesc, const TSecretText& strPassword,
                                         TOrderSourceType ostOrderSource, TSender) {
  std::string text;
  TCorretora* const broker = FindTradingBroker(AccDesc, strPassword, "ErrorSendCancel", text);
  const bool isSent = broker && broker->CancelAllOrders(AccDesc, strPassword, ostOrderSource, text);
  LogOperation("CancelAllOrders", ostOrderSource, " ConfirmForm=False Confirmed=True");
  if (isSent) return true;
  LogRequest("CancelAllOrders", GetCorretoraByID(AccDesc.nCorretoraID), AccDesc,
             " Origem=", OrderSourceTypeToString(ostOrderSource), " ERROR=", text);
  ReportRefusal(text);
  return false;
}

// ---- Cancelling first

bool TRoteamentoManager::CancelThenZeroPosition(ZeroOrderRec zoZero, TRoteamentoOrder*& Order) {
  Order = nullptr;
  const TAccountDescription& description = zoZero.AccDesc;
  const auto logRequest = [&] {
    LogRequest("CancelThenZeroPosition", GetCorretoraByID(description.nCorretoraID), description,
               " WalletID=", description.nWalletID, " SubConta=", description.strSubAccountID,
               " Ativo=", zoZero.AssetID.strTicker, " Bolsa=", ExchangeToStr(zoZero.AssetID.nBolsa),
               " Origem=", OrderSourceTypeToString(zoZero.ostOrderSource));
    LogOperation("ConfirmeCancelThenZero", zoZero.ostOrderSource, kConfirmedZero);
  };
  std::string text;
  TCorretora* const broker = FindTradingBroker(description, zoZero.strPassword, "ErrorSendZero", text);
  TRoteamentoAccount* const account = broker ? broker->FindTradingAccount(description, text) : nullptr;
  TRoteamentoBasicAsset* const position = FindPosition(description, zoZero.AssetID, zoZero.nHedgeID);
  const auto isFree = [&] {
    if (!position) {
      text = RoutingText("ErrorNoPosition");
    } else if (position->ParentPosition().IsOld(position, text)) {
      return false;
    } else if (position->HasPendingCancel(text) ||
               account->HasPendingCancelOrders(zoZero.AssetID, description.nWalletID)) {
      text = ManagerText("CancelPending");
    } else if (!position->HasZeroOrder(text, zoZero.ptPositionType)) {
      return true;
    } else if (const std::optional<std::string> aborted = position->CanAbortZeroOrder()) {
      LogRoteamento("TRoteamentoManager.CancelThenZeroPosition : Aborting Zero Order : ClOrdID=" + *aborted);
      return true;
    }
    return false;
  };

  bool isDone = false;
  if (account && isFree()) {
    text.clear();
    const TOrdersToCancel orders =
        FindOrdersToCancel(account->PositionOrders(position->IsReplay()), OrdersMeantBy(zoZero));
    if (orders.Empty()) {
      zoZero.bFromCancelThen = true;
      const bool isSent = ZeroPosition(zoZero, Order);
      logRequest();
      return isSent;
    }
    for (const auto* const list : {&orders.lstNow, &orders.lstLater}) {
      // The position that waits for their end
      for (TRoteamentoOrder* const order : *list) order->SetCancelingAssetID(zoZero.AssetID);
    }
    isDone = true;
    for (const TRoteamentoOrder* const order : orders.lstNow) {
      const std::string id = order->ClOrdID();
      if (broker->SendCancel(description.strAccountID, id, zoZero.strPassword, zoZero.ostOrderSource,
                             zoZero.strOperatorID, description.nWalletID, text)) {
        position->AddToPendingCancelResponse(id);
      } else {
        isDone = false;
      }
    }
    if (isDone) {  // else nothing is to follow later
      account->AddPendingCancelOrders(orders.lstLater, zoZero.ostOrderSource, zoZero.strPassword,
                                      description.strSubAccountID);
      zoZero.bHasCanceledOrders = true;
      position->SetPendingOrder(zoZero);
    }
  }
  logRequest();
  if (isDone) return true;
  LogRequest("CancelThenZeroPosition", broker, description, " WalletID=", description.nWalletID,
             " SubConta=", description.strSubAccountID, " Ativo=", zoZero.AssetID.strTicker,
             " HedgeIdD=", zoZero.nHedgeID, " Bolsa=", ExchangeToStr(zoZero.AssetID.nBolsa),
             " Origem=", OrderSourceTypeToString(zoZero.ostOrderSource), " ERROR=", text);
  ReportRefusal(text);
  return false;
}

// ---- What is asked for on a chart

void TRoteamentoManager::ProcessGraphicZeroCancel(TBrokerID, ZeroOrderRec Zero) {
  TRoteamentoOrder* order = nullptr;
  CancelThenZeroPosition(std::move(Zero), order);
}

void TRoteamentoManager::ProcessGraphicChange(TBrokerID, std::vector<ChangeOrderRec> lstChanges) {
  const TSecretText password = lstChanges.empty() ? TSecretText() : lstChanges.back().strPassword;
  for (ChangeOrderRec& change : lstChanges) {
    change.strPassword = password;
    if (password.empty() || !SendOrderChange(std::move(change), true)) return;
  }
}

void TRoteamentoManager::ProcessGraphicCancel(TBrokerID, std::vector<CancelOrderRec> lstCancels) {
  const TSecretText password = lstCancels.empty() ? TSecretText() : lstCancels.front().strPassword;
  for (CancelOrderRec& cancel : lstCancels) {
    cancel.strPassword = password;
    if (password.empty() || !SendCancel(std::move(cancel), true)) return;
  }
}

void TRoteamentoManager::ZeroAfterCancels(ZeroOrderRec Zero) {
  TRoteamentoOrder* order = nullptr;
  ZeroPosition(std::move(Zero), order);
}
void TRoteamentoManager::ReverseAfterCancels(ReverseOrderRec Reverse) { ReversePosition(std::move(Reverse)); }

// ---- A special-order strategy for a position

bool TRoteamentoManager::IsInSession(const TAssetIdentifier& AssetID, bool bReplay) const {
  TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset) return true;
  const TDateTime now = ServerToExchangeTime(AssetID.nBolsa, bReplay);
  const TMarketSession& session = asset->GetMarketSession(now);
  return session.IsInAfterMarket(now) ||
         (CompareDateTimeMs(now, session.dtStart) >= 0 && CompareDateTimeMs(now, session.dtStartAfter) < 0);
}

bool TRoteamentoManager::AddOCOToPosition(OCOToPositionRec& opOCO) {
  std::optional<StrategyDefinitionRec> definition = StrategyOf(opOCO);
  std::string text;
  TCorretora* const broker = FindTradingBroker(opOCO.AccDesc, opOCO.strPassword, "ErrorAddOCO", text);
  const TRoteamentoBasicAsset* const position =
      broker ? FindPosition(opOCO.AccDesc, opOCO.AssetID, opOCO.nHedgeID) : nullptr;
  bool isDone = false;
  const bool isOld = position && position->ParentPosition().IsOld(position, text);
  bool isTold = true;
  if (broker && !FindAccount(opOCO.AccDesc)) {
    text = ManagerText("ErrorAddOCO");
  } else if (broker && !isOld && (!position || position->GetQtdHeld(TPositionType::ptUndefined) == 0)) {
    text = ManagerText("ErrorNoOpenPosition");
    isTold = opOCO.ostOrderSource != TOrderSourceType::LanguageProcessor;
  } else if (broker && !isOld && definition) {
    if (opOCO.AssetID.IsCrypto()) SetStrategyStopOrderType(*definition, opOCO.AccDesc, opOCO.AssetID);
    opOCO.nMessageID = broker->GetNewMessageID(opOCO.AccDesc.strAccountID, opOCO.AccDesc.nWalletID);
    StrategyPositionRec request;
    request.nBrokerID = opOCO.AccDesc.nCorretoraID;
    request.strAccountID = opOCO.AccDesc.strAccountID;
    request.strSubAccountID = opOCO.AccDesc.strSubAccountID;
    request.strOperatorID = opOCO.strOperatorID;
    request.AssetID = opOCO.AssetID;
    request.nMessageID = opOCO.nMessageID;
    request.strPassword = opOCO.strPassword;
    request.Strategy = std::move(*definition);
    request.stStrategy = opOCO.stStrategy;
    request.nWalletID = opOCO.AccDesc.nWalletID;
    request.bAdjustAlowed = opOCO.ostOrderSource == TOrderSourceType::LanguageProcessor;
    request.nHedgeID = opOCO.nHedgeID;
    request.ostOrigin = opOCO.ostOrderSource;
    if (!IsInSession(opOCO.AssetID, position->IsReplay())) {
      text = ManagerText("ErrorMarketSession");
    } else {
      isDone = broker->AddOCOToPosition(std::move(request));
      text = "Broker add Oco";
      isTold = false;  // by the broker
    }
  }
  if (isDone) return true;
  LogRoteamento(RecordText("TRoteamentoManager.AddOCOToPosition: ", opOCO.AccDesc.ToLogString(),
                           " Asset=", opOCO.AssetID.ToString(), " Source=",
                           OrderSourceTypeToString(opOCO.ostOrderSource), " Error=\"", text, "\""));
  if (isTold) ReportRefusal(text);
  return false;
}

}  // namespace kestro
