#include "api/DLLAssetRegisterU.h"

#include <algorithm>
#include <array>

namespace kestro {

TSubscriptionState TDLLAssetRegister::GetSerieState(const TDataSerieIdentifier& serie) const {
  const TDLLSerieRegister* const found = m_DataSeries.Find(serie);
  return found ? found->m_State : TSubscriptionState::ssInactive;
}

bool TDLLAssetRegister::IsInactive() const {
  const auto isActive = SubscriptionStateIsActive;
  return std::ranges::none_of(
             std::array{m_ssCotation, m_ssAdjust, m_ssTinyBook, m_ssPriceBook, m_ssOfferBook}, isActive) &&
         std::ranges::none_of(m_DataSeries.Values(), isActive, &TDLLSerieRegister::m_State);
}

}  // namespace kestro
