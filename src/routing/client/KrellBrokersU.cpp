// What the server tells after a login: the brokers, what they allow, their accounts and operators.
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/AccountRecords.h"
#include "records/RecordText.h"
#include "routing/client/KrellProtocolDecoderU.h"

namespace kestro {

using krell::Ansi;
using krell::LongAnsi;
using krell::NameBytes;
using krell::Unused;

// An account that stands alone is handed over at once. Those of a list wait in the broker's record
// until the one marked last: of three, the first two return after being stored, and the third
// reports all three.
void TKrellProtocolDecoder::ProcessAccountInfo(TBroker& broker, TKrellFields& fields) {
  AccountDesc account{.pcCurrency = 1};
  bool isList = false, isLast = false;
  fields.Read(account.strContaID, account.strTitular, account.bValid, isList, isLast);
  // These fields come together or not at all: once a single byte remains, the user type, currency
  // and count must be readable, or the record fails as a whole.
  if (fields.RemainingSize() > 0) {
    uint8_t count = 0;
    fields.Read(account.utUserType, account.pcCurrency, count);
    const std::string_view exchanges = fields.GetBytes(count);
    account.lstAllowExchange.assign(exchanges.begin(), exchanges.end());
  }
  if (fields.Failed()) {
    // It may have been the last of a list. Without it each of the others stands for itself.
    for (AccountDesc& waiting : std::exchange(broker.lstAccounts, {}))
      HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddAccountDesc, std::move(waiting));
    return HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddAccountDesc, {});
  }
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessAccountInfo BrokerID=%d AccountID=%s Titular=%s bValid=%d "
                "bList=%d bLast=%d",
                broker.nBrokerID, account.strContaID, account.strTitular, account.bValid, isList, isLast),
      kDecoderTag);
  // Once the broker's account info counts as damaged, even the entries of a list go on singly: a
  // report of the whole list would lack those that could not be read, and a list may replace what
  // was known.
  if (!isList || broker.Damaged[kAccountInfo])
    return HandOver(broker.nBrokerID, &IRoteamentoManager::SafeAddAccountDesc, std::move(account));
  broker.lstAccounts.push_back(std::move(account));
  if (!isLast) return;
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessAccountInfo: Corretora=", broker.nBrokerID,
                           " Count=", broker.lstAccounts.size()));
  Report<WM_KRELL_ACCOUNT_LIST>(broker.nBrokerID, std::exchange(broker.lstAccounts, {}));
}

void TKrellProtocolDecoder::ProcessBrokerInfo(TBroker& broker, TKrellFields& fields) {
  BrokerDesc desc{.nKrellAgentID = -1, .bAuthenticatePasswd = true};
  if (!fields.Read(NameBytes{desc.strNome}, NameBytes{desc.strNomeCompleto}, desc.nAgenteID,
                   desc.batAccessType, desc.bHasOCOSupport, desc.bAssumeControl, desc.bRealTimeBalance)) {
    return;
  }
  fields.ReadIfThere(desc.bHasSwing);
  fields.SkipIfThere(2);
  fields.ReadIfThere(desc.bScheduleEnabled, desc.bRiskThermometerEnabled, desc.bServerDelvane,
                     desc.bAuthenticatePasswd, desc.bRealTimeMargin, desc.nKrellAgentID);
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessBrokerInfo: ") + desc.ToFmtBlock(), kDecoderTag);
  // Set only after the required fields were read, so a broken record leaves the earlier
  // description alone. It replaces that one whole, with the permissions gathered in it.
  broker.Desc = std::move(desc);
}

