#include "marketdata/TickerRegisterU.h"

namespace kestro {

void TTickerRegister::MarkUnsubscribed() {
  const auto mark = [](TSubscriptionState& state) {
    if (state == TSubscriptionState::ssSubscribed) state = TSubscriptionState::ssUnsubscribed;
  };
  mark(m_ssTinyBookState);
  mark(m_TunnelState);
  for (auto& [key, state] : m_dctIVRankState) mark(state);
  for (auto& [serie, subscribed] : m_dctDataSeries) subscribed = false;
}

bool TTickerRegister::HasWishes() const { return !m_dctDataSeries.empty() || !OtherWishes().empty(); }

std::vector<TSubscribeActionRec> TTickerRegister::OtherWishes() const {
  const TDataSerieIdentifier daily{m_AssetID, TDataSerieLevel::Day, 1, 1};
  std::vector<TSubscribeActionRec> wishes;
  const auto add = [&](TSubscribeAction action, TSubscriptionState state,
                       std::shared_ptr<TIVRankRequest> data = {}) {
    if (SubscriptionStateIsActive(state)) wishes.push_back({action, daily, {}, std::move(data)});
  };
  add(TSubscribeAction::saTinyBook, m_ssTinyBookState);
  add(TSubscribeAction::saTunnel, m_TunnelState);
  for (const auto& [key, state] : m_dctIVRankState) {
    add(TSubscribeAction::saIVRank, state,
        std::make_shared<TIVRankRequest>(TIVRankRequest{
            .AssetID = m_AssetID, .bSubscribe = true, .stType = key.stType, .dtMaturity = key.dtMaturity}));
  }
  return wishes;
}

}  // namespace kestro
