/*
 * Replaces the stored volume profile with each answer that has quotes, then lets the base class
 * add it. Answers to requests whose begin date is 0 are ignored.
 */
#include "series/VolumeProfileDataSerieU.h"

#include <fmt/format.h>

#include <utility>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"

namespace kestro {

void TVolumeProfileDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList,
                                         const DataSerieRequest& a_Request) {
  if (a_Request.qidBegin.dtDate == 0) return;
  // An empty answer leaves the earlier profile in place.
  if (lstList->Count() > 0) m_DataSerie->Clear();
  LogKestro(fmt::format("TVolumeProfileDataSerie.AddHistory: dtLastTrade={} nLastTrade={}",
                        DateTimeToStr(a_Request.dtLastTrade), a_Request.nLastTrade));
  TCustomDataSerie::AddHistory(std::move(lstList), a_Request);
}

}  // namespace kestro
