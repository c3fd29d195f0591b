#pragma once

namespace kestro {

// How one manager of the whole program is made and ended. Each function reports its own failure and leaves
// the manager's global empty, which the others must expect.
struct TManagerFunctions {
  void (*Create)() = nullptr;
  void (*Stop)() = nullptr;     // ends its threads, before any manager is destroyed
  void (*Destroy)() = nullptr;  // does nothing without the manager
};

// One entry for each, filled in Managers.cpp. An empty one stands for a manager that the library doesn't
// have: the start and the end pass over it.
struct TManagers {
  TManagerFunctions TimeZoneManager, IndicatorCatalogue;
  // Before the login
  TManagerFunctions ExceptionObjectThread, DataFeeder, LoginManager, FilesManager, ClockManager, FilesThread,
      ExchangeManager, LumeranManager, ZerediDataManager;
  // After it
  TManagerFunctions StatisticWriter;  // runs already, and is told whose statistics it writes
  TManagerFunctions TesouroManager, AgentManager, HolidayManager, TickerInfoRepo, AdjustManager, DataLoader,
      DataManager, CurrencyConverter, ReplayManager;
  TManagerFunctions SelicAsset;  // the one asset that is there from the start
  TManagerFunctions Alarms;      // of all assets; these are only destroyed, once in an installation's life
  // Made by others
  TManagerFunctions ConnectorCallback, Roteamento, RotConfigManager;
};
extern constinit TManagers g_Managers;  // changed by tests alone

}  // namespace kestro
