/*
 * Fetches the day checksums of data series from the market-data server, one request at a time.
 * Requests wait in m_lstRequestCheckSum until SendNext moves the front one to m_RequestChecksum,
 * which stays set until the last packet, a time-out or Clear empties it. ProcessResult gathers the
 * days of the packets and hands them to the data manager together with the request. A requester
 * learns of a failure through WM_DATA_SERIE_CHECKSUM_TIMEOUT, posted to its thread.
 */
#include "marketdata/ChecksumRequestsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {

TChecksumRequests::TChecksumRequests(IRequestLine& line)
    : m_Line(line),
      m_tmrChecksumTimer(
          "TLumeranClientProcessor.m_tmrChecksumTimer", 90'000, [this] { OnChecksumTimerProc(); }, false) {}

void TChecksumRequests::Log(std::string_view what, const DataSerieChecksumRequest& request) const {
  m_Line.LogRequest(fmt::format(
      "TLumeranClientProcessor.DataSerieChecksumRequest: {} | DataSerieID={} Start={} "
      "RebuildCount={}",
      what, request.DataSerieID.ToString(), DateToLogString(request.dtStart), request.nRebuildCount));
}

// Joins a request with one of the same series where it can. A waiting one takes the earlier start
// and the larger rebuild count: starts on day 100 and day 90 leave a single request from day 90.
// The request under way can no longer change its start, so it takes in only a request that starts
// no earlier; others wait for their own turn.
void TChecksumRequests::Request(DataSerieChecksumRequest request) {
  const auto same =
      std::ranges::find(m_lstRequestCheckSum, request.DataSerieID, &DataSerieChecksumRequest::DataSerieID);
  if (same != m_lstRequestCheckSum.end()) {
    if (CompareDateTimeMs(request.dtStart, same->dtStart) < 0) same->dtStart = request.dtStart;
    same->nRebuildCount = std::max(same->nRebuildCount, request.nRebuildCount);
    return Log("[Replaced]", *same);
  }
  if (m_RequestChecksum && m_RequestChecksum->DataSerieID == request.DataSerieID &&
      CompareDateTimeMs(request.dtStart, m_RequestChecksum->dtStart) >= 0) {
    // The raised count still has an effect, since ProcessResult passes this record on with the
    // answer.
    m_RequestChecksum->nRebuildCount = std::max(m_RequestChecksum->nRebuildCount, request.nRebuildCount);
    return Log("[Current]", *m_RequestChecksum);
  }
  Log("[New]", request);
  m_lstRequestCheckSum.push_back(std::move(request));
  SendNext();
}

void TChecksumRequests::SendNext() {
  // A loop, because a request that is refused below must not hold up those behind it.
  while (!m_RequestChecksum && !m_lstRequestCheckSum.empty() && m_Line.CanSendRequest()) {
    const DataSerieChecksumRequest& request =
        m_RequestChecksum.emplace(std::move(m_lstRequestCheckSum.front()));
    m_lstRequestCheckSum.erase(m_lstRequestCheckSum.begin());
    m_lstRcvdDataSerieChecksum.clear();
    const std::string text =
        request.DataSerieID.ToString() + " Start Date:" + DateToLogString(request.dtStart);
    if (request.dtStart != 0 && !IsValidDateValue(request.dtStart)) {
      m_Line.LogRequestTime("TLumeranClientProcessor.SendRequestDataSerieCheckSum ERROR : NOT SENT : " +
                            text);
      // Tells the requester and empties m_RequestChecksum, so request must not be used after this
      // and the loop can take the next one.
      TimeOut();
      continue;
    }
    m_Line.SendRequest(lumeran::SerieChecksum(request, ToServerAsset(request.DataSerieID.AssetID)));
    m_tmrChecksumTimer.SetEnabled(true);
    m_tmrChecksumTimer.Restart();
    m_Line.LogRequestTime("TLumeranClientProcessor.SendRequestDataSerieCheckSum: " + text);
  }
}

// Requesters get no message from here, unlike after a time-out.
void TChecksumRequests::Clear() {
  m_tmrChecksumTimer.SetEnabled(false);
  m_lstRequestCheckSum.clear();
  m_RequestChecksum.reset();
  m_lstRcvdDataSerieChecksum.clear();
}

void TChecksumRequests::OnChecksumTimerProc() {
  m_Line.LogRequest(fmt::format("TLumeranClientProcessor.OnChecksumTimerProc: Timeout : TimerWas:{}",
                                m_tmrChecksumTimer.Interval()));
  TimeOut();
  SendNext();
}

// Leaves sending the next request to the caller, as SendNext itself calls this from its loop.
void TChecksumRequests::TimeOut() {
  m_tmrChecksumTimer.SetEnabled(false);
  if (const auto request = std::exchange(m_RequestChecksum, std::nullopt))
    SafePostThreadMessage(request->ThreadID, WM_DATA_SERIE_CHECKSUM_TIMEOUT);
}

// Each packet names its series, so one for another series is dropped without touching the request
// under way or its timer.
void TChecksumRequests::ProcessResult(TProtocolFieldDecoder& decoder) {
  constexpr std::string_view kWrong =
      "TLumeranClientRTProcessor.ProcessDataSerieChecksum: [ERROR] Wrong Dataserie: ";
  const bool last = decoder.GetByteFromBuffer();
  DataSerieChecksumAssetRec result;
  TDataSerieIdentifier& serie = result.DataSerieID;
  serie.AssetID.strTicker = decoder.GetStringFromBuffer();
  serie.AssetID.nBolsa = decoder.GetByteFromBuffer();
  serie.Level = static_cast<TDataSerieLevel>(decoder.GetByteFromBuffer());
  serie.Offset = decoder.GetIntegerFromBuffer();
  serie.Factor = decoder.GetIntegerFromBuffer();
  int64_t date = 0;
  result.qidLastServ.dtDate = decoder.GetDateFromBuffer(0, date);
  result.qidLastServ.nQuoteNumber = static_cast<uint32_t>(decoder.GetInt64FromBuffer());
  if (decoder.Failed()) return;
  if (const TLumeranManager* const lumeran = g_LumeranManager)
    serie.AssetID = lumeran->TranslateAssetID(serie.AssetID);
  if (!m_RequestChecksum) {
    return m_Line.LogRequestTime(std::string(kWrong) + serie.ToString() + " | m_RequestChecksum = nil");
  }
  if (m_RequestChecksum->DataSerieID != serie) {
    return m_Line.LogRequestTime(std::string(kWrong) + m_RequestChecksum->DataSerieID.ToString() + " <> " +
                                 serie.ToString());
  }
  // Counts anew from each accepted packet, so a long answer may take more than one interval as
  // long as no gap between packets does.
  m_tmrChecksumTimer.Restart();
  while (decoder.RemainingSize() >= 2) {
    DataSerieCheckDay day{.nFilePos = -1};
    // Passes the previous date in and takes the new one out, the first coming from the header, so
    // the days must be read in order.
    day.dtDate = decoder.GetDateFromBuffer(date, date);
    day.nChecksum = static_cast<uint32_t>(decoder.GetInt64FromBuffer());
    day.nSize = decoder.GetInt64FromBuffer();
    // The request stays under way with the days read so far; if nothing more comes, the timer ends
    // it.
    if (decoder.Failed()) return;
    m_lstRcvdDataSerieChecksum.push_back(day);
  }
  if (!last) return;
  m_tmrChecksumTimer.SetEnabled(false);
  result.lstChecksum = std::exchange(m_lstRcvdDataSerieChecksum, {});
  // Must be emptied before SendNext, which sends nothing while a request is under way.
  const DataSerieChecksumRequest request = *std::exchange(m_RequestChecksum, std::nullopt);
  if (IDataManager* const dataManager = g_DataManager)
    dataManager->SaveDataSerieQuotesBeforeChecksumCheck(request, std::move(result));
  SendNext();
}

}  // namespace kestro
