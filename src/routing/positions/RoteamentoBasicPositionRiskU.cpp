// The limits that a user has set for a position: how they are kept, and the blocks that follow when one is
// met.
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/TranslatorU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/RiskTextsU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/AccountTexts.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// 10:00 of the day, a time lock of 30 minutes: 10:30, but never beyond that day.
TDateTime LockEnd(const TControlRisk& settings, TDateTime from, TDateTime now) {
  const TDateTime dayEnd = DayEndOfDate(now);
  if (settings.TypeEdit == TTypeEditRisk::terBlockUntilEndDay) return dayEnd;
  return std::min(AddMillisecondsTo(from, TimeOfDayMs(settings.dtTimeDelayed)), dayEnd);
}

std::string TimeOfDay(TDateTime time) { return FormatDateTime("hh:nn:ss", time); }

uint32_t ArrivedRates() {
  const ITradedAssets* const assets = g_TradedAssets;
  return assets ? assets->ArrivedRates() : 0;
}

bool HasMarketData() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return !events || events->ClockSynchronizedWithServer();
}

}  // namespace

std::string RiskText(std::string_view key) { return TTranslator::Translate("RoteamentoBasicPositionU", key); }

bool NeedsResult(const TControlRisk& Settings) {
  return Settings.bBlockLossPosition || Settings.bBlockGainPosition || Settings.bBlockDrawDown;
}

TDateTime RiskClock() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events ? events->KrellClock(false) : 0;
}

// Keeping them

void TRoteamentoBasicPosition::LoadControlRisk() {
  const std::string path = GetPathControlRisk(true);
  if (path.empty()) return;
  m_crLocalRiskCfg = ReadControlRisk(path);
  const platform::RegistryKey key(path);
  if (m_crLocalRiskCfg.dtControlTime != 0) {
    m_HasWarnRisk = RegReadBoolDefault(key, "HasWarnRisk", false);
    m_Block.strMessage = RegReadStringDefault(key, "BlockedBy", "");
    m_Block.nIndexBlockedBy = RegReadIntegerDefault(key, "IndexBlockedBy", -1);
    m_Block.dBlockedValue = RegReadDoubleDefault(key, "BlockedValue", -1);
    EndBlock();
  }
  if (g_bLogRotOptional) {
    LogRotOptional(
        RecordText("TRoteamentoBasicPosition.LoadControlRisk : Account=", GetAccDesc().ToLogString(),
                   " BlockedBy=", m_Block.strMessage, " ", m_crLocalRiskCfg.ToString()));
  }
  CheckControlRiskDateLimit();
}

void TRoteamentoBasicPosition::SaveControlRisk() const {
  ChangeSettingsLater(GetPathControlRisk(false),
                      [settings = m_crLocalRiskCfg, hasWarnRisk = m_HasWarnRisk](const auto& key) {
                        WriteControlRisk(key, settings);
                        RegWriteBool(key, "HasWarnRisk", hasWarnRisk);
                      });
  const TDateTime now = RiskClock();
  LogRoteamento(RecordText("TRoteamentoBasicPosition.SaveControlRisk: ", GetAccDesc().ToLogString(), " | ",
                           m_crLocalRiskCfg.ToString()));
  SendStatistic(TStatisticType::stRiskTimerSet, TimeOfDay(LockEnd(m_crLocalRiskCfg, now, now)),
                TypeEditRiskToString(m_crLocalRiskCfg.TypeEdit));
}

// Limits that stand under an older name of the key go along: once the new one is there, it alone is read.
void TRoteamentoBasicPosition::ChangeStoredRisk(
    std::function<void(const platform::RegistryKey&)> change) const {
  const std::string path = GetPathControlRisk(false);
  const bool isElsewhere = GetPathControlRisk(true) != path;
  ChangeSettingsLater(path, [=, settings = m_crLocalRiskCfg, change = std::move(change)](const auto& key) {
    if (isElsewhere) WriteControlRisk(key, settings);
    change(key);
  });
}

bool TRoteamentoBasicPosition::HasSomethingEnableInRisk() const {
  const TControlRisk& settings = m_crLocalRiskCfg;
  return NeedsResult(settings) || settings.bBlockMarketBelow || settings.bBlockConsecutiveLosses ||
         settings.bBlockOperationLimit || settings.bBlockTimeLimit;
}

