/*
 * Turns calls on a broker into request records and hands them to the data feed. A call first
 * passes a gate that checks the connection, and for most requests the account too; a closed gate
 * leaves a text in strMessage and nothing is sent. After the gate the broker stamps its own ids on
 * the record, usually logs it, and moves it into the send function inside WithDataFeed. Wallet
 * requests depend on the csWallet connection, the others on csKrell. A successful return means
 * that the request got past the checks here, not that the server accepted it.
 */
#include <utility>

#include "core/Format.h"
#include "logging/LogU.h"
#include "records/AccountRecords.h"
#include "records/RecordText.h"
#include "records/SubAccountRecords.h"
#include "records/WalletRecords.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"

// Requests that need little more than a connection and an account: copy trading, wallets, passwords, answers
// to the server's questions, and the plans of sub-accounts.
namespace kestro {

// ---- Copy trading and wallets

TRoteamentoAccount* TCorretora::FindWalletAccount(const TAccountDescription& AccDesc,
                                                  std::string& strMessage) {
  // Cleared first, so that a text left from an earlier call cannot be taken for an error of this
  // one. From here on, a null result comes with a message set.
  strMessage.clear();
  if (!IsUp(TBrokerConnectionService::csWallet)) {
    strMessage = GetMsgErrorConnection(TBrokerConnectionService::csWallet);
    return nullptr;
  }
  TRoteamentoAccount* const account = GetAccountByID(AccDesc.strAccountID);
  if (!account) strMessage = BrokerText("ErrorCantFindAccount");
  return account;
}

// Request is taken by value because it is completed here and then moved away. The ids of both
// sides are overwritten, whatever the caller put there; other fields, such as nInstanceID, go out
// as given.
bool TCorretora::SendFollowStrategy(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nWalletID,
                                    FollowStrategyRequestRec Request, std::string& strMessage) {
  if (!FindWalletAccount(AccDesc, strMessage)) return false;
  Request.nMessageID = TMessageID::None;
  Request.nSignalBrokerID = {};
  Request.nSignalUserID = nUserID;
  Request.nSignalWalletID = nWalletID;
  Request.nFollowBrokerID = AccDesc.nCorretoraID;
  Request.strFollowAccountID = AccDesc.strAccountID;
  Request.strFollowSubAccountID = AccDesc.strSubAccountID;
  // The following side has no wallet id in this request; -1 stands in its place whatever
  // AccDesc.nWalletID holds.
  Request.nFollowWalletID = -1;
  // The log has to come before the send, which moves Request away.
  LogRoteamento(RecordText("TCorretora.SendFollowStrategy : InstanceID=", Request.nInstanceID,
                           " Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " Conta=", AccDesc.strAccountID, " CopyUserID=", nUserID,
                           " CopyWalletID=", nWalletID, " MessageID=", Request.nMessageID));
  // The kestro:: prefix is needed: inside the class the plain name would find this method and hide
  // the free function.
  WithDataFeed([&](IDataFeedManager& feed) { kestro::SendFollowStrategy(feed, std::move(Request)); });
  return true;
}

// Unlike SendFollowStrategy, this trusts the caller for the broker, account and wallet fields of
// Request and sets nothing but a new message id.
bool TCorretora::SendFollowEdit(const TAccountDescription& AccDesc, FollowStrategyRequestRec Request,
                                std::string& strMessage) {
  if (!FindWalletAccount(AccDesc, strMessage)) return false;
  LogRoteamento(RecordText("TCorretora.SendFollowEdit : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " Conta=", AccDesc.strAccountID, " WalletID", Request.nSignalWalletID));
  Request.nMessageID = GetNewMessageID(AccDesc.strAccountID);
  WithDataFeed([&](IDataFeedManager& feed) { kestro::SendFollowEdit(feed, std::move(Request)); });
  return true;
}

// Pausing asks for no more than the connection and the account, so it still works on an account
// where SendStartTrading would be refused.
bool TCorretora::SendStopTrading(const TAccountDescription& AccDesc, int64_t nInstanceID,
                                 int64_t nFollowWalletID, std::string& strMessage) {
  if (!FindWalletAccount(AccDesc, strMessage)) return false;
  SendCopyAction("SendStopTrading", AccDesc, nInstanceID, nFollowWalletID, TCopyAction::caPause);
  return true;
}

bool TCorretora::SendStartTrading(const TAccountDescription& AccDesc, int64_t nInstanceID,
                                  int64_t nFollowWalletID, std::string& strMessage) {
  const TRoteamentoAccount* const account = FindWalletAccount(AccDesc, strMessage);
  if (!account) return false;
  // An extra condition for playing: the account itself can refuse, and then the user gets a text
  // of its own instead of a connection or account error.
  if (!account->CanPlayCopy()) {
    strMessage = RoutingText("ActiveRobotsOnThisAccount");
    return false;
  }
  SendCopyAction("SendStartTrading", AccDesc, nInstanceID, nFollowWalletID, TCopyAction::caPlay);
  return true;
}

// Does no checks of its own, so callers must have passed FindWalletAccount first. The name serves
// the log line alone. User and asset are not filled in here; SendZeroTransferWallet builds its own
// record because it needs both.
void TCorretora::SendCopyAction(std::string_view strName, const TAccountDescription& AccDesc,
                                int64_t nInstanceID, int64_t nWalletID, TCopyAction caAction) {
  LogRoteamento(RecordText("TCorretora.", strName, " : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                           " Conta=", AccDesc.strAccountID));
  WithDataFeed([&](IDataFeedManager& feed) {
    SendCopyTradeAction(feed, {.nInstanceID = nInstanceID,
                               .nMessageID = TMessageID::None,
                               .nWalletID = nWalletID,
                               .nBrokerID = AccDesc.nCorretoraID,
                               .strAccountID = AccDesc.strAccountID,
                               .strSubAccountID = AccDesc.strSubAccountID,
                               .caAction = caAction});
  });
}

bool TCorretora::SendZeroTransferWallet(const TAccountDescription& AccDesc, int64_t nUserID,
                                        int64_t nWalletID, int64_t nInstanceID,
                                        const TAssetIdentifier& AssetId, std::string& strMessage) {
  if (!FindWalletAccount(AccDesc, strMessage)) return false;
  // An asset with an empty ticker is logged as "All Assets", and the identifier is passed on
  // unchanged in the request.
  LogRoteamento(RecordText(
      "TCorretora.SendZeroTransferWallet : InstanceID=", nInstanceID, " Corretora=", m_strNome,
      " BrokerID=", m_nCorretoraID, " Conta=", AccDesc.strAccountID, " CopyUserID=", nUserID,
      " CopyWalletID=", nWalletID, " Asset=", AssetId.strTicker.empty() ? "All Assets" : AssetId.ToString()));
  WithDataFeed([&](IDataFeedManager& feed) {
    SendCopyTradeAction(feed, {.nInstanceID = nInstanceID,
                               .nMessageID = TMessageID::None,
                               .nWalletID = nWalletID,
                               .nBrokerID = AccDesc.nCorretoraID,
                               .strAccountID = AccDesc.strAccountID,
                               .strSubAccountID = AccDesc.strSubAccountID,
                               .nUserID = nUserID,
                               .caAction = TCopyAction::caTransfer,
                               .AssetId = AssetId});
  });
  return true;
}

// Just the sender's account is looked up and written into the request; of Receiver nothing but the
// wallet id is used. Side, quantity and price go out as given, with no range check here.
bool TCorretora::SendTransferWalletAsset(const TAccountDescription& Sender,
                                         const TAccountDescription& Receiver, const TAssetIdentifier& AssetID,
                                         int64_t nQtd, TKrellOrderSide Side, double dPrice,
                                         std::string& strMessage) {
  const TRoteamentoAccount* const account = FindWalletAccount(Sender, strMessage);
  if (!account) return false;
  // The account found above is needed again for the local order id, which is why the pointer is
  // kept and not merely tested.
  TransferWalletAssetRec transfer{.nMessageID = GetNewMessageID(Sender.strAccountID),
                                  .strAccountID = Sender.strAccountID,
                                  .AssetID = AssetID,
                                  .dPrice = dPrice,
                                  .nQtd = nQtd,
                                  .Side = Side,
                                  .strSubAccountID = Sender.strSubAccountID,
                                  .nKestroID = GetNewKestroID(*account),
                                  .nBrokerID = Sender.nCorretoraID,
                                  .nWalletSenderID = Sender.nWalletID,
                                  .nWalletReceiverID = Receiver.nWalletID};
  // Reads the message id from transfer, so it must stay ahead of the move below.
  LogRoteamento(RecordText("TCorretora.SendTransferWalletAsset : Corretora=", m_strNome,
                           " BrokerID=", m_nCorretoraID, " Conta=", Sender.strAccountID,
                           " WalletSenderID=", Sender.nWalletID, " WalletReceiverID=", Receiver.nWalletID,
                           " Ticker=", AssetID.ToString(), " nQtd=", nQtd, " dPrice=", Format("%.2n", dPrice),
                           " Side=", KrellOrderSideToString(Side), " MessageID=", transfer.nMessageID));
  WithDataFeed([&](IDataFeedManager& feed) { kestro::SendTransferWalletAsset(feed, std::move(transfer)); });
  return true;
}

// ---- Passwords and questions of the server

bool TCorretora::CheckRouting(std::string& strMessage) const {
  strMessage.clear();
  const bool isUp = IsUp(TBrokerConnectionService::csKrell);
  if (!isUp) strMessage = GetMsgErrorConnection(TBrokerConnectionService::csKrell);
  return isUp;
}

bool TCorretora::SendPasswordValidate(const TSecretText& strPassword, TMessageID& nMessageID,
                                      std::string& strMessage) {
  strMessage.clear();
  // Reset before the checks, so a caller that gets false does not keep an id from an earlier
  // request.
  nMessageID = TMessageID::None;
  // The order of the tests matters: a broker whose definition asks for no password check gives
  // false with an empty message, and just a failed connection fills the text. Callers can tell the
  // two cases apart by that.
  if (!m_Definition.bAuthenticatePasswd || !CheckRouting(strMessage)) return false;
  // The password is checked for the broker and not for an account, so the id is made from an empty
  // account.
  nMessageID = GetNewMessageID({});
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoSendPasswordValidate(
        feed, {.nBrokerID = m_nCorretoraID, .nMessageID = nMessageID, .strPassword = strPassword});
  });
  return true;
}

// Takes a new message id on every call, so an answer is built once and its id is then read back
// from the record.
ConfirmationRec TCorretora::NewAnswer(std::string_view strAccountID, std::string_view strResultID,
                                      bool bConfirmation) {
  return {.nBrokerID = m_nCorretoraID,
          .strAccount = std::string(strAccountID),
          .strResultID = std::string(strResultID),
          .bConfirm = bConfirmation,
          .nMessageID = GetNewMessageID(strAccountID)};
}

// A refusal is sent as well, with bConfirm false; it is an answer to the server and not a way to
// skip one. The result is the id of the request, or None when the connection check failed and
// nothing went out.
TMessageID TCorretora::SendOrderConfirmation(std::string_view strAccountID, std::string_view strResultID,
                                             bool bConfirmation, std::string& strMessage) {
  if (!CheckRouting(strMessage)) return TMessageID::None;
  const ConfirmationRec answer = NewAnswer(strAccountID, strResultID, bConfirmation);
  LogRoteamento(RecordText("TCorretora.SendOrderConfirmation: BrokerID=", m_nCorretoraID,
                           " AccountID=", strAccountID, " ResultID=", strResultID,
                           " Confirmation=", bConfirmation, " MessageID=", answer.nMessageID));
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendOrderConfirmation(feed, answer); });
  return answer.nMessageID;
}

TMessageID TCorretora::SendRLPConfirmation(std::string_view strAccountID, std::string_view strResultID,
                                           bool bConfirmation, std::string& strMessage) {
  if (!CheckRouting(strMessage)) return TMessageID::None;
  const ConfirmationRec answer = NewAnswer(strAccountID, strResultID, bConfirmation);
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendRLPConfirmation(feed, answer); });
  return answer.nMessageID;
}

