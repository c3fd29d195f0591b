// What masters of accounts administer: sub-accounts, their plans, groups and brokerages, and the risk
// settings of a broker. Most of it comes one by one after a change, and as lists in several pieces before.
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/RecordText.h"
#include "routing/client/DamagedLists.h"
#include "routing/client/KrellProtocolDecoderU.h"

namespace kestro {
namespace {

using krell::Ansi;
using krell::LongBytes;
using krell::NameAnsi;
using krell::NameBytes;
using krell::Unused;

// Behind each piece: whether it belongs to a list, and is its last one.
struct TPiece {
  // A change that comes alone has bList false and completes at once. In a list, bList is true and
  // only the piece with bLast set completes it: of three pieces, the first two give false and the
  // third true. Both flags start as false, which counts as complete.
  bool bList = false, bLast = false;
  bool Completes() const { return bLast || !bList; }
};

// Reads the part that the general, the prefix and the rerize brokerages have in common, so each
// caller must first have read the fields that stand before it. The order of the arguments is the
// order in the message.
bool ReadBrokerage(TKrellFields& fields, SubAccountBrokerageDesc& desc) {
  return fields.Read(desc.curBrokerage, desc.sISSTax, desc.sEmoluments, desc.dtStart);
}

}  // namespace

// Sub-accounts

void TKrellProtocolDecoder::ProcessSubAccountInfo(TBroker& broker, TKrellFields& fields) {
  // Gathers sub-accounts under their account until a piece completes, then hands them over in one
  // report. A message that can't be read ends the waiting lists as well, marked as damaged.
  SubAccountDesc desc;
  TPiece piece;
  // Shared by the normal end and the failure. The exchange leaves an empty list behind, so the
  // next list doesn't repeat these sub-accounts, and the damage must be marked before that, while
  // the entries are still in the account. The account ID is passed separately because the report
  // needs it beside the list.
  const auto report = [&broker](const std::string& strAccount, AccountDecodingRec& account, bool isDamaged) {
    if (isDamaged) MarkDamaged(account.lstSubAccounts);
    Report<WM_KRELL_SUBACCOUNT_LIST_RETURN>(
        broker.nBrokerID, {broker.nBrokerID, strAccount, std::exchange(account.lstSubAccounts, {})});
  };
  if (!fields.Read(desc.strAccountID, desc.strSubAccountID, NameBytes{desc.strNomeTitular}, desc.bValid,
                   desc.bHabilitado, desc.nSubAccountPlanoID, piece.bList, piece.bLast)) {
    // It may have been the last of a list.
    for (auto& [strAccount, account] : broker.dctAccounts) {
      // After a failed read the account ID can't be relied on, so the loop goes through the
      // accounts of the broker. If account A holds three sub-accounts and B none, only A is
      // reported, with its three.
      if (!account.lstSubAccounts.empty()) report(strAccount, account, true);
    }
    return;
  }
  LogStructured(
      TFmtBlock("TKrellProtocolDecoder.ProcessSubAccountInfo AccountID=%s SubAccountID=%s NomeTitular=%s "
                "Valid=%d Habilitado=%d SubAccPlanoID=%d List=%d Last=%d",
                desc.strAccountID, desc.strSubAccountID, desc.strNomeTitular, desc.bValid, desc.bHabilitado,
                desc.nSubAccountPlanoID, piece.bList, piece.bLast),
      kDecoderTag);
  // Copied because desc is moved into the list below, while the report still needs the account ID.
  const std::string strAccount = desc.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  // With no decoding record for the account there is nowhere to gather, so the message is dropped
  // after having been logged.
  if (!account) return;
  account->lstSubAccounts.push_back(std::move(desc));
  if (!piece.Completes()) return;
  // Even a complete list may lack a piece: the broker's entry for this kind of message decides
  // whether it goes out marked as damaged.
  report(strAccount, *account, broker.Damaged[kSubAccountInfo]);
}

// Gathers groups under their account like ProcessSubAccountInfo does sub-accounts, with one step
// more: pieces that carry the same group ID are joined into one group. A message that can't be
// read is simply left, and what has been gathered goes on waiting.
void TKrellProtocolDecoder::ProcessSubAccountGroup(TBroker& broker, TKrellFields& fields) {
  SubAccountGroupDesc part;
  TPiece piece;
  fields.Read(part.nSubAccountGroupID, part.strAccountID, part.strSubAccountID, NameBytes{part.strName});
  // Each member is read straight into the element just added. The test of Failed() ends the loop
  // early when the message is shorter than its count says, so that no further empty members pile
  // up.
  for (int32_t left = fields.ReadCount(1); left > 0 && !fields.Failed(); --left) {
    fields.Read(part.lstSubAccounts.emplace_back());
  }
  // The validity and the list flags stand behind the members, so they can only be read once the
  // loop has used up the whole count.
  if (!fields.Read(part.bValid, piece.bList, piece.bLast)) return;
  const std::string strAccount = part.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (!account) return;
  // A group with many members comes in several messages.
  const auto group = std::ranges::find(account->lstGroups, part.nSubAccountGroupID,
                                       &SubAccountGroupDesc::nSubAccountGroupID);
  // The first piece of a group is stored as it is, and later ones find it by its ID.
  if (group == account->lstGroups.end()) {
    account->lstGroups.push_back(std::move(part));
  } else {
    // The new members are put behind those already held, and the joined list then goes back into
    // the new piece. Replacing the group by that piece therefore updates its name and validity
    // without losing members: a group holding a and b that gets a piece with c ends up with a, b
    // and c. Without the two moves only c would remain.
    std::ranges::move(part.lstSubAccounts, std::back_inserter(group->lstSubAccounts));
    part.lstSubAccounts = std::move(group->lstSubAccounts);
    *group = std::move(part);
  }
  if (!piece.Completes()) return;
  // Has to come before the exchange below, which takes the groups out of the account.
  if (broker.Damaged[kSubAccountGroup]) MarkDamaged(account->lstGroups);
  Report<WM_KRELL_SUBACCOUNT_GROUP_LIST_RETURN>(
      broker.nBrokerID, {broker.nBrokerID, strAccount, std::exchange(account->lstGroups, {})});
}

// Stands for itself: nothing is gathered, no account is looked up, and the settings go out as soon
// as they are read.
void TKrellProtocolDecoder::ProcessSubAccountPropInfo(TBroker& broker, TKrellFields& fields) {
  SubAccountPropDesc desc;
  if (fields.Read(desc.strAccountID, desc.bBlocked)) {
    Report<WM_KRELL_SUBACCOUNT_PROPINFO_RETURN>(broker.nBrokerID, std::move(desc));
  }
}

// Gathers the loss limits of an account's sub-accounts. There is only a flag for the last one and
// none for a list, so even a single entry must carry that flag to be reported.
void TKrellProtocolDecoder::ProcessSubAccountLosses(TBroker& broker, TKrellFields& fields) {
  KrellSubAccountLosses losses{.nBrokerID = broker.nBrokerID};
  bool isLast = false;
  // Unused passes over a part of the message that isn't kept, so that isLast is read from its
  // proper place behind it.
  if (!fields.Read(Ansi{losses.strAccountID}, Ansi{losses.strSubAccountID}, losses.curMaxMonthlyLoss,
                   losses.curMaxTotalLoss, Unused{1}, isLast)) {
    return;
  }
  // The date may be missing, and the result isn't looked at: without it the entry is kept with the
  // date it was created with.
  fields.ReadIfThere(losses.dtLastUpdate);
  AccountDecodingRec* const account = FindAccountDecoding(broker, losses.strAccountID);
  if (!account) return;
  account->lstSubAccountsLosses.push_back(std::move(losses));
  if (isLast) {
    // No account ID is passed beside the list here, as every entry holds its own, along with the
    // broker.
    Report<WM_KRELL_SUBACCOUNT_LOSSES>(broker.nBrokerID, std::exchange(account->lstSubAccountsLosses, {}));
  }
}

// Plans

void TKrellProtocolDecoder::ProcessSubAccountPlan(TBroker& broker, TKrellFields& fields) {
  // Reads a plan in two steps, a fixed part that must be there and a tail that may stop early, and
  // then gathers the plans under their account until a piece completes.
  SubAccountPlanDesc plan;
  plan.nBrokerID = broker.nBrokerID;
  // Set before reading because the minutes belong to the optional tail: a message that ends before
  // them leaves the plan at 15.
  plan.nZeragemMinutos = 15;
  TPiece piece;
  // The flags of the piece don't close this message: one more field of the plan follows them, so
  // the order of the arguments must be kept.
  if (!fields.Read(
          plan.strAccountID, NameBytes{plan.strNome}, plan.nProfileID, plan.nPosicaoMaximaMiniBMF,
          plan.curLimitePerdaDiaria, plan.curLimitePerdaMes, plan.bHabilitadoBovespa, plan.bHabilitadoBMF,
          plan.bVendaDescoberto, plan.bHabilitadoFracionario, plan.bHabilitadoOpcoes,
          plan.bVendaDescobertoOpcoes, plan.nLongCapitalPosition, plan.nShortCapitalPosition,
          plan.nLongCapitalPositionOpcoes, plan.nShortCapitalPositionOpcoes, plan.curLimiteDrawdownDiario,
          plan.curLimiteDrawdownMensal, plan.bValid, piece.bList, piece.bLast, plan.nPosicaoMaximaDIBMF)) {
    return;
  }
  Currency limit;
  // The tail consists of groups that build on each other, and && stops at the first one that isn't
  // there. A message with only the first group sets the four zeragem fields and leaves the others
  // at their defaults. The plan is kept in either case, since the outcome decides only how far
  // reading goes.
  if (fields.ReadAllIfThere(plan.bZeragemEnabled, plan.bZeragemBMF, plan.bZeragemBovespa,
                            plan.nZeragemMinutos) &&
      fields.ReadAllIfThere(plan.bBloqueiaPrecoMedio, plan.curLimitePerdaTotal, plan.curLimiteGanhoTotal,
                            plan.nLimitePerdasConsecutivas, plan.nLimiteNumeroOperacoes,
                            plan.dtHorarioBloqueio, plan.RiskCurrency) &&
      fields.ReadAllIfThere(limit)) {
    // The limit is read as a Currency and converted, because the plan holds it as a floating-point
    // number. When the message ends before it, the plan's own default stays.
    plan.dOperationalLimit = limit.ToDouble();
    fields.ReadAllIfThere(plan.bAllowedAllAssets);
  }
  const std::string strAccount = plan.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (!account) return;
  account->lstPlans.push_back(std::move(plan));
  if (!piece.Completes()) return;
  if (broker.Damaged[kSubAccountPlan]) MarkDamaged(account->lstPlans);
  // The last part stays empty for plans. ProcessSubAccountAssetClass does the reverse and fills
  // that part alone.
  Report<WM_KRELL_SUBACCOUNT_PLAN_LIST_RETURN>(
      broker.nBrokerID, {broker.nBrokerID, strAccount, std::exchange(account->lstPlans, {}), {}});
}

// Uses the record of a plan but fills only its limits, currency and identification, so a receiver
// must not take the other fields for settings of the plan.
void TKrellProtocolDecoder::ProcessSubAccountPnlBlock(TBroker& broker, TKrellFields& fields) {
  SubAccountPlanDesc plan;
  plan.nBrokerID = broker.nBrokerID;
  TPiece piece;
  if (!fields.Read(Ansi{plan.strAccountID}, NameAnsi{plan.strNome}, plan.RiskCurrency, plan.nProfileID,
                   plan.nLimiteNumeroOperacoes, plan.nLimitePerdasConsecutivas, plan.curLimitePerdaDiaria,
                   plan.curLimiteDrawdownDiario, plan.curLimitePerdaMes, plan.curLimiteDrawdownMensal,
                   plan.curLimitePerdaTotal, plan.curLimiteGanhoTotal, plan.bBloqueiaPrecoMedio, piece.bList,
                   piece.bLast)) {
    return;
  }
  // Written before the record is moved away and before the account is looked up, so the log also
  // shows blocks whose account isn't found.
  LogRoteamento(RecordText(
      "TKrellProtocolDecoder.ProcessSubAccountPnlBlock : BrokerID=", broker.nBrokerID,
      " AccountID=", plan.strAccountID, " Profile=", plan.nProfileID, " strNome=", plan.strNome,
      " RiskCurrency=", plan.RiskCurrency, " nLimiteNumeroOperacoes=", plan.nLimiteNumeroOperacoes,
      " nLimitePerdasConsecutivas=", plan.nLimitePerdasConsecutivas, " curLimitePerdaDiaria=",
      plan.curLimitePerdaDiaria, " curLimiteDrawdownDiario=", plan.curLimiteDrawdownDiario,
      " curLimitePerdaMes=", plan.curLimitePerdaMes,
      " curLimiteDrawdownMensal=", plan.curLimiteDrawdownMensal,
      " curLimitePerdaTotal=", plan.curLimitePerdaTotal, " curLimiteGanhoTotal=", plan.curLimiteGanhoTotal,
      " bBloqueiaPrecoMedio=", plan.bBloqueiaPrecoMedio, " bList=", piece.bList, " bLast=", piece.bLast));
  const std::string strAccount = plan.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (!account) return;
  // Kept apart from lstPlans, so a list of these and a list of plans can arrive in turns for the
  // same account without mixing or ending each other.
  account->lstSubAccountPnlBlock.push_back(std::move(plan));
  if (!piece.Completes()) return;
  if (broker.Damaged[kSubAccountPnlBlock]) MarkDamaged(account->lstSubAccountPnlBlock);
  Report<WM_KRELL_SUBACCOUNT_PNLBLOCK>(
      broker.nBrokerID,
      {broker.nBrokerID, strAccount, std::exchange(account->lstSubAccountPnlBlock, {}), {}});
}

// Gathers the asset classes of an account's profiles and reports them when a piece completes.
// Account ID and list flags are handled as for the plans.
void TKrellProtocolDecoder::ProcessSubAccountAssetClass(TBroker& broker, TKrellFields& fields) {
  SubAccountAsset asset{.nBrokerID = broker.nBrokerID};
  TPiece piece;
  if (!fields.Read(Ansi{asset.strAccountID}, NameAnsi{asset.strNome}, asset.nProfileID, asset.curMarginBuy,
                   asset.curMarginSell, asset.bDelete, asset.acAssetClass, asset.rcRiskCurrency, asset.bAllow,
                   asset.bAllowShortSelling, asset.rpPermission, piece.bList, piece.bLast)) {
    return;
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessSubAccountAssetClass : BrokerID=", broker.nBrokerID,
                           " AccountID=", asset.strAccountID, " Profile=", asset.nProfileID,
                           " nome=", asset.strNome, " curMarginBuy=", asset.curMarginBuy,
                           " curMarginSell=", asset.curMarginSell, " bDelete=", asset.bDelete,
                           " acAssetClass=", asset.acAssetClass, " rcRiskCurrency=", asset.rcRiskCurrency,
                           " bAllow=", asset.bAllow, " bAllowShortSelling=", asset.bAllowShortSelling,
                           " rpPermission=", asset.rpPermission, " bZeroAtBlock=", asset.bZeroAtBlock,
                           " bList=", piece.bList, " bLast=", piece.bLast));
  const std::string strAccount = asset.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (!account) return;
  // From here on asset is empty, which is why the account ID was copied and the log written above.
  account->lstSubAcccountAsset.push_back(std::move(asset));
  if (!piece.Completes()) return;
  Report<WM_KRELL_SUBACCOUNT_ASSETCLASS>(
      broker.nBrokerID, {broker.nBrokerID, strAccount, {}, std::exchange(account->lstSubAcccountAsset, {})});
}

