#pragma once

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"

// What can be asked about the financial statements of a company.
namespace kestro {

KESTRO_CODES(TFinancialsFrequencyType, fftAnual, fftQuarterly, fftCurrentYear, fftLast12Months);
KESTRO_CODES(TFinancialsReportType, fttBalanceSheet, fttResults, fftFlow);
inline std::string FinancialsFrequencyToStr(TFinancialsFrequencyType type) {
  return CodeToName(type, "fftUnknown");
}
inline std::string FinancialsReportTypeToStr(TFinancialsReportType type) {
  return CodeToName(type, "fttUnknown");
}

struct TBasicFinancialsDataRec {
  TDateTime dtFromYear = 0, dtToYear = 0;
  TAssetIdentifier AssetID;
};

struct TFullFinancialsDataRec {
  TDateTime dtFromYear = 0, dtToYear = 0;
  TFinancialsFrequencyType fftFrequencyType{};
  TFinancialsReportType fttReportType{};
  TAssetIdentifier AssetID;
};

}  // namespace kestro
