#include <utility>

#include "core/FileUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientProcessorU.h"
#include "info/SefiraProtocolDecoderU.h"
#include "logging/LogU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

// Answers that bring icons and Zeredi figures.
namespace kestro {
namespace {

void PostToZerediManager(uint32_t message, auto record, int64_t lParam = 0) {
  SafePostMessage(g_ZerediDataManagerHandle, message, std::make_unique<decltype(record)>(std::move(record)),
                  0, lParam);
}

TZerediQuarter ReadQuarter(TProtocolFieldDecoder& fields) {
  TZerediQuarter quarter;
  quarter.dtDate = quarter.dtResults = fields.GetDateTimeFromBuffer();
  quarter.dCompanyQuality = fields.GetDoubleFromBuffer();
  quarter.dCompanyDirection = fields.GetDoubleFromBuffer();
  quarter.dCompanyAcceleration = fields.GetDoubleFromBuffer();
  quarter.dCompanySumAcceleration = fields.GetDoubleFromBuffer();
  return quarter;
}

// Entries may be longer than what is known of them here.
std::vector<TZerediQuarter> ReadQuarters(TProtocolFieldDecoder& fields) {
  std::vector<TZerediQuarter> quarters;
  const uint8_t count = fields.GetByteFromBuffer();
  const uint8_t size = count > 0 ? fields.GetByteFromBuffer() : 0;
  for (int i = 0; i < count && !fields.Failed(); ++i) {
    TProtocolFieldDecoder entry(fields.GetBytes(size));
    quarters.push_back(ReadQuarter(entry));
    if (entry.RemainingSize() >= 8) quarters.back().dtResults = entry.GetDateTimeFromBuffer();
    if (entry.Failed()) fields.Fail();
  }
  return quarters;
}

std::optional<TQuarterForecast> ReadForecast(TProtocolFieldDecoder& fields) {
  if (fields.GetByteFromBuffer() == 0) return std::nullopt;
  TQuarterForecast forecast{.zerediQuarter = ReadQuarter(fields)};
  forecast.sKPXRadiusPessimistic = fields.GetDoubleFromBuffer();
  forecast.sKPXRadiusRealistic = fields.GetDoubleFromBuffer();
  forecast.sKPXRadiusOptimistic = fields.GetDoubleFromBuffer();
  return forecast;
}

std::vector<TZerediATVHistory> ReadHistory(TProtocolFieldDecoder& fields) {
  std::vector<TZerediATVHistory> points;
  for (int count = fields.GetByteFromBuffer(); count > 0 && !fields.Failed(); --count) {
    TZerediATVHistory& point = points.emplace_back();
    point.dtDate = fields.GetDateTimeFromBuffer();
    point.dShortValue = fields.GetDoubleFromBuffer();
    point.dLongValue = fields.GetDoubleFromBuffer();
  }
  return points;
}

// The latest comes first.
std::string PeriodText(const std::string& ticker, const auto& records) {
  if (records.empty()) return ticker + " | EmptyList";
  return RecordText(ticker, " dtStart=", DateToLogString(records.back().dtDate),
                    " dtEnd=", DateToLogString(records.front().dtDate));
}

}  // namespace

// Icons

// The name becomes part of a path on this machine.
bool TSefiraProtocolDecoder::RefuseIconFileName(const TAnswer& answer, std::string_view name) {
  if (IsPlainFileName(name)) return false;
  LogError(RecordText("TSefiraProtocolDecoder.ProcessIconInfo | Error: not a file name Request=",
                      answer.nRequestID));
  RequestDone(answer.nRequestID);
  return true;
}

void TSefiraProtocolDecoder::ProcessIconInfo(TAnswer& answer) {
  auto* const icon = answer.Data<TServerIconFileData>();
  if (!icon) {
    return LogError(RecordText("TSefiraProtocolDecoder.ProcessIconInfo | Error: pRequest = nil Request=",
                               answer.nRequestID));
  }
  const std::string name = answer.fields.GetStringFromBufferUTF8();
  const int32_t size = answer.fields.GetSimpleIntegerFromBuffer();
  const int32_t checksum = answer.fields.GetSimpleIntegerFromBuffer();
  if (answer.fields.Failed() || RefuseIconFileName(answer, name)) return;
  icon->strFileName = name;
  icon->nFileSize = size;
  icon->nChecksum = static_cast<uint32_t>(checksum);
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessIconInfo strTicker=" + icon->ToString());
  SafePostThreadMessage(g_nFilesThreadID, WM_SERVER_ICON_INFO_RETURN,
                        std::make_unique<TServerIconFileData>(*icon));
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessIconFile(TAnswer& answer) {
  auto* const icon = answer.Data<TServerIconFileData>();
  if (!icon) return;
  const bool last = answer.fields.GetByteFromBuffer() != 0;
  const int32_t size = answer.fields.GetSimpleIntegerFromBuffer();
  const std::string_view bytes = answer.fields.GetBytes(static_cast<size_t>(size));
  if (bytes.empty() && !last) answer.fields.Fail();  // the same part would be asked for again and again
  if (answer.fields.Failed() || RefuseIconFileName(answer, icon->strFileName)) return;

  if (icon->nFileStart == 0) icon->strTempFileName = "temp_" + icon->strFileName;
  SafePostThreadMessage(g_nFilesThreadID, WM_SERVER_ICON_FILE_RETURN,
                        std::make_unique<TServerIconProcessData>(*icon, std::string(bytes), last));
  if (last) return RequestDone(answer.nRequestID);
  icon->nFileStart = static_cast<int32_t>(static_cast<uint32_t>(icon->nFileStart) + bytes.size());
  answer.pRequest->strFrame = BuildSefiraFrame(*answer.pRequest);
  Send(*answer.pRequest);
}

// Zeredi figures

void TSefiraProtocolDecoder::PostZerediError(uint32_t message, const std::string& ticker) {
  constexpr auto kCode = static_cast<int64_t>(TZerediErrorCode::ServerError);
  PostToZerediManager(message, ticker, kCode);
  if (message != WM_ZEREDI_ARRG_DATA_ERROR) return;
  SafePostMessage(g_CalcZerediDataManagerHandle, message, std::make_unique<std::string>(ticker), 0, kCode);
}

// Asking again would bring the same answer, so the request ends here.
bool TSefiraProtocolDecoder::RefuseZerediStatus(const TAnswer& answer, std::string_view operation,
                                                uint32_t errorMessage) {
  const uint8_t status = answer.fields.GetByteFromBuffer();
  if (status == 0) return false;
  LogError(RecordText("TSefiraProtocolDecoder.", operation, ": Invalid protocol | Received=", status));
  const auto* const subscription = answer.Data<TZerediATVSubscriberReq>();
  if (const std::string* const ticker =
          subscription ? &subscription->strTicker : answer.Data<std::string>()) {
    PostZerediError(errorMessage, *ticker);
    RequestDone(answer.nRequestID);
  }
  return true;
}

void TSefiraProtocolDecoder::ProcessZerediARRGData(TAnswer& answer) {
  if (RefuseZerediStatus(answer, "ProcessZerediARRGData", WM_ZEREDI_ARRG_DATA_ERROR)) return;
  const bool last = answer.fields.GetByteFromBuffer() != 0;
  TARRGDataResponse response{.strTicker = answer.fields.GetTextAnsi()};
  std::vector<TZerediQuarter> quarters = ReadQuarters(answer.fields);
  if (last) response.pForecast = ReadForecast(answer.fields);
  if (answer.fields.Failed()) return;

  auto all = m_Collected.Add<TZerediQuarter>({answer.nRequestID}, last, std::move(quarters));
  if (!all) return;
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessZerediARRGData: " +
                            PeriodText(response.strTicker, *all));
  if (all->empty()) {
    PostZerediError(WM_ZEREDI_ARRG_DATA_ERROR, response.strTicker);
  } else {
    response.lstQuarters = std::move(*all);
    if (const platform::WindowId window = g_CalcZerediDataManagerHandle)
      SafePostMessage(window, WM_ZEREDI_ARRG_DATA, std::make_unique<TARRGDataResponse>(response));
    PostToZerediManager(WM_ZEREDI_ARRG_DATA, std::move(response));
  }
  RequestDone(answer.nRequestID, TSefiraRequestType::artZerediARRGData);
}

void TSefiraProtocolDecoder::ProcessZerediATVHistoryData(TAnswer& answer) {
  if (RefuseZerediStatus(answer, "ProcessZerediATVHistoryData", WM_ZEREDI_ATV_HISTORY_DATA_ERROR)) return;
  const bool last = answer.fields.GetByteFromBuffer() != 0;
  TZerediATVHistoryDataResponse response{.strTicker = answer.fields.GetTextAnsi()};
  response.nExchangeID = answer.fields.GetByteFromBuffer();
  std::vector<TZerediATVHistory> points = ReadHistory(answer.fields);
  if (answer.fields.Failed()) return;

  auto all = m_Collected.Add<TZerediATVHistory>({answer.nRequestID}, last, std::move(points));
  if (!all) return;
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessZerediATVHistoryData: " +
                            PeriodText(response.strTicker, *all));
  if (all->empty()) {
    PostZerediError(WM_ZEREDI_ATV_HISTORY_DATA_ERROR, response.strTicker);
  } else {
    response.lstHistory = std::move(*all);
    PostToZerediManager(WM_ZEREDI_ATV_HISTORY_DATA, std::move(response));
  }
  RequestDone(answer.nRequestID, TSefiraRequestType::artZerediATVHistory);
}

