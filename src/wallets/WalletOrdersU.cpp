// What the orders, trades and brokers of an account mean for its wallets.
#include <algorithm>
#include <ranges>
#include <utility>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/NoticeRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/AccountLookup.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {

// ---- Orders. These run inside every order of a host, before it leaves: nothing here may keep it back.

TWalletPosition* TWalletManager::FindOrderWallet(const TRoteamentoOrder& Order) const {
  // An order that names a wallet belongs to that one, and is not given to the general wallet when
  // the named one is unknown. With an id of 0 it falls to the general wallet of the same broker,
  // account and subaccount. Either way the answer may be null. TWalletPosition::Owns follows the
  // same rule.
  return Order.WalletID() != 0 ? FindOwnWallet(Order.WalletID())
                               : FindGeneralWallet(Order.Corretora(), Order.Conta(), Order.SubConta());
}

// Brings an order into its wallet and takes it out of the others of the account, so that its
// trades count once. The wallet may be null: then the order is just removed from wherever it was.
void TWalletManager::NewOrderFull(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull) {
  CallReported(this, "TWalletManager.NewOrderFull : ", [&] {
    TWalletPosition* const wallet = FindOrderWallet(Order);
    const bool hasTrades = !Order.ExecutionList().empty();
    // The server may give an order to another wallet, with all that it has traded.
    bool isTakenOver = false;
    // PrevTradedQtd not 0 says that trades were counted before this update. If this wallet has no
    // trades of the order, they were counted elsewhere. For example, an order had 300 traded and
    // now gets 100 more: a wallet that never saw the 300 has to recount, not just add the 100.
    if (wallet && hasTrades && Order.PrevTradedQtd() != 0) {
      // Looked at before UpdateOrder, because afterwards the asset may hold the order and the
      // difference could no longer be seen.
      const TRoteamentoWalletAsset* const asset = wallet->GetPositionAsset(Order.AssetID());
      isTakenOver = !asset || !asset->TodayTrades().Has(Order.ClOrdID());
    }
    if (wallet) wallet->UpdateOrder(Order, curOldBrokerage, bUpdateFull);
    if (isTakenOver) wallet->RecountOrders();
    // Walks all wallets of the account, of whatever subaccount. The wallet that has just taken the
    // order is passed over, or it would lose it again.
    for (TWalletPosition* const other : WalletsOfAccount(Order.Corretora(), Order.Conta())) {
      TRoteamentoWalletAsset* const asset =
          other != wallet ? other->GetPositionAsset(Order.AssetID()) : nullptr;
      // A recount is made just where the order was really found, which spares the other wallets
      // the work on every order.
      if (asset && asset->DeleteOrder(Order, true)) other->RecountOrders();
    }
  });
}

void TWalletManager::DeleteOrder(TRoteamentoOrder& Order, bool bRemoveZeroOrder) {
  CallReported(this, "TWalletManager.DeleteOrder : ", [&] {
    // An order whose wallet is unknown is let go without a word; the other wallets of the account
    // are not searched.
    if (TWalletPosition* const wallet = FindOrderWallet(Order)) wallet->DeleteOrder(Order, bRemoveZeroOrder);
  });
}

void TWalletManager::ClearZeroOrders(bool bPasswordError) {
  ForEachOwnWallet([&](TWalletPosition& wallet) { wallet.ClearZeroOrders(bPasswordError); });
}

// ---- Trades of earlier days

void TWalletManager::ClearHistoryTrades(const TAccountDescription& AccDesc) {
  if (TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID)) wallet->ClearHistoryTradesAll();
}

void TWalletManager::AddTradesHistory(const TAccountDescription& AccDesc,
                                      const std::vector<PositionTradeRec>& lstTrades) {
  // A wallet id of 0 is not looked up among the wallets of the account here, unlike in
  // RefreshWalletTradeList.
  TWalletPosition* const wallet = FindOwnWallet(AccDesc.nWalletID);
  const IRoutingEvents* const events = g_RoutingEvents;
  if (!wallet || !events) return;
  // The day is that of the server, not of this machine. Without routing events there is no such
  // clock, and no trade is added.
  const TDateTime today = events->ServerClock(false);
  for (const PositionTradeRec& trade : lstTrades) {
    // Whole days are compared. With today the 10th, a trade of the 9th at 23:59 is added and one
    // of the 10th at 00:01 is not, since the trades of today come with the orders.
    if (CompareTruncatedDays(trade.dtDate, today) < 0) wallet->AddTradesHistory(trade);
  }
}

