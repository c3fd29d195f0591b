/*
 * Renders brokerage records as text, either as a format block with its arguments or as a string of
 * labelled fields.
 */
#include "records/SubAccountRecords.h"

#include "logging/FmtBlock.h"
#include "records/RecordText.h"

namespace kestro {

TFmtBlock KrellSubAccountBrokerageRec::ToFmtBlock() const {
  // Arguments are matched to placeholders by position, so a new field needs both, at the same
  // place in the order.
  return TFmtBlock(
      "BrokerID=%d AccountID=%s MessageID=%d CurrentBrokerage=%m ISSTax=%f Emoluments=%f DateStart=%s",
      nBrokerID, strAccountID, nMessageID, curBrokerage, sISSTax, sEmoluments, TimestampText(dtStart));
}

std::string TBrokerageDesc::ToString() const {
  return RecordText("AtivoType=", AssetTypeToString(btBrokerage), " Order=", curOrder,
                    " Percentage=", sPercentage, " ISSTax=", sISSTax, " dtStart=", DateTimeToStr(dtStart));
}

std::string TBrokeragePrefixDesc::ToString() const {
  return RecordText("Prefix=", strPrefix, " Order=", curOrder, " Contract=", curContract, " ISSTax=", sISSTax,
                    " dtStart=", DateTimeToStr(dtStart));
}

}  // namespace kestro
