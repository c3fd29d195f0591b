#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/Currency.h"
#include "core/ListMapU.h"
#include "platform/BootClock.h"
#include "platform/Registry.h"
#include "records/AccountDescription.h"
#include "records/AssetDataTypesU.h"
#include "records/PositionRecords.h"
#include "records/RiskRecords.h"

namespace kestro {

class IAccountBroker;
class IPositionAccount;
class TRoteamentoBasicAsset;
class TRoteamentoOrder;
struct TFill;

// Amounts of money in the currency of the asset and in the one that the user looks at.
struct TPositionValue {
  double dResult = 0;
  double dResultRS = 0;
};

struct TPositionResult : TPositionValue {
  double dResultPt = 0;    // points
  double dResultPerc = 0;  // percent of the money engaged
  double dResultPip = 0;
  double dResultTick = 0;  // smallest steps of the price
};
// In points, pips or percent, whichever the kind of asset is measured in; the others are nothing.
TPositionResult InItsUnit(const TRoteamentoBasicAsset& asset, const TPositionResult& result);

// The position of an account, a sub-account or a wallet: what it holds of each asset, what that is worth and
// has earned, and the limits that its user has set. Belongs to its owner, under the routing lock.
class TRoteamentoBasicPosition {
 public:
  virtual ~TRoteamentoBasicPosition();
  TRoteamentoBasicPosition(const TRoteamentoBasicPosition&) = delete;
  TRoteamentoBasicPosition& operator=(const TRoteamentoBasicPosition&) = delete;

  // To be called once the owner is complete: loads the limits.
  void Init();

  // ---- Whose it is

  virtual const TAccountDescription& GetAccDesc() const = 0;
  virtual IAccountBroker* GetCorretora() const = 0;   // null when unknown
  virtual IPositionAccount* FindAccount() const = 0;  // whose orders change it; null while it is unknown
  virtual bool Owns(const TRoteamentoOrder& Order) const = 0;  // one of that account
  virtual bool GetBrokerIsTest() const { return false; }
  virtual bool HasDayTrade(uint8_t /*a_Exchange*/) const { return false; }
  virtual bool IsDayTrade() const { return false; }

  // ---- Assets, each under its balance line and hedge id

  size_t AssetCount() const { return m_dctAssets.Count(); }
  // The position in an asset, or null.
  TRoteamentoBasicAsset* GetBasicAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID) const;
  template <class Call>
  void ForEachAsset(Call&& call) const {
    for (const auto& asset : m_dctAssets.Values()) call(*asset);
  }

  // What is known of a ticker says which balance line its asset belongs to. The first is called when that may
  // have changed, the second then moves the position, soon, when nobody uses it. Meanwhile it is found as
  // before, and as it will be.
  void CheckBalanceAsset(const TRoteamentoBasicAsset& Asset);
  void MoveAsset(const TAssetIdentifier& AssetID);

  // ---- Orders

