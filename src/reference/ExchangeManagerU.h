#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "net/NetInterfaces.h"
#include "records/MarketDataRecords.h"
#include "reference/ExchangeInfoNotifiableU.h"

namespace kestro {

// Exchanges that are treated alike; one exchange can be in several groups.
enum class TExchangeGroup : uint32_t {
  Bovespa = 1 << 0,
  BMF = 1 << 1,
  BMFSynthetic = 1 << 2,
  Saxo = 1 << 3,
  Bee4 = 1 << 4,
  Marrowick = 1 << 5,
  Brightlane = 1 << 6,
  Qentra = 1 << 7,
  Solvint = 1 << 8,
  Ruvane = 1 << 9,
  Nullmarch = 1 << 10,
  TarnvelCrypto = 1 << 11,
  Rerize = 1 << 12,  // crypto currencies
  BlockFills = 1 << 13,
  Binance = 1 << 14,
  Tallowmere = 1 << 15,
  KestroUltra = 1 << 16,
  MustNotify = 1 << 17,
  HasNewInfoData = 1 << 18,  // its ticker information has the extended fields
  RerizeFutures = 1 << 19,   // trades nothing but futures of crypto currencies
};

// The exchanges that the servers have told of, and what the library knows of an exchange by its code. A
// replay exchange serves past sessions of an original one under a code of its own.
//
// The questions may be asked from any thread and cost no more than a look into an array, those that answer
// records or texts a short lock. Everything else belongs to the thread that owns the manager.
class TExchangeManager final : public IExchangeManager {
 public:
  explicit TExchangeManager(TSubscriberCollectionLogger& a_sclLogger = MainSubscriberCollectionLogger());
  ~TExchangeManager() override;
  TExchangeManager(const TExchangeManager&) = delete;
  TExchangeManager& operator=(const TExchangeManager&) = delete;

  // ---- Questions, from any thread

  // Whether the exchange, or the one that it replays, belongs to the group.
  bool IsThisExchange(uint8_t nExchange, TExchangeGroup group) const;
  bool IsBovespa(uint8_t nExchange) const { return IsThisExchange(nExchange, TExchangeGroup::Bovespa); }
  bool IsBMF(uint8_t nExchange) const { return IsThisExchange(nExchange, TExchangeGroup::BMF); }
  bool BMFSynthetic(uint8_t nExchange) const {
    return IsThisExchange(nExchange, TExchangeGroup::BMFSynthetic);
  }
  bool IsRerize(uint8_t nExchange) const { return IsThisExchange(nExchange, TExchangeGroup::Rerize); }
  bool IsTallowmere(uint8_t nExchange) const { return IsThisExchange(nExchange, TExchangeGroup::Tallowmere); }

  bool HasExchange(uint8_t nExchange) const { return m_arStates[nExchange].bKnown; }  // replays don't count
  bool IsReplay(uint8_t nExchange) const override { return m_arStates[nExchange].nOriginal >= 0; }
  uint8_t GetReplayOrigExchange(uint8_t nExchange) const;  // the code itself when it is no replay
  uint8_t GetReplayExchange(uint8_t nExchange) const;      // the code itself when nothing replays it
  int32_t GetDeferringSeconds(uint8_t nExchange) const { return m_arStates[nExchange].nDeferringSeconds; }
  std::optional<ExchangeInfoRec> GetExchangeInfo(uint8_t nExchange) const;
  std::optional<ExchangeInfoRec> GetReplayInfo(uint8_t nExchange) const;
  std::vector<uint8_t> GetExchanges() const override;  // without replays

  // The exchanges that give reference prices of crypto currencies, the preferred ones first: those that are
  // known, and all that may.
  std::vector<uint8_t> GetlstExchangesPrior() const;
  std::vector<uint8_t> AllPriorityReferenceLst() const;
  double GetDefaultContractMultiplier(const TAssetIdentifier& AssetID) const;
  double GetDefaultQtdIncrement(const TAssetIdentifier& AssetID) const;

  // ---- On the owner's thread

  // False when the exchange was known already; it is then brought up to date.
  bool AddExchangeInfo(std::unique_ptr<ExchangeInfoRec> Info) override;
  // The replay of that code if there is one; 0: all exchanges.
  void Remove(uint8_t nExchange) override;

  // Those with priority are told first.
  void AddInfoSubscriber(uint8_t a_nExchange, IExchangeInfoNotifiable* a_Notifiable, bool a_bPriority);
  void RemoveInfoSubscriber(uint8_t a_nExchange, IExchangeInfoNotifiable* a_Notifiable);
  void RemoveInfoSubscriberAll(IExchangeInfoNotifiable* a_Notifiable);
  TSubscriberCollectionLogger& SubscriberCollectionLogger() const { return m_sclLogger; }

  // exchangeinfo2.dat in the data folder, or its predecessor exchangeinfo.dat.
  void LoadFromFile() override;
  void LoadFromFileExchange(std::string_view strFile, int nVersion);
  void SaveToFile() const;

 private:
  // What the quick questions need of an exchange.
  struct TState {
    std::atomic<int16_t> nOriginal = -1;  // what the replay replays; -1: no replay
    std::atomic<bool> bKnown = false;
    std::atomic<int32_t> nDeferringSeconds = 0;
  };
  struct TSubscriberLists {
    TSubscriberLists(uint8_t nExchange, TSubscriberCollectionLogger& logger)
        : lstHighPriority(Name("High", nExchange), {"UpdateExchangeInfo"}, logger),
          lstLowPriority(Name("Low", nExchange), {"UpdateExchangeInfo"}, logger) {}
    static std::string Name(std::string_view priority, uint8_t nExchange) {
      return "TExchangeManager " + std::string(priority) + " [" + std::to_string(nExchange) + "]";
    }
    bool Empty() const { return lstHighPriority.Empty() && lstLowPriority.Empty(); }

    TSubscriberCollection<IExchangeInfoNotifiable> lstHighPriority, lstLowPriority;
  };
  using TRecords = std::map<uint8_t, ExchangeInfoRec>;

  enum class TChange { Added, Changed, None };
  TChange Store(const ExchangeInfoRec& Info);
  void UpdateState(uint8_t nExchange);
  void NotifyInfoSubscribers(const ExchangeInfoRec& Info);

  std::array<TState, 256> m_arStates;
  mutable std::mutex m_Lock;  // of the two tables
  TRecords m_dicExchange;
  TRecords m_dicReplayExchange;
  std::map<uint8_t, TSubscriberLists> m_dicSubscribers;
  TSubscriberCollectionLogger& m_sclLogger;
};

// The one of the whole program. Server connections and the calculation thread have their own.
inline constinit std::atomic<TExchangeManager*> g_ExchangeManager{nullptr};

void CreateExchangeManager();   // with what the last run knew
void DestroyExchangeManager();  // saves what it knows
void StartExchangeManagerU();   // gives every server connection a manager of its own

}  // namespace kestro
