// Positions, and the operations of performance reports.
#include "core/CompressionU.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/AccountDescription.h"
#include "records/RecordText.h"
#include "routing/client/KrellProtocolDecoderU.h"

namespace kestro {
namespace {

using krell::Ansi;
using krell::Unused;
using krell::Widened;

constexpr size_t kLargestBlock = 4096;  // of inflated data

TAccPosRec ReadPosition(TKrellFields& fields, bool isThere) {
  TAccPosRec position{.Side = TKrellOrderSide::Unknown};
  if (isThere) fields.Read(position.Side, position.nQtd, position.dAvgPrice);
  return position;
}

}  // namespace

// Positions

void TKrellProtocolDecoder::ProcessOpenPosition(TBroker& broker, TKrellFields& fields) {
  AccountOpenPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  position.dOpenServerBrokerage = -1;
  bool isFull = false, hasIntraday = false, hasConsolidated = false;
  fields.Read(Ansi{position.strAccountID}, Ansi{position.strSubAccountID}, isFull,
              Ansi{position.AssetID.strTicker}, position.AssetID.nBolsa, hasIntraday, hasConsolidated,
              position.bHasYeasterdayCons, position.tpPriceStatus, position.sqsQtdStatus);
  position.apIntraday = ReadPosition(fields, hasIntraday);
  position.apConsolidated = ReadPosition(fields, hasConsolidated);
  position.apYeasterdayCons = ReadPosition(fields, position.bHasYeasterdayCons);
  if (!fields.Read(position.dtPositionDate, position.nSellOpenQtd, position.nBuyOpenQtd,
                   position.bIsCollateral, Unused{4}, position.nLastEventID)) {
    return;
  }
  fields.ReadIfThere(position.nHedgeID, position.dtLastEventDate, position.dAvgPrice,
                     position.dOpenServerBrokerage);
  if (position.dtPositionDate == 0) position.dtPositionDate = AddHoursTo(DatePartOf(Now()), -24);
  position.AssetID = FromServerAsset(position.AssetID);
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessOpenPosition: Full=%d ", isFull) +
                position.ToFmtBlock());
  if (!isFull) return HandOver(&IRoteamentoManager::SafeAddOpenPosition, std::move(position));
  AccountDecodingRec* const account = FindAccountDecoding(broker, position.strAccountID);
  if (!account) return;
  const bool isReplay = m_Session.IsReplayExchange(position.AssetID.nBolsa);
  (isReplay ? account->lstOpenPositionReplay : account->lstOpenPosition).push_back(std::move(position));
}

void TKrellProtocolDecoder::ProcessDailyPosition(TBroker& broker, TKrellFields& fields) {
  AccountTotalPositionRec position;
  position.nBrokerID = broker.nBrokerID;
  position.curTodayServerBrokerage = -1;
  bool isFull = false;
  if (!fields.Read(position.strAccountID, position.strSubAccountID, isFull, position.AssetID.strTicker,
                   position.AssetID.nBolsa, position.nIntradayBuyQtd, position.nIntradaySellQtd,
                   position.dIntradayBuyAvgPrice, position.dIntradaySellAvgPrice, position.tpPriceStatus,
                   position.sqsQtdStatus, position.nConsolBuyQtd, position.nConsolSellQtd,
                   position.dConsolBuyAvgPrice, position.dConsolSellAvgPrice)) {
    return;
  }
  fields.ReadIfThere(position.dtLastTrade, position.nHedgeID, position.nBuyToday, position.nSellToday,
                     position.dAvgBuy, position.dAvgSell, position.curTodayServerBrokerage);
  position.AssetID = FromServerAsset(position.AssetID);
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessDailyPosition: Full=%d ", isFull) +
                position.ToFmtBlock());
  if (!isFull) return HandOver(&IRoteamentoManager::SafeAddDailyPosition, std::move(position));
  AccountDecodingRec* const account = FindAccountDecoding(broker, position.strAccountID);
  if (!account) return;
  const bool isReplay = m_Session.IsReplayExchange(position.AssetID.nBolsa);
  (isReplay ? account->lstDailyPositionReplay : account->lstDailyPosition).push_back(std::move(position));
}

// Operations

