/*
 * Keeps the local picture of algorithmic tasks and care orders in step with the server, and turns
 * it into texts for search, logs and statistics. For tasks, full records and responses both go
 * through TakeProgress, which lays what was executed over the assets of the definition, paired by
 * their place in the list. A care order under change keeps its former state in m_LastCopy:
 * AddCareChange sets it aside, UpdateCareResp keeps it current, and in the end UpdateCareFull
 * drops it or a refusal puts it back.
 */
#include "algo/VellundTaskU.h"

#include <algorithm>
#include <cmath>

#include "core/Text.h"
#include "core/TextUtilsU.h"
#include "core/TranslatorU.h"
#include "logging/StatisticWriterU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/broker/AccountLookup.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoteamentoOrderU.h"
#include "routing/rules/RoutingTexts.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

// The assets of a definition, with nothing executed yet.
std::vector<TResponseAsset> AssetsOf(const TTaskRec& task) {
  std::vector<TResponseAsset> assets;
  if (const TParticipativaRec* const p = task.Participativa())
    assets.push_back({.AssetID = p->AssetID, .nTotalQuantity = p->nTotalQuantity, .bosSide = p->bosSide});
  if (const TSpreadRec* const spread = task.Spread()) {
    for (const TSpreadAsset& leg : spread->lstAssets)
      assets.push_back(
          {.AssetID = leg.AssetID, .nTotalQuantity = leg.nTotalQuantity, .bosSide = leg.bosSide});
  }
  if (const TCustomRec* const custom = task.Custom(); custom && custom->Corvath)
    assets.push_back({.AssetID = custom->Corvath->AssetID, .nTotalQuantity = custom->Corvath->nQtd});
  return assets;
}

// The server names an asset by its ticker alone, and tells neither its side nor the whole quantity.
void TakeProgress(TResponseAsset& asset, const TResponseAsset& progress) {
  // The whole progress record is taken first, then what it leaves open is put back. If 500 to buy
  // are known and progress tells 200 executed, side Unknown and total 0, the result is 200
  // executed of 500, still to buy.
  const TResponseAsset known = std::exchange(asset, progress);
  asset.AssetID = known.AssetID;
  if (progress.bosSide == TKrellOrderSide::Unknown) asset.bosSide = known.bosSide;
  if (progress.nTotalQuantity == 0) asset.nTotalQuantity = known.nTotalQuantity;
}

// Cash that the asset has brought in: negative for purchases, positive for sales, 0 while the side
// is unknown. With a multiplier of 1, 100 bought at 10.50 give -1050 and 100 sold at 11.00 give
// 1100, so a task with both shows 50.
double CashOf(const TResponseAsset& asset) {
  const TTradedAsset* const traded = FindTradedAsset(asset.AssetID);
  const double amount = static_cast<double>(asset.nExecutedQtd) * asset.dAveragePrice *
                        (traded ? traded->ContractMultiplier() : 1);
  if (asset.bosSide == TKrellOrderSide::Buy) return -amount;
  return asset.bosSide == TKrellOrderSide::Sell ? amount : 0;
}

bool IsStock(const TResponseAsset& asset) {
  const TTradedAsset* const traded = FindTradedAsset(asset.AssetID);
  return traded && (traded->Info().stSecurityType == TSecurityType::Stock ||
                    traded->Info().stSecurityType == TSecurityType::PreferredStock);
}

// The word brings its own leading space and is empty for a code that the table lacks, such as 9 to
// 12.
std::string StatusWord(TVellundTaskStatus status) {
  using enum TVellundTaskStatus;
  static constexpr TCodeName kKeys[] = {{0, "Open"},       {1, "Open"},          {2, "Open"},
                                        {3, "Executed"},   {4, "PartiallyDone"}, {5, "Open"},
                                        {6, "Rejected"},   {7, "Canceled"},      {8, "PartiallyCanceled"},
                                        {13, "Encilhado"}, {14, "Open"}};
  if (status == ctsPaused) return " " + TaskStatusToStr(status);
  const std::string key = CodeToName(kKeys, status, "");
  return key.empty() ? "" : " " + TTranslator::Translate("VellundTaskU", key, false);
}

std::string JoinIds(const std::vector<int64_t>& ids) {
  std::string text;
  for (const int64_t id : ids) text += " " + std::to_string(id);
  return text;
}

}  // namespace

