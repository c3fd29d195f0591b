#pragma once

#include <atomic>

#include "core/RuntimeInformationU.h"
#include "net/ClientDataTypesU.h"
#include "records/DataSerieRecords.h"

namespace kestro {

class IPlayerTradeManager;

// What other threads ask of the calculation thread itself. Every operation may be called from any thread and
// only hands the request over.
class ICalcDaemon {
 public:
  virtual IPlayerTradeManager* GetPlayerTradeManager() = 0;  // null when there is none
  // After each login to a market-data or replay server: everything that is subscribed is asked for again.
  virtual void StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                bool bFromDaily) = 0;
  // The server does not answer: build the series from what is here.
  virtual void CreateSerieLocally(const TDataSerieIdentifier& a_DataSerieID) = 0;

  // Assets that nobody watches are unsubscribed at the server after a while, and come back when somebody
  // does. `bCalc`: the calculation side lost interest, not a quote's last subscriber.
  virtual void AddToUnsubscribeCandidates(const TAssetIdentifier& AssetID, bool bCalc) = 0;
  virtual void RemoveFromUnsubscribeCandidates(const TAssetIdentifier& AssetID) = 0;
  virtual void ProcessCalcUnsubcandidates() = 0;

  // Whether the book of an asset may be unsubscribed; it may when nothing was said of it.
  virtual void UpdateOfferBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) = 0;
  virtual void RemoveFromOfferBookDeletionList(const TAssetIdentifier& AssetID) = 0;
  virtual bool IsOfferBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) = 0;
  virtual void UpdatePriceBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) = 0;
  virtual void RemoveFromPriceBookDeletionList(const TAssetIdentifier& AssetID) = 0;
  virtual bool IsPriceBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) = 0;

 protected:
  ~ICalcDaemon() = default;
};

// Empty, as is g_CalcDaemonThreadID, before the first login and after the end of the thread.
inline constinit std::atomic<ICalcDaemon*> g_CalcDaemonIntf{nullptr};

}  // namespace kestro
