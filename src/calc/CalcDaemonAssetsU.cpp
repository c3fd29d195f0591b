// The assets of the calculation thread: how they come, are parked and come back, and who shows their books.
#include <fmt/format.h>

#include <string>
#include <string_view>
#include <utility>

#include "assets/AssetU.h"
#include "assets/OfferBookU.h"
#include "assets/PriceBookU.h"
#include "calc/CalcDaemonU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// The most jobs taken for one message, so that a long queue does not hold up the thread's other
// messages.
constexpr size_t kJobsPerMessage = 50;

}  // namespace

void TCalcDaemon::ProcessAddAsset() {
  m_mhAddAsset.Drain(kJobsPerMessage, 0, "TCalcDaemon.ProcessAddAsset : ", [this](const AddAssetRec& job) {
    // Leaves only this job; the others of the same batch still run.
    if (g_ExchangeManager.load()->IsReplay(job.AssetID.nBolsa)) return;  // those come by AddReplayAsset()
    if (job.bCreateData && m_AssetManager.TickerInfoManager())
      m_AssetManager.TickerInfoManager()->SetImported(job.AssetID, true);
    TCalcAsset* const asset = m_AssetManager.AddNewAsset(job.AssetID, job.bManualTinyBookSubs);
    // Without bCreateData the asset exists for its quote alone, and Data() stays null until
    // something calls MakeData().
    if (asset && job.bCreateData) m_AssetManager.MakeData(*asset);
  });
}

void TCalcDaemon::AddReplayAsset(const TAssetIdentifier& AssetID, TDateTime dtReplay) {
  TCalcAsset* const asset = m_AssetManager.AddNewAsset(AssetID, false);
  if (!asset) return;
  // Unlike ProcessAddAsset(), this makes the data without being asked to, and for the moment of
  // the replay.
  m_AssetManager.MakeData(*asset, dtReplay);
  asset->GetQuote().UpdateHistory();
}

void TCalcDaemon::HandleSubscribeTinyBook() {
  constexpr int32_t kWaitForAssets = 50;  // ms
  // A request may name an asset that still waits in m_mhAddAsset. Taken now, it would find no
  // asset and be used up, so the whole queue waits and is looked at again 50 ms later.
  if (m_mhAddAsset.GetCount() > 0) {
    LogCalc("TCalcDaemon.HandleSubscribeTinyBook: Delayed Subscribe because of Assets to be created");
    m_mhSubscribeTinyBook.Resend(kWaitForAssets);
    return;
  }
  m_mhSubscribeTinyBook.Drain(
      kJobsPerMessage, 0, "TCalcDaemon.HandleSubscribeTinyBook: ", [this](const TAssetIdentifier& AssetID) {
        TCalcAsset* const asset = m_AssetManager.FindAsset(AssetID);
        // Only an asset that was made without its tiny book needs the subscription. For others it
        // was asked for when they were made, so a second request is just logged.
        const bool isManual = asset && asset->ManualTinyBookSubs();
        IDataFeedManager* const dataFeed = g_DataFeeder;
        if (isManual && dataFeed) {
          dataFeed->SubscribeTinyBook(AssetID);
          // From here on the book counts as the asset's own, and parking or destroying the asset
          // unsubscribes it. Without a feed the flag stays set, so a later request can still do
          // the work.
          asset->SetManualTinyBookSubs(false);
        }
        LogCalc("TCalcDaemon.HandleSubscribeTinyBook: " +
                std::string(!asset     ? "[AssetNil]"
                            : isManual ? "[Success]"
                                       : "[NotManualTinyBookSubs]") +
                " | " + AssetID.ToString());
      });
}

void TCalcDaemon::RequestIVRankSubscription(const TIVRankRequest& request) {
  if (g_ExchangeManager.load()->IsReplay(request.AssetID.nBolsa)) return;
  // Only looks the asset up and makes none, so a request for an unknown asset is dropped.
  if (TCalcAsset* const asset = m_AssetManager.FindAsset(request.AssetID))
    asset->RequestIVRankSubscription(request);
}

// Books

void TCalcDaemon::TBookDeletion::Set(const TAssetIdentifier& AssetID, bool allowed) {
  // The lock guards the map on each access, so Set(), Remove() and IsAllowed() may be called from
  // different threads.
  std::lock_guard lock(Lock);
  dctAllowed[AssetID] = allowed;
}
void TCalcDaemon::TBookDeletion::Remove(const TAssetIdentifier& AssetID) {
  std::lock_guard lock(Lock);
  dctAllowed.erase(AssetID);
}
bool TCalcDaemon::TBookDeletion::IsAllowed(const TAssetIdentifier& AssetID) {
  std::lock_guard lock(Lock);
  const auto found = dctAllowed.find(AssetID);
  // An asset without an entry may be unsubscribed. Remove() therefore has the same effect on the
  // answer as Set() with true, but also drops the entry from the map.
  return found == dctAllowed.end() || found->second;
}

