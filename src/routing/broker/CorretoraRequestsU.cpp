/*
 * Sends a broker's requests for account data, positions, back office and risk limits, and passes
 * the risk answers on to the accounts. Most requests first check that the link can take them and
 * then go out through WithDataFeed under a new message ID. Positions are asked for with a timer
 * behind them, which leads to one more request if an account with assets has had no answer. A
 * change of date drops old message IDs and then repeats the subscriptions. Risk answers reach an
 * account only if it has a position object.
 */
#include "algo/IAlgoritmosManager.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "marketdata/IReplayManager.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraParts.h"
#include "routing/broker/CorretoraU.h"
#include "routing/broker/EachAccount.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"

// What a broker asks the routing server for when its links come up and when the day changes.
namespace kestro {

void TCorretora::RequestOstrelData() {
  ForEachAccount(*this, [this](TRoteamentoAccount& account) { RequestAccountOstrelData(account); });
}

void TCorretora::RequestAccountOstrelData(TRoteamentoAccount& Account) {
  if (HasOCOSupport()) Account.RequestActiveOCOStrategies();
}

void TCorretora::RequestVellundData() {
  ForEachAccount(*this, [this](TRoteamentoAccount& account) { RequestAccountVellundData(account); });
}

// A request that nobody answers would end the connection of all brokers.
void TCorretora::RequestAccountVellundData(TRoteamentoAccount& Account) {
  if (!CanBeAsked(GetStatusConnection(TBrokerConnectionService::csVellund))) return;
  if (IAlgoritmosManager* const algorithms = g_AlgoritmosManager) algorithms->RequestHistories(Account);
}

// The manager first hears that the service is lost for the whole broker, then clears the requests
// account by account, since their answers can't come over the lost link.
void TCorretora::VellundDisconnected() {
  IAlgoritmosManager* const algorithms = g_AlgoritmosManager;
  if (!algorithms) return;
  algorithms->ServiceLost(m_nCorretoraID);
  ForEachAccount(*this, [&](TRoteamentoAccount& account) { algorithms->ClearRequests(account); });
}

void TCorretora::RequestAccountData(TRoteamentoAccount& Account) {
  // Both the account and the link must be ready. Otherwise nothing at all happens here, not even
  // the start of the day.
  if (!Account.CanRequestData() || !CanSendKrellRequest()) return;
  Account.BeginDay();  // the server may tell its time only later
  Account.RequestPendingConfigTicker();
  Account.RequestOrderHistory();
  Account.RequestPendingExtrato();
  const IReplayManager* const replays = g_ReplayManager;
  // The replay history is asked for only while a replay is active, and the trade history below
  // only if the setting wants trades on the chart.
  if (replays && replays->HasActiveReplay()) Account.RequestReplayHistory();
  if (g_RoutingSettings.GraphicTrades) Account.RequestTradeHistory();
  Account.RequestSubAccounts();
}

// ---- Subscriptions

void TCorretora::SubscribePositions() {
  if (!CanSendKrellRequest()) return;
  const bool isRerize = IsRerizeBroker(m_nCorretoraID), isAverage = g_RoutingSettings.UpdateAvgPositionPrice;
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoRequestPositions(feed, m_nCorretoraID, isAverage, GetNewMessageID({}));
    // The position in the configured currency is an extra request with its own message ID, made
    // for these brokers only.
    if (!isRerize) return;
    RoteamentoCurrencyPosition(feed,
                               {.nBrokerID = m_nCorretoraID,
                                .nMessageID = GetNewMessageID({}),
                                .strCurrency = std::string(CurrencyIdToCode(g_RoutingSettings.nCurrency))});
  });
  m_bPositionRequested = true;
  // In the last field of this line -1 stands for requested and 0 for not requested.
  LogRoteamento(RecordText("TCorretora.SubscribePositions : CorretoraID=", m_nCorretoraID,
                           " | AvgPositionPrice=", isAverage,
                           " | Requested Currency Position=", isRerize ? "-1" : "0"));
}

// Asks at once and looks again after AnswerTime. A second call replaces the timer, so the wait
// starts over from the latest request.
void TCorretora::AskForPositions() {
  SubscribePositions();
  m_tmrPositions = std::make_unique<TKestroTimer>(
      "TCorretora.m_tmrPositions", static_cast<uint32_t>(TRoteamentoBasicPosition::AnswerTime.load().count()),
      [this] { AskForMissingPositions(); });
}