// The first answer to a subscription, and every change from then on.
void TSefiraProtocolDecoder::ProcessZerediATVSubscriber(TAnswer& answer) {
  if (RefuseZerediStatus(answer, "ProcessZerediATVSubscriber", WM_ZEREDI_ATV_DATA_ERROR)) return;
  TZerediATVSubscriber signal{.strTicker = answer.fields.GetTextAnsi()};
  signal.nExchangeID = answer.fields.GetByteFromBuffer();
  signal.dShortTermSignal = answer.fields.GetDoubleFromBuffer();
  signal.dLongTermSignal = answer.fields.GetDoubleFromBuffer();
  if (answer.fields.Failed()) return;
  m_InfoClientProcessor.Log(
      RecordText("TSefiraProtocolDecoder.ProcessZerediATVSubscriber: ", signal.strTicker, "_",
                 ExchangeToStr(signal.nExchangeID), " ShortTerm=", signal.dShortTermSignal,
                 " LongTerm=", signal.dLongTermSignal));
  PostToZerediManager(WM_ZEREDI_ATV_DATA, std::move(signal));
  RequestDone(answer.nRequestID);
}

void TSefiraProtocolDecoder::ProcessZerediATVSubscriberError(TAnswer& answer) {
  if (RefuseZerediStatus(answer, "ProcessZerediATVSubscriberError", WM_ZEREDI_ATV_DATA_ERROR)) return;
  const std::string ticker = answer.fields.GetTextAnsi();
  const uint8_t exchange = answer.fields.GetByteFromBuffer();
  const std::string error = answer.fields.GetTextAnsi();
  if (answer.fields.Failed()) return;
  PostZerediError(WM_ZEREDI_ATV_DATA_ERROR, ticker);
  RequestDone(answer.nRequestID);
  m_InfoClientProcessor.Log("TSefiraProtocolDecoder.ProcessZerediATVSubscriber: " + ticker + "_" +
                            ExchangeToStr(exchange) + " Error: " + error);
}

}  // namespace kestro