// Both wait for the result that ends their list.

void TKrellProtocolDecoder::ProcessSubAccountAssetRisk(TBroker& broker, TKrellFields& fields) {
  // Only adds to the account's list and never reports. The message has no flag for the last one,
  // so nothing here can tell when the list is whole.
  SubAssetRisk risk{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(Ansi{risk.strAccountID}, risk.nProfileID, risk.acAssetClass, Ansi{risk.strAssetName},
                   risk.bEnabled, risk.rpRiskPermission, risk.dtLastUpdate)) {
    return;
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessSubAccountAssetRisk : BrokerID=", broker.nBrokerID,
                           " AccountID=", risk.strAccountID, " Profile=", risk.nProfileID,
                           " acAssetClass=", risk.acAssetClass, " strAssetName=", risk.strAssetName,
                           " bEnabled=", risk.bEnabled, " rpRiskPermission=", risk.rpRiskPermission,
                           " dtLastUpdate=", DateTimeToStr(risk.dtLastUpdate)));
  AccountDecodingRec* const account = FindAccountDecoding(broker, risk.strAccountID);
  // The lookup stands in a statement of its own, so it has finished with the account ID before the
  // record is moved.
  if (account) account->lstAssetRisks.push_back(std::move(risk));
}

// Adds one prefix to those waiting in the account, without a report, just as
// ProcessSubAccountAssetRisk does with the risks.
void TKrellProtocolDecoder::ProcessSubAccountPlanPrefix(TBroker& broker, TKrellFields& fields) {
  // The message has no field for bValid, so a prefix that arrives counts as valid from the start.
  AssetPrefix prefix{.nBrokerID = broker.nBrokerID, .bValid = true};
  if (!fields.Read(Ansi{prefix.strAccountID}, prefix.nPlanoID, Ansi{prefix.strPrefix}, prefix.nBolsa,
                   prefix.nQtd, prefix.bHabilitado)) {
    return;
  }
  AccountDecodingRec* const account = FindAccountDecoding(broker, prefix.strAccountID);
  if (account) account->lstPrefixes.push_back(std::move(prefix));
}

