#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "assets/AssetStudiesU.h"
#include "pages/PageDataSerieU.h"
#include "records/AssetNotifiableU.h"
#include "records/DataSerieRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/SerieValues.h"

namespace kestro {

class TAdjustAsset;
class TAsset;

// Reads a series of TData, and is told what changes in it.
class IPriceSGDB {
 public:
  virtual uint32_t RequestPriority() const = 0;
  virtual TFrequencySerieUpdate GetCurrentFrequency() const = 0;  // in which it wants changes
  virtual void RefreshData() = 0;                                 // everything may be different
  // From that item on, as TSerieRefresh says.
  virtual void RefreshData(bool bToEnd, int32_t nFirstChanged, uint8_t nKind) = 0;
  virtual void RefreshProgress() = 0;
  virtual void RefreshConsistency(bool bConsistent) = 0;  // whether the series is complete

 protected:
  ~IPriceSGDB() = default;
};

enum TSerieRefresh : uint8_t { LastReplaced = 1, CutBack = 3, Complete = 4, Appended = 255 };

// The series and studies of an asset for whoever draws and reads them on the connector thread. Readers of the
// same series share it; the calculation thread is asked for it and keeps it up to date. It stays for ten
// seconds after its last reader.
//
// A library for hosts has nobody who reads series: there it cannot be made.
class TData final : public IAssetReleasable, public IAdjustListNotifiable {
 public:
  // Throws where it is not allowed. The folder, with a separator at its end, holds the files of all assets.
  // The daily series is there from the beginning.
  TData(TAsset& a_ParentAsset, std::string_view strPathToFile);
  ~TData() override;
  TData(const TData&) = delete;
  TData& operator=(const TData&) = delete;

  TAssetStudies& Studies() { return m_Studies; }
  TAdjustAsset* AdjustAsset() const { return m_AdjustAsset; }  // null: it has no corporate events

  // ---- Registrations. Unknown ones have no items.

  int32_t Registrate(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor, IPriceSGDB* cursor,
                     TDateTime dtStart = 0);
  void Reset(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor, int32_t nRegID, IPriceSGDB* cursor);
  void Unreg(int32_t nRegID);

  TDataSerieIdentifier GetDataSerieID(int32_t nRegID) const;
  int32_t GetLoadingProgress(int32_t nRegID) const;  // percent
  void ResetProgress(int32_t nRegID);
  bool GetMaxCandle(int32_t nRegID) const;  // the server has no more

  // ---- Items. Those beyond an end are the item at that end; all values are 0 when there is none.

  int32_t GetCount(int32_t nRegID) const;
  TQuoteIdentifier GetQuoteID(int32_t nIndex, int32_t nRegID);
  TSerieValues GetValues(int32_t nIndex, int32_t nRegID, bool bConsiderAdjust);
  // With the fraction that corporate events leave.
  double GetQuantidadeExtended(int32_t nIndex, int32_t nRegID, bool bConsiderAdjust);
  // These stay valid until the series changes.
  const BMCotacao* GetBookMapCote(int32_t nIndex, int32_t nRegID);
  const QuoteRec* GetLastCotation(int32_t nRegID) const;  // the last item; null where there are no candles
  // Whether there is an item with this key, and where; else the place of the last one before it.
  bool IndexOf(int32_t nRegID, const TQuoteIdentifier& QuoteID, int32_t& nIndex);
  double AjustaDado(double fValue, TDateTime dtData);

  // ---- From the data loader

  void AddQuoteSerie(SerieResultRec Result, bool bLog);
  void AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress);
  void AddSerieConsistent(const TDataSerieIdentifier& DataSerieID, bool bConsistent);
  void AddSerieMaxCandle(const TDataSerieIdentifier& DataSerieID, bool bMaxCandle);
  void ShowAfterChange();  // of whether intraday series have an after-market
  bool ReleaseObjects() override { return Release(false); }
  void ReleasePending() { Release(true); }

  void RefreshDataSerieFrequency(const TDataSerieIdentifier& DataSerieID);
  void RefreshFrequencies();
  void RefreshAll();
  void AdjustListChange(IAssetSender&) override { RefreshAll(); }

 private:
  struct TBasicSerie {
    TDataSerieIdentifier DataSerieID;
    std::shared_ptr<TPageDataSerie> Serie;
    int64_t nReleased = 0;  // when its last reader left (HighResNowNs); 0: it has readers
    int32_t nProgress = 0;
    TFrequencySerieUpdate fsuFrequency{};
    bool bMaxCandle = false;
  };
  struct TRegistration {
    TDataSerieIdentifier DataSerieID;
    TBasicSerie* pBasic = nullptr;  // null: the place is free
    IPriceSGDB* pCursor = nullptr;
    int32_t nProgress = 0;
  };

  TDataSerieIdentifier SerieID(TDataSerieLevel Level, int32_t nOffset, int32_t nFactor) const;
  const TRegistration* FindRegistration(int32_t nRegID) const;
  TRegistration* FindRegistration(int32_t nRegID);
  TBasicSerie* FindBasic(const TDataSerieIdentifier& DataSerieID) const;
  bool HasReaders(const TBasicSerie& basic) const;
  void Attach(int32_t nRegID, TDateTime dtStart);
  void Detach(TRegistration& registration);
  bool Release(bool bAtOnce);
  const TRegistration* FindItem(std::string_view getter, int32_t& nIndex, int32_t nRegID) const;
  template <class IsWanted, class Call>
  void TellCursors(IsWanted&& isWanted, Call&& call);
  template <class Call>
  void TellReaders(const TBasicSerie& basic, Call&& call);

  void ReplaceSerie(TBasicSerie& basic, std::shared_ptr<TPageDataSerie> serie);
  // These tell what they did, for the log.
  std::string AddRun(TBasicSerie& basic, const SerieResultRec& result);
  std::string AskAgain(TBasicSerie& basic, int32_t nStart, const TQuoteIdentifier& key);

  TAsset& m_ParentAsset;
  TAdjustAsset* m_AdjustAsset = nullptr;
  TAssetStudies m_Studies;
  std::vector<TRegistration> m_lstRegistrations;  // by their number
  std::vector<std::unique_ptr<TBasicSerie>> m_lstBasicSeries;
};

// Whether asset data may be made. Programs that draw charts set it; a library for hosts does not.
inline constinit std::atomic<bool> g_bAllowAssetData{false};

}  // namespace kestro
