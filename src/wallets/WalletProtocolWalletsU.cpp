// What the wallet service of a broker says: wallets, their positions and the operations of their reports.
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellFrameU.h"
#include "routing/client/KrellPositionFieldsU.h"
#include "wallets/WalletProtocolDecoderU.h"

namespace kestro {

using krell::Ansi;
using krell::LongAnsi;
using krell::Unused;
using krell::Widened;

namespace {

// Ids of users come as texts.
int64_t UserID(const std::string& strUserID) { return TextToInt64(strUserID).value_or(0); }

// A report starts without a message id and with nInstanceID -1. A page or the end of the report
// brings the id later.
KrellReportPerformance NewReport(TBrokerID nBrokerID, int64_t nWalletID, int64_t nUserID) {
  KrellReportPerformance report;
  report.nInstanceID = -1;
  report.nBrokerID = nBrokerID;
  report.nMessageID = TMessageID::None;
  report.nWalletID = nWalletID;
  report.nUserID = nUserID;
  return report;
}

// Only entries of these wallet types have their strategy block read in ProcessWalletList. For
// other types the block is left unread.
bool HasStrategy(TWalletType type) {
  using enum TWalletType;
  return type == SignalAdmin || type == AutomatedStrategies || type == Robot || type == SignalMAM;
}

}  // namespace

// Finds the record of an account and wallet pair, or makes an empty one at first sight, so callers
// need no check for a missing record. Both parts make up the key: the same account with another
// wallet has its own positions and reports.
TWalletProtocolDecoder::AccountDecodingRec& TWalletProtocolDecoder::GetAccountDecodingRec(
    TBroker& broker, const std::string& strAccountID, int64_t nWalletID) {
  const auto [account, isNew] = broker.dctAccounts.try_emplace({strAccountID, nWalletID});
  // Only a new record is logged, since this runs for each position and each operation page.
  if (isNew) {
    LogRoteamento(RecordText("TWalletProtocolDecoder.GetAccountDecodingRec : AccountID=", strAccountID,
                             " WalletID=", nWalletID));
  }
  return account->second;
}

// ---- Results

void TWalletProtocolDecoder::ProcessWalletLoginResult(TBroker& broker, TKrellFields& fields) {
  using enum TRoutingLoginResult;
  const auto result = fields.Take<TRoutingLoginResult>();
  if (fields.Failed()) return;
  // Only these three password failures are reported as an authentication result. Any other result,
  // success included, just reaches the log below.
  if (result == PasswordInvalid || result == PasswordBlocked || result == PasswordExpired)
    Report<WM_KRELL_AUTH_RESULT>(broker.nBrokerID, {TRoutingLoginType::WalletLogin, result});
  LogRoteamento("TWalletProtocolDecoder.ProcessWalletLoginResult : LoginResult=" +
                RoutingLoginResultToString(result));
}

void TWalletProtocolDecoder::ProcessWalletMessageResult(TBroker&, TKrellFields& fields) {
  WalletResultRec result;
  // A result that can't be read whole is dropped here, before anything is logged or posted.
  if (!fields.Read(result.nMessageID, result.ResultCode, Widened{result.nWalletID}, result.strWalletName,
                   result.strMessage)) {
    return;
  }
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessWalletMessageResult : MessageID=", result.nMessageID,
                 " ResultCode=", OrderEventStatusToString(result.ResultCode), " nWalletID=", result.nWalletID,
                 " strWalletName=", result.strWalletName, " Message=", result.strMessage));
  // Posted last, because the move empties the texts that the log line above still reads.
  PostToWallets(WM_WALLET_MESSAGE_RETURN, std::move(result));
}

// ---- Positions

TWalletProtocolDecoder::TPositions& TWalletProtocolDecoder::PositionsOf(TBroker& broker,
                                                                        const std::string& strAccountID,
                                                                        int64_t nWalletID,
                                                                        uint8_t nExchange) {
  AccountDecodingRec& account = GetAccountDecodingRec(broker, strAccountID, nWalletID);
  // The exchange of the asset decides between the two sets. They are ended separately, by
  // PositionEnd and PositionReplayEnd, so a replay position must not land among the others.
  return m_Session.IsReplayExchange(nExchange) ? account.ReplayPositions : account.Positions;
}