// Gathers the assets allowed to one profile of an account. The message is first read into local
// variables and stored only when all of it could be read, so a broken piece adds nothing to the
// list that waits.
void TKrellProtocolDecoder::ProcessSubAccountPlanAssetList(TBroker& broker, TKrellFields& fields) {
  std::string strAccount;
  int32_t profile = 0;
  fields.Read(Unused{4}, Ansi{strAccount}, profile);
  std::vector<AssetAllowedRequest> assets;
  for (int32_t left = fields.ReadCount(2); left > 0 && !fields.Failed(); --left) {
    AssetAllowedRequest& asset = assets.emplace_back();
    // The message names only ticker and exchange. Being in the list is what makes an asset
    // enabled.
    asset.bEnabled = true;
    fields.Read(Ansi{asset.strTicker}, asset.nBolsa);
  }
  const bool isLast = fields.Take<bool>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  // The one check for all the reads above, whose own results aren't looked at. It must come before
  // the list is touched.
  if (fields.Failed() || !account) return;
  LogRoteamento(RecordText(
      "TKrellProtocolDecoder.ProcessSubAccountPlanAssetList : BrokerID=", broker.nBrokerID,
      " AccountID=", strAccount, " Profile=", profile, " nCount=", assets.size(), " bLast=", isLast));
  // The first piece creates the entry. With one list for each profile, pieces of two profiles may
  // alternate: if profile 3 gets 50 assets, profile 4 gets 10, and a last piece brings 20 more for
  // 3, then 70 are reported for 3 while 4 goes on waiting.
  SubAccountPlanListRequest& list = account->dctPlanAssetLists[profile];
  std::ranges::move(assets, std::back_inserter(list.lstAssetsAllowed));
  if (!isLast) return;
  // The identification is filled in only now, because the earlier pieces have only added assets.
  list.nBrokerID = broker.nBrokerID;
  list.nMessageID = TMessageID::None;
  list.strAccountID = strAccount;
  list.nProfileID = profile;
  Report<WM_KRELL_SUBACCOUNT_ASSETLIST>(broker.nBrokerID, std::move(list));
  // The entry has been moved from, and removing it lets the next list of this profile begin empty.
  // The reference list is no longer valid after this.
  account->dctPlanAssetLists.erase(profile);
}

