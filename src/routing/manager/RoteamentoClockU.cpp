// The routing server's clock, the days that it begins, and the loss of its connection.
#include <cmath>
#include <utility>

#include "algo/IAlgoritmosManager.h"
#include "core/FreeLater.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/TimeZoneManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/broker/SettingChanges.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Keeps the routing server's time and turns its progress into new days. ProcessAlive takes a
// report of the time and stores it as the marker that ServerClock runs on from. When more than ten
// seconds lie between the last handled report and this one, it also works out the server's time
// zone and lets ServerClockMessage compare both times and call DateChanged. Disconnect reports
// brokers and services as down but leaves the marker, so the clock runs on without a connection.
// The remaining methods keep the stored time difference, the simulation mode and the default
// strategy of a broker.
constexpr std::string_view kDelta = "DELTA_TIME_WITH_SERVER_KRELL", kSimulation = "RotSimulationMode";
constexpr int64_t kClockInterval = 10;  // seconds between two looks at the server's clock

// The offset comes in seconds: -10800 gives -180, the unit in which the server's time zone is kept
// too.
int32_t LocalOffset() {
  return static_cast<int32_t>(std::lround(TTimeZone::GetUtcOffset() / 60.0));
}  // minutes

}  // namespace

double GetDeltaTimeWithServer() {
  const TRegistryPaths& paths = RegistryPaths();
  // The main form's key wins when both have the value. SetDeltaTimeWithServer writes only there,
  // so a value under the routing key counts just until the first write.
  const bool isMain = RegistryEntryExists(paths.strMainFormKey, kDelta);
  double delta = 0;
  if (isMain || RegistryEntryExists(paths.strRoteamentoKey, kDelta))
    delta = RegReadDoubleDefault(isMain ? paths.strMainFormKey : paths.strRoteamentoKey, kDelta, 0);
  LogKestro(RecordText("TRoteamentoManager.GetDeltaTimeWithServer: Result=", delta));
  // The log has the value as stored; callers get 0 in place of an infinity or NaN, which would
  // spoil every sum of times it enters.
  return std::isfinite(delta) ? delta : 0;
}

void SetDeltaTimeWithServer(double a_dDeltaInDays) {
  RegWriteDouble(RegistryPaths().strMainFormKey, kDelta, a_dDeltaInDays);
  LogKestro(RecordText("TRoteamentoManager.SetDeltaTimeWithServer: a_dDeltaInDays=", a_dDeltaInDays));
}

// ---- Reading the clock

// Orders and positions are of the day of the server that has them. This machine's clock may show any other,
// and that of the market data may have stood still, as after a virtual machine was paused.
TDateTime TRoteamentoManager::ServerClock(bool a_bReplay) const {
  // A replay has its own time, and before the first report there is no marker to run on from.
  if (a_bReplay || !m_stmServerTime) return GetSynchronizedNow(a_bReplay);
  return ServerTimeToDateTime(m_stmServerTime->ServerTimeAt(platform::MillisecondTicks()));
}
TDateTime TRoteamentoManager::KrellClock(bool a_bReplay) const { return ServerClock(a_bReplay); }
bool TRoteamentoManager::ClockSynchronizedWithServer() const {
  // AssumeClock hands on its marker as not synchronized, so this stays false while the program's
  // clock comes from the routing server alone.
  return GetServerTimeMarker().m_bIsSynchronized;
}
TDateTime TRoteamentoManager::GetLastServerClock() const {
  // The last report that ProcessAlive handled in full, not the newest: reports ten seconds or less
  // after it leave this time as it was.
  return ServerTimeToDateTime(m_stmLastServerTime.m_stReportedServerTime);
}

TDateTime TRoteamentoManager::ServerToExchangeTime(uint8_t nBolsa, bool bReplay) const {
  const TQuorvTimeZoneManager* const zones = g_TimeZoneManager;
  return zones ? zones->ServerToExchangeTime(nBolsa, KrellClock(bReplay)) : ServerClock(bReplay);
}

TDateTime TRoteamentoManager::ConvertKrellToLocalTime(TDateTime dtTime) const {
  // With this machine at -180 and the server at -120, the sum is -60: 15:00 at the server is 14:00
  // here. ConvertLocalToKrellTime adds the same difference with its sign turned.
  return AddMinutesTo(dtTime, LocalOffset() - m_nTimeZoneServer);
}
TDateTime TRoteamentoManager::ConvertLocalToKrellTime(TDateTime dtTime) const {
  return AddMinutesTo(dtTime, m_nTimeZoneServer - LocalOffset());
}

// ---- Following it

// The market-data server's clock is the program's from its first word on, also while its connection is lost;
// until then this one's is.
void TRoteamentoManager::AssumeClock(TServerTimeMarker marker) {
  if (GetServerTimeMarker().m_bIsSynchronized) return;
  // Left unsynchronized so that the next report may replace it; set to true, it would make the
  // check above refuse all later ones.
  marker.m_bIsSynchronized = false;
  SetServerTimeMarker(marker);
}

