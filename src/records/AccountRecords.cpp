/*
 * Renders one custody position as a block of named fields.
 */
#include "records/AccountRecords.h"

#include "logging/FmtBlock.h"

namespace kestro {

TFmtBlock KrellAccountPositionRec::ToFmtBlock() const {
  // Arguments fill the placeholders by position, so a change to one list needs the same change in
  // the other.
  return TFmtBlock(
      "AssetID=%s Qtd=%d QtdDisp=%d QtdD1=%d QtdD2=%d QtdD3=%d QtdBlocked=%d QtdPending=%d QtdAlloc=%d "
      "QtdProvision=%d CodCarteira=%d DescCarteira=%s",
      AssetID.ToString(), nQtd, nQtdDisp, nQtdD1, nQtdD2, nQtdD3, nQtdBlocked, nQtdPending, nQtdAlloc,
      nQtdProvision, nCodCarteira, strDescCarteira);
}

}  // namespace kestro