// Reads one open position. One that stands alone goes to the wallets at once; one that belongs to
// a list is collected until ProcessWalletResult meets the end of that list.
void TWalletProtocolDecoder::ProcessWalletOpenPosition(TBroker& broker, TKrellFields& fields) {
  AccountOpenPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  position.Age = m_Session.NextPositionAge();
  // Stays -1 when the message ends before the event id, which is among the optional fields below.
  position.nLastEventID = -1;
  bool isInList = false;
  if (!ReadOpenPosition(fields, position, isInList)) {
    // A position is lost here, so what has been collected may have a gap. The flag makes
    // EndPositions hand over the positions one by one instead of as a full list.
    broker.bPositionsDamaged = true;
    return;
  }
  // A date that was read but is 0 gets replaced by one worked out from the server's clock.
  if (fields.ReadAllIfThere(position.dtPositionDate) && position.dtPositionDate == 0)
    position.dtPositionDate = DateOfOldPosition(m_Session.ServerNow());
  // These fields may be absent and then keep their defaults. They must be read before PositionsOf
  // is called, which needs the wallet id to pick the record.
  fields.ReadIfThere(position.nSellOpenQtd, position.nBuyOpenQtd, position.bIsCollateral,
                     Widened{position.nWalletID}, position.nLastEventID);
  // Tested first so that the long text isn't put together when optional logging is off.
  if (g_bLogRotOptional) {
    const TAccPosRec &open = position.apConsolidated, &intraday = position.apIntraday;
    LogRotOptional(RecordText(
        "TWalletProtocolDecoder.ProcessWalletOpenPosition : BrokerID=", position.nBrokerID, " Conta=",
        position.strAccountID, " SubConta=", position.strSubAccountID, " nWalletID=", position.nWalletID,
        " LastEventID=", position.nLastEventID, " Ticker=", position.AssetID.ToString(),
        " Side=", KrellOrderSideToString(open.Side), " Qtd=", open.nQtd,
        " Price=", Format("%.2f", open.dAvgPrice), " SideIntraday=", KrellOrderSideToString(intraday.Side),
        " QtdIntraday=", intraday.nQtd, " PriceIntraday=", Format("%.2f", intraday.dAvgPrice)));
  }
  if (!isInList) return ToWallets(&IWalletManager::SafeAddWalletOpenPosition, std::move(position));
  // The account, wallet and exchange only pick the list here; the position is moved when push_back
  // runs, after they have been read.
  PositionsOf(broker, position.strAccountID, position.nWalletID, position.AssetID.nBolsa)
      .lstOpen.push_back(std::move(position));
}

// Takes the same path as an open position, but goes to lstDaily, and the wallet id is the only
// optional field.
void TWalletProtocolDecoder::ProcessWalletDailyPosition(TBroker& broker, TKrellFields& fields) {
  AccountTotalPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  position.Age = m_Session.NextPositionAge();
  bool isInList = false;
  if (!ReadDailyPosition(fields, position, isInList)) {
    // The flag is shared with the open positions, so one unreadable daily position also keeps the
    // open ones from being sent as a full list.
    broker.bPositionsDamaged = true;
    return;
  }
  fields.ReadIfThere(Widened{position.nWalletID});
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessWalletDailyPosition : BrokerID=", position.nBrokerID,
                 " AccountID=", position.strAccountID, " SubAccountID=", position.strSubAccountID,
                 " WalletID=", position.nWalletID, " AssetID=", position.AssetID.ToString()));
  if (!isInList) return ToWallets(&IWalletManager::SafeAddWalletDailyPosition, std::move(position));
  PositionsOf(broker, position.strAccountID, position.nWalletID, position.AssetID.nBolsa)
      .lstDaily.push_back(std::move(position));
}

