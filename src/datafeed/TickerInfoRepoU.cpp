/*
 * Finds the exchange of a ticker without making the caller wait. GetBolsa answers from the map, or
 * returns a blank and puts the ticker into a queue. RequestNext asks the data feed about one
 * ticker at a time, and ServerTickerList stores the answer and sets off the next question. They
 * share one mutex, which is released before the data feed is called, so that an answer arriving
 * during that call can be stored.
 */
#include <algorithm>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>

#include "datafeed/IDataFeedManager.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

class TTickerInfoRepoManager final : public ITickerInfoRepoManager {
 public:
  TTickerInfoRepoManager() { WriteMessagesLog("TTickerInfoRepoManager       Creation Completed"); }

  uint8_t GetBolsa(std::string_view strTicker) override {
    if (strTicker.empty()) return ' ';
    const std::string ticker(strTicker);
    {
      std::lock_guard lock(m_Mutex);
      if (const auto known = m_dctTicker.find(ticker); known != m_dctTicker.end()) return known->second;
      // Already queued: asking twice would bring nothing new.
      if (std::ranges::find(m_lstQueue, ticker) != m_lstQueue.end()) return ' ';
      m_lstQueue.push_back(ticker);
    }
    RequestNext();
    return ' ';
  }

  void ServerTickerList(const std::vector<TickerListItem>& a_lstList) override {
    {
      std::lock_guard lock(m_Mutex);
      for (const TickerListItem& item : a_lstList) m_dctTicker[item.AssetID.strTicker] = item.AssetID.nBolsa;
      // One answer may cover several waiting tickers, which then need no question of their own.
      std::erase_if(m_lstQueue, [&](const std::string& ticker) { return m_dctTicker.contains(ticker); });
      m_bWaiting = false;
    }
    RequestNext();
  }

 private:
  void RequestNext() {
    IDataFeedManager* const dataFeed = g_DataFeeder;
    // The ticker stays queued, and a later call gets it going.
    if (!dataFeed) return;
    std::string ticker;
    {
      std::lock_guard lock(m_Mutex);
      // Test and change of m_bWaiting are under one lock, so two threads cannot both send a
      // question.
      if (m_bWaiting || m_lstQueue.empty()) return;
      m_bWaiting = true;
      ticker = std::move(m_lstQueue.front());
      m_lstQueue.pop_front();
    }
    dataFeed->RequestTickerList(ticker, TTickerSearchType::Default);
  }

  std::mutex m_Mutex;
  std::deque<std::string> m_lstQueue;  // to be asked about
  std::unordered_map<std::string, uint8_t> m_dctTicker;
  bool m_bWaiting = false;  // for an answer
};

}  // namespace

void CreateTickerInfoRepo() {
  try {
    g_TickerInfoRepo = new TTickerInfoRepoManager;
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(nullptr, "CreateTickerInfoRepo Failed | " + std::string(error.what()));
  }
}

void DestroyTickerInfoRepo() {
  // The global pointer is emptied before the object goes, and a second call deletes null, which
  // does nothing.
  delete static_cast<TTickerInfoRepoManager*>(g_TickerInfoRepo.exchange(nullptr));
}

}  // namespace kestro