bool TRoteamentoBasicPosition::HasControlRiskInRegister() const {
  const std::string path = GetPathControlRisk(true);
  return !path.empty() && RegistryEntryExists(path) &&
         (HasSomethingEnableInRisk() || m_crLocalRiskCfg.bNotifyProximity || m_HasWarnRisk ||
          (m_crLocalRiskCfg.bShowPositions && RegistryEntryExists(path, "ShowPosition")));
}

// A limit in the first hour of the user's own day is a mistake.
void TRoteamentoBasicPosition::CheckControlRiskDateLimit() {
  constexpr TDateTime kLeast = 1.0 / 24;
  const IRoutingEvents* const events = g_RoutingEvents;
  if (!events || !m_crLocalRiskCfg.bBlockTimeLimit) return;
  const TDateTime today = CurrentDate(), limit = m_crLocalRiskCfg.dtTimeLimit;
  const TDateTime least = events->ConvertLocalToKrellTime(today + kLeast);
  // East of the server that may be the day before: then the time of the user's own day counts.
  const TDateTime local = events->ConvertKrellToLocalTime(today + limit - DatePartOf(limit));
  const bool isSound = DatePartOf(least) == today ? CompareTimeOfDayMs(limit, least) >= 0
                                                  : CompareTimeOfDayMs(local, kLeast) >= 0;
  if (isSound) return;
  m_crLocalRiskCfg.dtTimeLimit = least - DatePartOf(least);
  SaveControlRisk();
  SendServerRiskCreate();
  LogRoteamento("TRoteamentoBasicPosition.CheckControlRiskDateLimit InvalidTime NewLimit=" + TimeText(least));
}

// Blocks

bool TRoteamentoBasicPosition::IsBlockedCountdown() const {
  const TDateTime until = m_crLocalRiskCfg.dtControlTime;
  return until != 0 && CompareDateTimeMs(until, RiskClock()) >= 0;
}

void TRoteamentoBasicPosition::StoreBlock() const {
  ChangeStoredRisk([until = m_crLocalRiskCfg.dtControlTime, block = m_Block](const auto& key) {
    RegWriteDouble(key, "ControlTime", until);
    RegWriteString(key, "BlockedBy", block.strMessage);
    RegWriteInteger(key, "IndexBlockedBy", block.nIndexBlockedBy);
    RegWriteDouble(key, "BlockedValue", block.dBlockedValue);
  });
}

void TRoteamentoBasicPosition::UpdateControlRisk() {
  EndBlock();
  if (m_crLocalRiskCfg.TypeEdit == TTypeEditRisk::terCanEdit) return;
  const TDateTime now = RiskClock();
  if (m_crLocalRiskCfg.dtControlTime != 0 || now == 0 || FindUnpriced()) return;
  const IPositionAccount* const account = FindAccount();
  if (account && account->IsDayOver()) return;  // what a day has brought blocks no other one
  const TRefusal refusal = CheckControlRisk(TAssetIdentifier::Empty(), TKrellOrderSide::Unknown,
                                            m_crLocalRiskCfg, TPositionType::ptUndefined, 0, 0);
  if (!refusal) return;

  m_Block = *refusal;
  const bool isByTime = m_Block.nIndexBlockedBy == kBlockedByTime;
  const TDateTime limit =
      DatePartOf(now) + m_crLocalRiskCfg.dtTimeLimit - DatePartOf(m_crLocalRiskCfg.dtTimeLimit);
  m_crLocalRiskCfg.dtControlTime = LockEnd(m_crLocalRiskCfg, isByTime ? limit : now, now);
  StoreBlock();
  m_HasWarnRisk = CompareDateTimeMs(m_crLocalRiskCfg.dtControlTime, now) < 0;
  if (!m_HasWarnRisk) {
    SendStatistic(TStatisticType::stRiskTimerBlock, TimeOfDay(m_crLocalRiskCfg.dtControlTime),
                  TypeEditRiskToString(m_crLocalRiskCfg.TypeEdit),
                  GetAccDescText(GetAccDesc()) + " " + m_Block.strMessage);
  }
  LogRoteamento(RecordText(
      "TRoteamentoBasicPosition.UpdateControlRisk : Bloqueado : ", GetAccDesc().ToLogString(),
      " ControlTime=", DateTimeToStr(m_crLocalRiskCfg.dtControlTime), " Clock=", DateTimeToStr(now),
      " Message=", m_Block.strMessage, " HasWarnRisk=", m_HasWarnRisk));
}

