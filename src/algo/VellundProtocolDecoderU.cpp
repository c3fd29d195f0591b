/*
 * Turns the frames of the algorithmic order service into records and passes them on as messages,
 * mostly to the manager of algorithmic orders. ProcessMessage picks a handler by sub type; the
 * handler reads the fields in the order of the frame, drops the record if reading failed, and
 * marks the request as answered where the frame answers one. History records and task events are
 * gathered in m_dctBrokers until a closing frame releases them as one message. Records are moved
 * into their message, so logging and bookkeeping come before that.
 */
#include "algo/VellundProtocolDecoderU.h"

#include <cmath>

#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"

namespace kestro {

using krell::Ansi;
using krell::LongAnsi;

namespace {

// What differs between the histories of tasks and of care orders.
template <class Record>
struct THistoryKind {
  std::string_view strName;
  // Pointers to members let one ProcessHistoryResult serve both kinds: they choose its two lists
  // and the download register of the processor.
  std::vector<Record> KrellTaskHistoryListRec::*Today;
  std::vector<Record> KrellTaskHistoryListRec::*History;
  TKrellDownloads<TTaskHistoryRequest> TKrellClientProcessor::*Downloads;
  uint32_t nMessage;
};
// Given to ProcessHistoryResult as a template argument by reference, which requires static
// storage; a constant of the namespace has it.
constexpr THistoryKind<TTaskRec> kTasks{
    "Task", &KrellTaskHistoryListRec::lstTaskToday, &KrellTaskHistoryListRec::lstTaskHistory,
    &TKrellClientProcessor::m_TaskHistories, WM_VELLUND_TASK_HISTORY_RETURN};
constexpr THistoryKind<TCareRec> kCares{
    "Care", &KrellTaskHistoryListRec::lstCareToday, &KrellTaskHistoryListRec::lstCareHistory,
    &TKrellClientProcessor::m_CareHistories, WM_VELLUND_CARE_HISTORY_RETURN};

}  // namespace

void LogVellundBypass(std::string_view strName, int32_t nBytes) {
  LogError(RecordText("TVellundProtocolDecoder.", strName, " : ByPassBytes nTotal :", nBytes));
}

// Registers one decoder for frame 12 and service 2 and gives its ownership to the processor, then
// adds the requests for the other direction.
void TVellundProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  constexpr uint8_t kFrame = 12, kService = 2;
  processor.AddDecoder(std::make_unique<TVellundProtocolDecoder>(processor), {kFrame}, {kService});
  AddVellundRequests(processor);
}

TVellundProtocolDecoder::TVellundProtocolDecoder(TKrellClientProcessor& processor)
    : TKrellServiceDecoder(processor), m_Processor(processor) {}

// The service number can be ignored, because AddTo registers the decoder for a single service.
void TVellundProtocolDecoder::ServiceStateChange(uint8_t, const KrellServiceStateRec& State) {
  ReportVersionedState(WM_VELLUND_CONNECTION_STATE, State);
}

void TVellundProtocolDecoder::ProcessMessage(std::string_view frame) {
  using Self = TVellundProtocolDecoder;
  // The sub type is the index, so the order is part of the protocol: 2 is a task and 7 the end of
  // a care order history. A handler inserted in the middle would shift all that follow.
  static constexpr void (Self::*kHandlers[])(TBrokerID nBrokerID, TKrellFields & fields) = {
      &Self::ProcessVellundLoginResult, &Self::ProcessVellundMessageResult,  &Self::ProcessVellundTask,
      &Self::ProcessVellundTaskStatus,  &Self::ProcessHistoryResult<kTasks>, &Self::ProcessVellundTaskEvents,
      &Self::ProcessVellundCare,        &Self::ProcessHistoryResult<kCares>, &Self::ProcessVellundCareStatus,
  };
  // The last byte is not data. ProcessVellundTaskEvents reads until nothing remains and would take
  // it for the start of another event.
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  // The broker takes two bytes from offset 4 and the sub type one at offset 6, so the handler's
  // own fields start at 7.
  fields.ResetPos(4);
  const TBrokerID broker{fields.Take<uint16_t>()};
  const auto subType = fields.Take<uint8_t>();
  // A sub type without a handler, such as 9, calls nothing. ReportBadFrame sees the same fields
  // afterwards, so a handler can simply return when reading fails.
  if (!fields.Failed() && subType < std::size(kHandlers)) (this->*kHandlers[subType])(broker, fields);
  ReportBadFrame(frame, fields);
}