void TCalcDaemon::UpdateOfferBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) {
  // Offer books and price books have separate lists, so holding on to one does not keep the other.
  m_OfferBookDeletion.Set(AssetID, bAllowDeletion);
}
void TCalcDaemon::RemoveFromOfferBookDeletionList(const TAssetIdentifier& AssetID) {
  m_OfferBookDeletion.Remove(AssetID);
}
bool TCalcDaemon::IsOfferBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) {
  return m_OfferBookDeletion.IsAllowed(AssetID);
}
void TCalcDaemon::UpdatePriceBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) {
  m_PriceBookDeletion.Set(AssetID, bAllowDeletion);
}
void TCalcDaemon::RemoveFromPriceBookDeletionList(const TAssetIdentifier& AssetID) {
  m_PriceBookDeletion.Remove(AssetID);
}
bool TCalcDaemon::IsPriceBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) {
  return m_PriceBookDeletion.IsAllowed(AssetID);
}

void TCalcDaemon::SubscribeBook(TShownBook kind, const TAssetIdentifier& AssetID) {
  const bool isOffer = kind == TShownBook::Offer;
  LogCalc((isOffer ? "TCalcDaemon.HandleSubscribeBook :" : "TCalcDaemon.HandleSubscribeMiniBook :") +
          AssetID.ToString());
  // Clients are counted per kind of book and asset, and a missing entry starts at 0. The first
  // client makes it 1 and goes on to the feed; the second makes it 2 and gets a copy of the book
  // that is already here. The count is raised even without a feed.
  if (++m_dctBookClients[static_cast<size_t>(kind)][AssetID] > 1) return CloneBookToMain(kind, AssetID);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  isOffer ? dataFeed->SubscribeBook(AssetID) : dataFeed->SubscribeMiniBook(AssetID);
}

void TCalcDaemon::UnsubscribeBook(TShownBook kind, const TAssetIdentifier& AssetID) {
  const bool isOffer = kind == TShownBook::Offer;
  LogCalc((isOffer ? "TCalcDaemon.HandleUnsubscribeBook :" : "TCalcDaemon.HandleUnsubscribeMiniBook : ") +
          AssetID.ToString());
  auto& clients = m_dctBookClients[static_cast<size_t>(kind)];
  const auto found = clients.find(AssetID);
  // An asset without clients is ignored, so a surplus call cannot push the count below zero. With
  // two clients the first call goes from 2 to 1 and stops here, and the second reaches 0 and goes
  // on to the feed.
  if (found == clients.end() || --found->second > 0) return;
  // Erased before the feed is looked at, so that the next client counts as the first again even if
  // there is no feed now.
  clients.erase(found);
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (!dataFeed) return;
  isOffer ? dataFeed->UnsubscribeBook(AssetID) : dataFeed->UnsubscribeMiniBook(AssetID);
}

// Gives another client the whole book, since the server sends it only once.
void TCalcDaemon::CloneBookToMain(TShownBook kind, const TAssetIdentifier& AssetID) {
  TCalcAsset* const asset = m_AssetManager.FindAsset(AssetID);
  const std::string_view name = !asset ? "" : kind == TShownBook::Offer ? "OfferBook" : "PriceBook";
  LogKestro(fmt::format("TCalcDaemon.CloneBookToMain :{} - {}", name, AssetID.ToString()));
  IDataLoader* const loader = g_DataLoader;
  if (!asset || !loader) return;
  // Both kinds of book are copied the same way: entries returns one side of the book, and update
  // is an empty signal of the matching type. The signals are move-only, so the vector is filled
  // with push_back() and not from a braced list, which would copy.
  const auto clone = [&](const auto& entries, auto update) {
    update->AssetID = AssetID;
    update->Action = TActionType::atFullBook;
    update->lstBuy = entries(TBookSide::Buy).Stored();
    update->lstSell = entries(TBookSide::Sell).Stored();
    std::vector<decltype(update)> updates;
    updates.push_back(std::move(update));
    return updates;
  };
  if (kind == TShownBook::Offer) {
    const TOfferBook& book = asset->OfferBook();
    // There is no whole book to copy yet, and a partial one would go out marked as full.
    if (book.GetWaitingForData()) return;
    // The written return type keeps a reference to the side; a plain deduced one would copy it
    // just to read it.
    loader->AddBookMessage(clone(
        [&](TBookSide side) -> const auto& { return book.GetOffers()[side]; },
        std::make_unique<BookOfferUpdateSignal>()));
  } else {
    const TPriceBook& book = asset->PriceBook();
    if (book.GetWaitingForData()) return;
    loader->AddPriceBookMessage(clone(
        [&](TBookSide side) -> const auto& { return book.GetGroups(side); },
        std::make_unique<BookPriceDepthUpdateSignal>()));
  }
}