void TVellundTask::UpdateTaskFull(const TTaskRec& Task) {
  // Taken out before m_Info is overwritten, since the record may name fewer care orders than are
  // known. Known 5 and 7 with 7 and 9 in the record give 5, 7, 9.
  std::vector<int64_t> cares = std::move(m_Info.lstCareID);
  for (const int64_t id : Task.lstCareID) {
    if (std::ranges::find(cares, id) == cares.end()) cares.push_back(id);
  }
  m_Info = Task;
  m_Info.lstCareID = std::move(cares);
  // Info and AsRecord hand out m_Info, so the password must not stay in it. Status and assets live
  // on in members of their own.
  m_Info.strSenha = {};
  m_Info.bHistory = false;
  m_Info.Definition = {};
  m_Info.Status.reset();
  m_AccDesc = BuildAccountDescription(Task.nCorretoraID, Task.strAccountID, {}, Task.nWalletID);
  std::vector<TResponseAsset> assets = AssetsOf(Task);
  // Progress survives an edit: each old entry is laid over the new asset at the same index. Assets
  // beyond the old list start with nothing executed, and old entries beyond the new list are
  // dropped.
  for (size_t i = 0; i < std::min(assets.size(), m_lstAssetStatus.size()); ++i) {
    TResponseAsset& progress = m_lstAssetStatus[i];
    // Zero and Unknown make TakeProgress fall back to the new definition. A task raised from 500
    // to 800 with 200 executed thus becomes 200 of 800.
    progress.nTotalQuantity = 0;  // who edits a task changes it
    progress.bosSide = TKrellOrderSide::Unknown;
    TakeProgress(assets[i], progress);
  }
  // A record without a definition yields no assets, and the known ones then stay.
  if (!assets.empty()) m_lstAssetStatus = std::move(assets);
  if (!Task.Status) return;
  m_ctsStatus = Task.Status->ctsStatus;
  m_strMessage = Task.Status->strMessage;
}

void TVellundTask::UpdateTaskResp(const TTaskRec& Task) {
  m_Info.nTaskID = Task.nTaskID;
  m_Info.strSenderName = Task.strSenderName;
  if (!Task.Status) return;
  m_ctsStatus = Task.Status->ctsStatus;
  m_strMessage = Task.Status->strMessage;
  const auto& progress = Task.Status->lstAssets;
  if (progress.empty()) return;
  // The new figures replace the former ones rather than add to them, so the sum starts again from
  // zero.
  m_dPnL = 0;
  for (size_t i = 0; i < std::min(m_lstAssetStatus.size(), progress.size()); ++i) {
    TakeProgress(m_lstAssetStatus[i], progress[i]);
    m_dPnL += CashOf(m_lstAssetStatus[i]);
  }
}

bool TVellundTask::AddTaskChange(const TTaskRec&) { return Copy(); }

// The first stock leads and the other assets follow in their own order. With bPretty and
// shortening on, ABCDE25, ABCD4 and ABCDQ25 give "ABCD4 E25 Q25" if ABCD4 is the stock. Without a
// stock, the first ticker stands whole in front.
std::string TVellundTask::GetTickersStr(bool bPretty, std::string_view strSymbol, bool bUseSource) const {
  constexpr int32_t kSharedLetters = 4;
  const bool isShort = bUseSource && m_Info.tsSource == TTaskSource::atsOptionsExecutionForm;
  const auto main = std::ranges::find_if(m_lstAssetStatus, IsStock);
  std::string text = main != m_lstAssetStatus.end() ? main->AssetID.strTicker : "";
  for (auto asset = m_lstAssetStatus.begin(); asset != m_lstAssetStatus.end(); ++asset) {
    if (asset == main) continue;
    const std::string& ticker = asset->AssetID.strTicker;
    if (text.empty() && asset == m_lstAssetStatus.begin()) {
      text = ticker;
    } else {
      // The cut is held to the ticker's length because substr throws when it has to start beyond
      // the end.
      text += (bPretty ? " " : std::string(strSymbol)) +
              (isShort ? ticker.substr(std::min<size_t>(kSharedLetters, ticker.size())) : ticker);
    }
  }
  return text;
}

std::string TVellundTask::AsFilterableStrTickers() const {
  std::string text;
  for (const TResponseAsset& asset : m_lstAssetStatus) text += asset.AssetID.strTicker + " ";
  return text;
}

