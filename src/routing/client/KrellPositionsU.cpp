// Positions, and the operations of performance reports.
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/AccountDescription.h"
#include "records/RecordText.h"
#include "routing/client/KrellPositionFieldsU.h"
#include "routing/client/KrellProtocolDecoderU.h"

namespace kestro {

// Positions

void TKrellProtocolDecoder::ProcessOpenPosition(TBroker& broker, TKrellFields& fields) {
  AccountOpenPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  // Taken as the message is decoded, so a position that is put into a list keeps the age of its
  // own arrival and not that of the list's end.
  position.Age = m_Session.NextPositionAge();
  // Stays -1 when the message ends before the optional fields, which tells a missing brokerage
  // from one of 0.
  position.dOpenServerBrokerage = -1;
  bool isFull = false;
  // A position with missing fields is dropped whole. Returning is enough: `fields` keeps the
  // failure, and ProcessBrokerMessage marks the kind as damaged and reports the frame.
  if (!ReadOpenPosition(fields, position, isFull) ||
      !fields.Read(position.dtPositionDate, position.nSellOpenQtd, position.nBuyOpenQtd,
                   position.bIsCollateral, krell::Unused{4}, position.nLastEventID)) {
    return;
  }
  // These may be absent without failing the message; the values set above then stay.
  fields.ReadIfThere(position.nHedgeID, position.dtLastEventDate, position.dAvgPrice,
                     position.dOpenServerBrokerage);
  if (position.dtPositionDate == 0) position.dtPositionDate = DateOfOldPosition(m_Session.ServerNow());
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessOpenPosition: Full=%d ", isFull) + position.ToFmtBlock(),
      kDecoderTag);
  // A single position goes out at once, while one that belongs to a list is gathered in its
  // account's record.
  if (!isFull) return HandOver(&IRoteamentoManager::SafeAddOpenPosition, std::move(position));
  AccountDecodingRec* const account = FindAccountDecoding(broker, position.strAccountID);
  // Decided by the exchange after FromServerAsset has been applied. Replay positions are gathered
  // apart, so the two lists never mix.
  if (!account) return;
  const bool isReplay = m_Session.IsReplayExchange(position.AssetID.nBolsa);
  (isReplay ? account->lstOpenPositionReplay : account->lstOpenPosition).push_back(std::move(position));
}

// Same path as ProcessOpenPosition: read, log, then hand over or gather by account. It differs in
// that no date is filled in, and in its own pair of lists.
void TKrellProtocolDecoder::ProcessDailyPosition(TBroker& broker, TKrellFields& fields) {
  AccountTotalPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  position.Age = m_Session.NextPositionAge();
  // Marks a brokerage that was not sent, as the optional fields below may be absent.
  position.curTodayServerBrokerage = -1;
  bool isFull = false;
  if (!ReadDailyPosition(fields, position, isFull)) return;
  fields.ReadIfThere(position.dtLastTrade, position.nHedgeID, position.nBuyToday, position.nSellToday,
                     position.dAvgBuy, position.dAvgSell, position.curTodayServerBrokerage);
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessDailyPosition: Full=%d ", isFull) + position.ToFmtBlock(),
      kDecoderTag);
  if (!isFull) return HandOver(&IRoteamentoManager::SafeAddDailyPosition, std::move(position));
  AccountDecodingRec* const account = FindAccountDecoding(broker, position.strAccountID);
  // Null just for an empty account name; such a listed position has no list to join and is dropped
  // without failing the message.
  if (!account) return;
  const bool isReplay = m_Session.IsReplayExchange(position.AssetID.nBolsa);
  (isReplay ? account->lstDailyPositionReplay : account->lstDailyPosition).push_back(std::move(position));
}

// Operations

void TKrellProtocolDecoder::LogOperationPart(const TOperationPart& part) const {
  // LogOperation asks the same flag, but by then the text of the amounts would have been built for
  // nothing.
  if (!g_bLogRotOptional) return;
  const OperationPerformance& operation = part.Operation;
  LogOperation("TKrellProtocolDecoder", part,
               RecordText(" BuyQtd=", operation.nBuyQtd, " SellQtd=", operation.nSellQtd,
                          " BuyPrice=", operation.dBuyPrice, " SellPrice=", operation.dSellPrice));
}

