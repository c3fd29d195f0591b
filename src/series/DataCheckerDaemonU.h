#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "calc/IDataChecker.h"
#include "core/Snapshot.h"
#include "pages/DataSerieHistoryU.h"
#include "platform/Thread.h"
#include "records/LumeranProtocolDataTypesU.h"

namespace kestro {

// Asks the server for the checksums of a series' days and compares them with those of the stored items, one
// series after the other. Days that differ are fetched again, one by one; where too many do, the server is
// asked for everything. Its thread starts with the first series; before that it costs nothing.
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
  struct TFix {
    AssetCheckResult Check;                // its days that still differ, the first one under way
    std::optional<ChecksumResult> Result;  // of those that are done
  };

  void Call(uint32_t message, std::function<void()> task);  // on the thread

  // ---- On the thread
  void Execute();
  void ProcessMessage(platform::Message& message);

  void HandleDataSerieChecksum();  // asks for the first series, unless an answer is still to come
  void HandleDataSerieChecksumResult(DataSerieChecksumRequest asked, const DataSerieChecksumAssetRec& server,
                                     bool bIsIndex);
  bool Check(const DataSerieChecksumRequest& request, const DataSerieChecksumAssetRec& server, bool bIsIndex);
  void SendRebuildRequest(const TDataSerieIdentifier& id, int32_t nRebuildCount);
  void HandleChecksumTimeout();
  void HandleClearChecksum(const TServerExchanges& arExchanges);

  void HandleDataSerieFix();  // asks for the first day of the first series
  void HandleDataSerieFixResult(std::unique_ptr<DataSerieHistorySignal> answer);
  void FixDataSerieChecksum(TFix& fix, TPageDataSerie& server) const;
  void EndDay();
  void EndFix();

  platform::Thread m_Thread;
  std::once_flag m_Started;
  TSnapshot<TServerExchanges> m_arServerExchanges;  // of the login

  // Of the thread alone.
  std::deque<DataSerieChecksumRequest> m_lstPendingChecksum;
  bool m_bRequested = false;  // the server has been asked for the first one
  std::deque<TFix> m_lstPendingFix;
  int64_t m_QuotesChanged = 0;  // by all corrections since the last report
};

}  // namespace kestro