// For a frame that completes a request: a result, a live task or care order, or the end of a
// history. A single history record uses PartlyAnswered instead, since the end of that history is
// still to come.
void TVellundProtocolDecoder::Answered(TMessageID nMessageID, TBrokerID nBrokerID,
                                       std::string_view strAccount) {
  m_Processor.PendingMsgIDReceived(nMessageID, nBrokerID, strAccount, TAnswerKind::Algorithms);
}

void TVellundProtocolDecoder::PartlyAnswered(TMessageID nMessageID, TBrokerID nBrokerID,
                                             std::string_view strAccount) {
  m_Processor.m_Pending.PartlyAnswered(nMessageID, nBrokerID, strAccount, TAnswerKind::Algorithms);
}

// What is still open belongs to today.
bool TVellundProtocolDecoder::IsToday(TDateTime dtClose) const {
  // Zero stands for no closing time. Otherwise whole days are compared by the server's clock:
  // closed at 45000.25 and now 45000.75 are the same day, while 44999.99 is an earlier one.
  return dtClose == 0 || std::trunc(dtClose) == std::trunc(m_Processor.ServerNow());
}

// Results

void TVellundProtocolDecoder::ProcessVellundLoginResult(TBrokerID nBrokerID, TKrellFields& fields) {
  using enum TRoutingLoginResult;
  const auto result = fields.Take<TRoutingLoginResult>();
  // Values outside this span of the enumeration are dropped here, before they can be reported as a
  // login result.
  if (fields.Failed() || result < PasswordInvalid || result > PasswordExpired) return;
  Report<WM_KRELL_AUTH_RESULT>(nBrokerID, {TRoutingLoginType::CarLogin, result});
}

void TVellundProtocolDecoder::ProcessVellundMessageResult(TBrokerID nBrokerID, TKrellFields& fields) {
  KrellVellundResultRec result{.nBrokerID = nBrokerID};
  if (!fields.Read(result.nMessageID, result.ResultCode, result.nTaskID, Ansi{result.strMessage})) return;
  LogAlgoritmos(RecordText("TVellundProtocolDecoder.ProcessVellundMessageResult : BrokerID=", nBrokerID,
                           " MessageID=", result.nMessageID, " KestroID=", result.nKestroID, " TaskID=",
                           result.nTaskID, " Message=", result.strMessage, " TimeStamp=", HighResNowNs()));
  Answered(result.nMessageID, nBrokerID);
  ToManager(WM_VELLUND_TASK_MESSAGE_RETURN, std::move(result));
}

// Tasks