// Adds one page of a performance report to what the account has gathered for this subaccount. The
// report lives in the account's record between messages, and EndReport takes it out when the
// result arrives.
void TKrellProtocolDecoder::ProcessHistoryOperation(TBroker& broker, TKrellFields& fields) {
  TMessageID messageID{};
  std::string strAccount, strSubAccount;
  fields.Read(messageID, strAccount, strSubAccount);
  // Has to be built before the test for failure below, as its constructor reads the rest of the
  // message and can fail it.
  TOperationPage page(fields, true);
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  // The first operation decides for the whole page, so all its operations join the same report.
  const bool isReplay = m_Session.IsReplayExchange(page.Exchange());
  TOperationReports& reports = account->dctReports[strSubAccount];
  auto& report = isReplay ? reports.ReceivingReplayReport : reports.ReceivingHistoryReport;
  // The first page starts the report without a message ID; it gets one below from a page that
  // carries it.
  if (!report) {
    report = KrellReportPerformance{.nInstanceID = -1,
                                    .nBrokerID = broker.nBrokerID,
                                    .strAccountID = strAccount,
                                    .strSubAccountID = strSubAccount,
                                    .nMessageID = TMessageID::None};
  }
  // The callback sees each part before AddTo moves it into the report, so it may log the operation
  // but must not keep a reference to it.
  const bool isWhole = page.AddTo(*report, [&](const TOperationPart& part) {
    LogOperationPart(part);
    LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessHistoryOperation.Decode AccountID=%s MessageID=%d "
                            "Replay=%d ",
                            strAccount, messageID, isReplay) +
                      part.Operation.ToFmtBlock(),
                  kDecoderTag);
  });
  // Marks the message as damaged for ProcessBrokerMessage. The operations read before the damage
  // stay in the report, and the progress below may still be told.
  if (!isWhole) fields.Fail();
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessHistoryOperation BrokerID=%d AccountID=%s SubAccountID=%s "
                "MessageID=%d Replay=%d TotalOperations=%d LastTrade=%d",
                broker.nBrokerID, strAccount, strSubAccount, messageID, isReplay, page.Count(),
                page.IsLastPart()),
      kDecoderTag);
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TKrellProtocolDecoder.ProcessHistoryOperation : BrokerID=", broker.nBrokerID, " Conta=", strAccount,
        " SubConta=", strSubAccount, " MessageID=", report->nMessageID, " Replay=", isReplay,
        " TotalOperations=", page.Count(), " LastTrade=", page.IsLastPart(), " TimeStamp=", HighResNowNs()));
  }
  // A page without an ID leaves its operations in the report but tells no progress, as there is no
  // request to name.
  if (messageID == TMessageID::None) return;
  report->nMessageID = messageID;
  const TOperationList& list = report->lstOperation;
  // Progress is told only when the newest finished operation opened later than the one told last.
  // After 45000 was told, a page that ends at 45000 again is silent and one that ends at 45001 is
  // told. An operation still waiting for its next part is not in the list and does not count.
  if (list.empty() || !(list.back().dtOpen > report->dtLastDateRcvd)) return;
  report->dtLastDateRcvd = list.back().dtOpen;
  Report<WM_PERFORMANCE_HISTORY_PROGRESS>(broker.nBrokerID, {.nMessageID = messageID,
                                                             .nWalletID = report->nWalletID,
                                                             .nBrokerID = broker.nBrokerID,
                                                             .strAccountID = strAccount,
                                                             .strSubAccountID = strSubAccount,
                                                             .dtFirstDate = list.front().dtOpen,
                                                             .dtLastDateRcvd = report->dtLastDateRcvd});
}