// Replaces the history of one wallet or of the whole account. The old trades go first, so an empty
// list leaves the wallets with no history, and a list sent twice does not count double.
void TWalletManager::RefreshWalletTradeList(const TAccountDescription& AccDesc,
                                            const std::vector<PositionTradeRec>& lstTrades) {
  const int64_t start = HighResNowNs();
  // Of one wallet, or of all that the account has
  const int64_t only = AccDesc.nWalletID;
  if (only != 0) {
    ClearHistoryTrades(AccDesc);
  } else {
    for (TWalletPosition* const wallet : WalletsOfAccount(AccDesc.nCorretoraID, AccDesc.strAccountID))
      wallet->ClearHistoryTradesAll();
  }
  for (const PositionTradeRec& trade : lstTrades) {
    // With 7 asked for, a trade of wallet 9 is skipped; with 0 asked for, both are added. Trades
    // that name no wallet are skipped in either case.
    if (trade.nWalletID == 0 || (only != 0 && trade.nWalletID != only)) continue;
    if (TWalletPosition* const wallet = FindOwnWallet(trade.nWalletID)) wallet->AddTradesHistory(trade);
  }
  LogPerformance(RecordText("TRoteamentoAccount.RefreshWalletTradeList : ", AccDesc.ToLogString(),
                            " nCount=", lstTrades.size()),
                 HighResNowNs() - start, PerformanceLogType::pltRoteamento);
}

// Tells the user that other wallets of the account still hold the asset after one wallet was
// zeroed. Needs a wallet id and a main window; without them nothing is shown.
void TWalletManager::AfterZeroWalletPosition(const TAccountDescription& AccDesc,
                                             const TAssetIdentifier& AssetID) {
  constexpr uint32_t kColor = 0x00DFA900;
  const platform::WindowId window = g_MainWindowHandle;
  if (AccDesc.nWalletID == 0 || window == 0) return;
  std::string names;
  int count = 0;
  for (const TWalletPosition* const wallet : WalletsOfAccount(AccDesc.nCorretoraID, AccDesc.strAccountID)) {
    const TRoteamentoBasicAsset* const asset = wallet->GetPositionAsset(AssetID);
    // Leaves out the zeroed wallet itself, those that the user did not create, and those without
    // an open position in the asset.
    if (wallet->WalletID() == AccDesc.nWalletID || wallet->WalletType() != TWalletType::CreatedByUser ||
        !asset || !asset->HasOpenPosition(TPositionType::ptUndefined))
      continue;
    // Names are quoted and parted by commas. Two wallets A and B give "A", "B", and the count,
    // raised in the same step, later picks the singular or plural text.
    names += (count++ > 0 ? ", \"" : "\"") + wallet->WalletName() + '"';
  }
  if (count == 0) return;
  const auto text = [](std::string_view key) { return TTranslator::Translate("WalletManagerU", key); };
  const TRoteamentoManager* const routing = g_RoteamentoManager;
  const std::string account = GetAccountDisplayName(AccDesc, routing && routing->GetSingleBroker());
  auto notice = std::make_unique<GenericPopUp>();
  notice->strTitle = text("TitleAfterZeroWallet");
  notice->strMessage = Format(text(count > 1 ? "AfterZeroWalletPlural" : "AfterZeroWallet"),
                              AssetID.strTicker, names, account);
  notice->clColor = kColor;
  notice->ntNotification = TNotificationType::ntRoteamento;
  // The notice is handed over to the message and must not be used after this line.
  SafePostMessage(window, WM_NEW_POPUP, std::move(notice));
}

// ---- Brokers and days

void TWalletManager::OnDisconnect() {
  // Positions still waiting for a wallet belong to the session that has ended and are dropped. The
  // instances stay in their map and are just marked as not valid.
  m_dctPendingPositions.clear();
  for (auto& [id, instance] : m_dctInstancesInfo) instance.SetIsValid(false);
  ForEachOwnWallet([](TWalletPosition& wallet) { wallet.OnDisconnect(); });
}

void TWalletManager::OnDestroyBroker(TBrokerID nBrokerID) {
  // Ids are collected first and the wallets removed afterwards, since removing one during the walk
  // would change the very collection being walked.
  std::vector<int64_t> gone;  // those of others may go on to copy orders
  ForEachOwnWallet([&](const TWalletPosition& wallet) {
    if (wallet.BrokerID() == nBrokerID) gone.push_back(wallet.WalletID());
  });
  const std::string where = "OnDestroyBroker nBrokerID=" + IdToStr(nBrokerID) + ": REMOVED : ";
  for (const int64_t id : gone) RemoveWallet(id, where);
}

// Acts on the change that is meant for all zones and passes over those of a single zone.
void TWalletManager::DateChanged(bool bUTC, int32_t nCustomTZone) {
  constexpr int32_t kAllZones = -100;  // no broker has one of its own
  TRoteamentoManager* const routing = g_RoteamentoManager;
  if (!routing || nCustomTZone != kAllZones) return;
  LogRoteamento("TWalletManager.DateChanged : Start");
  ForEachOwnWallet([&](TWalletPosition& wallet) {
    const TCorretora* const broker = routing->GetCorretoraByID(wallet.BrokerID());
    // The day changes at different moments for brokers on UTC and on local time. A call with bUTC
    // true moves on just the wallets of UTC brokers, and the other call the rest.
    if (broker && broker->BrokerUseUTC() == bUTC) wallet.DateChanged();
  });
  LogRoteamento("TWalletManager.DateChanged : End");
}

// ---- Transfers between wallets