// Brokerages: the general ones wait for those by prefix.

void TKrellProtocolDecoder::ProcessSubAccountBrokerage(TBroker& broker, TKrellFields& fields) {
  // Stores a general brokerage without reporting it. It goes out with the last message of
  // ProcessSubAccountBrokeragePrefix for the same account, so one that arrives after that waits
  // for the next.
  KrellSubAccountBrokerageRec brokerage;
  brokerage.nBrokerID = broker.nBrokerID;
  fields.Read(brokerage.strAccountID);
  if (!ReadBrokerage(fields, brokerage)) return;
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessSubAccountBrokerage: ") + brokerage.ToFmtBlock(),
                kDecoderTag);
  AccountDecodingRec* const account = FindAccountDecoding(broker, brokerage.strAccountID);
  if (account) account->Brokerages.lstBrokerages.push_back(std::move(brokerage));
}

// Reads the brokerages by prefix and, with the last message, reports them together with the
// general ones gathered before. The message may hold no item at all, and with the last flag set it
// still sends off the general ones.
void TKrellProtocolDecoder::ProcessSubAccountBrokeragePrefix(TBroker& broker, TKrellFields& fields) {
  // The message doesn't say how many items it holds, so the loop goes on while at least this much
  // is left. With less than 36 remaining, no further item is tried.
  constexpr int32_t kLeastItem = 36;
  const auto strAccount = fields.Take<std::string>();
  // Here the flag stands before the items, so it is kept until they have been read.
  const bool isLast = fields.Take<bool>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  while (fields.RemainingSize() >= kLeastItem) {
    KrellSubAccountBrokeragePrefixRec item;
    item.nBrokerID = broker.nBrokerID;
    item.strAccountID = strAccount;
    fields.Read(item.nBolsa, item.strPrefix, item.bValid, item.bPerOrder);
    // An item that can't be read ends the loop. Those before it are already stored, and the last
    // flag still takes effect.
    if (!ReadBrokerage(fields, item)) break;
    account->Brokerages.lstBrokeragesPrefix.push_back(std::move(item));
  }
  if (!isLast) return;
  KrellSubAccountBrokerageReturn& all = account->Brokerages;
  // Both lists are emptied as they are handed over. The last part is left empty, because the
  // rerize brokerages are reported by their own method.
  Report<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>(broker.nBrokerID, {broker.nBrokerID,
                                                                  strAccount,
                                                                  std::exchange(all.lstBrokerages, {}),
                                                                  std::exchange(all.lstBrokeragesPrefix, {}),
                                                                  {}});
}