void TRoteamentoBasicPosition::LogUnblock(std::string_view what) const {
  LogRoteamento(
      RecordText("TRoteamentoBasicPosition.UpdateControlRiskUnblock : ", what, GetAccDesc().ToLogString()));
}

// Once its time has passed a block is over, and no other one follows on that day. This machine's clock, which
// may be ahead, ends none.
void TRoteamentoBasicPosition::EndBlock() {
  const IRoutingEvents* const events = g_RoutingEvents;
  const TDateTime now = RiskClock(), until = m_crLocalRiskCfg.dtControlTime;
  if (until == 0 || !events || !events->HasServerTime()) return;
  if (CompareTruncatedDays(now, until) > 0) return ClearBlock(false);
  if (m_HasWarnRisk || CompareDateTimeMs(until, now) >= 0) return;
  LogUnblock("Desbloqueado ");
  m_HasWarnRisk = true;
  ChangeStoredRisk([](const auto& key) { RegWriteBool(key, "HasWarnRisk", true); });
}

void TRoteamentoBasicPosition::ClearBlock(bool bDateChanged) {
  if (std::exchange(m_crLocalRiskCfg.dtControlTime, 0) == 0) return;
  if (!std::exchange(m_HasWarnRisk, false) && bDateChanged) LogUnblock("Desbloqueado ");
  LogUnblock("Clear ");
  m_Block = {};
  ChangeStoredRisk([](const auto& key) {
    RegWriteDouble(key, "ControlTime", 0);
    RegWriteBool(key, "HasWarnRisk", false);
    DeleteRegistryValue(key, "BlockedBy");
  });
}

// Since the positions or the market data came, which may have taken long.
bool TRoteamentoBasicPosition::ArePricesAwaited() const {
  return IsWithinPatience(std::max(g_ClockRoutingLogin.load(), m_ClockPrices));
}

// After a login positions come before their prices. An order goes by what is known, but a block and the best
// result of the day last: they wait for the price of this asset. Null: for none, some never get one.
const TRoteamentoBasicAsset* TRoteamentoBasicPosition::FindUnpriced() {
  // The first word of the market-data server comes before its prices.
  if (!std::exchange(m_bHadMarketData, HasMarketData())) m_ClockPrices = platform::BootClock::now();
  if (m_bHadMarketData && !ArePricesAwaited()) return nullptr;
  const auto assets = m_dctAssets.Values();
  const auto found = std::ranges::find_if(assets, [](const auto& asset) { return asset->LacksPrice(); });
  return found != assets.end() ? (*found).get() : nullptr;
}

// The best result of the day, from which the draw-down counts

void TRoteamentoBasicPosition::UpdateMaxPositionValue() {
  const bool needsResult = HasSomethingEnableInRisk();  // the server may add the draw-down during the day
  const TRoteamentoBasicAsset* const unpriced = needsResult ? FindUnpriced() : nullptr;
  m_Unpriced = unpriced ? std::optional(unpriced->Name()) : std::nullopt;
  const std::optional<double> result =
      needsResult && !unpriced ? GetDailyRiskResult(TPositionType::ptUndefined) : std::nullopt;
  if (result) m_dMaxTotal = std::max(m_dMaxTotal, *result);
  m_RatesThen = needsResult && !result ? std::optional(ArrivedRates()) : std::nullopt;
}

// Not with the next price: when the market opens, it would be that of one asset alone.
void TRoteamentoBasicPosition::EndPriceWait() {
  if (!m_Unpriced || FindUnpriced() || AreOrdersAwaited()) return;
  UpdateMaxPositionValue();
  UpdateControlRisk();
}

// Warnings

bool TRoteamentoBasicPosition::CanEvaluateProximity() const {
  return !ServerRiskConfig() && m_crLocalRiskCfg.bNotifyProximity && m_crLocalRiskCfg.dtControlTime == 0;
}

void TRoteamentoBasicPosition::EvaluateControlRiskProximit() {
  if (!CanEvaluateProximity()) return;
  const std::string warning = TakeProximityWarning();
  if (!warning.empty()) LogRoteamento("TRoteamentoBasicPosition.EvaluateControlRiskProximit: " + warning);
}