bool TWalletManager::SendTransferWalletAsset(const TAccountDescription& AccDescFrom,
                                             const TAccountDescription& AccDescTo,
                                             const TAssetIdentifier& AssetID, int64_t nQtd,
                                             TKrellOrderSide Side) {
  // Checks a transfer and hands it to the broker, answering whether it was sent. A source without
  // a wallet id is allowed: it means the part of the account that no wallet holds.
  constexpr TPositionType kView = TPositionType::ptUndefined;
  TRoteamentoManager* const routing = g_RoteamentoManager;
  TCorretora* const broker = routing ? routing->GetCorretoraByID(AccDescFrom.nCorretoraID) : nullptr;
  const TRoteamentoBasicAsset* asset = GetPositionAsset(AccDescFrom, AssetID);
  int64_t available = 0;
  // That free part is the position of the account less what its wallets hold. With 500 bought in
  // the account and 200 in a wallet, available goes to -200 here and to 300 once the account is
  // added.
  if (broker && AccDescFrom.nWalletID == 0) {  // what belongs to no wallet
    const TRoteamentoBasicAccount* const account =
        broker->GetBasicAccountByID(AccDescFrom.strAccountID, AccDescFrom.strSubAccountID);
    if (account && account->Position()) asset = account->Position()->GetBasicAsset(AssetID, 0);
    for (const TWalletPosition* const wallet :
         WalletsOfAccount(AccDescFrom.nCorretoraID, AccDescFrom.strAccountID)) {
      // WalletsOfAccount is not asked about a subaccount, so wallets of other subaccounts must be
      // left out here.
      if (wallet->SubAccount() != AccDescFrom.strSubAccountID) continue;
      const TRoteamentoBasicAsset* const part = wallet->GetPositionAsset(AssetID);
      // Just the wallets on the side of the transfer reduce what is free; one that stands on the
      // opposite side does not add to it.
      if (part && part->GetSideOpenPosition(kView) == Side) available -= part->GetQtdAvailablePosition(kView);
    }
  }
  if (asset) available += asset->GetQtdAvailablePosition(kView);
  // Sold positions count as negative. With -500 in the account and -200 in a wallet the sum is
  // -300, turned here into 300. A bought position offered as a sale turns negative and fails the
  // check below.
  if (Side == TKrellOrderSide::Sell) available = -available;

  const bool isSameAccount = AccDescFrom.nCorretoraID == AccDescTo.nCorretoraID &&
                             AccDescFrom.strAccountID == AccDescTo.strAccountID &&
                             AccDescFrom.strSubAccountID == AccDescTo.strSubAccountID;
  // Also guards the call to the broker: that one reads the asset, and is reached just when an
  // asset exists.
  const bool isThere = asset && nQtd > 0 && nQtd <= available;
  // The first reason that applies is the one reported, so the order matters: the same wallet is
  // tested before distinct accounts, and the position last.
  const std::string_view refusal = !broker                                ? "ErrorCantComplete"
                                   : AccDescFrom == AccDescTo             ? "ErrorSameWallet"
                                   : !isSameAccount                       ? "ErrorDistinctAccounts"
                                   : AssetID == TAssetIdentifier::Empty() ? "ErrorInvalidTicker"
                                   : !isThere                             ? "ErrorPositionAsset"
                                                                          : "";
  std::string text;
  bool isSent = false;
  if (refusal.empty()) {
    isSent =
        broker->SendTransferWalletAsset(AccDescFrom, AccDescTo, AssetID, nQtd, Side,
                                        asset->GetAvgPriceOpenPosition(TPositionType::ptConsolidated), text);
  } else {
    text = TTranslator::Translate("WalletManagerU", refusal);
  }
  // Counted for refused and failed transfers as well as for those sent.
  SendStatistic(TStatisticType::stWalletPosition, "Transfer",
                AccDescFrom.bCorretoraIsTest ? "SIMULATOR" : "REAL");
  // The text is the translated refusal, or what the broker wrote into it when the sending failed.
  if (!isSent) {
    LogRoteamento(RecordText("TWalletManager.SendTransferWalletAsset : WalletID=", AccDescFrom.nWalletID,
                             " ERROR=", text));
  }
  return isSent;
}

bool TWalletManager::RequestWalletAssetTransfer(const TAccountDescription& AccDescFrom,
                                                const TAccountDescription& AccDescTo, int64_t nQtd,
                                                const TAssetIdentifier& AssetID) {
  // Transfers here go from wallet to wallet. The free part of an account, with id 0, can be moved
  // through SendTransferWalletAsset alone.
  if (nQtd == 0 || AccDescFrom.nWalletID == 0 || AccDescTo.nWalletID == 0) return false;
  const TRoteamentoBasicAsset* const asset = GetPositionAsset(AccDescFrom, AssetID);
  // The side is read from the open position of the source, so the caller need not know it; all
  // checks of quantity and account are left to SendTransferWalletAsset.
  return asset && SendTransferWalletAsset(AccDescFrom, AccDescTo, AssetID, nQtd,
                                          asset->GetSideOpenPosition(TPositionType::ptUndefined));
}

}  // namespace kestro
