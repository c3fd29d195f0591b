#pragma once

#include <optional>
#include <vector>

#include "core/KestroTimerU.h"
#include "marketdata/IRequestLine.h"
#include "records/ReplayRecords.h"

namespace kestro {

class TProtocolFieldDecoder;

// Asks the server for the checksums of the days of a series, with which the calculation compares its own. One
// request is answered at a time, in several packets. Everything runs on the client thread.
class TChecksumRequests final {
 public:
  explicit TChecksumRequests(IRequestLine& line);

  void Request(DataSerieChecksumRequest request);
  void SendNext();  // unless an answer is still to come
  void Clear();     // with a connection all of them are void
  void ProcessResult(TProtocolFieldDecoder& decoder);

 private:
  void OnChecksumTimerProc();
  void TimeOut();
  void Log(std::string_view what, const DataSerieChecksumRequest& request) const;

  IRequestLine& m_Line;
  std::vector<DataSerieChecksumRequest> m_lstRequestCheckSum;
  std::optional<DataSerieChecksumRequest> m_RequestChecksum;  // under way
  std::vector<DataSerieCheckDay> m_lstRcvdDataSerieChecksum;  // of its answer so far
  TKestroTimer m_tmrChecksumTimer;
};

}  // namespace kestro