// Reads an operation, or a part of it: the trades of one with the same id are added to it.
std::optional<OperationPerformance> TKrellProtocolDecoder::DecodeOperation(
    TKrellFields& fields, std::optional<OperationPerformance> current, bool hasSubAccount,
    bool& isLastPart) const {
  constexpr int32_t kLeastTrade = 32;
  TAssetIdentifier asset;
  uint64_t id = 0;
  if (!fields.Read(isLastPart, asset.strTicker, asset.nBolsa, id)) return std::nullopt;
  if (!current || current->nOperationID != id) {
    current = OperationPerformance{.nOperationID = id, .AssetID = FromServerAsset(asset)};
  }
  fields.Read(current->dtOpen, current->dtClose, current->Side, current->nBuyQtd, current->nSellQtd,
              current->dBuyPrice, current->dSellPrice, current->dBrokerage, Unused{4});
  current->dtCloseVis = current->dtClose;
  if (hasSubAccount) fields.Read(current->strSubAccID);
  const size_t before = current->lstTrades.size();
  const int32_t count = fields.ReadCount(kLeastTrade);
  for (int32_t left = count; left > 0 && !fields.Failed(); --left) {
    TradesOperation& trade = current->lstTrades.emplace_back();
    fields.Read(Widened{trade.nTradeID}, trade.strClOrdID, trade.strTicker, trade.nQtd, trade.dPrice,
                trade.psPriceStatus, trade.poPriceOrigem, trade.dtExecDate);
  }
  if (fields.Failed()) return std::nullopt;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TKrellProtocolDecoder.DecodeOperation : OperationID=", id, " SubAcc=", current->strSubAccID,
        " AssetID=", current->AssetID.ToString(), " dtOpen=", DateTimeToStr(current->dtOpen), " dtClose=",
        DateTimeToStr(current->dtClose), " BuyQtd=", current->nBuyQtd, " SellQtd=", current->nSellQtd,
        " BuyPrice=", current->dBuyPrice, " SellPrice=", current->dSellPrice, " AcumTrades=", before,
        " TotalTrades=", count, " Brokerage=", current->dBrokerage, " TimeStamp=", HighResNowNs()));
  }
  return current;
}

void TKrellProtocolDecoder::ProcessHistoryOperation(TBroker& broker, TKrellFields& fields) {
  TMessageID messageID{};
  std::string strAccount, strSubAccount;
  int32_t count = 0, packed = 0;
  bool hasSubAccount = false;
  fields.Read(messageID, strAccount, strSubAccount, count, hasSubAccount, packed);
  if (packed < 0) fields.Fail();
  const std::string_view block =
      fields.Failed() ? std::string_view() : fields.GetBytes(static_cast<size_t>(packed));
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  const auto data = count > 0 ? Inflate(block, kLargestBlock) : std::string();
  if (!data) return fields.Fail();

  TKrellFields operations(*data);
  operations.Take<uint8_t>();  // the first one tells which report they are for
  operations.Take<std::string>();
  const bool isReplay = m_Session.IsReplayExchange(operations.Take<uint8_t>());
  operations = TKrellFields(*data);
  TOperationReports& reports = account->dctReports[strSubAccount];
  auto& report = isReplay ? reports.ReceivingReplayReport : reports.ReceivingHistoryReport;
  if (!report) {
    report = KrellReportPerformance{.nInstanceID = -1,
                                    .nBrokerID = broker.nBrokerID,
                                    .strAccountID = strAccount,
                                    .strSubAccountID = strSubAccount,
                                    .nMessageID = TMessageID::None};
  }
  bool isLastPart = false;
  for (int32_t left = count; left > 0; --left) {
    auto operation = DecodeOperation(operations, std::exchange(report->FullOperation, std::nullopt),
                                     hasSubAccount, isLastPart);
    if (!operation) {
      fields.Fail();  // what came before stays
      break;
    }
    LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessHistoryOperation.Decode AccountID=%s MessageID=%d "
                            "Replay=%d ",
                            strAccount, messageID, isReplay) +
                  operation->ToFmtBlock());
    if (!isLastPart) {
      report->FullOperation = std::move(operation);
    } else if (operation->AssetID.nBolsa != 0) {
      operation->bFull = true;
      report->lstOperation.push_back(std::move(*operation));
    }
  }
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessHistoryOperation BrokerID=%d AccountID=%s SubAccountID=%s "
                "MessageID=%d Replay=%d TotalOperations=%d LastTrade=%d",
                broker.nBrokerID, strAccount, strSubAccount, messageID, isReplay, count, isLastPart));
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TKrellProtocolDecoder.ProcessHistoryOperation : BrokerID=", broker.nBrokerID, " Conta=", strAccount,
        " SubConta=", strSubAccount, " MessageID=", report->nMessageID, " Replay=", isReplay,
        " TotalOperations=", count, " LastTrade=", isLastPart, " TimeStamp=", HighResNowNs()));
  }
  if (messageID == TMessageID::None) return;
  report->nMessageID = messageID;
  const TOperationList& list = report->lstOperation;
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

