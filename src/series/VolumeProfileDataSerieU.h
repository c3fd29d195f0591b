#pragma once

#include <memory>

#include "series/CustomDataSerieU.h"

namespace kestro {

// The trades of a stretch of days at each price, as the server has added them up. Each answer replaces the
// one before.
class TVolumeProfileDataSerie final : public TCustomDataSerie {
 public:
  TVolumeProfileDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BasicDataSerie, TDataSerieLevel a_nLevel,
                          int32_t a_nOffset, int32_t a_nFactor)
      : TCustomDataSerie(a_Data, a_BasicDataSerie, a_nLevel, a_nOffset, a_nFactor) {}

  // Profiles of one asset with other days are series of their own.
  TDateTime StartDate() const { return m_dtStartDate; }
  TDateTime EndDate() const { return m_dtEndDate; }
  void SetDates(TDateTime dtStart, TDateTime dtEnd) {
    m_dtStartDate = dtStart;
    m_dtEndDate = dtEnd;
  }

  using TCustomDataSerie::CreateSerieValues;
  void CreateSerieValues() override {}  // only on request, for those days
  void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) override;

 private:
  TDateTime m_dtStartDate = 0;
  TDateTime m_dtEndDate = 0;
};

}  // namespace kestro