namespace {

// The arguments follow the order of the frame and can't be rearranged. Everything after
// bStartPaused is optional: the block may end before any of these fields, which then keep their
// defaults. Each can be found only after the one before it was read.
void DecodeBasicInfo(TTaskRec& task, TKrellFields& fields) {
  ReadVellundBlock(fields, "DecodeBasicInfo", [&](auto&& left) {
    fields.Read(task.nTaskID, task.nKestroID, task.dtStart, task.dtEnd, task.nMessageID, task.bHistory,
                Ansi{task.strName}, Ansi{task.strAccountID}, task.nWalletID, task.ttType, task.dtCreation,
                task.dtClose, task.dtLastUpdate, task.tsSource, task.TradeStrategy, task.bUseTradingHour,
                Ansi{task.strOperatorID}, Ansi{task.strDeskID}, Ansi{task.strMemoID}, task.bUseCrossMatch,
                task.bStartPaused);
    if (left() > 0) fields.Read(Ansi{task.strSenderName});
    if (left() > 0) {
      const auto care = fields.Take<int64_t>();
      // Zero or less means no care order. The single id and the list after it go into the same
      // vector: 12, followed by a count of 2 with 15 and 18, gives 12, 15, 18.
      if (care > 0) task.lstCareID.push_back(care);
    }
    if (left() > 0) {
      // Stops at the first failed read, so a wrong count can't fill the list; the caller then
      // drops the whole task.
      for (auto count = fields.Take<uint8_t>(); count > 0 && !fields.Failed(); --count)
        task.lstCareID.push_back(fields.Take<int64_t>());
    }
    if (left() > 0) fields.Read(task.bSendFractionalOrder);
    // Keeps the four low bits, so 0x13 becomes 0x03.
    if (left() > 0) task.nAutomaticCheckbox = fields.Take<uint8_t>() & 0x0F;
  });
}

// Shorter than DecodeBasicInfo and in another order. It must run before DecodeTaskStatus, which
// needs the task type.
void DecodeBasicStatus(TTaskRec& task, TKrellFields& fields) {
  ReadVellundBlock(fields, "DecodeBasicStatus", [&](auto&& left) {
    fields.Read(Ansi{task.strAccountID}, task.nWalletID, task.nMessageID, task.nTaskID, task.ttType);
    if (left() > 0) fields.Read(Ansi{task.strSenderName});
  });
}

void DecodeTaskStatus(TTaskRec& task, TKrellFields& fields) {
  TVellundResp& status = task.Status.emplace();
  // Copied from the task because the status block does not carry it, and the part by type below
  // depends on it.
  status.ttType = task.ttType;
  ReadVellundBlock(fields, "DecodeTaskStatus", [&](auto&&) {
    fields.Read(status.ctsStatus, Ansi{status.strMessage});
    for (auto count = fields.Take<uint8_t>(); count > 0 && !fields.Failed(); --count) {
      TResponseAsset asset;
      // Each asset has a block of its own, so left() counts the bytes of this asset and not those
      // of the whole status.
      ReadVellundBlock(fields, "DecodeStatusAssets", [&](auto&& left) {
        fields.Read(Ansi{asset.AssetID.strTicker}, asset.nExecutedQtd, asset.nRemainingQtd, asset.nOpenQtd,
                    asset.dOpenPrice, asset.dAveragePrice, asset.asStatus, Ansi{asset.strReason});
        // The two cross values come together: with fewer than 16 bytes left neither is read.
        if (left() >= 16) fields.Read(asset.nCrossQtd, asset.dCrossFinancial);
      });
      status.lstAssets.push_back(std::move(asset));
    }
    // Only these two types have values here; for others nothing is read and the fields keep their
    // defaults.
    ReadVellundBlock(fields, "DecodeTaskStatusByType", [&](auto&&) {
      if (status.ttType == TAlgoTaskType::ttParticipativa) {
        fields.Read(status.nRemainWouldQtd, status.dRemainFinancial, status.dAvgWouldPrice,
                    status.nExecQtdWould, status.nOpenQtdWould, status.dOpenWouldPrice, status.nQtdLate);
      } else if (status.ttType == TAlgoTaskType::ttSpread) {
        fields.Read(status.dEffective, status.dSpreadMarket);
      }
    });
  });
}

}  // namespace

// A live task goes to the manager at once. A history task is stored under its broker and account
// until ProcessHistoryResult collects it.
void TVellundProtocolDecoder::ProcessVellundTask(TBrokerID nBrokerID, TKrellFields& fields) {
  TTaskRec task{.nCorretoraID = nBrokerID};
  DecodeBasicInfo(task, fields);
  DecodeInfoByType(task, fields);
  DecodeTaskStatus(task, fields);
  // Checked once after all three parts, so a task that was read only in part is neither answered
  // nor stored.
  if (fields.Failed()) return;
  LogAlgoritmos("TVellundProtocolDecoder.ProcessVellundTask :" + task.ToLogString());
  if (!task.bHistory) {
    Answered(task.nMessageID, nBrokerID, task.strAccountID);
    return ToManager(WM_VELLUND_TASK_FULL_RETURN, std::move(task));
  }
  PartlyAnswered(task.nMessageID, nBrokerID, task.strAccountID);
  // The entry is created by the first record of an account. Tasks and care orders share it, in
  // separate lists.
  KrellTaskHistoryListRec& list = m_dctBrokers[nBrokerID].dctAccounts[task.strAccountID];
  (IsToday(task.dtClose) ? list.lstTaskToday : list.lstTaskHistory).push_back(std::move(task));
}