// ---- Plans of sub-accounts

TRoteamentoAccount* TCorretora::FindPlanAccount(std::string_view strName, std::string_view strAccountID,
                                                std::string& strMessage) {
  strMessage.clear();
  TRoteamentoAccount* account = nullptr;
  if (!IsUp(TBrokerConnectionService::csKrell) || strAccountID.empty()) {
    // Relies on the order of the enum: states up to and including hcsConnecting count as the
    // server being offline, and later ones put the blame on the broker's connection.
    const bool isServerDown = ConnectionState() <= TBrokerConnectionState::hcsConnecting;
    strMessage = BrokerText(isServerDown ? "ErrorServerOffline" : "ErrorBrokerOffline");
  } else {
    account = GetAccountByID(strAccountID);
    if (!account) strMessage = BrokerText("ErrorCantFindAccount");
  }
  if (!account) {
    LogRoteamento(RecordText("TCorretora.", strName, " : Corretora=", m_strNome, " BrokerID=", m_nCorretoraID,
                             " Conta=", strAccountID, " ERROR=", strMessage));
  }
  return account;
}

// Sends one asset class of a plan, then its risks as separate requests. The class request goes out
// without a check of connection or account, while each risk passes the gate in
// SendSubAccountAssetRisk. True therefore means that the class was known, not that the risks were
// sent.
bool TCorretora::ConfigureAndSendAssetClassPacote(std::string_view strAccountID,
                                                  const SubAccountPlanDesc& Plano,
                                                  const SubAccountAsset& AssetClass,
                                                  std::string& strMessage) {
  strMessage.clear();
  // An unknown class gives false with an empty message.
  if (AssetClass.acAssetClass == TAssetClass::acUnknown) return false;
  SubAccountAsset request = AssetClass;
  // The risks are emptied from the copy because they follow one by one below; the loop reads them
  // from AssetClass, which stays whole.
  request.lstAssetRisk.clear();
  request.nBrokerID = m_nCorretoraID;
  request.strAccountID = strAccountID;
  request.strNome = Plano.strNome;
  request.nMessageID = GetNewMessageID(strAccountID);
  request.nProfileID = Plano.nProfileID;
  request.rcRiskCurrency = Plano.RiskCurrency;
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendSubAccountAssetClass(feed, std::move(request)); });

  const bool isOnlyPerpetual = AssetClass.acAssetClass == TAssetClass::acFutures &&
                               AssetClass.rpPermission == TAssetClassPermissions::acpFutOnlyPerp;
  for (SubAssetRisk risk : AssetClass.lstAssetRisk) {
    // The caller's bEnabled is overwritten in both branches. Under acpFutOnlyPerp a name with
    // "-PERP" in it gets false and a future that is not perpetual gets true; otherwise the value
    // is the same for the whole class, true for acpAllowNone and false for other permissions.
    if (isOnlyPerpetual) {
      // The asset may be unknown here, so the name serves as a second sign; either one is enough
      // to count as perpetual.
      const TTradedAsset* const asset = FindTradedAsset({risk.strAssetName, 'U', 0});
      const bool isPerpetual =
          (asset && asset->IsRerizePerpetualFuture()) || risk.strAssetName.find("-PERP") != std::string::npos;
      risk.bEnabled = !isPerpetual;
    } else {
      risk.bEnabled = AssetClass.rpPermission == TAssetClassPermissions::acpAllowNone;
    }
    risk.nProfileID = Plano.nProfileID;
    // Keeps a failed risk from writing into the caller's strMessage; the gate has logged it
    // already, and the loop goes on with the next one.
    std::string ignored;
    SendSubAccountAssetRisk(strAccountID, std::move(risk), ignored);
  }
  return true;
}

