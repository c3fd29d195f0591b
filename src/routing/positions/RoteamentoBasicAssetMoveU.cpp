// A position under another asset: once its ticker is known, or when two names turn out to mean the same one.
#include <iterator>
#include <utility>

#include "core/MathUtilsU.h"
#include "reference/WorkingDaysU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {

// Subscriptions go by asset, so the old one must end while m_AssetID still holds the old value.
// One under m_Name is left in place here, even when the position moves away from that name.
// FollowReference comes last, since it derives the odd-lot reference from the new asset.
void TRoteamentoBasicAsset::MoveTo(TAssetIdentifier AssetID) {
  ITradedAssets* const assets = g_TradedAssets;
  if (assets && m_AssetID != m_Name) assets->RemoveSubscriber(m_AssetID, this);
  m_AssetID = std::move(AssetID);
  m_Custody.AssetID = m_AssetID;
  m_bIsDI1 = IsDI1Ticker(m_AssetID.strTicker);
  if (assets) assets->AddSubscriber(m_AssetID, this);
  FollowReference();
}

void TRoteamentoBasicAsset::TakeOver(TRoteamentoBasicAsset& Other) {
  // What the other was told wins only if it is newer, or if nothing was told here. The three
  // members change places together, so Other is left with the older state and its fills, which
  // Take then receives below.
  if (Other.m_bTold && (!m_bTold || m_LastTold.IsOlderThan(Other.m_LastTold))) {
    std::swap(m_OpenPosition, Other.m_OpenPosition);
    std::swap(m_LastTold, Other.m_LastTold);
    std::swap(m_FillsAhead, Other.m_FillsAhead);
    m_bTold = true;
  }
  m_bDayTold |= Other.m_bDayTold;
  m_FillsAhead.Take(Other.m_FillsAhead);
  if (m_LastDailyTold.IsOlderThan(Other.m_LastDailyTold)) {
    m_LastDailyTold = Other.m_LastDailyTold;
    m_Intraday = Other.m_Intraday;
    m_Total = Other.m_Total;
    m_psPriceStatus = Other.m_psPriceStatus;
    m_sqsQtdStatus = Other.m_sqsQtdStatus;
    m_dtLastTrade = Other.m_dtLastTrade;
  }
  if (Other.m_bInCustody) {
    KrellAccountPositionRec line = Other.m_Custody;
    line.nQtdProvision = SubtractWrapping(line.nQtdProvision, line.nQtdAlloc);  // as the back office tells it
    AddPosition(line);
  }

  if (!m_ZeroOrder) m_ZeroOrder = std::move(Other.m_ZeroOrder);
  for (const std::string& clOrdID : Other.m_lstPendingCancelResponse) AddToPendingCancelResponse(clOrdID);
  if (std::holds_alternative<std::monostate>(m_PendingOrder))
    m_PendingOrder = std::move(Other.m_PendingOrder);

  // Taken before the trades of both are joined, so that RecalcStatistics gets the figures as they
  // stood.
  const std::optional<TTradeStatistics> before = LoggedStatistics();
  std::ranges::move(Other.m_lstTradesHistory, std::back_inserter(m_lstTradesHistory));
  std::deque<PositionTradeRec> today;
  Other.m_TradesToday.MoveTo(today);
  for (PositionTradeRec& trade : today) m_TradesToday.Add(std::move(trade));
  RecalcStatistics(before);
  FollowReference();
}

}  // namespace kestro
