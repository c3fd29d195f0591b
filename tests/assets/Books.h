/*
 * Test doubles for the book classes: one object takes the place of the global data feed, data
 * manager and calculation daemon, and a listener turns book notifications into short lines of
 * text. The three nested doubles write into one shared list, so a test can check the order of
 * requests across them. The Take methods hand out what was gathered and empty the list, so each
 * check sees only what came since the last one.
 */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "records/AssetNotifiableU.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataFeed.h"

namespace kestro::test {

// Stands around the books of a test and writes down what they ask for.
class TBookSurroundings final {
 public:
  // The globals point straight at members, so this object has to outlive the books under test, and
  // a second one at the same time would take the pointers over.
  TBookSurroundings() {
    g_DataFeeder = &m_Feed;
    g_DataManager = &m_Manager;
    g_CalcDaemonIntf = &m_Daemon;
  }
  ~TBookSurroundings() {
    g_DataFeeder = nullptr;
    g_DataManager = nullptr;
    g_CalcDaemonIntf = nullptr;
  }

  std::vector<std::string> TakeRequests() { return std::exchange(m_Requests, {}); }
  std::vector<TinyBookAggregatedData> TakeTinyBooks() { return std::exchange(m_Manager.TinyBooks, {}); }
  void AllowUnsubscription(bool value) { m_Daemon.bAllowed = value; }

 private:
  using TRequests = std::vector<std::string>;

  struct TFeed final : TIdleDataFeed {
    explicit TFeed(TRequests& requests) : Requests(requests) {}
    // Notes the name that the caller put into the request, unlike the fixed texts of the manager.
    void TellLumeran(const TServerRequest& request, const TLumeranCall&) override {
      Requests.emplace_back(request.strName);
    }
    TRequests& Requests;
  };
  struct TManager final : TIdleDataManager {
    explicit TManager(TRequests& requests) : Requests(requests) {}
    void SubscribeBook(const TAssetIdentifier&) override { Requests.emplace_back("SubscribeBook"); }
    void UnsubscribeBook(const TAssetIdentifier&) override { Requests.emplace_back("UnsubscribeBook"); }
    void SubscribeMiniBook(const TAssetIdentifier&) override { Requests.emplace_back("SubscribeMiniBook"); }
    void UnsubscribeMiniBook(const TAssetIdentifier&) override {
      Requests.emplace_back("UnsubscribeMiniBook");
    }
    void Add(TServerSignal signal) override {
      // std::get on a variant throws when it holds another alternative, so an unexpected kind of
      // signal does not pass unnoticed.
      TinyBooks.push_back(std::get<TinyBookAggregatedData>(std::move(signal)));
    }
    TRequests& Requests;
    std::vector<TinyBookAggregatedData> TinyBooks;
  };
  struct TDaemon final : TIdleCalcDaemon {
    explicit TDaemon(TRequests& requests) : Requests(requests) {}
    void UpdateOfferBookDeletion(const TAssetIdentifier&, bool allow) override {
      Requests.emplace_back(allow ? "Release" : "Keep");
    }
    // Price books are noted with the same two words, so the list does not tell which kind of book
    // asked.
    void UpdatePriceBookDeletion(const TAssetIdentifier& asset, bool allow) override {
      UpdateOfferBookDeletion(asset, allow);
    }
    bool IsOfferBookAllowedToUnsubscribe(const TAssetIdentifier&) override { return bAllowed; }
    bool IsPriceBookAllowedToUnsubscribe(const TAssetIdentifier&) override { return bAllowed; }
    TRequests& Requests;
    bool bAllowed = true;
  };

  // Declared before the three doubles, because they bind a reference to it while they are
  // constructed.
  TRequests m_Requests;
  TFeed m_Feed{m_Requests};
  TManager m_Manager{m_Requests};
  TDaemon m_Daemon{m_Requests};
};

// Writes down what a book tells, and then does what the test wants.
class TBookListener final : public IAssetBookNotifiable {
 public:
  void PriceBookChange(IAssetSender&, TBookSide side, int32_t position, TBookChangeKind kind,
                       double) override {
    Add(side, kind, std::to_string(position));
  }
  void OfferBookChange(IAssetSender&, TBookSide side, const TBookUpdateRange& range,
                       TBookChangeKind kind) override {
    const bool isNone = range == BookRangeNone;
    // An open range leaves its last index out: 2 up to kEnd becomes "2-", while 0 to 0 becomes
    // "0-0".
    const std::string last = range.nLast == TBookUpdateRange::kEnd ? "" : std::to_string(range.nLast);
    Add(side, kind, isNone ? "none" : std::to_string(range.nFirst) + "-" + last);
  }
  std::vector<std::string> Take() { return std::exchange(m_Lines, {}); }

  // Runs after the line is stored, so a callback that throws or removes the listener still leaves
  // its line behind. It may be empty.
  std::function<void()> evChange;

 private:
  void Add(TBookSide side, TBookChangeKind kind, const std::string& where) {
    m_Lines.push_back(BookActionToString(kind) + " " + BookSideToString(side) + " " + where);
    if (evChange) evChange();
  }
  std::vector<std::string> m_Lines;
};

}  // namespace kestro::test
