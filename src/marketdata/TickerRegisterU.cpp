/*
 * Carries what is wanted of one asset across a lost connection. MarkUnsubscribed turns what was
 * subscribed into open items, and OpenWishes lists these as subscribe actions. Listing changes no
 * state, so an item comes up again until its state is set elsewhere.
 */
#include "marketdata/TickerRegisterU.h"

#include <algorithm>

namespace kestro {

void TTickerRegister::MarkUnsubscribed() {
  // Other states stay as they are; an ssInactive one must not turn into a wish.
  const auto mark = [](TSubscriptionState& state) {
    if (state == TSubscriptionState::ssSubscribed) state = TSubscriptionState::ssUnsubscribed;
  };
  mark(m_ssTinyBookState);
  mark(m_TunnelState);
  for (auto& [key, state] : m_dctIVRankState) mark(state);
  for (auto& [serie, subscribed] : m_dctDataSeries) subscribed = false;
}

bool TTickerRegister::HasWishes() const {
  const auto isActive = [](const auto& rank) { return SubscriptionStateIsActive(rank.second); };
  // A series counts by being in the map, whatever its flag says.
  return !m_dctDataSeries.empty() || SubscriptionStateIsActive(m_ssTinyBookState) ||
         SubscriptionStateIsActive(m_TunnelState) || std::ranges::any_of(m_dctIVRankState, isActive);
}

std::vector<TSubscribeActionRec> TTickerRegister::OpenWishes() const {
  constexpr auto kOpen = TSubscriptionState::ssUnsubscribed;
  // Tiny book, rank and tunnel actions name no series of their own; this one brings them the
  // asset.
  const TDataSerieIdentifier daily{m_AssetID, TDataSerieLevel::Day, 1, 1};
  std::vector<TSubscribeActionRec> wishes;
  for (const auto& [serie, subscribed] : m_dctDataSeries) {
    if (!subscribed) wishes.push_back({TSubscribeAction::saSerie, serie, {}, {}});
  }
  if (m_ssTinyBookState == kOpen) wishes.push_back({TSubscribeAction::saTinyBook, daily, {}, {}});
  for (const auto& [key, state] : m_dctIVRankState) {
    if (state != kOpen) continue;
    const TIVRankRequest request{
        .AssetID = m_AssetID, .bSubscribe = true, .stType = key.stType, .dtMaturity = key.dtMaturity};
    wishes.push_back({TSubscribeAction::saIVRank, daily, {}, std::make_shared<TIVRankRequest>(request)});
  }
  if (m_TunnelState == kOpen) wishes.push_back({TSubscribeAction::saTunnel, daily, {}, {}});
  return wishes;
}

}  // namespace kestro