// Brings only the identifying fields and the status, so the rest of the record holds defaults and
// must not overwrite a known task. No request is marked as answered.
void TVellundProtocolDecoder::ProcessVellundTaskStatus(TBrokerID nBrokerID, TKrellFields& fields) {
  TTaskRec task{.nCorretoraID = nBrokerID};
  DecodeBasicStatus(task, fields);
  DecodeTaskStatus(task, fields);
  if (fields.Failed()) return;
  LogAlgoritmos(RecordText(
      "TVellundProtocolDecoder.ProcessVellundTaskStatus : BrokerID=", nBrokerID, " Conta=", task.strAccountID,
      " MessageID=", task.nMessageID, " KestroID=", task.nKestroID, " TaskID=", task.nTaskID,
      " Ticker(s)=", task.TickersText(), " Status=", TaskStatusToStr(task.Status->ctsStatus), " ",
      task.Status->ToLogString(), " TimeStamp=", HighResNowNs()));
  ToManager(WM_VELLUND_TASK_RESULT_RETURN, std::move(task));
}

void TVellundProtocolDecoder::ProcessVellundTaskEvents(TBrokerID nBrokerID, TKrellFields& fields) {
  AlgoTaskEventListDesc list{.nBrokerID = nBrokerID};
  bool isLast = false;
  if (!fields.Read(Ansi{list.strAccountID}, list.nTaskID, isLast)) return;
  auto& received = m_dctBrokers[nBrokerID].dctTaskEvents;
  // Events of one task may be spread over several frames, so the key is account and task. Frames
  // with 3 and 2 events, the second marked as last, give one message with 5.
  auto& events = received[{list.strAccountID, list.nTaskID}];
  while (!fields.Failed() && fields.RemainingSize() > 0) {
    // Added before it is read, so a failed read leaves a partly filled event at the end of the
    // list.
    AlgoTaskEventDesc& event = events.emplace_back();
    fields.Read(event.dtTime, event.tetType, event.ctsStatus, Ansi{event.strReason}, event.nQtdRemaining,
                Ansi{event.strLogin}, event.nEventID);
  }
  if (fields.Failed()) {
    // Drops the partly filled event together with those that earlier frames brought for this task.
    received.erase({list.strAccountID, list.nTaskID});
    return;
  }
  LogAlgoritmos(RecordText("TVellundProtocolDecoder.ProcessVellundTaskEvents : BrokerID=", nBrokerID,
                           " TaskID=", list.nTaskID, " TimeStamp=", HighResNowNs()));
  if (!isLast) return;
  // Must come before the erase, which destroys the vector that events refers to. The erase in turn
  // needs the account from list, so list is moved last.
  list.lstEvents = std::move(events);
  received.erase({list.strAccountID, list.nTaskID});
  ToManager(WM_VELLUND_TASK_EVENT, std::move(list));
}

// All of an account have come: they go on together.
template <const auto& kKind>
void TVellundProtocolDecoder::ProcessHistoryResult(TBrokerID nBrokerID, TKrellFields& fields) {
  KrellTaskHistoryListRec history{.nBrokerID = nBrokerID};
  TMessageID id = TMessageID::None;
  if (!fields.Read(Ansi{history.strAccountID})) return;
  fields.ReadIfThere(id);
  KrellTaskHistoryListRec& received = m_dctBrokers[nBrokerID].dctAccounts[history.strAccountID];
  // Takes the gathered records and leaves an empty list, so the next history of this account
  // starts anew. The lists of the other kind stay untouched. Both names refer to members of
  // history and are valid only until it is moved below.
  const auto& today = history.*kKind.Today = std::exchange(received.*kKind.Today, {});
  const auto& earlier = history.*kKind.History = std::exchange(received.*kKind.History, {});
  const std::string where =
      RecordText("TVellundProtocolDecoder.ProcessVellund", kKind.strName, "HistoryResult :");
  LogAlgoritmos(where + RecordText(" nMsgID=", id, " BrokerID=", nBrokerID, " Conta=", history.strAccountID,
                                   " TimeStamp=", HighResNowNs()));
  LogAlgoritmos(where + RecordText(" ", kKind.strName, "TodayCount=", today.size(), " ", kKind.strName,
                                   "HistoryCount=", earlier.size()));
  Answered(id, nBrokerID, history.strAccountID);
  (m_Processor.*kKind.Downloads).Received(nBrokerID, history.strAccountID, id);
  // Sent even when both lists are empty, so the manager also hears of a history without records.
  ToManager(kKind.nMessage, std::move(history));
}

