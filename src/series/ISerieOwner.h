#pragma once

#include <memory>

#include "core/GlobalTimeUtilsU.h"
#include "records/CorporateEventRecords.h"
#include "records/DataSerieRecords.h"

namespace kestro {

class TCalcAsset;
class TCustomAfterDateManager;
class TCustomDataSerie;
class TReleaseWatch;
class TSerieResults;

// What a series needs of the asset data that owns it, and of the calculation thread on which both live.
class ISerieOwner {
 public:
  virtual TCalcAsset& Asset() = 0;

  // Corporate events: what a value of that date is worth now. Values stay as they are where there are none.
  virtual double AjustaPreco(double dValue, TDateTime dtData) = 0;
  virtual double AjustaVolume(double dValue, TDateTime dtData) = 0;
  virtual int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData) = 0;
  virtual double AddAdjustPrice(double dValue, TDateTime dtData, TDataserieAdjustType Type) = 0;
  virtual int64_t AddAdjustQtd(int64_t nQtd, TDateTime dtData, TDataserieAdjustType Type) = 0;

  // ---- The calculation thread

  virtual TSerieResults* SerieResults() = 0;  // for the connector thread; null when it is gone
  virtual TCustomAfterDateManager& AfterDateManager() = 0;
  virtual TReleaseWatch& SubscribeTimeouts() = 0;  // asks again and again whether a first item has come
  virtual void SetSerieToReload(TCustomDataSerie& serie) = 0;  // before the next message

  virtual void FollowReplayClock(TCustomDataSerie& serie, bool a_bFollow) = 0;  // calls its OnReplaySync()

  // False when it has to wait until the servers are known.
  virtual bool RequestQuoteSerieFromServer(const DataSerieRequest& Request) = 0;
  // What is here already of the series that a replay plays. Null: nothing.
  virtual std::shared_ptr<TPageDataSerie> RequestLocalReplay(const DataSerieRequest& Request) = 0;
  virtual void SendRebuildRequest(const TDataSerieIdentifier& a_DataSerieID,
                                  const TQuoteIdentifier& a_qidEnd) = 0;

 protected:
  ~ISerieOwner() = default;
};

}  // namespace kestro