// A timer that still exists means a request is out and its answer time isn't over, so asking again
// now would only double it.
void TCorretora::AskForPositionsInDoubt() {
  if (!m_tmrPositions) AskForPositions();
}

// Runs when the timer fires and so takes the routing lock itself before it touches the accounts.
// Dropping the timer lets AskForPositionsInDoubt ask again from here on.
void TCorretora::AskForMissingPositions() {
  const TRoutingGuard guard(g_RoutingLock);
  m_tmrPositions.reset();
  // An account is missing its positions only if it holds at least one asset and nothing has come
  // for it. One without assets doesn't count, as it would otherwise cause a second request each
  // time.
  const bool isMissing = std::ranges::any_of(m_dctAccounts.Values(), [](const auto& account) {
    const TRoteamentoAccountPosition* const position = account->Position();
    return position && position->AssetCount() > 0 && !position->HavePositionsCome();
  });
  // One missing account is enough to ask again for the whole broker. This calls SubscribePositions
  // and not AskForPositions, so no new timer starts and a silent server isn't asked over and over.
  if (isMissing) SubscribePositions();
}

void TCorretora::SubscribeBackOffice() {
  // The flag keeps this to one subscription until DateChanged clears it. A call made while the
  // link is down leaves the flag unset, so a later call can still subscribe.
  if (m_bBackOfficeRequested || !m_BackOffice.bHasBackOffice || !CanSendKrellRequest()) return;
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoBackOfficeSubscribePosition(feed, m_nCorretoraID, GetNewMessageID({}));
  });
  m_bBackOfficeRequested = true;
  LogRoteamento(RecordText("TCorretora.SubscribeBackOffice : CorretoraID=", m_nCorretoraID));
}

// Needs a usable link, an account, a ticker and an exchange other than 0; if one is lacking, it
// logs an error and returns false. True means that these checks were passed, not that the server
// has answered. bSubscribe = false goes the same way, with the flag in the record.
bool TCorretora::RequestPairPosition(std::string_view strAccountID, std::string_view strSubAccountID,
                                     std::string_view strTicker, uint8_t nBolsa, bool bSubscribe) {
  if (!CanSendKrellRequest() || strAccountID.empty() || strTicker.empty() || nBolsa == 0) {
    LogError(RecordText("TCorretora.RequestPairPosition: Cannot request | Connection State=",
                        BrokerConnectionStateToString(ConnectionState()), " | Account ID=", strAccountID,
                        " | Ticker=", strTicker, " | Bolsa=", nBolsa));
    return false;
  }
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoRequestPairPosition(feed, {.nBrokerID = m_nCorretoraID,
                                         .strAccountID = std::string(strAccountID),
                                         .strSubAccountID = std::string(strSubAccountID),
                                         .nMessageID = GetNewMessageID({}),
                                         .bSubscribed = bSubscribe,
                                         .strTicker = std::string(strTicker),
                                         .nBolsa = nBolsa});
  });
  return true;
}

bool TCorretora::SendAccountPositionConfigRequest(std::string_view strAccountID, uint8_t nBolsa,
                                                  std::string_view strTicker) {
  // Taken ahead of the send so that the request and its log line show the same ID.
  const TMessageID id = GetNewMessageID(strAccountID);
  WithDataFeed([&](IDataFeedManager& feed) {
    RoteamentoRequestAccountConfig(feed, {.nBrokerID = m_nCorretoraID,
                                          .strAccountID = std::string(strAccountID),
                                          .nMessageID = id,
                                          .strTicker = std::string(strTicker),
                                          .nBolsa = nBolsa,
                                          .bSimulator = IsSimulator()});
  });
  LogRoteamento(RecordText("TCorretora.SendAccountPositionConfigRequest: BrokerID=", m_nCorretoraID,
                           " Account=", strAccountID, " Ticker=", strTicker, "_", nBolsa, " RequestID=", id,
                           " IsSimulator=", IsSimulator()));
  return true;
}

// ---- Time

void TCorretora::OrderHistoryReceived() {
  // From here on UpdateLastConsistent may move the time. Until the history has come the old value
  // stays, as orders from the gap could still be unknown.
  m_bCanUpdateLastConsistent = true;
  LogRoteamento(RecordText("TCorretora.OrderHistoryReceived: Broker=", m_nCorretoraID,
                           " LastConsistent=", DateTimeToStr(m_dtLastConsistent)));
}

