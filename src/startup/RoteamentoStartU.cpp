/*
 * Builds the routing side at a login and takes it down at the end of the session.
 * CheckRoteamentoStatus makes the settings, the routing manager, the algorithms and the wallets in
 * that order, and only then tells the data feed that routing is there. The functions share the
 * global manager pointers and do without a routing manager if none was made. DestroyRoteamento
 * frees what CreateRoteamento released into g_RoteamentoManager.
 */
#include "startup/RoteamentoStartU.h"

#include <chrono>
#include <limits>
#include <memory>
#include <thread>
#include <utility>

#include "algo/AlgoritmosManagerU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "routing/broker/AccountLookup.h"
#include "routing/broker/LocalOrderIDs.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/RotConfigManagerU.h"
#include "routing/services/AccountManagerU.h"
#include "wallets/WalletManagerU.h"

namespace kestro {
namespace {

// While brokers and accounts are read from their files they use the manager, but hosts do not find it yet.
void CreateRoteamento() {
  if (g_RoteamentoManager) return;
  g_LocalOrderIDs.Start();
  auto manager = std::make_unique<TRoteamentoManager>();
  g_RoutingEvents = manager.get();
  const bool isReady =
      CallReported(nullptr, "CreateRoteamento Failed : g_Roteamento | ", [&] { manager->AfterCreate(); });
  if (!isReady) {
    // Freed before g_RoutingEvents is cleared, the same order as in DestroyRoteamento. As
    // g_RoteamentoManager stays null, the next login tries again.
    manager.reset();
    g_RoutingEvents = nullptr;
    return;
  }
  g_Roteamento = manager.get();
  g_RoteamentoManager = manager.release();
  LogRoteamento("TRoteamentoManager.AfterCreate g_AccountSearchManager.LoadFromReg");
  LogRoteamento("TRoteamentoManager.AfterCreate g_AccountManager.RefreshAccountList");
  if (TAccountManager* const accounts = g_AccountManager) accounts->RefreshAccountList();
}

}  // namespace

void CheckRoteamentoStatus() {
  const int64_t start = HighResNowNs();
  CallReported(nullptr, "CreateRoteamento : Failed Error=", [] {
    CreateRotConfigManager();
    CreateRoteamento();
    if (g_RoteamentoManager) {
      if (!g_AlgoritmosManager) LogRoteamento("TRoteamentoManager.AfterCreate CreateAlgoritmosManager");
      CreateAlgoritmosManager();
      if (!g_WalletManager) LogRoteamento("TRoteamentoManager.AfterCreate m_WalletManager.AfterCreate");
      CreateWalletManager();
    }
    IDataFeedManager* const dataFeed = g_DataFeeder;
    if (dataFeed && g_RotConfigManager && g_RoteamentoManager) dataFeed->SetHasRoteamento(true);
    // At each login: by a later one the lots and limits of the assets are known.
    if (TRotConfigManager* const settings = g_RotConfigManager)
      settings->LoadTickerConfig(ResolveAccountDescription);
  });
  LogPerformance("CreateRoteamento : ", HighResNowNs() - start, PerformanceLogType::pltKestro);
}

void AwaitLastAnswers() {
  constexpr std::chrono::minutes kRecent{1};  // what is older got lost
  constexpr std::chrono::seconds kLimit{3};   // between two answers
  constexpr std::chrono::milliseconds kPause{5};
  TRoteamentoManager* const manager = g_RoteamentoManager;
  if (!manager) return;
  // Polls until nothing is owed or the count has not fallen for longer than kLimit. The limit runs
  // anew with each answer: if two are owed and come after 2 s and 4 s, the wait ends at 4 s and
  // not at 3 s.
  const auto await = [&](platform::BootTime asked) {
    size_t owed = std::numeric_limits<size_t>::max();
    for (auto last = std::chrono::steady_clock::now();; std::this_thread::sleep_for(kPause)) {
      manager->ApplyLastReports();
      const size_t left = manager->AnswersOwed(asked);
      const auto now = std::chrono::steady_clock::now();
      // The exchange stores the new count in each pass, so the comparison is with the pass before.
      // The first pass compares with the maximum and thus starts the limit.
      if (left < std::exchange(owed, left)) last = now;
      if (left == 0 || now - last > kLimit) return;
    }
  };
  g_bAwaitingLastAnswers = true;
  // Clears the flag on every way out, also when a call below throws.
  const struct TEnd {
    ~TEnd() { g_bAwaitingLastAnswers = false; }
  } end;
  const platform::BootTime start = platform::BootClock::now();
  manager->EndRestoring();
  // Reaches back a minute before the start, while the second wait counts from the start only, so
  // older requests given up here are not waited for twice.
  await(start - kRecent);
  manager->EndWaitingCancellations();
  await(start);  // cancellations that have left meanwhile
}

void DisconnectRoteamento() {
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->SetHasRoteamento(false);
  if (TRoteamentoManager* const manager = g_RoteamentoManager) manager->ApplyLastReports();
}

void DestroyRoteamento() {
  std::unique_ptr<TRoteamentoManager> manager;
  {
    const TRoutingGuard guard(g_RoutingLock);  // a host may be inside
    manager.reset(g_RoteamentoManager.exchange(nullptr));
    g_Roteamento = nullptr;
  }
  if (!manager) return;
  // Done outside the lock and after g_Roteamento and g_RoteamentoManager are cleared, so hosts no
  // longer find the manager while it is torn down.
  manager.reset();
  g_RoutingEvents = nullptr;  // until then accounts that are freed use it
}

}  // namespace kestro