// Hands over what was collected for one account. Taking positions by value lets the caller empty
// its record first, so the next list starts from nothing.
void TWalletProtocolDecoder::EndPositions(const TBroker& broker, TPositions positions,
                                          WalletHistoryListRec list) {
  // Without damage everything goes over as one list, even an empty one, which tells the wallets
  // that there are no positions.
  if (!broker.bPositionsDamaged) {
    list.lstOpen = std::move(positions.lstOpen);
    list.lstDaily = std::move(positions.lstDaily);
    return ToWallets(&IWalletManager::SafeAddWalletPositionFull, std::move(list));
  }
  // After damage the positions go over singly, as if they had come outside a list, so that a lost
  // one isn't taken for a closed one.
  for (auto& position : positions.lstOpen)
    ToWallets(&IWalletManager::SafeAddWalletOpenPosition, std::move(position));
  for (auto& position : positions.lstDaily)
    ToWallets(&IWalletManager::SafeAddWalletDailyPosition, std::move(position));
}

// ---- Lists

void TWalletProtocolDecoder::ProcessWalletList(TBroker& broker, TKrellFields& fields) {
  TNewWallet wallet;
  bool isInList = false;
  int32_t size = 0;
  if (!fields.Read(wallet.nUserID, wallet.nBrokerID, Ansi{wallet.strAccountID},
                   LongAnsi{wallet.strSubAccountID}, wallet.nWalletID, wallet.wtWallet,
                   Ansi{wallet.strWalletName}, wallet.wsStatus, wallet.bDelete, isInList, size)) {
    // The entry is lost, so EndWallets must not present the others as the whole list.
    broker.Wallets.bDamaged = true;
    return;
  }
  // The size comes from the message and is checked before use. With 30 bytes left, a size of 40
  // skips the block, and the wallet is still delivered, without its strategy.
  if (HasStrategy(wallet.wtWallet) && size > 0 && size <= fields.RemainingSize()) {
    // A reader of its own keeps the strategy fields within the stated size. A short block then
    // leaves later fields at their defaults and doesn't fail the entry itself.
    TKrellFields strategy(fields.GetBytes(static_cast<size_t>(size)));
    TAssetIdentifier asset;
    strategy.ReadIfThere(asset.nBolsa, Ansi{asset.strTicker}, wallet.itInterval, wallet.nOffset);
    // The name is optional too and is tried only when at least two bytes remain.
    if (strategy.RemainingSize() >= 2) strategy.Read(LongAnsi{wallet.strStrategyName});
    // The asset is read in the server's form and converted once its exchange and ticker are known.
    wallet.AssetID = FromServerAsset(asset);
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessWalletList : nWalletID=", wallet.nWalletID,
                           " nUserID=", wallet.nUserID, " nBrokerID=", wallet.nBrokerID,
                           " strAccountID=", wallet.strAccountID, " strSubAccountID=", wallet.strSubAccountID,
                           " strWalletName=", wallet.strWalletName,
                           " WalletType=", WalletTypeToString(wallet.wtWallet),
                           " WalletStatus=", WalletStatusToString(wallet.wsStatus),
                           " bDelete=", wallet.bDelete, " bFull=", isInList));
  // A wallet outside a list is an update and goes out at once. One in a list waits for
  // WalletHistoryEnd.
  if (!isInList) return PostToWallets(WM_WALLET_HISTORY_UPDATE, std::move(wallet));
  // If a list names the same wallet twice, the later entry replaces the earlier one.
  broker.Wallets.dctRecords.insert_or_assign(wallet.nWalletID, std::move(wallet));
}

// Ends a list of wallets. The caller chooses the method that takes the full list and the message
// that carries single wallets, so the same steps can serve another transfer.
void TWalletProtocolDecoder::EndWallets(TTransfer<TNewWallet>& wallets, WalletHistoryListRec list,
                                        void (IWalletManager::*take)(WalletHistoryListRec),
                                        uint32_t nUpdateMessage) {
  list.ResultType = TReportEndType::WalletHistoryEnd;
  // The transfer is taken out and replaced by a new one before anything is sent, so neither its
  // wallets nor its damage mark carries over to the next list.
  TTransfer<TNewWallet> received = std::exchange(wallets, {});
  for (auto& [id, wallet] : received.dctRecords) {
    // A damaged transfer is sent as separate updates. Say two of three wallets could be read: both
    // are posted, and no full list suggests that the third is gone.
    if (received.bDamaged) {
      PostToWallets(nUpdateMessage, std::move(wallet));
    } else {
      list.lstWallets.push_back(std::move(wallet));
    }
  }
  // An undamaged list goes over even when empty.
  if (!received.bDamaged) ToWallets(take, std::move(list));
}