// Care orders

void TVellundProtocolDecoder::ProcessVellundCare(TBrokerID nBrokerID, TKrellFields& fields) {
  TCareRec care{.nBrokerID = nBrokerID, .AssetID = {}};
  fields.Read(care.bHistory, care.nMessageID, Ansi{care.strSenderAccID}, Ansi{care.strOperatorID},
              care.nCareID, care.ccsStatus, Ansi{care.strExternID}, Ansi{care.AssetID.strTicker},
              care.AssetID.nBolsa, care.nQtd, care.bosSide, care.dPrice);
  // The orders are texts and the tasks numbers, each list preceded by its count. The fields after
  // them can be found only once both lists were read completely.
  for (int32_t count = fields.ReadCount(1); count > 0 && !fields.Failed(); --count)
    fields.Read(Ansi{care.lstOrders.emplace_back()});
  for (int32_t count = fields.ReadCount(8); count > 0; --count) fields.Read(care.lstTasks.emplace_back());
  if (!fields.Read(LongAnsi{care.strInstruction}, care.nQtdExec, care.dAvgPrice, Ansi{care.strMessage},
                   care.dtCreation, care.dtClose, care.nQtdManual, care.dAvgManual,
                   Ansi{care.strOperatorName}, care.nNewQtd, care.dNewPrice, LongAnsi{care.strNewInstruction},
                   care.nAllocatedQtd)) {
    return;
  }
  // The ticker and exchange are read as the server gives them and converted only when the whole
  // record has arrived.
  care.AssetID = FromServerAsset(care.AssetID);
  LogAlgoritmos("TVellundProtocolDecoder.ProcessVellundCare :" + care.ToLogString());
  if (!care.bHistory) {
    Answered(care.nMessageID, nBrokerID);
    return ToManager(WM_VELLUND_CARE_FULL_RETURN, std::move(care));
  }
  PartlyAnswered(care.nMessageID, nBrokerID);
  // Stored under the sender's account, which must equal the account named in the closing history
  // frame for the record to be collected.
  KrellTaskHistoryListRec& list = m_dctBrokers[nBrokerID].dctAccounts[care.strSenderAccID];
  (IsToday(care.dtClose) ? list.lstCareToday : list.lstCareHistory).push_back(std::move(care));
}

// Carries no ticker, side, price or message id: those fields hold defaults, and no request is
// marked as answered. The record is an update for the order with this nCareID.
void TVellundProtocolDecoder::ProcessVellundCareStatus(TBrokerID nBrokerID, TKrellFields& fields) {
  TCareRec care{.nBrokerID = nBrokerID};
  if (!fields.Read(Ansi{care.strSenderAccID}, Ansi{care.strOperatorID}, care.nCareID, care.ccsStatus,
                   care.nQtdExec, care.dAvgPrice, Ansi{care.strMessage}, care.nAllocatedQtd)) {
    return;
  }
  LogAlgoritmos(RecordText("TVellundProtocolDecoder.ProcessVellundCareStatus : BrokerID=", nBrokerID,
                           " Operador=", care.strOperatorID, " nCareID=", care.nCareID,
                           " Status=", CareStatusToStr(care.ccsStatus), " TimeStamp=", HighResNowNs()));
  ToManager(WM_VELLUND_CARE_RESULT_RETURN, std::move(care));
}

}  // namespace kestro