// Sets just the message id. Broker, account and profile inside Prefix are the caller's to fill,
// since strAccountID is used for the check and the id alone.
bool TCorretora::SendSubAccountPlanPrefix(std::string_view strAccountID, AssetPrefix Prefix,
                                          std::string& strMessage) {
  if (!FindPlanAccount("SendSubAccountPlanPrefix", strAccountID, strMessage)) return false;
  Prefix.nMessageID = GetNewMessageID(strAccountID);
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoSendSubAccountPlanPrefix(feed, std::move(Prefix)); });
  return true;
}

// Stamps broker, account and message id over what the caller gave, but leaves nProfileID alone;
// ConfigureAndSendAssetClassPacote fills that in before it calls.
bool TCorretora::SendSubAccountAssetRisk(std::string_view strAccountID, SubAssetRisk AssetRisk,
                                         std::string& strMessage) {
  if (!FindPlanAccount("SendSubAccountAssetRisk", strAccountID, strMessage)) return false;
  AssetRisk.nMessageID = GetNewMessageID(strAccountID);
  AssetRisk.nBrokerID = m_nCorretoraID;
  AssetRisk.strAccountID = strAccountID;
  WithDataFeed(
      [&](IDataFeedManager& feed) { RoteamentoSendSubAccountAssetRisk(feed, std::move(AssetRisk)); });
  return true;
}