// The end of a list or report. It names the same account as what it ends.
void TWalletProtocolDecoder::ProcessWalletResult(TBroker& broker, TKrellFields& fields) {
  using enum TReportEndType;
  std::string account, subAccount, user;
  TReportEndType type{};
  TMessageID messageID = TMessageID::None;
  int64_t walletID = 0;
  // The account and the type are required, the rest may be missing. A missing wallet id stays 0,
  // and the record is then looked up under wallet 0.
  if (!fields.Read(account, type)) return;
  fields.ReadIfThere(subAccount, messageID, user, Widened{walletID});
  // Catches an optional field that was there but couldn't be read. Ending a list under a half-read
  // account or wallet would pick the wrong record.
  if (fields.Failed()) return;
  AccountDecodingRec& receiving = GetAccountDecodingRec(broker, account, walletID);
  WalletHistoryListRec list{.nBrokerID = broker.nBrokerID,
                            .nInstanceID = -1,
                            .strAccountID = account,
                            .strSubAccountID = subAccount,
                            .ResultType = type};
  if (type == PositionEnd || type == PositionReplayEnd) {
    list.nWalletID = walletID;
    // Drawn at the end of the list, after the ages of the positions in it.
    list.Age = m_Session.NextPositionAge();
    TPositions& positions = type == PositionEnd ? receiving.Positions : receiving.ReplayPositions;
    // The exchange leaves empty lists in the record for the next transfer.
    EndPositions(broker, std::exchange(positions, {}), std::move(list));
  } else if (type == HistoryReportResult || type == ReplayReportResult) {
    // Built from the end message alone, so there is a report to post even when no operation came
    // before it. EndReport adds the operations.
    KrellReportPerformance report = NewReport(broker.nBrokerID, walletID, UserID(user));
    report.strAccountID = account;
    report.strSubAccountID = subAccount;
    report.nMessageID = messageID;
    const bool isReplay = type == ReplayReportResult;
    EndReport(isReplay ? receiving.ReceivingReplayReport : receiving.ReceivingHistoryReport,
              std::move(report), isReplay);
  } else if (type == WalletHistoryEnd) {
    // Wallets are collected per broker, not per account, so the account record found above plays
    // no part here.
    EndWallets(broker.Wallets, std::move(list), &IWalletManager::SafeAddWalletHistoryFull,
               WM_WALLET_HISTORY_UPDATE);
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessWalletResult : BrokerID=", broker.nBrokerID,
                           " Account=", account, " SubAccount=", subAccount, " WalletID=", walletID,
                           " UserID=", user, " MessageID=", messageID,
                           " HistoryResult=", ReportEndTypeToString(type)));
}

// ---- Performance reports

void TWalletProtocolDecoder::EndReport(std::optional<KrellReportPerformance>& receiving,
                                       KrellReportPerformance report, bool isReplay) {
  // The log tells "nil", when no page came at all, from "0", when a report was begun but holds no
  // operations.
  std::string other, count = "nil";
  if (receiving) {
    count = std::to_string(receiving->lstOperation.size());
    // A differing id is only logged. The operations are still handed over, under the id of the end
    // message.
    if (receiving->nMessageID != report.nMessageID) {
      other = RecordText(isReplay ? " ReplayReportMessageID=" : " HistoryReportMessageID=",
                         receiving->nMessageID);
    }
    // Only the operations are taken from the collected report; its ids give way to those of the
    // end message. The reset lets the next page begin a new report.
    report.lstOperation = std::move(receiving->lstOperation);
    receiving.reset();
  }
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessWalletResult : ReportResult ResultReport=",
                           isReplay ? "ReplayReportResult" : "HistoryReportResult", " Replay=", isReplay,
                           " lstOperation=", count, " BrokerID=", report.nBrokerID,
                           " AccountID=", report.strAccountID, " SubAccountID=", report.strSubAccountID,
                           " UserID=", report.nUserID, " WalletID=", report.nWalletID,
                           " MessageID=", report.nMessageID, other));
  // Posted without operations too, so a request for days without trades still gets its answer.
  PostToWallets(WM_WALLET_PERFORMANCE_HISTORY_RESULT, std::move(report));
}