std::string TVellundTask::AsFilterableStr() const {
  TRoteamentoManager* const routing = g_RoteamentoManager;
  TCorretora* const broker = routing ? routing->GetCorretoraByID(m_AccDesc.nCorretoraID) : nullptr;
  std::string text;
  // Without a routing manager or a known broker, account, holder, task name, creation date and
  // status word are left out, and the rest can still be searched.
  if (broker) {
    text = RecordText(
        m_AccDesc.strAccountID, " ", m_AccDesc.strTitular, " ", broker->Nome(), " ", m_Info.strName, " ",
        FormatDateTime(GetFormatSettings().ShortDateFormat, m_Info.dtCreation), " ", StatusWord(m_ctsStatus));
  }
  text += RecordText(" ", m_Info.nTaskID, " ", m_strMessage, " ", DateToLogString(m_Info.dtEnd), " ",
                     DateToLogString(m_Info.dtStart), " ", m_Info.nMessageID, " ", m_dPnL) +
          JoinIds(m_Info.lstCareID);
  if (!Trim(m_Info.strSenderName).empty()) text += " " + m_Info.strSenderName;
  for (const TResponseAsset& asset : m_lstAssetStatus) {
    text += RecordText(" ", GetOrderSideDisplayText(asset.bosSide), " ", asset.nTotalQuantity, " ",
                       asset.nExecutedQtd, " ", asset.nRemainingQtd, " ", asset.nOpenQtd, " ",
                       asset.dOpenPrice, " ", asset.dAveragePrice, " ", AssetStatusToStr(asset.asStatus), " ",
                       asset.strReason, " ", asset.nCrossQtd, " ", asset.dCrossFinancial);
  }
  return text;
}

void TVellundTask::SendFinancialStatistics() const {
  SendStatistic(TStatisticType::stAlgoFinancial, "TOTAL", InvariantFloatToStrF(std::abs(FinancialTotal()), 2),
                InvariantFloatToStr(FilledQtd()));
  for (const TResponseAsset& asset : m_lstAssetStatus) {
    SendStatistic(TStatisticType::stAlgoFinancial, asset.AssetID.ToString(),
                  InvariantFloatToStrF(std::abs(asset.dAveragePrice), 2), std::to_string(asset.nExecutedQtd));
  }
}

// The status comes from m_ctsStatus, since UpdateTaskFull clears the one in m_Info.
std::string TVellundTask::ToLog() const {
  return RecordText(
      " nCorretoraID=", m_AccDesc.nCorretoraID, " strAccountID=", m_AccDesc.strAccountID,
      " strTitular=", m_AccDesc.strTitular, " nKestroID=", m_Info.nKestroID, " nTaskID=", m_Info.nTaskID,
      " nCareID=", JoinIds(m_Info.lstCareID), " nWalletID=", m_Info.nWalletID, " GHP=", m_Info.strOperatorID,
      " strDeskID=", m_Info.strDeskID, " strMemoID=", m_Info.strMemoID,
      " bUseTradingHour=", m_Info.bUseTradingHour, " ttType=", TaskTypeToStr(m_Info.ttType),
      " ctsStatus=", TaskStatusToStr(m_ctsStatus), " dtCreation=", DateTimeToStr(m_Info.dtCreation),
      " dtClose=", DateTimeToStr(m_Info.dtClose), " dtLastUpdate=", DateTimeToStr(m_Info.dtLastUpdate),
      " dtStart=", DateTimeToStr(m_Info.dtStart), " dtEnd=", DateTimeToStr(m_Info.dtEnd),
      " tsSource=", TaskSourceToText(m_Info.tsSource), " TradeStrategy=", m_Info.TradeStrategy,
      " SendFractionalOrder=", m_Info.bSendFractionalOrder,
      " AutomaticCheckbox=", AutomaticCheckboxesToStr(m_Info.nAutomaticCheckbox));
}

// Care orders

TTradedAsset* TVellundCareOrder::Asset() const { return FindTradedAsset(m_Info.AssetID); }

// A full record ends a pending change, so a later refusal finds nothing to undo. UndoChange comes
// this way, too: its record has been moved out of m_LastCopy into the parameter before ClearCopy
// resets the copy.
void TVellundCareOrder::UpdateCareFull(TCareRec Care) {
  m_Info = std::move(Care);
  ClearCopy();
}

void TVellundCareOrder::UpdateCareResp(const TCareRec& Care) {
  const auto take = [&Care](TCareRec& known) {
    known.strOperatorID = Care.strOperatorID;
    known.ccsStatus = Care.ccsStatus;
    known.nQtdExec = Care.nQtdExec;
    known.dAvgPrice = Care.dAvgPrice;
    known.strMessage = Care.strMessage;
    known.nAllocatedQtd = Care.nAllocatedQtd;
  };
  take(m_Info);
  // The copy takes the news as well. If 40 are executed while a change is pending and the change
  // is then refused, UndoChange drops the wanted price and quantity but still shows 40 executed.
  if (m_LastCopy) take(*m_LastCopy);
}