// Gathers the rerize brokerages until the last one and reports them with the same message as the
// other brokerages, but with only the last part filled. The two kinds end independently, so an
// account can get two such reports.
void TKrellProtocolDecoder::ProcessSubAccountRerizeBrokerage(TBroker& broker, TKrellFields& fields) {
  KrellSubAccountRerizeBrokerageRec item;
  item.nBrokerID = broker.nBrokerID;
  fields.Read(item.strAccountID, item.nAssetClass, item.CostCurrency);
  // The result can be left aside, because the flag is still to be read and Failed() is asked
  // before anything is stored.
  ReadBrokerage(fields, item);
  const bool isLast = fields.Take<bool>();
  const std::string strAccount = item.strAccountID;
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  auto& items = account->Brokerages.lstRerizeBrokerages;
  items.push_back(std::move(item));
  if (!isLast) return;
  Report<WM_KRELL_SUBACCOUNT_BROKERAGE_RETURN>(
      broker.nBrokerID, {broker.nBrokerID, strAccount, {}, {}, std::exchange(items, {})});
}

// Risk settings of a broker. While the server sends all of them, they wait for the end.

void TKrellProtocolDecoder::ProcessRiskHistoryResult(TBroker& broker, TKrellFields& fields) {
  // Opens and closes the time in which all risk settings are sent. Until it is closed,
  // ProcessRiskAccount, ProcessRiskPrefix and ProcessRiskGroup only gather, and the closing
  // message reports what they have gathered.
  TMessageID messageID{};
  int32_t groups = 0, accounts = 0;
  bool isDone = false;
  if (!fields.Read(messageID, groups, accounts, isDone)) return;
  // Shared with the three methods that gather. A message with isDone false makes them wait, one
  // with isDone true lets them report by themselves again, and one that can't be read leaves the
  // state as it was.
  broker.bReceivingRiskHistory = !isDone;
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessRiskHistoryResult : BrokerID=", broker.nBrokerID,
                           " MessageID=", messageID, " GroupsQtd=", groups, " AccountsQtd=", accounts,
                           " ReceivingRiskHistory=", !isDone));
  if (!isDone) return;
  // Accounts go first, then groups, each as a whole. Both reports are made even if nothing was
  // gathered.
  Report<WM_KRELL_RISK_ACCOUNT_RETURN>(broker.nBrokerID, std::exchange(broker.dctRiskAccounts, {}));
  Report<WM_KRELL_RISK_GROUP_RETURN>(broker.nBrokerID, std::exchange(broker.lstRiskGroups, {}));
}

