#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/PositionRecords.h"
#include "records/SpecialOrderDataTypesU.h"
#include "routing/manager/OrderSignals.h"

namespace kestro {

// With its place among all positions that came: a list of all positions makes those before it obsolete.
template <class T>
struct TArrived {
  uint64_t nArrival = 0;
  T Record;
};

// One step of a list of all positions of an account: with step 0 they are cleared, then they come one by one.
struct TFullPositionJob {
  std::shared_ptr<KrellOrderHistoryListRec> List;
  size_t nStep = 0;
};
// Such a list with its steps. They are made before it is queued: hosts would wait for long ones.
struct TFullPositionList {
  explicit TFullPositionList(uint64_t arrival, KrellOrderHistoryListRec positions)
      : nArrival(arrival),
        List(std::make_shared<KrellOrderHistoryListRec>(std::move(positions))),
        lstSteps(1 + std::max(List->lstOpen.size(), List->lstDaily.size()), {List}) {
    for (size_t step = 0; step < lstSteps.size(); ++step) lstSteps[step].nStep = step;
  }

  uint64_t nArrival;
  std::shared_ptr<KrellOrderHistoryListRec> List;
  std::vector<TFullPositionJob> lstSteps;
};

// What the routing connection has brought and the routing manager has not applied yet, by kind. Any thread
// adds.
struct TRoutingQueues {
  explicit TRoutingQueues(platform::WindowId window) : nWindow(window) {}

  template <class T>
  using TOfBroker = std::pair<TBrokerID, T>;
  template <class T>
  TArrived<T> Arrived(T record) {
    return {++nArrivals, std::move(record)};
  }

  const platform::WindowId nWindow;
  std::atomic<uint64_t> nArrivals = 0;

  TOrderSignalQueue OrderSignals{nWindow, WM_KRELL_ORDER_RETURN};
  TMessageQueueHandler<TOfBroker<AccountDesc>> AccDesc{nWindow, WM_KRELL_ACCOUNT_DESC};
  TMessageQueueHandler<KrellMessageResultRec> SubAccountResult{nWindow, WM_KRELL_SUBACCOUNT_RESULT_CODE};
  TMessageQueueHandler<TKrellExposureUpdate> RealTimeMargin{nWindow, WM_KRELL_REALTIME_MARGIN};
  TMessageQueueHandler<TKrellExposureUpdate> RealTimeBalance{nWindow, WM_KRELL_REALTIME_BALANCE};

  // Positions
  TMessageQueueHandler<TArrived<AccountOpenPositionRec>> OpenPosition{nWindow, WM_KRELL_OPEN_POSITION_RETURN};
  TMessageQueueHandler<TArrived<AccountTotalPositionRec>> DailyPosition{nWindow,
                                                                        WM_KRELL_DAILY_POSITION_RETURN};
  TMessageQueueHandler<std::unique_ptr<TFullPositionList>> PositionFull{nWindow, WM_KRELL_POSITION_FULL};
  TMessageQueueHandler<TFullPositionJob> AddFullPosition{nWindow, WM_ADD_FULL_POSITION};
  TMessageQueueHandler<KrellAccountPositionReturnRec> AccountPositionList{nWindow,
                                                                          WM_KRELL_ACCOUNT_POSITION_LIST};
  TMessageQueueHandler<RotBasicAssetInfo> UpdateFinancial{nWindow, WM_ROT_UPDATE_FINANCIAL};

  // Strategies
  TMessageQueueHandler<StrategyReturnRec> OCOStrategy{nWindow, WM_OCO_STRATEGY_CHANGE_RETURN};
  TMessageQueueHandler<std::pair<ActiveStrategiesRec, uint8_t>> ActiveStrategies{
      nWindow, WM_OCO_STRATEGY_PROCESS_ACTIVE};  // with the result's code

  // Back office and treasury
  TMessageQueueHandler<TOfBroker<BackOfficeAccountDesc>> BackOfficeAccDesc{nWindow,
                                                                           WM_KRELL_BACKOFFICE_ACCCOUNT_DESC};
  TMessageQueueHandler<BackOfficeAccountLeverage> BackOfficeAccLeverage{
      nWindow, WM_KRELL_BACKOFFICE_ACCCOUNT_LEVERAGE};
  TMessageQueueHandler<TAccountExposure> BackOfficeAccExposure{nWindow, WM_KRELL_BACKOFFICE_ACCOUNT_EXPOSURE};
  TMessageQueueHandler<std::vector<KrellCindralExtrato>> CindralExtrato{nWindow,
                                                                        WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO};
  TMessageQueueHandler<TAccountBackOfficeTags> BackOfficeGeneric{nWindow, WM_KRELL_BACKOFFICE_TAGS};
  TMessageQueueHandler<KrellBalanceReturnMsgRec> BackOfficeReturn{nWindow,
                                                                  WM_KRELL_BACKOFFICE_BALANCE_RETURN};
  TMessageQueueHandler<TesouroAccountListRec> TesouroTitles{nWindow, WM_TESOURO_USER_TITLES_RETURN};
};

}  // namespace kestro
