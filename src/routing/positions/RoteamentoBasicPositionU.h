#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/ListMapU.h"
#include "records/AccountDescription.h"
#include "records/AssetDataTypesU.h"
#include "records/RiskRecords.h"

namespace kestro {

class TRoteamentoBasicAsset;
class TRoteamentoOrder;
struct AccountOpenPositionRec;
struct AccountTotalPositionRec;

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

// The position of an account, a sub-account or a wallet: what it holds of each asset, what that is worth and
// has earned, and the limits that its user has set. Belongs to its owner, under the routing lock.
class TRoteamentoBasicPosition {
 public:
  virtual ~TRoteamentoBasicPosition();
  TRoteamentoBasicPosition(const TRoteamentoBasicPosition&) = delete;
  TRoteamentoBasicPosition& operator=(const TRoteamentoBasicPosition&) = delete;

  // To be called once the owner is complete: loads the limits, and may store them.
  void Init();

  // ---- Whose it is

  virtual TAccountDescription GetAccDesc() const = 0;
  virtual bool GetBrokerIsTest() const { return false; }
  virtual bool HasDayTrade(uint8_t /*a_Exchange*/) const { return false; }
  virtual bool IsDayTrade() const { return false; }

  // ---- Assets, each under its balance line and hedge id

  size_t AssetCount() const { return m_dctAssets.Count(); }
  // The position in an asset, or null.
  virtual TRoteamentoBasicAsset* GetBasicAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID) const;
  template <class Call>
  void ForEachAsset(Call&& call) const {
    for (const auto& asset : m_dctAssets.Values()) call(*asset);
  }

  // ---- Orders

  // After each change of an order, with the brokerage that it had before.
  virtual void UpdateOrder(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull = false);
  void DeleteOrder(TRoteamentoOrder& Order, bool bRemoveZeroOrder);
  TDateTime GetLastOrderTraded() const;  // 0 when nothing was traded today

  // Whether a position can be closed now; else `strMessage` tells the user why not.
  virtual bool CanZeroPosition(const TAssetIdentifier& AssetID, int32_t nHedgeID, std::string& strMessage,
                               TPositionType ptPositionType);
  void AddZeroPositionOrder(TRoteamentoOrder& Order);  // the order that closes it
  void ClearZeroOrders(bool bPasswordError);

  // ---- What the server says

  TRotResultType UpdateDailyPosition(const AccountTotalPositionRec& Position);
  TRotResultType UpdateOpenPosition(const AccountOpenPositionRec& Position);
  // Before all positions come again: PositionEnd, or PositionReplayEnd for those of replays.
  void ClearAccountPositions(TReportEndType EndType);
  bool HasAnyOpenPosition() const { return m_bHasAnyOpenPosition; }  // bought and sold differ today
  void VerifyHasAnyOpenPosition();
  virtual void DateChanged();

  // ---- Results over all assets or of one; nothing when none can be worked out. Points add up over futures,
  // pips over currency pairs and percents over the rest.

  std::optional<TPositionValue> GetCustodyValue() const;
  std::optional<TPositionResult> GetCustodyResult() const;
  std::optional<TPositionResult> GetCustodyResult(const TAssetIdentifier& AssetID) const;
  std::optional<TPositionResult> GetOpenResult() const;
  std::optional<TPositionResult> GetOpenResult(const TAssetIdentifier& AssetID) const;
  std::optional<TPositionResult> GetDailyResult() const;
  std::optional<TPositionResult> GetDailyResult(const TAssetIdentifier& AssetID) const;
  // By which the limits go. Nothing while an asset waits for a rate.
  virtual std::optional<TPositionResult> GetDailyRiskResult(TPositionType /*ptPositionType*/) {
    return std::nullopt;
  }
  void RefreshBrokerage();

  // ---- The trades of today as the limits count them

  void RefreshRiskConfig();
  int32_t ConsecutiveGain() const { return m_nCurrentConsecutiveGain; }
  int32_t ConsecutiveLoss() const { return m_nCurrentConsecutiveLoss; }
  int32_t TotalNumberTrades() const { return m_nTotalNumberTrades; }  // closed operations

  // ---- The user's own limits

  const TControlRisk& ControlRisk() const { return m_crLocalRiskCfg; }
  // Whether an order may leave; else `strMessage` tells the user which limit it has met. Replays have none.
  bool CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side, std::string& strMessage,
                               TPositionType ptPositionType, double dPrice, int64_t nQtd);
  bool CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side, std::string& strMessage,
                               const TControlRisk& Settings, TPositionType ptPositionType, double dPrice,
                               int64_t nQtd);
  // After each change of the day's result: a limit that was met blocks the account when the user wants that.
  void UpdateControlRisk();
  void UpdateMaxPositionValue();
  bool IsBlockedCountdown(bool a_bEditor) const;
  void EvaluateControlRiskProximit();

 protected:
  TRoteamentoBasicPosition();

  // The same as GetBasicAsset(), but made when there is none. Null for what cannot be held.
  virtual TRoteamentoBasicAsset* GetAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID) = 0;
  // The settings key of the limits. Loading may find it under an older name.
  virtual std::string GetPathControlRisk(bool a_bFromLoad) const = 0;
  virtual bool CountsInResults(const TRoteamentoBasicAsset& /*Asset*/) const { return true; }

  TListMap<TAssetHedgeIdentifier, std::unique_ptr<TRoteamentoBasicAsset>> m_dctAssets;

 private:
  bool m_bHasAnyOpenPosition = false;
  int32_t m_nCurrentConsecutiveGain = 0, m_nCurrentConsecutiveLoss = 0, m_nTotalNumberTrades = 0;
  TControlRisk m_crLocalRiskCfg;
};

}  // namespace kestro