void TRoteamentoManager::ProcessAlive(TBrokerID, const TServerTimeMarker& marker) {
  ReplayPendingConfirmation();
  // Taken before anything is stored, since the steps below compare the two times.
  const TDateTime last = GetLastServerClock(), now = ServerTimeToDateTime(marker.m_stReportedServerTime);
  // A report without a time must not become the marker, or ServerClock would run on from zero. The
  // pending confirmation above has been replayed even so.
  if (now == 0) return;
  AssumeClock(marker);
  m_stmServerTime = marker;
  // True only for the first report after the start or after Disconnect, which clears the flag. The
  // marker is stored by then, so whoever is notified already reads the new clock.
  if (!std::exchange(m_bHasServerTime, true)) {
    for (const auto& broker : m_dctCorretora.Values()) {
      ForEachAccount(*broker, [&](TRoteamentoAccount& account) {
        if (account.ServerTimeTold()) m_Subscribers.NotifyOrderListChange(*broker, &account);
      });
    }
  }
  // 10 seconds still return here, 11 go on. As the last handled time stays put meanwhile, short
  // steps add up until they pass the limit.
  if (WholeSecondsBetween(last, now) <= kClockInterval) return;
  // Minutes by which the server is ahead of the program's clock, with a fraction. Rounding it
  // below keeps a few seconds of delay from changing the zone: at -180, a server 60.3 minutes
  // ahead gives -120.
  const double ahead =
      static_cast<double>(DateTimeToUnixMs(now) - DateTimeToUnixMs(GetSynchronizedNow())) / 60'000;
  const int32_t old =
      std::exchange(m_nTimeZoneServer, g_nTimeZoneServer + static_cast<int32_t>(std::lround(ahead)));
  if (old != m_nTimeZoneServer) {
    LogKestro(RecordText("TRoteamentoManager.ProcessAlive: Timezone alterado: Anterior=", old,
                         " Novo=", m_nTimeZoneServer));
  }
  // Must come before the last handled time is replaced, because DateChanged logs that time as the
  // old clock.
  ServerClockMessage(last, now);
  m_stmLastServerTime = marker;
}

// A new day begins at the server's midnight, at some brokers at that of universal time.
void TRoteamentoManager::ServerClockMessage(TDateTime dtLastClock, TDateTime dtServerClock) {
  for (const auto& broker : m_dctCorretora.Values()) {
    broker->UpdateLastConsistent();
    ForEachAccount(*broker, [](TRoteamentoAccount& account) {
      if (account.Position()) account.Position()->EndPriceWait();
    });
  }

  if (!SameWholeDay(dtLastClock, dtServerClock)) DateChanged(false);

  // Taking away a negative offset moves the clock forward: at -180, 20:59:55 becomes 23:59:55 and
  // 21:00:06 becomes 00:00:06 of the next day. Such a step begins a day for the UTC brokers while
  // the server's own date stays the same.
  const auto toUTC = [](TDateTime clock) { return AddMinutesTo(clock, -g_nTimeZoneServer); };
  const TDateTime serverUTC = toUTC(dtServerClock), machineUTC = toUTC(GetSynchronizedNow());
  // Only logged: a machine on another day neither stops nor causes the change of date below.
  if (!SameWholeDay(machineUTC, serverUTC)) {
    LogRoteamento("TRoteamentoManager.ServerClockMessage : Não era valido a condição  Data da esquerda=" +
                  DateTimeToStr(machineUTC) + " Data da direita=" + DateTimeToStr(serverUTC));
  }
  if (!SameWholeDay(toUTC(dtLastClock), serverUTC)) {
    LogRoteamento("TRoteamentoManager.ServerClockMessage : Entrou na condição do UTC");
    DateChanged(true);
  }
}

void TRoteamentoManager::DateChanged(bool bUTC) {
  constexpr int32_t kAllZones = -100;
  LogRoteamento("TRoteamentoManager.DateChanged UTC=" + BoolToText(bUTC) +
                " LastClock=" + DateTimeToStr(GetLastServerClock()) +
                " ServerClock=" + DateTimeToStr(ServerClock(false)) + " nCustomTZone=-100 : Start");
  for (const auto& broker : m_dctCorretora.Values()) {
    // A broker follows one of the two midnights, so each call passes over those of the other kind.
    // Wallets and algorithms are told of both, with bUTC to tell them apart.
    if (broker->BrokerUseUTC() != bUTC) continue;
    CallReported(this, "TRoteamentoManager.DateChanged : ", [&] {
      // Accounts change their day before subscribers are notified, so that these read the new
      // day's state; the broker itself follows after its accounts.
      ForEachAccount(*broker, [&](TRoteamentoAccount& account) {
        account.DateChanged();
        m_Subscribers.NotifyPositionChange(*broker, account);
        m_Subscribers.NotifyOrderListChange(*broker, &account);
      });
      broker->DateChanged();
    });
  }
  CallReported(this, "TRoteamentoManager.DateChanged : ", [&] {
    if (IWalletManager* const wallets = g_WalletManager) wallets->DateChanged(bUTC, kAllZones);
  });
  CallReported(this, "TRoteamentoManager.DateChanged : ", [&] {
    if (IAlgoritmosManager* const algorithms = g_AlgoritmosManager) algorithms->DateChanged(bUTC);
  });
  LogRoteamento("TRoteamentoManager.DateChanged : End CorretorasIDs=");
}