bool TVellundCareOrder::Copy() {
  using enum TCareOrderStatus;
  if (m_Info.ccsStatus == ccsCanceled || m_Info.ccsStatus == ccsRejected || m_Info.ccsStatus == ccsDone)
    return false;
  if (!m_LastCopy) m_LastCopy = m_Info;  // else it holds what the server knows, before an earlier change
  return true;
}

bool TVellundCareOrder::AddCareChange(const TCareRec& Care) {
  // Has to run before anything below is touched, or UndoChange would restore the change itself.
  if (!Copy()) return false;
  // From here on a result for an earlier change no longer matches in NewMessageResult and is
  // passed over.
  m_Info.nMessageID = Care.nMessageID;
  if (Care.bCancel) {
    m_Info.ccsStatus = TCareOrderStatus::ccsPendingCancel;
    return true;
  }
  m_Info.ccsStatus = TCareOrderStatus::ccsPendingChange;
  // The wanted values stand beside the current ones: nQtd and dPrice stay as they are while the
  // change is pending.
  m_Info.nNewQtd = Care.nQtd;
  m_Info.dNewPrice = Care.dPrice;
  m_Info.strNewInstruction = Care.strInstruction;
  return true;
}

void TVellundCareOrder::NewMessageResult(const KrellVellundResultRec& MessageResult) {
  if (MessageResult.nMessageID != m_Info.nMessageID || !IsRefusal(MessageResult.ResultCode)) return;
  // Undo first, message after: UndoChange replaces the whole of m_Info, and a message set before
  // it would be lost. The message is kept even if there was nothing to undo.
  UndoChange();
  m_Info.strMessage = MessageResult.strMessage;
}

bool TVellundCareOrder::UndoChange() {
  if (!m_LastCopy) return false;
  UpdateCareFull(*std::move(m_LastCopy));
  return true;
}

std::string TVellundCareOrder::AsFilterableStr() const {
  return RecordText(m_Info.strSenderAccID, " ", m_Info.strOperatorID, " ", m_Info.strOperatorName, " ",
                    m_Info.nCareID, " ", m_Info.strExternID, " ", m_Info.AssetID.strTicker, " ",
                    GetOrderSideDisplayText(m_Info.bosSide), " ", m_Info.nQtd, " ", m_Info.dPrice, " ",
                    CareStatusToStr(m_Info.ccsStatus), " ", m_Info.nQtdExec, " ", m_Info.dAvgPrice, " ",
                    DateToLogString(m_Info.dtCreation), " ", m_Info.strInstruction, " ", m_Info.strMessage);
}

TCareRec TVellundCareOrder::AsRecord() const {
  TCareRec care = m_Info;
  care.bHistory = care.bCancel = false;
  return care;
}

std::string TVellundCareOrder::ToLog() const {
  const TAccountDescription account = BuildAccountDescription(m_Info.nBrokerID, m_Info.strSenderAccID);
  return RecordText(" OperatorID=", m_Info.strOperatorID, " OperatorName", m_Info.strOperatorName,
                    " SenderAccDesc=", account.ToLogString(), " MessageID=", m_Info.nMessageID,
                    " CareID=", m_Info.nCareID, " ExternID=", m_Info.strExternID,
                    " Status=", CareStatusToStr(m_Info.ccsStatus), " AssetID=", m_Info.AssetID.ToString(),
                    " Qtd=", m_Info.nQtd, " Side=", KrellOrderSideToString(m_Info.bosSide),
                    " Price=", m_Info.dPrice, " Orders.Count=", m_Info.lstOrders.size(),
                    " Tasks.Count=", m_Info.lstTasks.size(), " Instruction=", m_Info.strInstruction,
                    " OldInstruction=", m_Info.strNewInstruction, " QtdExec=", m_Info.nQtdExec,
                    " AvgPrice=", m_Info.dAvgPrice, " Message=", m_Info.strMessage,
                    " dtCreation=", DateTimeToStr(m_Info.dtCreation),
                    " dyClose=", DateTimeToStr(m_Info.dtClose), " QtdManual=", m_Info.nQtdManual,
                    " AvgManual=", m_Info.dAvgManual, " nAllocatedQtd=", m_Info.nAllocatedQtd);
}

}  // namespace kestro