// Closes the gathering that ProcessHistoryOperation began and sends the report on. A result is
// sent even when nothing was gathered, with an empty list, so the request still gets its end.
void TKrellProtocolDecoder::EndReport(TBroker& broker, const std::string& strAccount,
                                      const std::string& strSubAccount, TMessageID nMessageID,
                                      bool isReplay) {
  // Built anew with the ID of the result; only the operations are taken over from what was
  // gathered.
  KrellReportPerformance report{.nInstanceID = -1,
                                .nBrokerID = broker.nBrokerID,
                                .strAccountID = strAccount,
                                .strSubAccountID = strSubAccount,
                                .nMessageID = nMessageID};
  // In the log "nil" means that no page came at all, while "0" means that pages came without a
  // finished operation.
  std::string other, operations = "nil";
  if (AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount)) {
    TOperationReports& reports = account->dctReports[strSubAccount];
    auto& received = isReplay ? reports.ReceivingReplayReport : reports.ReceivingHistoryReport;
    // A differing ID is only noted in the log; the operations are handed over all the same.
    if (received && received->nMessageID != nMessageID) {
      other =
          RecordText(isReplay ? " ReplayReportMessageID=" : " HistoryReportMessageID=", received->nMessageID);
    }
    if (received) {
      report.lstOperation = std::move(received->lstOperation);
      operations = std::to_string(report.lstOperation.size());
    }
    // The next report for this subaccount starts empty. An operation whose last part never came
    // goes with it.
    received.reset();
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessKrellResult : ReportResult ResultReport=",
                           isReplay ? "ReplayReportResult" : "HistoryReportResult", " Replay=", isReplay,
                           " lstOperation=", operations, " BrokerID=", broker.nBrokerID, " AccountID=",
                           strAccount, " SubAccountID=", strSubAccount, " MessageID=", nMessageID, other));
  Report<WM_PERFORMANCE_HISTORY_RESULT>(broker.nBrokerID, std::move(report));
}

// Gathers a single operation from its parts, one part per message, and reports it with the last
// one. With parts of 3 and 2 trades, the first message stores 3 and returns, and the second joins
// them to 5 and reports once.
void TKrellProtocolDecoder::ProcessRealtimeOperation(TBroker& broker, TKrellFields& fields) {
  // Each declarator is completed before the next begins, so the account is surely read before the
  // subaccount.
  const auto strAccount = fields.Take<std::string>(), strSubAccount = fields.Take<std::string>();
  bool isFull = false;
  fields.Read(krell::Unused{1}, isFull);
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  auto& report = account->dctReports[strSubAccount].ReceivingUpdateReport;
  if (!report) {
    report = KrellReportPerformance{.nInstanceID = -1,
                                    .nBrokerID = broker.nBrokerID,
                                    .strAccountID = strAccount,
                                    .strSubAccountID = strSubAccount,
                                    .nMessageID = TMessageID::None};
  }
  // The subaccount came at the head of the message, so the form does not expect it again within
  // the operation.
  auto part = ReadOperation(fields, report->FullOperation, {.bReserved = true});
  // ReadOperation leaves the earlier parts alone, but with one part missing the operation can't be
  // completed any more, so they are dropped here.
  if (!part) return report.reset();
  LogOperationPart(*part);
  OperationPerformance& operation = part->Operation;
  // Comes from the message here, whereas AddTo sets it for every finished operation of a page.
  operation.bFull = isFull;
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessUpdateOperation BrokerID=%d AccountID=%s SubAccountID=%s "
                "MessageID=%d Full=%d LastTrade=%d ",
                broker.nBrokerID, strAccount, strSubAccount, report->nMessageID, isFull, part->bIsLast) +
          operation.ToFmtBlock(),
      kDecoderTag);
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessRealtimeOperation : BrokerID=", broker.nBrokerID,
                              " Conta=", strAccount, " SubConta=", strSubAccount,
                              " MessageID=", report->nMessageID, " Full=", isFull,
                              " LastTrade=", part->bIsLast, " TimeStamp=", HighResNowNs()));
  }
  // Asked before the operation is moved away below. An operation without an exchange is gathered
  // like the others but not reported, as in AddTo.
  const bool isWorthIt = operation.AssetID.nBolsa != 0;
  // Put back on every part: ReadOperation has emptied this place, and both the next part and the
  // final report look for the operation here.
  report->FullOperation = std::move(operation);
  if (!part->bIsLast) return;
  if (isWorthIt) Report<WM_PERFORMANCE_UPDATE_RESULT>(broker.nBrokerID, std::move(*report));
  // Moving out of an optional leaves it engaged, so without this the next operation would go on
  // with a used-up report.
  report.reset();
}

// Passes on that the operations of an account are to be cleared. The reports being gathered in the
// account's record are not touched.
void TKrellProtocolDecoder::ProcessInvalidateOperation(TBroker& broker, TKrellFields& fields) {
  TAccountDescription account{.nCorretoraID = broker.nBrokerID};
  if (!fields.Read(account.strAccountID, account.strSubAccountID)) return;
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessInvalidateOperation : BrokerID=", broker.nBrokerID,
                           " Conta=", account.strAccountID, " SubConta=", account.strSubAccountID,
                           " TimeStamp=", HighResNowNs()));
  Report<WM_PERFORMANCE_HISTORY_CLEAR>(broker.nBrokerID, std::move(account));
}

}  // namespace kestro