// ---- Losing the server

void TRoteamentoManager::Disconnect() {
  using enum TBrokerConnectionService;
  constexpr auto kDown = TBrokerConnectionState::hcsDisconnected;
  InModel([this] {
    LogRoteamento("TRoteamentoManager.Disconnect : BEGIN");
    // Makes the next report count as a first one again, so ProcessAlive renews the order lists.
    // The marker itself stays for ServerClock.
    m_bHasServerTime = false;  // a virtual machine may have been paused: its clocks have stood still
    for (const auto& broker : m_dctCorretora.Values()) {
      const TBrokerID id = broker->CorretoraID();
      // Subscribers hear of it only where the state really changed, so a second Disconnect does
      // not repeat the notice. The services below are passed on regardless.
      if (broker->ChangeConnectionState(kDown, 0))
        m_Subscribers.NotifyBrokerConnectionStateChange(*broker, kDown, csKrell);
      for (const TBrokerConnectionService service : {csTesouro, csVellund, csWallet})
        ProcessServiceState(service, id, kDown);
      ProcessBrokerQuellarState(kDown);
      ProcessServiceState(csOstrel, id, kDown);
    }
    LogRotOptional("TRoteamentoManager.DisposePendingFinancialBalance" +
                   std::to_string(m_dctPendingFinancialBalance.size()));
    // The next login brings these anew. Positions go on: the newest word on each holds.
    FreeLater(m_lstPendingPositionList, m_dctPendingFinancialBalance);
    m_lstMsgFromKrellPending.clear();
    if (IWalletManager* const wallets = g_WalletManager) {
      // Each copy instance is reported down before the wallets handle the loss as a whole.
      for (const int64_t instance : wallets->CopyInstances()) ProcessBrokerCopyState(instance, kDown);
      wallets->OnDisconnect();
    }
    LogRoteamento("TRoteamentoManager.Disconnect : END");
  });
}

// ---- Simulation: the user's wish is stored; it takes effect while there are accounts at a simulated broker.

bool TRoteamentoManager::HasSimulationMode() const {
  for (const auto& broker : m_dctCorretora.Values()) {
    if (broker->IsTest() && broker->AccountItems().Count() > 0) return true;
  }
  return false;
}

void TRoteamentoManager::LoadFromReg() {
  // The present wish is the default, so a missing entry changes nothing. The mode in force follows
  // only at the next RefreshSimulationMode.
  m_bWantsSimulation = RegReadBoolDefault(RegistryPaths().strRoteamentoKey, kSimulation, m_bWantsSimulation);
}

void TRoteamentoManager::SetSimulationMode(bool Value) {
  if (std::exchange(m_bWantsSimulation, Value) != Value)
    RegWriteBool(RegistryPaths().strRoteamentoKey, kSimulation, Value);
  // Also when the wish is the same, since the accounts it depends on may have come or gone since.
  RefreshSimulationMode();
}

void TRoteamentoManager::RefreshSimulationMode() {
  const bool mode = m_bWantsSimulation && HasSimulationMode();
  // Set before the notification, so that subscribers who look at the settings find the new mode.
  g_RoutingSettings.SimulationMode = mode;
  if (std::exchange(m_bSimulationMode, mode) != mode) {
    LogRoteamento("TRoteamentoManager.SetSimulationMode:" + BoolToText(mode));
    m_Subscribers.NotifyAccountChange(nullptr, nullptr);
  }
  LogRoteamento("TRoteamentoManager.RefreshSimulationMode: SimulationMode=" + BoolToText(mode));
}

void TRoteamentoManager::OnRotConfigChange(TRotSetting Setting) {
  SetSavePassword(g_RoutingSettings.SavePassword);
  ApplySettingChange(Setting, m_dctCorretora);
}

// Day trades are the rule at some brokers.
TKrellTradeStrategy TRoteamentoManager::GetDefaultStrategyType(TBrokerID nBrokerID) const {
  // Stays Normal unless the loop meets a day-trade broker. An id that is not in the list therefore
  // gets DayTrade as soon as one such broker is there.
  TKrellTradeStrategy type = TKrellTradeStrategy::Normal;
  for (const auto& broker : m_dctCorretora.Values()) {
    const TBrokerID id = broker->CorretoraID();
    if (broker->AgentID() == 308 || broker->AgentID() == 4090 || id == TBrokerID{117} ||
        id == TBrokerID{1171}) {
      type = TKrellTradeStrategy::DayTrade;
    } else if (id == nBrokerID) {
      // A listed broker outside the rule ends the search at once, whatever was met before it: with
      // a day-trade broker first and the one asked for second, the answer is still Normal.
      return TKrellTradeStrategy::Normal;
    }
  }
  return type;
}

}  // namespace kestro