bool TCorretora::SendSubAccountPlanAssetList(std::string_view strAccountID, const SubAccountPlanDesc& Plan,
                                             std::string& strMessage) {
  // The message id is drawn before the account is checked in the overload below, so a refused call
  // uses one up too.
  SubAccountPlanListRequest request{.nBrokerID = m_nCorretoraID,
                                    .nMessageID = GetNewMessageID(strAccountID),
                                    .strAccountID = std::string(strAccountID),
                                    .nProfileID = Plan.nProfileID};
  for (const AssetAllowed& allowed : Plan.lstAssetsAllowed)
    request.lstAssetsAllowed.push_back({allowed.AssetID.strTicker, allowed.AssetID.nBolsa, allowed.bEnabled});
  return SendSubAccountPlanAssetList(strAccountID, Plan, strMessage, std::move(request));
}

// Returns true in three cases: the list is empty and merely logged, the plan has no id yet and the
// request is kept, or it is sent. The profile id is read from Request; Plan supplies just the
// name.
bool TCorretora::SendSubAccountPlanAssetList(std::string_view strAccountID, const SubAccountPlanDesc& Plan,
                                             std::string& strMessage, SubAccountPlanListRequest Request) {
  TRoteamentoAccount* const account =
      FindPlanAccount("SendSubAccountPlanAssetList", strAccountID, strMessage);
  if (!account) return false;
  if (Request.lstAssetsAllowed.empty()) {
    LogRoteamento(RecordText("TCorretora.SendSubAccountPlanAssetList: Lista Vazia Corretora=", m_strNome,
                             " BrokerID=", m_nCorretoraID, " Conta=", strAccountID,
                             " nProfileID=", Request.nProfileID));
  } else if (Request.nProfileID == -1) {  // the server has not given the plan its id yet
    // With no id to go by, the plan's name is the key under which the finished request is stored,
    // message id included.
    account->Plans().SetPendingPlanAssetList(Plan.strNome, std::move(Request));
  } else {
    WithDataFeed(
        [&](IDataFeedManager& feed) { RoteamentoSendSubAccountPlanAssetList(feed, std::move(Request)); });
  }
  return true;
}

}  // namespace kestro
