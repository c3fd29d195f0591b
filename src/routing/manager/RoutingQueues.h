#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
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

// All positions of an account or of a sub-account. Each step applies one of either kind, the last one the
// end.
struct TPositionList {
  explicit TPositionList(KrellOrderHistoryListRec positions)
      : Positions(std::move(positions)),
        End(Positions.ResultType, Positions.lstOpen, Positions.lstDaily, Positions.Age) {
    lstOwners.insert(Positions.strSubAccountID);
    // They are as old as the list: what is told while it comes is newer.
    const auto add = [this](auto& position) {
      lstOwners.insert(position.strSubAccountID);
      position.Age.nArrival = End.Begin.Age.nArrival;
      position.Age.dtServer = End.Begin.Age.dtServer;
    };
    std::ranges::for_each(Positions.lstOpen, add);
    std::ranges::for_each(Positions.lstDaily, add);
  }

  KrellOrderHistoryListRec Positions;
  TPositionListEnd End;
  std::set<std::string> lstOwners;  // the sub-accounts that it is about; empty: the account itself
};
struct TFullPositionJob {
  std::shared_ptr<TPositionList> List;
  size_t nStep = 0;
};
// Such a list with its steps. They are made before it is queued: hosts would wait for long ones.
struct TFullPositionList {
  explicit TFullPositionList(KrellOrderHistoryListRec positions)
      : List(std::make_shared<TPositionList>(std::move(positions))),
        lstSteps(1 + std::max(List->Positions.lstOpen.size(), List->Positions.lstDaily.size()), {List}) {
    for (size_t step = 0; step < lstSteps.size(); ++step) lstSteps[step].nStep = step;
  }

  std::shared_ptr<TPositionList> List;
  std::vector<TFullPositionJob> lstSteps;
};

// What the routing connection has brought and the routing manager has not applied yet, by kind. Any thread
// adds.
struct TRoutingQueues {
  explicit TRoutingQueues(platform::WindowId window) : nWindow(window) {}

  template <class T>
  using TOfBroker = std::pair<TBrokerID, T>;

  const platform::WindowId nWindow;

  TOrderSignalQueue OrderSignals{nWindow, WM_KRELL_ORDER_RETURN};
  TMessageQueueHandler<TOfBroker<AccountDesc>> AccDesc{nWindow, WM_KRELL_ACCOUNT_DESC};
  TMessageQueueHandler<KrellMessageResultRec> SubAccountResult{nWindow, WM_KRELL_SUBACCOUNT_RESULT_CODE};
  TMessageQueueHandler<TKrellExposureUpdate> RealTimeMargin{nWindow, WM_KRELL_REALTIME_MARGIN};
  TMessageQueueHandler<TKrellExposureUpdate> RealTimeBalance{nWindow, WM_KRELL_REALTIME_BALANCE};

  // Positions
  TMessageQueueHandler<AccountOpenPositionRec> OpenPosition{nWindow, WM_KRELL_OPEN_POSITION_RETURN};
  TMessageQueueHandler<AccountTotalPositionRec> DailyPosition{nWindow, WM_KRELL_DAILY_POSITION_RETURN};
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