void TKrellProtocolDecoder::ProcessBrokerPermissionPacket(TBroker& broker, TKrellFields& fields) {
  BrokerPermissionRec permission;
  // Both keep 255 when the packet ends before them.
  TPositionMode positions{255};
  TMarginType margins{255};
  fields.Read(permission.PermissionGroup, permission.bEditStop);
  // Each of the three lists has a count byte before it. The test for failure ends a loop whose
  // count is larger than the data: if 200 are promised and the bytes end after two, the third read
  // fails, adds one worthless entry and stops.
  for (auto left = fields.Take<uint8_t>(); left > 0 && !fields.Failed(); --left) {
    permission.arStrategyType.push_back(fields.Take<TKrellTradeStrategy>());
  }
  for (auto left = fields.Take<uint8_t>(); left > 0 && !fields.Failed(); --left) {
    permission.arValidateType.push_back(fields.Take<TOrderValidity>());
  }
  for (auto left = fields.Take<uint8_t>(); left > 0 && !fields.Failed(); --left) {
    permission.arOrderType.push_back(fields.Take<TKrellOrderType>());
  }
  // Up to here the broker is untouched, so a packet that fails is dropped together with its
  // worthless entries.
  if (!fields.Read(permission.bHasIceberg, Unused{1}, permission.bHasFinancial)) return;
  fields.ReadIfThere(positions, margins, permission.bHasCrossMatch);

  // Permissions may come before the description itself. The broker then gets one that is marked as
  // holding permissions alone, with -1 for the agent.
  if (!broker.Desc) broker.Desc = BrokerDesc{.nAgenteID = -1, .bOnlyPermiss = true};
  broker.Desc->pmPositionAllowed = positions;
  broker.Desc->mtMarginAllowed = margins;
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessBrokerPermissionPacket: BrokerID=%d ", broker.nBrokerID) +
          permission.ToFmtBlock(),
      kDecoderTag);
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessBrokerPermissionPacket : BrokerID = ",
                           broker.nBrokerID, " BrokerPermissions ", permission.ToString()));
  broker.Desc->lstPermission.push_back(std::move(permission));
}

void TKrellProtocolDecoder::ProcessChangePasswordResult(TBroker& broker, TKrellFields& fields) {
  ChangePasswordResultDesc result{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(result.nMessageID, result.nResultCode, NameBytes{result.strMessage})) return;
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessChangePasswordResult BrokerID=%d MessageID=%d ResultCode=%s "
                "Message=%s",
                result.nBrokerID, result.nMessageID, PasswordResultToString(result.nResultCode),
                result.strMessage),
      kDecoderTag);
  Report<WM_KRELL_PASSWORD_CHANGE_RETURN>(broker.nBrokerID, std::move(result));
}

void TKrellProtocolDecoder::ProcessGHPInfo(TBroker& broker, TKrellFields& fields) {
  OperatorRec rec;
  fields.Read(Ansi{rec.strGHP});
  for (int32_t left = fields.ReadCount(1); left > 0 && !fields.Failed(); --left) {
    // The entry is added before it is read. If the read fails, the loop ends and the return below
    // drops the record with it.
    fields.Read(Ansi{rec.lstAccounts.emplace_back()});
  }
  bool isList = false, isLast = false;
  if (!fields.Read(isList, isLast)) return;
  LogRoteamento(
      RecordText("TKrellProtocolDecoder.ProcessGHPInfo : BrokerID=", broker.nBrokerID, rec.ToString()));
  // A single one may come amid a list, and has no part in it.
  if (!isList) {
    if (isLast) Report<WM_KRELL_GHP_UPDATE>(broker.nBrokerID, std::move(rec));
    return;
  }
  broker.lstOperators.push_back(std::move(rec));
  if (!isLast) return;
  std::vector<OperatorRec> operators = std::exchange(broker.lstOperators, {});
  if (!broker.Damaged[kOperatorInfo])
    return Report<WM_KRELL_GHP_LIST>(broker.nBrokerID, std::move(operators));
  // Without the list report nothing can be deleted because a damaged list lacks it. Unlike
  // accounts, operators wait for the last record even then.
  for (OperatorRec& each : operators) Report<WM_KRELL_GHP_UPDATE>(broker.nBrokerID, std::move(each));
}

void TKrellProtocolDecoder::ProcessRealTimeBalance(TBroker& broker, TKrellFields& fields) {
  TKrellExposureUpdate update;
  update.nBrokerId = broker.nBrokerID;
  uint8_t currency = 0;
  if (!fields.Read(Ansi{update.strAccountId}, update.dMarginValue, update.dMarginLevel, update.dMarginExcess,
                   currency, update.dUsedMargin)) {
    return;
  }
  update.pcCurrency = currency;
  HandOver(&IRoteamentoManager::SafeAddRealTimeMargin, std::move(update));
}

// The user's own limits, which the server enforces

