#pragma once

#include <memory>
#include <string>

#include "core/KestroTimerU.h"
#include "records/StudyRecords.h"
#include "series/SGDBNotifiable.h"

namespace kestro {

class TCalcDaemon;
class TCustomCalcPriceSGDB;

// Writes the bars or trades of an asset over some days into a text file that spreadsheets read, the newest
// first. What is missing is asked for and waited for; after a while the file is written with what there is.
// The outcome goes to the main window. Lives on the calculation thread.
class TExportCSV final : private ICalcSGDBNotifiable {
 public:
  // The name is a path without what the file is called after: "_Daily.csv".
  TExportCSV(TCalcDaemon& daemon, TAssetIdentifier a_AssetID, std::string a_strFileName,
             TConfigExportCSV a_ceConfig);
  ~TExportCSV();
  void RequestExport2Csv();
  bool IsDone() const { return m_bExported; }

 private:
  void OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) override;
  void OnEmptyData(TCustomCalcSGDB& Sender, bool bNotifyCSV) override;
  void OnNewProgress(int32_t) override {}
  void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
  void FullProgress() override {}
  void OnTimeout();

  bool IsTrades() const { return m_ceConfig.itLevel == TDataSerieLevel::Trade; }
  bool HasEnoughData(bool bEndOfDay) const;
  void ExportCSV();
  std::string Export() const;  // the outcome
  std::string FileName() const;
  std::string Header() const;
  std::string Line(int32_t nIndex) const;

  TCalcDaemon& m_Daemon;
  const TAssetIdentifier m_AssetID;
  const std::string m_strFileName;
  const TConfigExportCSV m_ceConfig;
  std::unique_ptr<TCustomCalcPriceSGDB> m_pdbData;
  TKestroTimer m_tmrTimeout;
  bool m_bExported = false;
};

}  // namespace kestro