std::string TRoteamentoBasicPosition::TakeProximityWarning() {
  constexpr double kNear = 0.85;
  constexpr int64_t kTimeNear = 300;  // seconds
  const TControlRisk& settings = m_crLocalRiskCfg;
  TWarnProximity& given = m_crLocalRiskCfg.wpWarnProximity;
  // Each is told of once a day.
  const auto isDue = [](bool isOn, bool& isGiven, bool isNear) {
    return isOn && isNear && !std::exchange(isGiven, true);
  };

  if (NeedsResult(settings) && HasAnyOpenPosition()) {
    const std::optional<double> total = GetDailyRiskResult(TPositionType::ptUndefined);
    const double result = total.value_or(0), drawDown = total ? m_dMaxTotal - result : 0;
    const auto near = [&](double value, double limit) { return value < limit && value >= kNear * limit; };
    if (isDue(settings.bBlockLossPosition, given.bLossPosition, near(-result, settings.dLossPosition)))
      return RiskAmountText("WarnBlockedByLoss", settings.dLossPosition, -result);
    if (isDue(settings.bBlockGainPosition, given.bGainPosition, near(result, settings.dGainPosition)))
      return RiskAmountText("WarnBlockedByGain", settings.dGainPosition, result);
    if (isDue(settings.bBlockDrawDown, given.bDrawDown, near(drawDown, settings.dDrawDown)))
      return RiskAmountText("WarnBlockedByDrawDown", settings.dDrawDown, drawDown);
  }
  const int32_t losses = ConsecutiveLoss(), trades = TotalNumberTrades();
  if (isDue(settings.bBlockConsecutiveLosses, given.bConsecutiveLosses,
            losses + 1 == settings.nConsecutiveLosses))
    return RiskCountText("WarnBlockedByConsecutiveLosses", settings.nConsecutiveLosses, losses);
  if (isDue(settings.bBlockOperationLimit, given.bOperationLimit, trades + 1 == settings.nOperationLimit))
    return RiskCountText("WarnBlockedByOperationLimit", settings.nOperationLimit, trades);
  const TDateTime now = RiskClock();
  const bool isTimeNear = CompareTimeOfDayMs(now, settings.dtTimeLimit) < 0 &&
                          CompareTimeOfDayMs(AddSecondsTo(now, kTimeNear), settings.dtTimeLimit) > 0;
  const IRoutingEvents* const events = g_RoutingEvents;
  if (events && isDue(settings.bBlockTimeLimit, given.bTimeLimit, isTimeNear)) {
    return Format(RiskText("WarnBlockedByTime"),
                  TimeText(events->ConvertKrellToLocalTime(DatePartOf(now) + settings.dtTimeLimit)),
                  TimeText(events->ConvertKrellToLocalTime(now)));
  }
  return {};
}

// That of the asset for which the day's result waits
bool TRoteamentoBasicPosition::HasPriceCome(const TRoteamentoBasicAsset& Asset) const {
  return Asset.Name() == m_Unpriced && !Asset.LacksPrice() && ArePricesAwaited();
}

void TRoteamentoBasicPosition::OnPriceChange(const TRoteamentoBasicAsset& Asset, bool bHeld) {
  // The day's result was unknown, since something was missing. It counts although nothing is held any more.
  // A block goes by the orders of today, too.
  const bool hasCome = m_Unpriced ? HasPriceCome(Asset) : m_RatesThen && m_RatesThen != ArrivedRates();
  const bool isAgain = hasCome && !AreOrdersAwaited();
  if (isAgain) {
    UpdateMaxPositionValue();
    UpdateControlRisk();
  }
  if ((bHeld || isAgain) && CanEvaluateProximity()) EvaluateControlRiskProximit();
  if (!isAgain || m_RatesThen) return;
  for (const char* const name :
       {"UpdateMaxPositionValue", "UpdateControlRisk", "EvaluateControlRiskProximit"}) {
    LogKestro(RecordText("TRoteamentoBasicPosition.", name, "CallBack : AssetID=", Asset.AssetID().ToString(),
                         " AccountDesc=", GetAccDesc().ToLogString()));
  }
}

}  // namespace kestro
