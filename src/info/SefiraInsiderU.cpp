/*
 * Decodes the Sefira service's answers about company insiders and posts the results to the window
 * of the insider manager. The helpers read records field by field in wire order; the Process
 * methods use them, and long answers are gathered in m_Collected until the last part has come.
 * Except for the trigger, which belongs to no request, a handler that gets through ends with
 * RequestDone, which erases the pending request, so pointers from answer.Data must not be used
 * after it. A failed decode returns before anything is collected or posted.
 */
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "info/SefiraProtocolDecoderU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

// What insiders of companies do: history, ranking, screening and the alarms that the server watches.
namespace kestro {
namespace {

using TFields = TProtocolFieldDecoder;

// Reads a list whose entries begin with their own size and may hold more than what is known of them here.
template <class T>
std::vector<T> ReadSizedList(TFields& fields, auto&& read) {
  std::vector<T> list;
  // Stops at the first failed read, so a count larger than the frame can fill does not keep adding
  // entries. The last entry may then be incomplete, which is why callers check Failed() before
  // they use the list.
  for (int count = fields.GetSimpleWordFromBuffer(); count > 0 && !fields.Failed(); --count) {
    const int32_t start = fields.Position();
    // The size counts from its own first byte, since start is taken before it is read. With start
    // 100 and size 30 the entry ends at 130; a reader that stops at 124 is moved on by 6 bytes,
    // past fields it does not know.
    const int32_t end = start + fields.GetSimpleWordFromBuffer();
    read(list.emplace_back());
    if (fields.Position() < end) fields.ResetPos(end);
  }
  return list;
}

// Here the sizes have 32 bits and say nothing new.
template <class T>
std::vector<T> ReadList(TFields& fields, auto&& read) {
  std::vector<T> list;
  // The count is a 32-bit integer here, unlike the word that ReadSizedList expects, so the two
  // readers are not interchangeable.
  for (int32_t count = fields.GetSimpleIntegerFromBuffer(); count > 0 && !fields.Failed(); --count) {
    // Read to get past it, though the value is dropped. Nothing skips unknown fields here, so the
    // reader must take exactly what an entry holds.
    fields.GetSimpleIntegerFromBuffer();
    read(list.emplace_back());
  }
  return list;
}

// Serves both the items of a ranking and the filters of an alarm, which have the same three
// fields.
void ReadFilter(TFields& fields, TInsiderFilterRequest& filter) {
  filter.gtPlayer = static_cast<TInsiderInformationGroupType>(fields.GetByteFromBuffer());
  filter.dVolume = fields.GetDoubleFromBuffer();
  filter.dQtdPct = fields.GetDoubleFromBuffer();
}

// The order is that of the frame, not of the record: nQtd of the balance comes after the operation
// type, apart from the other balance fields. strPlayer is not in the frame; ReadInsider fills it
// in.
void ReadMove(TFields& fields, TInsiderInformationDataMove& move) {
  move.nDay = fields.GetByteFromBuffer();
  move.idBalanceMove.strMobValue = fields.GetStringFromBufferUTF8();
  move.idBalanceMove.strCaract = fields.GetStringFromBufferUTF8();
  move.strInterm = fields.GetStringFromBufferUTF8();
  move.nAgent = fields.GetSimpleIntegerFromBuffer();
  move.strOperat = fields.GetStringFromBufferUTF8();
  move.iotOperat = static_cast<TInsiderInformationOpType>(fields.GetByteFromBuffer());
  move.idBalanceMove.nQtd = fields.GetSimpleIntegerFromBuffer();
  move.dPrice = fields.GetDoubleFromBuffer();
  move.dVol = fields.GetDoubleFromBuffer();
  move.dFreeFloat = fields.GetDoubleFromBuffer();
  move.dCapital = fields.GetDoubleFromBuffer();
}

// The frame does not repeat the player for each balance, so the name is copied in from the insider
// that holds the list.
std::vector<TInsiderInformationDataBalance> ReadBalances(TFields& fields, const std::string& player) {
  return ReadSizedList<TInsiderInformationDataBalance>(fields, [&](TInsiderInformationDataBalance& balance) {
    balance.strPlayer = player;
    balance.strMobValue = fields.GetStringFromBufferUTF8();
    balance.strCaract = fields.GetStringFromBufferUTF8();
    balance.nQtd = fields.GetSimpleIntegerFromBuffer();
  });
}

// What follows the head depends on type: moves for idtMove, the initial and then the final
// balances for idtBalance, no list for another value. The type comes once per frame, read by
// ProcessInsiderHistory.
void ReadInsider(TFields& fields, TInsiderInformationDataType type, TInsiderInformationData& data) {
  data.dtDate = fields.GetDateTimeFromBuffer();
  data.igtGroup = IntToInsiderGroupType(fields.GetByteFromBuffer());
  data.strName = fields.GetStringFromBufferUTF8();
  data.strCpfCnpj = fields.GetStringFromBufferUTF8();
  data.strQualif = fields.GetStringFromBufferUTF8();
  // In the group igtOutros the insider's own name is used, otherwise the name of the group. This
  // has to stand after strName is read and before the lists, which copy it.
  const std::string player = data.igtGroup == TInsiderInformationGroupType::igtOutros
                                 ? data.strName
                                 : InsiderGroupTypeToStr(data.igtGroup);
  if (type == TInsiderInformationDataType::idtMove) {
    data.lstMove = ReadSizedList<TInsiderInformationDataMove>(fields, [&](TInsiderInformationDataMove& move) {
      ReadMove(fields, move);
      move.idBalanceMove.strPlayer = player;
    });
  } else if (type == TInsiderInformationDataType::idtBalance) {
    // Both lists have the same layout; just their order in the frame tells them apart.
    data.lstBalanceInitial = ReadBalances(fields, player);
    data.lstBalanceFinal = ReadBalances(fields, player);
  }
}

// Unlike a move in the history, a row carries its own ticker, full date and insider, and its nQtd
// has 64 bits instead of 32.
void ReadScreeningRow(TFields& fields, TInsiderScreeningData& row) {
  row.strTicker = fields.GetStringFromBufferUTF8();
  row.nBolsa = fields.GetByteFromBuffer();
  row.dtDate = fields.GetDateTimeFromBuffer();
  row.gtGroup = static_cast<TInsiderInformationGroupType>(fields.GetByteFromBuffer());
  row.strName = fields.GetStringFromBufferUTF8();
  row.strCPFCNPJ = fields.GetStringFromBufferUTF8();
  row.strQualif = fields.GetStringFromBufferUTF8();
  row.strValueMob = fields.GetStringFromBufferUTF8();
  row.strFeature = fields.GetStringFromBufferUTF8();
  row.strInter = fields.GetStringFromBufferUTF8();
  row.nAgent = fields.GetSimpleIntegerFromBuffer();
  row.strOperation = fields.GetStringFromBufferUTF8();
  row.opType = static_cast<TInsiderInformationOpType>(fields.GetByteFromBuffer());
  row.nQtd = fields.GetInt64FromBuffer2();
  row.dPrice = fields.GetDoubleFromBuffer();
  row.dVolume = fields.GetDoubleFromBuffer();
  row.dFreeFloat = fields.GetDoubleFromBuffer();
  row.dCapital = fields.GetDoubleFromBuffer();
  row.dMarketValue = fields.GetDoubleFromBuffer();
}

void ReadAlarm(TFields& fields, TInsiderServerAlarm& alarm) {
  // The frame carries no action. An alarm listed by the server already has a number there, so it
  // is marked as an edit and not as a creation.
  alarm.iaAction = TInsiderActionAlarm::iaEdit;
  alarm.nAlarmID = fields.GetInt64FromBuffer2();
  alarm.opType = static_cast<TInsiderInformationOpType>(fields.GetByteFromBuffer());
  alarm.atType = static_cast<TInsiderAlarmType>(fields.GetByteFromBuffer());
  alarm.strDescription = fields.GetStringFromBufferUTF8();
  alarm.nColor = fields.GetSimpleIntegerFromBuffer();
  alarm.strSound = fields.GetStringFromBufferUTF8();
  alarm.strFilterName = fields.GetStringFromBufferUTF8();
  alarm.lstData = ReadList<TInsiderFilterRequest>(
      fields, [&](TInsiderFilterRequest& filter) { ReadFilter(fields, filter); });
}

// Joins the lists of records about the same thing: with one of an earlier frame or with the one just before.
template <class T>
auto JoinBy(auto keys, auto... lists) {
  // The returned function is handed to m_Collected.Add. Here earlier marks the end of what
  // previous frames gave, and target is the index of the record that was joined or added last;
  // all.size() means none yet. An index survives push_back, where a pointer into the vector might
  // not.
  return [=](std::vector<T>& all, std::vector<T> records) {
    const auto earlier = static_cast<std::ptrdiff_t>(all.size());
    size_t target = all.size();
    for (T& record : records) {
      // The keys are tuples of references made by std::tie, so comparing copies no strings.
      const auto isSame = [&](const T& other) { return keys(other) == keys(record); };
      if (target == all.size() || !isSame(all[target])) {
        // The search covers records of earlier frames; within a frame just neighbours are joined.
        // With all = [A] and records [A, B, B, A], the first A joins index 0, B is added at index
        // 1, the second B joins it there, and the last A finds index 0 again.
        target = std::find_if(all.begin(), all.begin() + earlier, isSame) - all.begin();
        if (target == static_cast<size_t>(earlier)) {
          target = all.size();
          all.push_back(std::move(record));
          continue;
        }
      }
      (std::ranges::move(record.*lists, std::back_inserter(all[target].*lists)), ...);
    }
  };
}

// Reported as information, since an answer can arrive when its request is already gone, for
// example after Disconnect has cleared the list.
void ReportUnknownRequest(std::string_view operation, int32_t requestID) {
  TExceptionObject::SilentException(
      nullptr, RecordText("TSefiraProtocolDecoder.", operation, ": RequestID=", requestID),
      TExceptionReportKind::rkInformation);
}

template <class T>
void PostToInsiderManager(uint32_t message, T record) {
  // With no window registered the record is dropped without a log entry, so callers that want one
  // check the handle themselves.
  if (const platform::WindowId window = g_InsiderInformationManagerHandle)
    SafePostMessage(window, message, std::make_unique<T>(std::move(record)));
}

// Skipped together with the version byte, 9 bytes in all; the request is found by the number at
// the head of the frame instead.
constexpr uint16_t kEchoedRequestID = 8;  // bytes behind the version

}  // namespace

void TSefiraProtocolDecoder::ProcessInsiderHistory(TAnswer& answer) {
  TFields& fields = answer.fields;
  const uint8_t version = fields.GetByteFromBuffer();
  // A failed read is left to the check after the list, so that it is not reported as a wrong
  // version.
  if (!fields.Failed() && version != 1) {
    return TExceptionObject::SilentException(
        this, RecordText("TSefiraProtocolDecoder.ProcessInsiderHistory: Version not allowed=", version),
        TExceptionReportKind::rkInformation);
  }
  const bool last = fields.GetByteFromBuffer() != 0;
  TInsiderInformationResponse response;
  response.AssetID.strTicker = fields.GetStringFromBufferUTF8();
  // Has to be set before AssetID.ToString() becomes part of the key below.
  response.nBolsaID = response.AssetID.nBolsa = fields.GetByteFromBuffer();
  response.idtType = static_cast<TInsiderInformationDataType>(fields.GetByteFromBuffer());
  auto frame = ReadSizedList<TInsiderInformationData>(
      fields, [&](TInsiderInformationData& data) { ReadInsider(fields, response.idtType, data); });
  if (fields.Failed()) return;

  using T = TInsiderInformationData;
  // Entries that agree in these five fields are one insider whose moves or balances were split up;
  // JoinBy appends their lists to each other.
  const auto keys = [](const T& data) {
    return std::tie(data.dtDate, data.igtGroup, data.strName, data.strCpfCnpj, data.strQualif);
  };
  // The asset is part of the key because answers outside a request share the number -1, and parts
  // for different assets must not run together. As long as Add yields nothing, the request stays
  // pending.
  auto all = m_Collected.Add<T>({answer.nRequestID, response.AssetID.ToString()}, last, std::move(frame),
                                JoinBy<T>(keys, &T::lstMove, &T::lstBalanceInitial, &T::lstBalanceFinal));
  if (!all) return;
  response.lstData = std::move(*all);
  // History and subscription requests get the same kind of answer. At most one of the two pointers
  // is set, as a request holds one kind of data.
  const auto* const history = answer.Data<TInsiderInformationRequest>();
  const auto* const subscription = answer.Data<TSubsInsiderInformation>();
  if (history) response.nInsiderID = history->nInsiderID;
  if (subscription) {
    response.nInsiderID = subscription->nInsiderID;
    response.bChangeDate = subscription->bChangeDate;
  }
  // Number -1 belongs to no request and is posted too, with nInsiderID left at its default.
  if (history || subscription || answer.nRequestID == -1) {
    PostToInsiderManager(WM_REQUEST_INSIDER_INFORMATION, std::move(response));
  } else {
    ReportUnknownRequest("ProcessInsiderHistory", answer.nRequestID);
  }
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessInsiderRanking(TAnswer& answer) {
  TFields& fields = answer.fields;
  fields.GetByteFromBuffer();  // version
  const bool last = fields.GetByteFromBuffer() != 0;
  using T = TInsiderRankingData;
  auto frame = ReadSizedList<T>(fields, [&](T& data) {
    data.strTicker = fields.GetStringFromBufferUTF8();
    data.lstData = ReadSizedList<TInsiderFilterRequest>(
        fields, [&](TInsiderFilterRequest& item) { ReadFilter(fields, item); });
  });
  if (fields.Failed()) return;

  const auto keys = [](const T& data) { return std::tie(data.strTicker); };
  auto all = m_Collected.Add<T>({answer.nRequestID}, last, std::move(frame), JoinBy<T>(keys, &T::lstData));
  if (!all) return;
  // The answer holds tickers and figures but not the range that was asked for, which is copied
  // from the request. Without the request there is nothing to address the response to.
  if (const auto* const request = answer.Data<TInsiderRankingRequest>()) {
    PostToInsiderManager(WM_REQUEST_INSIDER_RANKING,
                         TInsiderRankingResponse{.nInsiderID = request->nInsiderID,
                                                 .nBolsaID = request->nBolsa,
                                                 .nCountryID = request->nCountryID,
                                                 .dtBegin = request->dtBegin,
                                                 .dtEnd = request->dtEnd,
                                                 .lstData = std::move(*all)});
  } else {
    ReportUnknownRequest("ProcessInsiderRanking", answer.nRequestID);
  }
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessInsiderScreening(TAnswer& answer) {
  // The posted record is built on the request, so without it no field is read at all.
  const auto* const request = answer.Data<TInsiderServerScreening>();
  if (!request) {
    return LogError(
        RecordText("TSefiraProtocolDecoder.ProcessInsiderScreening: Request not found:", answer.nRequestID));
  }
  TFields& fields = answer.fields;
  fields.NextN(1 + kEchoedRequestID);
  const bool last = fields.GetByteFromBuffer() != 0;
  // Comes with each part; the value in the last part is the one that gets posted.
  const int32_t total = fields.GetSimpleIntegerFromBuffer();
  auto rows = ReadList<TInsiderScreeningData>(
      fields, [&](TInsiderScreeningData& row) { ReadScreeningRow(fields, row); });
  if (fields.Failed()) return;

  // Rows have no inner lists to merge, so no join function is given.
  auto all = m_Collected.Add<TInsiderScreeningData>({answer.nRequestID}, last, std::move(rows));
  if (!all) return;
  // A copy, so that the manager gets the criteria back with the rows while the pending request
  // stays intact for RequestDone to log.
  TInsiderServerScreening screening = *request;
  screening.nTotalCount = total;
  screening.lstData = std::move(*all);
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessInsiderScreening: " +
                            InsiderScreeningRequestToStr(screening));
  PostToInsiderManager(WM_REQUEST_INSIDER_SCREENING, std::move(screening));
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessInsiderAlarm(TAnswer& answer) {
  const auto* const request = answer.Data<TInsiderServerAlarm>();
  if (!request) {
    return LogError(RecordText("TSefiraProtocolDecoder.ProcessInsiderAlarm: Request Error | Request is Nil=",
                               answer.pRequest == nullptr, " nRequestID=", answer.nRequestID));
  }
  answer.fields.NextN(1 + kEchoedRequestID);
  // The answer has just a number, a result and a text; the copied request tells the manager which
  // alarm and action they are about.
  TInsiderAlarmResponse response{.saRequest = *request};
  response.nAlarmID = answer.fields.GetInt64FromBuffer2();
  response.rtResult = static_cast<TInsiderResultType>(answer.fields.GetByteFromBuffer());
  response.strResult = answer.fields.GetStringFromBufferUTF8();
  if (answer.fields.Failed()) return;
  // A new alarm gets its number from the server; for other actions the request keeps its own.
  if (request->iaAction == TInsiderActionAlarm::iaCreate) response.saRequest.nAlarmID = response.nAlarmID;

  // The handle decides just what is logged here. The post below skips a zero handle by itself, and
  // the request ends either way.
  if (g_InsiderInformationManagerHandle != 0) {
    m_InfoClientProcessor.Log(RecordText(
        "TSefiraProtocolDecoder.ProcessInsiderAlarm: strResult=", response.strResult,
        " nRequestID=", answer.nRequestID, " | AlarmInfo: ", InsiderAlarmRequestToStr(response.saRequest)));
  } else {
    LogError(RecordText(
        "TSefiraProtocolDecoder.ProcessInsiderAlarm: Request Error | g_InsiderInformationManagerHandle = 0 "
        "nRequestID=",
        answer.nRequestID));
  }
  PostToInsiderManager(WM_REQUEST_INSIDER_ALARM, std::move(response));
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessInsiderAlarmSummary(TAnswer& answer) {
  const auto* const request = answer.Data<TInsiderServerSummary>();
  if (!request) {
    return LogError(
        RecordText("TSefiraProtocolDecoder.ProcessInsiderAlarmSummary: pRequest Is Nil | nRequestID:",
                   answer.nRequestID));
  }
  TFields& fields = answer.fields;
  fields.NextN(1 + kEchoedRequestID);
  TInsiderServerSummary summary;
  summary.nChecksum = fields.GetSimpleIntegerFromBuffer();
  summary.bFull = fields.GetByteFromBuffer() != 0;
  summary.dtLastUpdate = fields.GetDateTimeFromBuffer();
  summary.lstData =
      ReadList<TInsiderServerAlarm>(fields, [&](TInsiderServerAlarm& alarm) { ReadAlarm(fields, alarm); });
  if (fields.Failed()) return;

  m_InfoClientProcessor.Log(
      RecordText("TSefiraProtocolDecoder.ProcessInsiderAlarmSummary: AlarmCount:", summary.lstData.size(),
                 " LastUpdate: ", DateTimeToStr(summary.dtLastUpdate), " bFull: ", summary.bFull));
  // An empty list with bFull unset and an unchanged dtLastUpdate tells the manager nothing new. An
  // empty list with bFull set is still posted. This is worked out before summary is moved away.
  const bool isNews =
      !summary.lstData.empty() || summary.bFull || summary.dtLastUpdate != request->dtLastUpdate;
  if (isNews) PostToInsiderManager(WM_REQUEST_INSIDER_SUMMARY, std::move(summary));
  // Also runs when nothing was posted, as the request would otherwise stay pending.
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessInsiderAlarmTrigger(TAnswer& answer) {
  answer.fields.GetByteFromBuffer();  // version
  // Initializers in braces are evaluated from left to right, so the number is read before the
  // text, as the frame has them.
  TInsiderAlarmTrigger trigger{.nAlarmID = answer.fields.GetInt64FromBuffer2(),
                               .strMessage = answer.fields.GetStringFromBufferUTF8()};
  if (answer.fields.Failed())
    return LogError("TSefiraProtocolDecoder.ProcessInsiderAlarmTrigger: Decode Error");
  // The date is optional: with fewer than 8 bytes left, dtDate keeps its default and the trigger
  // is still posted.
  if (answer.fields.RemainingSize() >= 8) trigger.dtDate = answer.fields.GetDateTimeFromBuffer();
  if (g_InsiderInformationManagerHandle == 0)
    return LogError("TSefiraProtocolDecoder.ProcessInsiderAlarmTrigger: Handle Is 0");
  m_InfoClientProcessor.Log(RecordText("TSefiraProtocolDecoder.ProcessInsiderAlarmTrigger: nAlarmID=",
                                       trigger.nAlarmID, " strMessage=", trigger.strMessage));
  PostToInsiderManager(WM_TRIGGER_INSIDER_ALARM, std::move(trigger));
}

}  // namespace kestro
