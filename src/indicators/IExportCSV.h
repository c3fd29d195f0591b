#pragma once

#include <memory>

#include "records/StudyRecords.h"

namespace kestro {

class ICalcPart;
class TCalcDaemon;

// Has a series of an asset written to a text file, on the calculation thread. That goes on as long as the
// answer is kept; the outcome goes to the main window.
std::unique_ptr<ICalcPart> RequestExport2Csv(TCalcDaemon& daemon, const TAssetIdentifier& a_AssetID,
                                             const TConfigExportCSV& a_ceConfig);

}  // namespace kestro