void TKrellProtocolDecoder::EndReport(TBroker& broker, const std::string& strAccount,
                                      const std::string& strSubAccount, TMessageID nMessageID,
                                      bool isReplay) {
  KrellReportPerformance report{.nInstanceID = -1,
                                .nBrokerID = broker.nBrokerID,
                                .strAccountID = strAccount,
                                .strSubAccountID = strSubAccount,
                                .nMessageID = nMessageID};
  std::string other;
  if (AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount)) {
    TOperationReports& reports = account->dctReports[strSubAccount];
    auto& received = isReplay ? reports.ReceivingReplayReport : reports.ReceivingHistoryReport;
    if (received && received->nMessageID != nMessageID) {
      other =
          RecordText(isReplay ? " ReplayReportMessageID=" : " HistoryReportMessageID=", received->nMessageID);
    }
    if (received) report.lstOperation = std::move(received->lstOperation);
    received.reset();
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessKrellResult : ReportResult ResultReport=",
                           isReplay ? "ReplayReportResult" : "HistoryReportResult", " Replay=", isReplay,
                           " lstOperation=", report.lstOperation.size(), " BrokerID=", broker.nBrokerID,
                           " AccountID=", strAccount, " SubAccountID=", strSubAccount,
                           " MessageID=", nMessageID, other));
  Report<WM_PERFORMANCE_HISTORY_RESULT>(broker.nBrokerID, std::move(report));
}

void TKrellProtocolDecoder::ProcessRealtimeOperation(TBroker& broker, TKrellFields& fields) {
  const auto strAccount = fields.Take<std::string>(), strSubAccount = fields.Take<std::string>();
  bool isFull = false, isLastPart = false;
  fields.Read(Unused{1}, isFull);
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
  auto operation =
      DecodeOperation(fields, std::exchange(report->FullOperation, std::nullopt), false, isLastPart);
  if (!operation) return report.reset();
  operation->bFull = isFull;
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessUpdateOperation BrokerID=%d AccountID=%s SubAccountID=%s "
                "MessageID=%d Full=%d LastTrade=%d ",
                broker.nBrokerID, strAccount, strSubAccount, report->nMessageID, isFull, isLastPart) +
      operation->ToFmtBlock());
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessRealtimeOperation : BrokerID=", broker.nBrokerID,
                              " Conta=", strAccount, " SubConta=", strSubAccount,
                              " MessageID=", report->nMessageID, " Full=", isFull, " LastTrade=", isLastPart,
                              " TimeStamp=", HighResNowNs()));
  }
  const bool isWorthIt = operation->AssetID.nBolsa != 0;
  report->FullOperation = std::move(operation);
  if (!isLastPart) return;
  if (isWorthIt) Report<WM_PERFORMANCE_UPDATE_RESULT>(broker.nBrokerID, std::move(*report));
  report.reset();
}

void TKrellProtocolDecoder::ProcessInvalidateOperation(TBroker& broker, TKrellFields& fields) {
  TAccountDescription account{.nCorretoraID = broker.nBrokerID};
  if (!fields.Read(account.strAccountID, account.strSubAccountID)) return;
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessInvalidateOperation : BrokerID=", broker.nBrokerID,
                           " Conta=", account.strAccountID, " SubConta=", account.strSubAccountID,
                           " TimeStamp=", HighResNowNs()));
  Report<WM_PERFORMANCE_HISTORY_CLEAR>(broker.nBrokerID, std::move(account));
}

}  // namespace kestro