// Assets that nobody watches

void TCalcDaemon::AddToUnsubscribeCandidates(const TAssetIdentifier& AssetID, bool bCalc) {
  // The path to parking begins here. ProcessCalcUnsubcandidates() tests candidates against the
  // main asset's subscribers, and OnCleanupSubscribersProc() later takes those whose grace is over
  // and hands them to ParkAsset().
  m_Candidates.Add(AssetID, bCalc);
}

void TCalcDaemon::RemoveFromUnsubscribeCandidates(const TAssetIdentifier& AssetID) {
  if (!m_Candidates.Remove(AssetID)) return;
  // AssetID is captured by value, as the task runs later, when the caller's reference may be gone.
  // Whether the asset exists and is parked is likewise asked only on the calculation thread.
  Call(WM_SUBSCRIBE_DATASERIE, [this, AssetID] {
    TCalcAsset* const asset = m_AssetManager.FindAsset(AssetID);
    if (asset && asset->IsParked()) asset->SubscribeDailySerie();
  });
}

void TCalcDaemon::ProcessCalcUnsubcandidates() {
  CallReported(this, "TCalcDaemon.ProcessCalcUnsubcandidates: Error=", [this] {
    m_Candidates.ProcessCalc([](const TAssetIdentifier& AssetID) {
      const TAsset* const asset = GetMainAsset(AssetID);
      // A missing main asset answers false, just like one whose quotes are still followed.
      return asset && asset->Quote().CotationSubscriberCount() == 0;
    });
  });
}

void TCalcDaemon::OnCleanupSubscribersProc() {
  constexpr int64_t kSlow = 10'000'000;  // ns
  constexpr int kTicksPerStatistic = 6;
  CallTimed("TCalcDaemon.OnCleanupSubscribersProc : ", kSlow, PerformanceLogType::pltCalc, [this] {
    // Counted before the expired ones are taken out, so the number covers both those parked now
    // and those that still wait.
    const size_t candidates = m_Candidates.Count();
    if (candidates > 0) {
      LogCalc("TCalcDaemon.OnCleanupSubscribersProc : List for clearing size=" + std::to_string(candidates));
    }
    // TakeExpired() gets a bare count, so the unit must be settled here: a grace of 60 seconds
    // becomes 60,000,000,000.
    const std::chrono::nanoseconds grace = m_Times.nUnwatched;
    int parked = 0;
    std::string names;
    for (const TAssetIdentifier& AssetID :
         m_Candidates.TakeExpired(grace.count(), [this](const TAssetIdentifier& candidate) {
           return m_AssetManager.FindAsset(candidate) != nullptr;
         })) {
      // Reported one by one, so that a failure with one asset does not keep the rest from being
      // parked.
      CallReported(this, "TCalcDaemon.OnCleanupSubscribersProc: ", [&] {
        if (!ParkAsset(AssetID)) return;
        ++parked;
        names += AssetID.ToString() + " ";
      });
    }
    if (parked > 0) {
      LogCalc("TCalcDaemon.OnCleanupSubscribersProc : Unsubscribed " + std::to_string(parked) +
              " assets: " + names);
    }
    m_Unsubscribes.nParked += parked;
    // Added up on each tick, so a candidate that waits through two ticks counts twice in the
    // statistic.
    m_Unsubscribes.nCandidates += static_cast<int>(candidates);
    // Ticks one to five only add up. The sixth sends the sums, and the reset below also sets the
    // tick count back to 0.
    if (++m_Unsubscribes.nTicks < kTicksPerStatistic) return;
    SendStatistic(TStatisticType::stUnsubscribedDailyTimer, std::to_string(m_Unsubscribes.nCandidates),
                  std::to_string(m_Unsubscribes.nParked));
    m_Unsubscribes = {};
  });
}

bool TCalcDaemon::ParkAsset(const TAssetIdentifier& AssetID) {
  TCalcAsset* const asset = m_AssetManager.FindAsset(AssetID);
  // The order matters: UnsubscribeDailySerie() has effects, so it comes last and runs only for an
  // asset that exists and has no subscribers. Those are counted again here because someone may
  // have come since the asset became a candidate.
  if (!asset || asset->GetQuote().SubscriberCount() > 0 || !asset->UnsubscribeDailySerie()) return false;
  // Sent only after the asset was really parked, so a refusal is not announced.
  if (IDataLoader* const loader = g_DataLoader) loader->Add(TAssetParked{AssetID});
  return true;
}

}  // namespace kestro
