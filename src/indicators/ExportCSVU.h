#pragma once

#include <memory>
#include <string>

#include "calc/CalcParts.h"
#include "core/KestroTimerU.h"
#include "records/StudyRecords.h"
#include "series/SGDBNotifiable.h"

namespace kestro {

class TCalcDaemon;
class TCustomCalcPriceSGDB;

// Writes the bars or trades of an asset over some days into a text file that spreadsheets read, the newest
// first. What is missing is asked for and waited for; after a while the file is written with what there is.
// The outcome goes to the main window. Lives on the calculation thread.
class TExportCSV final : public ICalcPart, private ICalcSGDBNotifiable {
 public:
  TExportCSV(TCalcDaemon& daemon, TAssetIdentifier a_AssetID, TConfigExportCSV a_ceConfig);
  ~TExportCSV() override;
  void RequestExport2Csv();

 private:
  void OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) override;
  void OnEmptyData(TCustomCalcSGDB& Sender, bool bNotifyCSV) override;
  void OnNewProgress(int32_t) override {}
  void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
  void FullProgress() override {}
  void OnTimeout();

  bool IsTrades() const { return m_ceConfig.itLevel == TDataSerieLevel::Trade; }
  void Start();
  void RequestHistory();
  bool HasEnoughData(bool bEndOfDay) const;
  void ExportCSV();
  void Finish(const std::string& strOutcome);
  std::string Export() const;  // the outcome
  void WriteFile(const std::string& strName, int32_t nFirst, int32_t nLast) const;
  std::string FileName() const;
  std::string Header() const;
  std::string Line(int32_t nIndex) const;

  TCalcDaemon& m_Daemon;
  const TAssetIdentifier m_AssetID;
  const TConfigExportCSV m_ceConfig;
  std::unique_ptr<TCustomCalcPriceSGDB> m_pdbData;
  TKestroTimer m_tmrTimeout;
  bool m_bAskAgain = false;  // for history, once there is an item
  bool m_bExported = false;
};

}  // namespace kestro
