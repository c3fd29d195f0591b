/*
 * Renders a history request as text; a status other than orsPending reads "Requested", and
 * bRestore is left out.
 */
#include "records/OrderRequestRecords.h"

#include "records/RecordText.h"

namespace kestro {

std::string TOrderRequestRec::ToString() const {
  return RecordText("Start=", DateTimeToStr(dtStart), " End=", DateTimeToStr(dtEnd), " Replay=", bReplay,
                    " bHistory=", bHistory,
                    " orsStatus=", orsStatus == TOrderRequestStatus::orsPending ? "Pending" : "Requested");
}

}  // namespace kestro