void TCorretora::UpdateLastConsistent() {
  // Both conditions are needed: with the link up but no history yet, or with the history there but
  // the link down, the time stands still.
  if (m_bCanUpdateLastConsistent && IsUp(TBrokerConnectionService::csKrell)) m_dtLastConsistent = Clock();
}

void TCorretora::DateChanged() {
  // Answers to requests of the day before the last don't come any more.
  const auto isOld = [&](const auto& known) { return known.first < m_nLastMessageIDOfDay; };
  std::erase_if(m_dctMessageIDs, isOld);
  std::erase_if(m_dctMessageIDsWallets, isOld);
  // Must follow the two erasures. Moved ahead of them, it would also drop the requests of the day
  // just ended, whose answers may still come.
  m_nLastMessageIDOfDay = GetNewMessageID({});

  // Cleared before SubscribeBackOffice is called below, which would otherwise return at once.
  m_bBackOfficeRequested = false;
  RequestOstrelData();
  RequestVellundData();
  SubscribePositions();
  SubscribeBackOffice();
}

// ---- The user's own limits, where the server enforces them

void TCorretora::SendKestroRiskInnerAction(const TAccountDescription& AccDesc, TKestroRiskActionType Action) {
  if (!IsUp(TBrokerConnectionService::csKrell)) return;
  // Deleting is left to developers; for others the call ends here without a message or a log line.
  if (Action == TKestroRiskActionType::praDelete && !IsDeveloper()) return;
  const TKestroRiskInnerAction action{.nBrokerID = m_nCorretoraID,
                                      .nMessageID = GetNewMessageID(AccDesc.strAccountID),
                                      .strAccount = AccDesc.strAccountID,
                                      .strSubAccount = AccDesc.strSubAccountID,
                                      .nWalletID = AccDesc.nWalletID,
                                      .Action = Action};
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoKestroRiskInnerAction(feed, action); });
  LogRoteamento("TCorretora.SendKestroRiskInnerAction : " + action.ToString());
}

// Takes a copy, because the broker and message IDs of the caller's record are replaced here
// whatever they were.
void TCorretora::SendKestroRiskInnerCreate(TKestroRiskInner a_RiskInfo) {
  if (!IsUp(TBrokerConnectionService::csKrell)) return;
  a_RiskInfo.nBrokerID = m_nCorretoraID;
  a_RiskInfo.nMessageID = GetNewMessageID(a_RiskInfo.strAccount);
  // Logged before the send, since the record is moved into the request and can't be read after
  // that.
  LogRoteamento("TCorretora.SendKestroRiskInnerCreate : " + a_RiskInfo.ToString());
  WithDataFeed([&](IDataFeedManager& feed) { RoteamentoKestroRiskInnerCreate(feed, std::move(a_RiskInfo)); });
}

void TCorretora::UpdateKestroRiskInnerInfo(const TKestroRiskInner& a_RiskInfo) {
  // The account may be unknown here or have no position object yet; the information is dropped
  // then.
  TRoteamentoAccount* const account = GetAccountByID(a_RiskInfo.strAccount);
  if (account && account->Position()) account->Position()->UpdateKestroRiskInnerInfo(a_RiskInfo);
}

// Items are handled in order, each for its own account, until one is Inoperative. That one goes to
// every account of the broker and ends the run: in a list of A, Inoperative, B, account A first
// gets its own item, then all accounts get the second, and the item of B isn't looked at.
void TCorretora::UpdateKestroRiskInnerSummary(const TKestroRiskInnerSummary& a_RiskSummary) {
  // Takes a null account as well, because GetAccountByID may not find the one an item names.
  const auto tell = [](TRoteamentoAccount* account, const TKestroRiskInnerSummaryItem& item) {
    if (account && account->Position()) account->Position()->UpdateKestroRiskInnerSummary(item);
  };
  for (const TKestroRiskInnerSummaryItem& item : a_RiskSummary.lstItems) {
    if (item.State != TKestroRiskState::Inoperative) {
      tell(GetAccountByID(item.strAccount), item);
      continue;
    }
    // The server has switched its control off for the whole broker.
    for (const auto& account : m_dctAccounts.Values()) tell(account.get(), item);
    LogRoteamento(
        RecordText("TCorretora.UpdateKestroRiskInnerSummary : Inoperative BrokerID=", m_nCorretoraID));
    return;
  }
}

}  // namespace kestro