// Stores the risk settings of an account in the broker and reports them only when nothing more is
// expected: no history is being received and no prefixes follow.
void TKrellProtocolDecoder::ProcessRiskAccount(TBroker& broker, TKrellFields& fields) {
  KrellRiskAccountRec account;
  account.nBrokerID = broker.nBrokerID;
  account.nMessageID = {};
  // Threshold and bonds ratio come in the optional tail, so they need a value for messages that
  // end before it.
  account.dThreshold = 0;
  account.nBondsRatio = 0;
  bool hasPrefixes = false;
  if (!fields.Read(account.strAccount, account.nGroupID, account.bEnabled, account.bHabilitadoOperarNegativo,
                   account.curBovCapitalPerOrder, account.curBovLongCapitalMargin,
                   account.curBovShortCapitalMargin, account.curBovOptionsCapitalPerOrder,
                   account.curBovOptionsLongCapitalMargin, account.curBovOptionsShortCapitalMargin,
                   account.nBalanceLimitRatio, account.nPositionLimitRatio, account.curMarginBMF,
                   hasPrefixes)) {
    return;
  }
  // Read in steps like the tail of a plan: the bonds ratio is tried only if the threshold group
  // was there, and bRendaFixa only if the ratio was.
  if (fields.ReadAllIfThere(account.tmUpdate, account.dtLastUpdate, account.dThreshold,
                            account.dtLastUpdateThreshold) &&
      fields.ReadAllIfThere(account.nBondsRatio)) {
    fields.ReadAllIfThere(account.bRendaFixa);
  }
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessRiskAccount: ") + account.ToFmtBlock(), kDecoderTag);
  LogRoteamento(
      RecordText("TKrellProtocolDecoder.ProcessRiskAccount: BrokerID=", broker.nBrokerID,
                 " Conta=", account.strAccount, " GroupID=", account.nGroupID,
                 " Habilitado=", account.bEnabled, " HabilitadoNeg=", account.bHabilitadoOperarNegativo,
                 " BovOrder=", account.curBovCapitalPerOrder, " BovLongMargin=",
                 account.curBovLongCapitalMargin, " BovShortMargin=", account.curBovShortCapitalMargin,
                 " BovOpOrder=", account.curBovOptionsCapitalPerOrder,
                 " BovOpLongMargin=", account.curBovOptionsLongCapitalMargin,
                 " BovOpShortMargin=", account.curBovOptionsShortCapitalMargin) +
      RecordText(" BalanceRatio=", account.nBalanceLimitRatio, " PositionRatio=", account.nPositionLimitRatio,
                 " BMFMargin=", account.curMarginBMF, " Update=", account.tmUpdate,
                 " LastUpdate=", DateTimeToStr(account.dtLastUpdate), " Threshold=", account.dThreshold,
                 " UpdateThreshold=", DateTimeToStr(account.dtLastUpdateThreshold),
                 " bHistory=", broker.bReceivingRiskHistory, " HasPrefix=", hasPrefixes,
                 " BondsRatio=", account.nBondsRatio));
  const std::string strAccount = account.strAccount;
  // A newer message for the same account replaces the whole entry, including prefixes gathered for
  // it, so the prefixes have to come after their account.
  broker.dctRiskAccounts.insert_or_assign(strAccount, std::move(account));
  // An account with prefixes stays in the map for ProcessRiskPrefix, which reports it with its
  // last message. During the history even an account without prefixes waits, until
  // ProcessRiskHistoryResult.
  if (broker.bReceivingRiskHistory || hasPrefixes) return;
  Report<WM_KRELL_RISK_ACCOUNT_RETURN>(broker.nBrokerID, std::exchange(broker.dctRiskAccounts, {}));
}

