#pragma once

#include <string_view>

#include "records/DataSerieRecords.h"

// How a request for the history of a series joins another one of the same series, so that the same stretch is
// not downloaded twice. An end without a date means up to now.
namespace kestro {

// One that is fetched in batches, from its end towards its beginning: while qidEnd moves down, it is about
// everything up to qidOriginalEnd.
inline bool IsBatched(const DataSerieRequest& request) { return request.lstBatches.has_value(); }

// The last item that a request can bring. Dates bound the items; numbers only where the batch after this one
// begins.
TQuoteIdentifier LastWanted(const DataSerieRequest& request);

struct THistoryMerge {
  std::string_view strStep;  // for the log; empty when the two do not touch
  bool bCovered = false;     // the other request fetches all of the new one
};
// The new request may be cut to what is missing, and be told to wait for the other; the other may grow.
THistoryMerge MergeWithWaiting(DataSerieRequest& request, DataSerieRequest& waiting);
THistoryMerge MergeWithCurrent(DataSerieRequest& request, DataSerieRequest& current);

}  // namespace kestro