void TWalletProtocolDecoder::ProcessHistoryOperation(TBroker& broker, TKrellFields& fields) {
  TMessageID messageID{};
  std::string user;
  int64_t walletID = 0;
  fields.Read(messageID, user, Widened{walletID});
  TOperationPage page(fields, false);
  // One check covers both the ids above and what the page itself has read.
  if (fields.Failed()) return;
  const bool isReplay = m_Session.IsReplayExchange(page.Exchange());
  // A page names no account, so its report is kept under the empty one. The end message finds it
  // only if its account is empty and its wallet id is the same.
  AccountDecodingRec& account = GetAccountDecodingRec(broker, "", walletID);
  auto& report = isReplay ? account.ReceivingReplayReport : account.ReceivingHistoryReport;
  // The first page begins the report and sets its user; later pages add to it.
  if (!report) report = NewReport(broker.nBrokerID, walletID, UserID(user));
  const bool isWhole =
      page.AddTo(*report, [](const TOperationPart& part) { LogOperation("TWalletProtocolDecoder", part); });
  // An incomplete page marks the message as failed, but the report stays open for the pages that
  // follow and for its end.
  if (!isWhole) fields.Fail();
  // A page without an id keeps the one already known. If pages bring 7, none and 7, the report
  // stays at 7.
  if (messageID != TMessageID::None) report->nMessageID = messageID;
  LogRotOptional(RecordText("TWalletProtocolDecoder.ProcessHistoryOperation : WalletID=", walletID,
                            " UserID=", user, " MessageID=", report->nMessageID, " Replay=", isReplay,
                            " TotalOperations=", page.Count(), " LastTrade=", page.IsLastPart(),
                            " TimeStamp=", HighResNowNs()));
}

// Puts together one operation that may come in several parts. FullOperation holds what has come so
// far, and the report is posted with the last part.
void TWalletProtocolDecoder::ProcessRealtimeOperation(TBroker& broker, TKrellFields& fields) {
  std::string user;
  int64_t walletID = 0;
  bool isFull = false;
  if (!fields.Read(user, Widened{walletID}, Unused{1}, isFull)) return;
  auto& report = GetAccountDecodingRec(broker, "", walletID).ReceivingUpdateReport;
  if (!report) report = NewReport(broker.nBrokerID, walletID, UserID(user));
  // The operation so far is passed in, so that a part can continue it.
  auto part = ReadOperation(fields, report->FullOperation, {});
  // An unreadable part drops the whole operation, since the parts after it would otherwise be
  // joined across a gap.
  if (!part) return report.reset();
  LogOperation("TWalletProtocolDecoder", *part);
  LogRotOptional(RecordText("TWalletProtocolDecoder.ProcessRealtimeOperation : WalletID=", walletID,
                            " UserID=", user, " MessageID=", report->nMessageID, " Full=", isFull,
                            " LastTrade=", part->bIsLast, " TimeStamp=", HighResNowNs()));
  part->Operation.bFull = isFull;
  // Worked out before the operation is moved into the report in the next line.
  const bool isWorthIt = part->Operation.AssetID.nBolsa != 0;
  report->FullOperation = std::move(part->Operation);
  if (!part->bIsLast) return;
  // An operation without an exchange is not posted, but its report is dropped below all the same,
  // so the next one starts afresh.
  if (isWorthIt) PostToWallets(WM_WALLET_PERFORMANCE_UPDATE_RESULT, std::move(*report));
  report.reset();
}

}  // namespace kestro