  // What a live report of an order in this asset has brought.
  void AddFills(const TAssetIdentifier& AssetID, const std::vector<TFill>& lstFills);
  // After each change of an order, with the brokerage that it had before.
  void UpdateOrder(const TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull = false);
  void DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder);
  TDateTime GetLastOrderTraded() const;  // 0 when nothing was traded today

  // Whether a position can be closed now, at this price or, with -1, at that of the market; else `strMessage`
  // tells the user why not.
  bool CanZeroPosition(const TAssetIdentifier& AssetID, int32_t nHedgeID, std::string& strMessage,
                       TPositionType ptPositionType, double dPrice) const;
  void AddZeroPositionOrder(const TRoteamentoOrder& Order);  // the order that closes it
  void ClearZeroOrders(bool bPasswordError);

  // ---- What the server says

  // After a login the server sends all positions, and orders that may close them. Until then each position is
  // old, unless the server has told of it since, and may not be closed. When nothing comes for long, what is
  // known has to do: nobody may be kept from getting out. Tests alone change that time.
  static inline constinit std::atomic<std::chrono::milliseconds> AnswerTime{std::chrono::seconds(10)};
  static bool IsWithinPatience(platform::BootTime Asked);  // kNever: not asked
  void AwaitPositions();                                   // the line was lost, or is there again
  void PositionsCame(uint64_t nLogin);                     // all that there are
  bool HavePositionsCome() const { return m_ClockAwaited == platform::kNever; }
  bool ArePositionsAwaited() const { return IsWithinPatience(m_ClockAwaited); }
  bool IsOfOldLogin(const TRoteamentoBasicAsset* Asset) const;
  // Whether this one is old; then `strMessage` tells the user. Null: an asset of which nothing is known.
  bool IsOld(const TRoteamentoBasicAsset* Asset, std::string& strMessage) const;

  TRotResultType UpdateDailyPosition(const AccountTotalPositionRec& Position);
  TRotResultType UpdateOpenPosition(const AccountOpenPositionRec& Position);
  // All positions have come: first this, then those that came after the list, then its end. Hosts never see
  // one that is held as gone.
  void PositionListCame(const TPositionListEnd& End);
  virtual void EndPositionList(const TPositionListEnd& End);
  // When the last such list began, and its last event: what is older and not in it is gone.
  const TToldPosition& LastList(bool bReplay) const { return m_LastLists[bReplay]; }
  bool HasAnyOpenPosition() const;  // bought and sold differ today
  virtual void DateChanged();
  TDateTime Clock() const;  // now, as the orders of its account are dated
  // The day of that clock on which the server told so; 0 before it had told its time.
  int64_t DayTold(const TPositionAge& Age) const;
  // When the first of its markets opens or has opened, futures included; 0 while no asset is known.
  TDateTime GetLimitMarketTime() const;

  // ---- Results over all assets or of one; nothing when none can be worked out. Points add up over futures,
  // pips over currency pairs and percents over the rest.

  std::optional<TPositionValue> GetCustodyValue() const;
  std::optional<TPositionResult> GetCustodyResult() const;
  std::optional<TPositionResult> GetCustodyResult(const TAssetIdentifier& AssetID) const;
  std::optional<TPositionResult> GetOpenResult() const;
  std::optional<TPositionResult> GetOpenResult(const TAssetIdentifier& AssetID) const;
  std::optional<TPositionResult> GetDailyResult() const;
  std::optional<TPositionResult> GetDailyResult(const TAssetIdentifier& AssetID) const;
  void RefreshBrokerage();
  // Which orders opened the positions, and their brokerage, from the orders of today. Only of the assets that
  // `isMeant` takes; null: of all.
  void RecountOrders(const std::function<bool(const TRoteamentoBasicAsset&)>& isMeant = nullptr);

  // ---- The trades of today as the limits count them. Replays don't count.

  int32_t ConsecutiveGain() const;
  int32_t ConsecutiveLoss() const;
  int32_t TotalNumberTrades() const;  // operations that were closed

  // ---- The user's own limits

  const TControlRisk& ControlRisk() const { return m_crLocalRiskCfg; }
  // Whether an order may leave; else `strMessage` tells the user which limit it has met. Replays have none.
  bool CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side, std::string& strMessage,
                               TPositionType ptPositionType, double dPrice, int64_t nQtd) const;
  bool CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side, std::string& strMessage,
                               const TControlRisk& Settings, TPositionType ptPositionType, double dPrice,
                               int64_t nQtd) const;
  // Writes how the last order stood to the limits of the day. To be called once it has left: it does not wait
  // for its log.
  void LogControlRisk() const;
  // These three follow each change of the day's result. A limit that was met blocks the account for a while,
  // if the user wants that.
  void UpdateMaxPositionValue();
  void EvaluateControlRiskProximit();
  void UpdateControlRisk();
  void EndPriceWait();              // looks from time to time whether prices are still awaited
  bool IsBlockedCountdown() const;  // such a block holds now
  // The warning that is due because a limit is near: once a day for each of them. Else an empty text.
  std::string TakeProximityWarning();
  void OnPriceChange(const TRoteamentoBasicAsset& Asset, bool bHeld);  // of one of its assets

  // ---- The limits at the routing server, which then watches them itself

  void UpdateKestroRiskInnerInfo(const TKestroRiskInner& Risk);
  void UpdateKestroRiskInnerSummary(const TKestroRiskInnerSummaryItem& Summary);
  bool ServerRiskActive() const;  // the service runs for this account
  bool ServerRiskConfig() const;  // and it has limits
  const std::string& ServerRiskMessage() const { return m_RiskSummary.strMessage; }

 protected:
  TRoteamentoBasicPosition() = default;

  // The same as GetBasicAsset(), but made when there is none; hedge ids are not kept apart. Null for what
  // cannot be held.
  TRoteamentoBasicAsset* GetAsset(const TAssetIdentifier& AssetID);
  // The custody line of an asset.
  TAssetIdentifier GetBalanceAssetID(const TAssetIdentifier& AssetID) const;
  virtual std::unique_ptr<TRoteamentoBasicAsset> MakeAsset(TAssetIdentifier BalanceAssetID) = 0;
  // Today's orders of this position, or those of replays.
  void ForEachOrder(bool bReplay, const std::function<void(const TRoteamentoOrder&)>& visit) const;
  // The settings key of the limits; empty when they cannot be kept. Loading may find it under an older name.
  virtual std::string GetPathControlRisk(bool a_bFromLoad) const = 0;
  virtual void LogRiskConfig() const = 0;  // the trades of today by which they go
  // The day's result by which the limits go. Nothing while an asset waits for a rate. `bLog`: with the part
  // of each asset in the log.
  virtual std::optional<double> GetDailyRiskResult(TPositionType /*ptPositionType*/,
                                                   bool /*bLog*/ = false) const {
    return std::nullopt;
  }
  virtual bool CountsInResults(const TRoteamentoBasicAsset& /*Asset*/) const { return true; }

  // Makes the orders of all assets that are meant count again.
  void Recount(bool bOperations, const std::function<bool(const TRoteamentoBasicAsset&)>& isMeant);

  TListMap<TAssetHedgeIdentifier, std::unique_ptr<TRoteamentoBasicAsset>> m_dctAssets;
  std::unordered_map<TAssetIdentifier, TRoteamentoBasicAsset*> m_dctNames;  // by what they were made for
  std::vector<TAssetIdentifier> m_lstMoving;                                // names of those that are to move

 private:
  // Which limit an order has met.
  struct TRiskBlock {
    int32_t nIndexBlockedBy = -1;
    double dBlockedValue = -1;
    std::string strMessage;  // for the user
  };
  using TRefusal = std::optional<TRiskBlock>;
  // What was looked at for an order
  struct TRiskLook {
    TAssetIdentifier AssetID;
    std::optional<double> dTotal;  // the day's result
    bool bSameSide = false;        // it makes the position larger
    bool bRefused = false;
    int32_t nLastLimit = 0;
  };

  TRefusal CheckControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                            const TControlRisk& Settings, TPositionType ptPositionType, double dPrice,
                            int64_t nQtd) const;
  TRefusal CheckOrderLimits(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                            const TControlRisk& Settings, TPositionType ptPositionType, double dPrice,
                            int64_t nQtd) const;
  TRefusal CheckResultLimits(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                             const TControlRisk& Settings, TPositionType ptPositionType, int64_t nQtd) const;
  TRefusal FindLimitMet(const TControlRisk& Settings, std::optional<double> Total) const;
  std::string BlockText() const;
  template <class Call>
  void VisitAssets(Call&& call);

  void LoadControlRisk();
  void SaveControlRisk() const;
  void ChangeStoredRisk(std::function<void(const platform::RegistryKey&)> change) const;
  void StoreBlock() const;
  void ClearBlock(bool bDateChanged);
  void EndBlock();
  void LogUnblock(std::string_view what) const;
  void CheckControlRiskDateLimit();
  bool ArePricesAwaited() const;
  const TRoteamentoBasicAsset* FindUnpriced();
  bool HasPriceCome(const TRoteamentoBasicAsset& Asset) const;
  bool AreOrdersAwaited() const;
  bool CanEvaluateProximity() const;
  bool HasSomethingEnableInRisk() const;  // one of the seven limits, not those of an order's value
  bool HasControlRiskInRegister() const;
  void SendServerRiskCreate() const;

  TControlRisk m_crLocalRiskCfg;
  TRiskBlock m_Block;  // why orders are refused until dtControlTime of the limits
  mutable std::optional<TRiskLook> m_Look;
  bool m_HasWarnRisk = false;  // that time has passed: no second block today
  double m_dMaxTotal = 0;      // the best result of the day
  // What the day's result lacked when that was looked for: the price of an asset, or a rate that had not come
  // when so many had.
  std::optional<TAssetIdentifier> m_Unpriced;
  std::optional<uint32_t> m_RatesThen;

  uint64_t m_nLoginAwaited = 0;       // whose positions are awaited, or have come
  platform::BootTime m_ClockAwaited;  // since when all positions are awaited; kNever: they have come
  platform::BootTime m_ClockPrices;   // since when their prices are awaited
  bool m_bHadMarketData = false;      // when these were last looked for

  std::array<TToldPosition, 2> m_LastLists;  // the second one of replays

  bool m_bHasRiskInnerInfo = false;  // limits of the server were taken over
  bool m_bIsMerging = false;         // they differ from the user's, who has not decided
  TKestroRiskInnerSummaryItem m_RiskSummary;
};

}  // namespace kestro