// Adds prefixes to an account that ProcessRiskAccount has stored, and reports the accounts when
// the last prefix is in and no history is running.
void TKrellProtocolDecoder::ProcessRiskPrefix(TBroker& broker, TKrellFields& fields) {
  // As with the brokerages by prefix, the items come without a count, and the loop stops when less
  // than this is left.
  constexpr int32_t kLeastItem = 35;
  const auto strAccount = fields.Take<std::string>();
  const bool isLast = fields.Take<bool>();
  if (fields.Failed()) return;
  const std::string where = RecordText(
      "TKrellProtocolDecoder.ProcessRiskPrefix : BrokerID=", broker.nBrokerID, " Conta=", strAccount);
  const auto account = broker.dctRiskAccounts.find(strAccount);
  // Prefixes have no place without their account, so when it isn't waiting in the map they are
  // only noted in the log.
  if (account == broker.dctRiskAccounts.end()) return LogRoteamento(where + " Found=False");
  while (fields.RemainingSize() >= kLeastItem) {
    KrellRiskPrefixRec item;
    item.nBrokerID = broker.nBrokerID;
    item.nMessageID = {};
    item.strAccount = strAccount;
    // Not part of the message: a prefix that is received counts as valid.
    item.bValid = true;
    if (!fields.Read(item.strPrefix, item.nBolsa, item.bEnabled, item.nQtdPerOrder, item.nQtdLongLimit,
                     item.nQtdShortLimit, item.curMargin)) {
      break;
    }
    LogRoteamento(where + RecordText(" Ticker=", item.strPrefix, " Bolsa=", ExchangeToStr(item.nBolsa),
                                     " Habilitado=", item.bEnabled, " QtdOrder=", item.nQtdPerOrder,
                                     " QtdLong=", item.nQtdLongLimit, " QtdShort=", item.nQtdShortLimit,
                                     " Margin=", item.curMargin));
    // The prefix is stored inside its account's record, so the report of the accounts carries it
    // without a list of its own.
    account->second.lstPrefixRisk.push_back(std::move(item));
  }
  LogRoteamento(where + RecordText(" bHistory=", broker.bReceivingRiskHistory, " Last=", isLast));
  // In the history the last prefix of one account isn't the end, as more accounts may follow. The
  // closing message of ProcessRiskHistoryResult then makes the report.
  if (!isLast || broker.bReceivingRiskHistory) return;
  Report<WM_KRELL_RISK_ACCOUNT_RETURN>(broker.nBrokerID, std::exchange(broker.dctRiskAccounts, {}));
}