void TKrellProtocolDecoder::ProcessKestroRiskInnerInfo(TBroker& broker, TKrellFields& fields) {
  TKestroRiskInner risk;
  risk.nBrokerID = broker.nBrokerID;
  // The order of the arguments is the order of the bytes: one moved or left out shifts the fields
  // behind it. A record read in part is not reported, since its limits would be a mix of read and
  // preset values.
  if (!fields.Read(risk.nMessageID, Unused{1}, LongAnsi{risk.strAccount}, LongAnsi{risk.strSubAccount},
                   risk.nWalletID, risk.bMarketPriceBaseline, risk.bEnableMaxLoss, risk.dMaxLoss,
                   risk.bEnableMaxGain, risk.dMaxGain, risk.bEnableMaxDrawDown, risk.dMaxDrawDown,
                   risk.bEnableMaxConsecutiveLosses, risk.nMaxConsecutiveLosses,
                   risk.bEnableMaxClosedOperations, risk.nMaxClosedOperations, risk.bEnableRejectOrders,
                   risk.dtRejectOrders, risk.bEnableRejectChanges, risk.dtRejectChanges, risk.bNotifyNear,
                   risk.bPlotRisk, risk.pcCurrency, risk.bEnableBatchQty, risk.dBatchQty,
                   risk.bEnableBatchPos, risk.dBatchPos, risk.RiskType, risk.bBlockDay)) {
    return;
  }
  Report<WM_KRELL_RISK_INFO>(broker.nBrokerID, std::move(risk));
}

void TKrellProtocolDecoder::ProcessKestroRiskInnerSummary(TBroker& broker, TKrellFields& fields) {
  // Bytes that an item takes at least, its own length word included.
  constexpr int32_t kLeastItem = 26;
  TKestroRiskInnerSummary summary;
  summary.nBrokerID = broker.nBrokerID;
  fields.Read(summary.nMessageID, Unused{1});
  int32_t left = 0;
  bool isLast = false;
  fields.Read(left, isLast);
  // Checked before the loop, so that a false count adds no entries at all. With 100 bytes left,
  // three items may fit (100 / 26), and a count of four fails.
  if (left < 0 || left > fields.RemainingSize() / kLeastItem) fields.Fail();
  for (; left > 0 && !fields.Failed(); --left) {
    const int32_t start = fields.Position();
    const auto length = fields.Take<uint16_t>();
    TKestroRiskInnerSummaryItem& item = summary.lstItems.emplace_back();
    fields.Read(LongAnsi{item.strAccount}, LongAnsi{item.strSubAccount}, item.nWalletID, item.State,
                item.dtUntil, LongAnsi{item.strMessage}, item.BlockReason);
    // The length counts from the item's start. A smaller one would set the position back into this
    // item, and 0 would read it again.
    if (length < kLeastItem) fields.Fail();
    // The next item is found by the length, not by where reading ended: from start 10 with length
    // 40 it begins at 50, even if the known fields ended at 45.
    fields.ResetPos(start + length);
  }
  if (fields.Failed()) return;
  // A packet that failed adds nothing, and those stored before it go on waiting for one marked
  // last.
  broker.lstRiskInnerSummaries.push_back(std::move(summary));
  if (isLast)
    Report<WM_KRELL_RISK_SUMMARY>(broker.nBrokerID, std::exchange(broker.lstRiskInnerSummaries, {}));
}

// Requests about the simulator's way of keeping positions

void TKrellProtocolDecoder::ProcessPositionModeChange(TBroker& broker, TKrellFields& fields) {
  ReportPositionMode("TKrellProtocolDecoder", broker.nBrokerID, fields);
}

void TKrellProtocolDecoder::ProcessAccountConfig(TBroker& broker, TKrellFields& fields) {
  ReportAccountConfig("TKrellProtocolDecoder", broker.nBrokerID, fields);
}

void TKrellProtocolDecoder::ProcessSimAccountResetResult(TBroker& broker, TKrellFields& fields) {
  TSimResetAccount account{.nBrokerID = broker.nBrokerID};
  // Both names are needed: half of the pair could point to another account.
  if (!fields.Read(Ansi{account.strAccount}, Ansi{account.strSubAccount})) return;
  LogRoteamento(
      RecordText("TKrellProtocolDecoder.ProcessSimAccountResetResult : BrokerID=", account.nBrokerID,
                 " Account=", account.strAccount, " SubAccount=", account.strSubAccount));
  Report<WM_SIMRESETACCOUNT_RESULT>(broker.nBrokerID, std::move(account));
}

}  // namespace kestro
