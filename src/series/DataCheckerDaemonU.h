#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "calc/IDataChecker.h"
#include "pages/PageDataSerieU.h"
#include "platform/Thread.h"
#include "records/LumeranProtocolDataTypesU.h"

namespace kestro {

// Asks the server for the checksums of a series' days, compares them with those of the stored items, and
// fetches the days that differ, one series after the other. Where too many differ it fetches everything. Its
// thread starts with the first series; before that it costs nothing.
class TDataCheckerDaemon final : public IDataChecker {
 public:
  TDataCheckerDaemon();
  ~TDataCheckerDaemon() override;

  platform::ThreadId ThreadID() const { return m_Thread.Id(); }
  void LoginResult(const TServerExchanges& arExchanges) override;
  void CheckDataSerie(DataSerieChecksumRequest Request) override;
  void AddChecksumResult(const DataSerieChecksumRequest& Request, DataSerieChecksumAssetRec Result,
                         bool bIsIndex) override;
  void ClearChecksum(const TServerExchanges& arExchanges) override;

 private:
  // ---- On the thread
  void Execute();
  void ProcessMessage(platform::Message& message);
  void Next();  // what waits, unless an answer is still to come
  void HandleDataSerieChecksumResult(DataSerieChecksumAssetRec server, bool bIsIndex);
  void HandleChecksumTimeout();
  void HandleClearChecksum(const TServerExchanges& arExchanges);
  void SendRebuildRequest(const DataSerieChecksumRequest& request);
  void RequestDay();
  void HandleDataSerieFixResult(std::unique_ptr<TPageDataSerie> server);
  void EndDay();

  platform::Thread m_Thread;
  std::once_flag m_Started;
  TServerExchanges m_arServerExchanges;
  std::deque<DataSerieChecksumRequest> m_lstPendingChecksum;
  bool m_bRequested = false;  // the first one has been sent to the server
  AssetCheckResult m_Fix;     // its days that differ, the first one under way
  ChecksumResult m_FixResult;
};

// The items of each day (for days and more, of each year) from one moment to another, added up as the server
// does. 0 for the end: all. Volumes of indexes do not count.
std::vector<DataSerieCheckDay> ComputeDataSerieChecksum(TPageDataSerie& serie, TDateTime dtStart,
                                                        const TQuoteIdentifier& qidLast, bool bExcludeVolume);

}  // namespace kestro