// Outside the history a group is reported as soon as it is read. During it the groups are gathered
// for ProcessRiskHistoryResult.
void TKrellProtocolDecoder::ProcessRiskGroup(TBroker& broker, TKrellFields& fields) {
  KrellRiskGroupRec group;
  group.nBrokerID = broker.nBrokerID;
  group.nMessageID = {};
  if (!fields.Read(group.nGroupID, LongBytes{group.strName}, group.bValid, group.bEnabled,
                   group.bHabilitadoBov, group.bHabilitadoBMF, group.bVendaDescoberto, group.bHabilitadoOpc,
                   group.bHabilitadoFrac, group.bHabilitadoTermo, group.bHabilitadoIndices,
                   group.bVendaDescobertoOpc, group.bHabilitadoETF, group.bHabilitadoOpcBMF)) {
    return;
  }
  // bRendaFixa is looked for only behind a complete zeragem group, and a message without this tail
  // still gives a valid group.
  if (fields.ReadAllIfThere(group.bZeragemEnabled, group.bZeragemBMF, group.bZeragemBovespa,
                            group.nZeragemMinutos)) {
    fields.ReadAllIfThere(group.bRendaFixa);
  }
  LogRoteamento(
      RecordText("TKrellProtocolDecoder.ProcessRiskGroup : BrokerID=", broker.nBrokerID,
                 " Name=", group.strName, " GroupID=", group.nGroupID, " Valid=", group.bValid,
                 " Habilitado=", group.bEnabled, " HabilitadoBov=", group.bHabilitadoBov,
                 " HabilitadoBMF=", group.bHabilitadoBMF, " VendaDesc=", group.bVendaDescoberto,
                 " HabilitadoOpc=", group.bHabilitadoOpc, " HabilitadoFrac=", group.bHabilitadoFrac,
                 " HabilitadoTermo=", group.bHabilitadoTermo) +
      RecordText(" HabilitadoInd=", group.bHabilitadoIndices, " VendaDescOp=", group.bVendaDescobertoOpc,
                 " HabilitadoOpcBMF=", group.bHabilitadoOpcBMF, " HabilitadoETF=", group.bHabilitadoETF,
                 " ZeragemEnabled=", group.bZeragemEnabled, " ZeragemBMF=", group.bZeragemBMF,
                 " ZeragemBovespa=", group.bZeragemBovespa, " ZeragemMinutos=", group.nZeragemMinutos,
                 " bHistory=", broker.bReceivingRiskHistory, " Renda Fixa=", group.bRendaFixa));
  // Unlike the accounts, groups are kept in order of arrival and not by ID, so a group sent twice
  // during the history is reported twice.
  broker.lstRiskGroups.push_back(std::move(group));
  if (broker.bReceivingRiskHistory) return;
  Report<WM_KRELL_RISK_GROUP_RETURN>(broker.nBrokerID, std::exchange(broker.lstRiskGroups, {}));
}

// Neither gathers nor waits for the history: the margin information is reported as soon as it has
// been read.
void TKrellProtocolDecoder::ProcessRiskInfoMargem(TBroker& broker, TKrellFields& fields) {
  KrellRiskMargemRec margin{.nBrokerID = broker.nBrokerID};
  if (!fields.Read(margin.strAccountID, margin.strSubAccountID, margin.tmUpdate, margin.dtLastUpdate,
                   margin.dThreshold)) {
    return;
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessRiskInfoMargem : BrokerID=", broker.nBrokerID,
                           " AccountID=", margin.strAccountID, " SubAccountID=", margin.strSubAccountID,
                           " TypeMargem=", margin.tmUpdate, " LastUpdate=",
                           DateTimeToStr(margin.dtLastUpdate), " Threshold=", margin.dThreshold));
  Report<WM_KRELL_RISK_INFO_MARGEM>(broker.nBrokerID, std::move(margin));
}

// Reports the limits at once, whether a history is running or not. The log gets only the account
// and the date, so the amounts can't be looked up there.
void TKrellProtocolDecoder::ProcessUpdateRiskLimits(TBroker& broker, TKrellFields& fields) {
  KrellRiskLimitsUpdateRec limits;
  limits.nBrokerID = broker.nBrokerID;
  if (!fields.Read(limits.nMessageID, limits.strAccountID, limits.dTotalGuarantee, limits.dFinancialBalance,
                   limits.dAssetWallet, limits.dOperationalLimit, limits.dPercentualCustody,
                   limits.dLossLimitToZero, limits.dPercentualToZero, limits.dBruteResult,
                   limits.dUpdatedBalance, limits.dLossLimit, limits.dtUpdatedDate)) {
    return;
  }
  LogRoteamento(RecordText("TKrellProtocolDecoder.ProcessUpdateRiskLimits : BrokerID=", broker.nBrokerID,
                           " AccountID=", limits.strAccountID,
                           " UpdatedDate=", DateTimeToStr(limits.dtUpdatedDate)));
  Report<WM_KRELL_RISK_LIMITS_RESULT>(broker.nBrokerID, std::move(limits));
}

}  // namespace kestro
