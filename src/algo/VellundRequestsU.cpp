// What the service of algorithmic orders is asked for: the message by which each request is posted, its
// record, its code and its fields. Answers carry the same fields in another order.
#include <limits>

#include "algo/VellundProtocolDecoderU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"

namespace kestro {
namespace {

using krell::LongText;
using krell::Low32;

// The type of these constants is part of what is sent: new tasks and care requests pass them as
// int64_t, while the request for task events casts the same 36 to int32_t. Custom tasks count
// their versions on their own, so a change to one kind of task need not touch the other.
constexpr int64_t kVersion = 36, kCustomVersion = 7;

// Puts the common head before the fields of a request. The message ID goes in twice, once for the
// head of the frame and once as the first field after the code. The broker goes as 16 bits, so its
// ID has to lie between 0 and 65535.
template <class... Fields>
TKrellFrame Request(TBrokerID nBrokerID, TMessageID nMessageID, uint8_t nCode, const Fields&... fields) {
  constexpr uint8_t kAlgorithms = 10;
  return TKrellFrame(kAlgorithms, static_cast<uint16_t>(IdValue(nBrokerID)), nMessageID, nCode, nMessageID,
                     fields...);
}
// Shortcut for records that have nBrokerID and nMessageID. TTaskRec keeps its broker in
// nCorretoraID, which is why the builders of new tasks call the longer form.
template <class Record, class... Fields>
TKrellFrame Request(const Record& request, uint8_t nCode, const Fields&... fields) {
  return Request(request.nBrokerID, request.nMessageID, nCode, fields...);
}

// ---- The parts of new tasks, as fields of their frames

template <class Count, class Item>
struct TCounted {
  // Only a reference: the list has to outlive the building of the frame. That holds here because
  // each TCounted is a temporary inside the call that builds it.
  const std::vector<Item>& lstItems;
  // Unless told otherwise, an item is added as one plain field. Records with several fields bring
  // their own function, which may not capture anything since this is a bare function pointer.
  void (*Add)(TKrellFrame& frame, const Item& item) = [](TKrellFrame& frame, const Item& item) {
    frame.Add(item);
  };

  void AddTo(TKrellFrame& frame) const {
    // A count that does not fit its type refuses the frame. With uint8_t, 255 items still go out;
    // 256 would be written as 0 and the server would take the items for the fields that follow.
    if (lstItems.size() > static_cast<size_t>(std::numeric_limits<Count>::max())) return frame.Refuse();
    frame.Add(static_cast<Count>(lstItems.size()));
    for (const Item& item : lstItems) Add(frame, item);
  }
};
// Deduces Item from the list, so that a caller names only the width of the count.
template <class Count, class Item>
TCounted<Count, Item> Counted(const std::vector<Item>& items) {
  return {items};
}

// Shared by participation and spread tasks, right after the version. Custom tasks have the
// operator's fields in the middle of this run and therefore write their own.
struct TOpening {
  const TTaskRec& t;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(t.strAccountID, Low32(t.nWalletID), t.strSenha, t.strName, t.bUseTradingHour, t.tsSource,
              t.TradeStrategy, t.nTaskID, Counted<uint8_t>(t.lstCareID), t.nKestroID, t.dtStart, t.dtEnd);
  }
};
struct TOperator {
  const TTaskRec& t;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(t.strOperatorID, t.strDeskID, t.strMemoID, t.bUseCrossMatch, t.bStartPaused);
  }
};
// Converts a copy with ToServerAsset just before sending, so the task keeps the asset as the rest
// of the program knows it. The exchange code comes before the ticker here; reference assets and
// care orders need the other order and use TServerAssetTickerFirst.
struct TServerAsset {
  const TAssetIdentifier& AssetID;
  void AddTo(TKrellFrame& frame) const {
    const TAssetIdentifier asset = ToServerAsset(AssetID);
    frame.Add(asset.nBolsa, asset.strTicker);
  }
};
struct TServerAssetTickerFirst {
  const TAssetIdentifier& AssetID;
  void AddTo(TKrellFrame& frame) const {
    const TAssetIdentifier asset = ToServerAsset(AssetID);
    frame.Add(asset.strTicker, asset.nBolsa);
  }
};

// The whole buying side first, then the whole selling side with the same seven fields. ReadCross
// depends on the same order.
struct TCross {
  const TCrossAccounts& p;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(p.nBuyBroker, p.strBuyAccountID, p.strBuySubAccountID, p.nBuyQtd, p.dBuyFin, p.dBuyLimitPrice,
              p.dBuyMaxPart, p.nSellBroker, p.strSellAccountID, p.strSellSubAccountID, p.nSellQtd, p.dSellFin,
              p.dSellLimitPrice, p.dSellMaxPart);
  }
};
// Also takes the parameters of VWAP and of the TWAP crosses, which derive from TWAPParameters. All
// eight fields stand together in a request, whereas answers bring the last three later and at
// places that differ by strategy.
struct TInterventions {
  const TWAPParameters& p;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(p.nInterventions, p.dAggressiveness, p.bFollowTendency, p.bFinalAdjustment,
              static_cast<uint8_t>(p.nRandom), p.bRedistAfterPause, p.nQtdMaxMarket, p.bAutoRedist);
  }
};

// One for each strategy.
struct TParameterWriter {
  TKrellFrame& frame;

  // The reserve times close the VWAP fields here; in an answer they come before bRedistAfterPause.
  void operator()(const VWAPParameters& p) const {
    frame.Add(TInterventions{p}, p.dtBeginReserves, p.dtEndReserves);
  }
  void operator()(const TWAPParameters& p) const { frame.Add(TInterventions{p}); }
  void operator()(const POVParameters& p) const { frame.Add(p.dAggressiveness, p.nMinQtd); }
  void operator()(const SniperParameters& p) const { frame.Add(p.nMinQtd); }
  void operator()(const BestExecParameters& p) const {
    frame.Add(p.dMiniPercentage, p.strMiniTicker, p.bDeepQty);
  }
  // The levels are counted in 32 bits, unlike the lists of care IDs and market makers, which have
  // one byte for it.
  void operator()(const ScaleInParameters& p) const {
    frame.Add(p.dAggressiveness, p.nMinQtd,
              TCounted<int32_t, TScaleIn>{p.lstScaleIn, [](TKrellFrame& to, const TScaleIn& level) {
                                            to.Add(level.dPriceMin, level.dPriceMax, level.dMShare);
                                          }});
  }
  void operator()(const TWAPCrossParameters& p) const {
    frame.Add(TInterventions{p}, TCross{p}, p.mptPriceType, p.nMinQtd, p.bFillAtMarket);
  }
  // The cast picks the overload for TWAP crosses. Without it the call would choose this very
  // method again and never end. The two reserve times then follow the fields of the base.
  void operator()(const VWAPCrossParameters& p) const {
    (*this)(static_cast<const TWAPCrossParameters&>(p));
    frame.Add(p.dtBeginReserves, p.dtEndReserves);
  }
  void operator()(const POVCrossParameters& p) const {
    frame.Add(p.dAggressiveness, p.nMinQtd, TCross{p}, p.mptPriceType, p.bFillAtMarket);
  }
  void operator()(const SniperCrossParameters& p) const { frame.Add(TCross{p}, p.nMinQtd); }
  void operator()(const IcebergParameters& p) const { frame.Add(p.bIcebergB3); }
  void operator()(const SwitchParameters& p) const {
    frame.Add(p.nStopLossQtd, p.dLimitStopLoss, p.dTriggerStopLoss, p.bQtdMaxVisivel, p.nPeggedConfig,
              p.dDiferential);
  }
  // Takes the alternatives of Params that have no overload of their own and writes nothing. As a
  // template it fits exactly, so it also wins over an overload for a base class: a new type
  // derived from, say, TWAPParameters sends no fields until it gets its own overload.
  template <class NotSent>
  void operator()(const NotSent&) const {}
};

// The ticker comes before the exchange code, and both go as the task holds them, without
// ToServerAsset. DecodeItemHedge reads them back without a conversion as well.
void AddHedge(TKrellFrame& frame, const THedgeParameters& h) {
  frame.Add(h.nCorretoraID, h.strAccountID, h.strSubAccountID, h.HedgeID.strTicker, h.HedgeID.nBolsa,
            h.bosSide, h.htHedgeType, h.nQuantity, h.dHedgeFactor, h.dRoundHedgePerc, h.hrtRatioType,
            h.dABRatio);
}

// The parameters of the strategy, then what the execution style adds, then dGhostPrice. With
// aesFixedPrice that makes parameters, validity and price; with aesBestOfferSniper parameters,
// price and price again; with other styles parameters and one price.
class TStrategy {
 public:
  explicit TStrategy(const TParticipativaRec& definition) : p(definition) {}
  void AddTo(TKrellFrame& frame) const {
    AddParameters(frame);
    if (p.aesStyle == TAlgoExecutionStyle::aesFixedPrice) frame.Add(p.btfValidity);
    if (p.aesStyle == TAlgoExecutionStyle::aesBestOfferSniper) frame.Add(p.dGhostPrice);
    frame.Add(p.dGhostPrice);  // in any case: twice for the style that uses it
  }

 private:
  void AddParameters(TKrellFrame& frame) const {
    using enum TParticipativaStrategy;
    // These strategies have no parameters to send, so what Params holds is not even looked at. The
    // last test goes by the order of the enum: each value that is added after psSwitch counts as
    // having none until this condition is changed.
    const bool hasNone = p.psStrategy == psBasket || p.psStrategy == psAuction || p.psStrategy == psPegged ||
                         p.psStrategy > psSwitch;
    if (hasNone) return;
    // Those of another strategy would mean something else to the server.
    if (p.Params.index() != static_cast<size_t>(p.psStrategy)) return frame.Refuse();
    // Reached only when the position of the alternative in Params equals the number of the
    // strategy. A strategy with value 3 needs the fourth alternative, so enum and variant have to
    // keep the same order when one of them grows.
    std::visit(TParameterWriter{frame}, p.Params);
  }

  const TParticipativaRec& p;
};
// The reference asset is there only when lprRules equals kReferenceAsset, and lprRules goes ahead
// of it so that the reader knows whether to expect it. The decoder makes the same test before it
// takes the asset.
struct TPriceRules {
  const TParticipativaRec& p;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(p.lprRules, p.dPriceOffset1, p.dPriceOffset2);
    if (p.lprRules == TParticipativaRec::kReferenceAsset) frame.Add(TServerAssetTickerFirst{p.RefAssetID});
    frame.Add(p.nMaxSpread, p.dStopPrice);
  }
};

void AddLeg(TKrellFrame& frame, const TSpreadAsset& leg) {
  frame.Add(TServerAsset{leg.AssetID}, leg.nTotalQuantity, leg.bosSide, leg.nMaxFishing, leg.nMinFishing,
            leg.nAssetConfig, leg.frRule);
}
void AddDistribution(TKrellFrame& frame, const TCashDistribution& cash) {
  frame.Add(cash.strTicker, cash.nNewQtd, cash.ccdDistType, cash.crType);
}
// Each group goes out only for the strategies that need it, so the length of this part follows
// from ssStrategy, which has been sent before. The tests are independent of each other, and a
// spread that passes more than one sends its groups in this order.
struct TSpreadStrategyFields {
  const TSpreadRec& s;
  void AddTo(TKrellFrame& frame) const {
    if (s.ssStrategy == TSpreadStrategy::ssRatioCasadoDolar) frame.Add(s.dCasado);
    if (s.ssStrategy == TSpreadStrategy::ssCashCarry) {
      frame.Add(s.nQtdInterventions, s.ccrTaxRate, s.dFixedRate, s.cccConfigs,
                TCounted<int32_t, TCashDistribution>{s.lstDistribution, AddDistribution}, s.dMaxFinAtContras);
    }
    if (s.IsCross()) {
      frame.Add(s.nBuyBroker, s.strBuyAccountID, s.strBuySubAccountID, s.nSellBroker, s.strSellAccountID,
                s.strSellSubAccountID);
    }
  }
};

// Custom tasks of other types end without these fields. A task that claims to be tptCorvath but
// carries no such record is refused, since the server would wait for fields that never come.
struct TCorvath {
  const TCustomRec& Custom;
  void AddTo(TKrellFrame& frame) const {
    if (Custom.tptType != TCustomType::tptCorvath) return;
    if (!Custom.Corvath) return frame.Refuse();
    const TCustomCorvathRec& c = *Custom.Corvath;
    frame.Add(TServerAsset{c.AssetID}, c.nQtd, c.bAllowReentry, c.dTargetMin, c.dTargetMax, c.nBookMinQtd,
              c.dMarketSharePerc, c.nBreakeven, c.nStopLoss, c.nSpreadLoss,
              Counted<uint8_t>(c.lstMarketMakers), c.bZeroPosition);
  }
};

// ---- New tasks

TKrellFrame BuildNewTaskParticipativaPacket(const TTaskRec& t) {
  // Dereferenced without a test: the task must hold a participation definition, so whoever posts
  // WM_VELLUND_NEW_PARTICIPATIVA has to fill that kind. The spread and custom builders rely on
  // their messages in the same way.
  const TParticipativaRec& p = *t.Participativa();
  // The order of the arguments is the layout of the frame. A field that moves or changes its type
  // shifts all that follow it, and the decoder of tasks is no guide to this order, as answers have
  // their own.
  return Request(t.nCorretoraID, t.nMessageID, 8, kVersion, TOpening{t}, TServerAsset{p.AssetID},
                 p.nTotalQuantity, p.dFinancial, p.nOrderQuantity, p.bosSide, p.dPrice, p.dWouldPrice,
                 p.nWouldQuantity, p.dWouldFinancial, p.nWouldQuantityAparente,
                 TCounted<int32_t, THedgeParameters>{p.lstHedge, AddHedge}, p.pcConfigs, p.dGapLimit,
                 p.nForceSeconds, p.dMarketShare, p.nFilter, p.dFilterPrice, p.psStrategy, p.aesStyle,
                 TStrategy{p}, TOperator{t}, p.nClosingAditional, p.bClosingRest, TPriceRules{p},
                 t.bSendFractionalOrder, t.nAutomaticCheckbox);
}

// The number of legs is one byte, so a spread with more than 255 legs is refused as a whole. The
// fields that depend on the strategy come late, after those of the operator.
TKrellFrame BuildNewVellundSpreadPacket(const TTaskRec& t) {
  const TSpreadRec& s = *t.Spread();
  return Request(t.nCorretoraID, t.nMessageID, 9, kVersion, TOpening{t},
                 TCounted<uint8_t, TSpreadAsset>{s.lstAssets, AddLeg}, s.ssStrategy, s.sTarget, s.nConfig,
                 s.nAttachedFishing, s.crRoutine, s.nAutomatic, TOperator{t}, TSpreadStrategyFields{s},
                 s.nCorrectionMargin, s.bManualQty, t.nAutomaticCheckbox);
}

// The type of the custom task stands directly behind the version, ahead of the account. Operator,
// desk and memo come between the name and bUseTradingHour, hence neither TOpening nor TOperator
// fits here.
TKrellFrame BuildNewTaskCustomPacket(const TTaskRec& t) {
  const TCustomRec& c = *t.Custom();
  return Request(t.nCorretoraID, t.nMessageID, 10, kCustomVersion, static_cast<int32_t>(c.tptType),
                 t.strAccountID, Low32(t.nWalletID), t.strSenha, t.strName, t.strOperatorID, t.strDeskID,
                 t.strMemoID, t.bUseTradingHour, t.tsSource, t.TradeStrategy, t.nTaskID,
                 Counted<uint8_t>(t.lstCareID), t.nKestroID, t.dtStart, t.dtEnd, t.bUseCrossMatch,
                 t.bStartPaused, TCorvath{c});
}

// One row per kind of new task, so that SendNewTask serves them all. The two names appear only in
// the log; Build and StrategyText both expect a task that holds the definition of their kind.
struct TNewTask {
  uint32_t nMessage;
  std::string_view strSender, strBuilder;
  TKrellFrame (*Build)(const TTaskRec& task);
  std::string (*StrategyText)(const TTaskRec& task);
};
// Lives as long as the program, which the handlers rely on: they keep references to these rows.
constexpr TNewTask kNewTasks[] = {
    {WM_VELLUND_NEW_PARTICIPATIVA, "NewVellundParticipativa", "BuildNewTaskParticipativaPacket",
     BuildNewTaskParticipativaPacket,
     [](const TTaskRec& t) { return ParticipationStrategyToStr(t.Participativa()->psStrategy); }},
    {WM_VELLUND_NEW_SPREAD, "NewVellundSpread", "BuildNewVellundSpreadPacket", BuildNewVellundSpreadPacket,
     [](const TTaskRec& t) { return SpreadStrategyToStr(t.Spread()->ssStrategy); }},
    {WM_VELLUND_NEW_CUSTOM, "NewVellundCustom", "BuildNewTaskCustomPacket", BuildNewTaskCustomPacket,
     [](const TTaskRec& t) { return t.Custom()->StrategyText(); }},
};

// Whoever sent a task hears what became of it, also when it could not leave.
void SendNewTask(TKrellClientProcessor& to, const TNewTask& kind, const TTaskRec& task) {
  // Starts out as a failure, so a path that changes nothing reports NotConnectedServer. The IDs
  // are copied from the task to let the receiver find the one that is meant.
  KrellVellundResultRec result{.nBrokerID = task.nCorretoraID,
                               .strAccountID = task.strAccountID,
                               .nMessageID = task.nMessageID,
                               .nKestroID = task.nKestroID,
                               .nTaskID = task.nTaskID,
                               .ResultCode = TOrderEventStatus::NotConnectedServer};
  const std::string where =
      RecordText("TKrellClientProcessor.", kind.strSender, " : Conta=", task.strAccountID);
  // Serves both ways of not leaving: the connection was not ready, or Send turned the frame down.
  // The reason is asked for at that moment and goes to the log and into the result alike.
  const auto refuse = [&] {
    result.strMessage = to.WhyNotReady();
    LogAlgoritmos(where + RecordText(" TaskID=", task.nTaskID, " AllSent=", result.strMessage));
  };
  // Asked before building, so no frame is made for a connection that cannot take it.
  if (to.CanSend()) {
    const TKrellFrame frame = kind.Build(task);
    // A frame without bytes could not be built from this task. It is not offered to Send and is
    // reported as Unknown, without a text, to keep it apart from trouble with the connection.
    if (frame.Bytes().empty()) {
      result.ResultCode = TOrderEventStatus::Unknown;
    } else if (!to.Send(frame)) {
      refuse();
    } else {
      LogAlgoritmos(RecordText("TVellundProtocolDecoder.", kind.strBuilder, " : BrokerID=", task.nCorretoraID,
                               " Conta=", task.strAccountID, " MessageID=", task.nMessageID,
                               " KestroID=", task.nKestroID, " TaskID=", task.nTaskID,
                               " Strategy=", kind.StrategyText(task),
                               task.Participativa() ? " Ticker=" : " Tickers=", task.TickersText(),
                               " TimeStamp=", HighResNowNs()));
      // Only after Send has accepted the frame; a task that was turned down must not be left
      // waiting for an answer.
      to.RegisterPendingMessage(task.nMessageID, task.nCorretoraID, task.strAccountID,
                                TMessageType::mtVellundTask);
      LogAlgoritmos(where + RecordText(" KestroID=", task.nKestroID, " AllSent=", to.HasSentAll()));
      // Says that the frame was handed over, not that the server accepted the task. Whether all
      // bytes have left is only logged and does not change the result.
      result.ResultCode = TOrderEventStatus::SentToKrellProxy;
      result.strMessage = TTranslator::Translate("KrellClientProcessorU", "OrderSentToKrellProxy");
    }
  } else {
    refuse();
  }
  // All paths meet here, so each task yields exactly one result. ToManager drops it when there is
  // no manager window.
  TVellundProtocolDecoder::ToManager(WM_VELLUND_TASK_MESSAGE_RETURN, std::move(result));
}

// ---- All others

// How the log tells of a request: as it was built, and as it was sent or not.
struct TLines {
  std::string strBuilt, strSent;
};

// Registers a request that needs no result for the manager. Callers name Record explicitly,
// because only then can their lambdas turn into the function pointers expected here; such lambdas
// must not capture. The pointers are copied into the handler, while the processor is kept by
// reference and has to outlive it.
template <class Record>
void OnRequest(TKrellClientProcessor& to, uint32_t message, TKrellFrame (*build)(const Record& r),
               TLines (*describe)(const Record& r)) {
  to.OnRequest<Record>(message, [&to, build, describe](const Record& request) {
    // Described before the connection is checked, because the line about a request that could not
    // leave needs the text too.
    const TLines lines = describe(request);
    const std::string sent = "TKrellClientProcessor." + lines.strSent + " AllSent=";
    if (!to.CanSend()) return LogAlgoritmos(sent + to.WhyNotReady());
    // Built only once the connection is ready. If Send turns the frame down, the handler ends
    // before both log lines, so these two always tell of a request that was accepted.
    if (!to.Send(build(request))) return;
    LogAlgoritmos(RecordText("TVellundProtocolDecoder.Build", lines.strBuilt, " TimeStamp=", HighResNowNs()));
    LogAlgoritmos(sent + RecordText(to.HasSentAll()));
  });
}

// Two codes for one message: with bAllTasks set, code 3 goes out with account and password only;
// otherwise code 2 adds the ID of the one task to cancel.
TKrellFrame BuildCancelVellundTaskPacket(const TaskChangeState& r) {
  return r.bAllTasks ? Request(r, 3, r.strAccount, r.strSenha)
                     : Request(r, 2, r.strAccount, r.strSenha, r.nTaskID);
}

// Both lines end in the same text. Record needs strOperatorID and nCareID, which the care action
// and the manual fill have.
template <class Record>
TLines CareLines(std::string_view strBuilt, std::string_view strSent, const Record& r) {
  const std::string text = RecordText(" : Operador=", r.strOperatorID, " CareID=", r.nCareID);
  return {std::string(strBuilt) + text, std::string(strSent) + text};
}

// Tells the caller whether the frame was accepted and logs only in that case. The code is a
// template argument and also picks the name in the log: 5 gives Task, any other value gives Care,
// so a third kind of history would need more than a new number.
template <uint8_t nCode>
bool SendHistoryRequest(TKrellClientProcessor& to, const TTaskHistoryRequest& r) {
  if (!to.Send(Request(r, nCode, r.strAccountID, r.dtBegin, r.dtEnd))) return false;
  LogAlgoritmos(RecordText("TVellundProtocolDecoder.Build", nCode == 5 ? "Task" : "Care",
                           "HistoryPacket  : BrokerID=", r.nBrokerID, " Conta=", r.strAccountID,
                           " MessageID=", r.nMessageID, " TimeStamp=", HighResNowNs()));
  return true;
}

}  // namespace

// Connects the messages of the program with the builders above. The handlers keep a reference to
// the processor, so it must stay where it is for as long as they can be called.
void AddVellundRequests(TKrellClientProcessor& to) {
  // The reference to the row outlives the loop because kNewTasks is static; a table local to this
  // function would leave the handlers with dangling rows.
  for (const TNewTask& kind : kNewTasks)
    to.OnRequest<TTaskRec>(kind.nMessage, [&](const TTaskRec& task) { SendNewTask(to, kind, task); });
  // Histories do not go through OnRequest: the two request objects of the processor get a function
  // for sending and learn from its result whether the request went out.
  to.m_TaskHistories.SetSend([&to](const auto& request) { return SendHistoryRequest<5>(to, request); });
  to.m_CareHistories.SetSend([&to](const auto& request) { return SendHistoryRequest<11>(to, request); });

  OnRequest<TaskChangeState>(to, WM_VELLUND_CANCEL_TASK, BuildCancelVellundTaskPacket, [](const auto& r) {
    return TLines{RecordText("CancelVellundTaskPacket : BrokerID=", r.nBrokerID, " Conta=", r.strAccount,
                             " MessageID=", r.nMessageID, " TaskID=", r.nTaskID),
                  RecordText("CancelVellundTask : Conta=", r.strAccount, " TaskID=", r.nTaskID)};
  });
  // The wanted status is the last field, so one code covers each change of status that is asked
  // for this way.
  OnRequest<TaskChangeState>(
      to, WM_VELLUND_PAUSE_TASK,
      [](const auto& r) { return Request(r, 4, r.strAccount, r.strSenha, r.nTaskID, r.tsStatus); },
      [](const auto& r) {
        return TLines{RecordText("PauseVellundTaskPacket  : BrokerID=", r.nBrokerID, " Conta=", r.strAccount,
                                 " MessageID=", r.nMessageID, " TaskID=", r.nTaskID),
                      RecordText("PlayPauseVellundTask : Conta=", r.strAccount, " TaskID=", r.nTaskID)};
      });
  OnRequest<TFixAttachmentParams>(
      to, WM_VELLUND_CORRECTION_ROUTINE,
      [](const auto& r) {
        return Request(r, 6, r.strAccount, r.strSenha, r.nTaskID, r.nBolsa, r.strTicker, r.crRoutine);
      },
      [](const auto& r) {
        return TLines{RecordText("FixAttachmentPacket  : Conta=", r.strAccount, " TaskID=", r.nTaskID,
                                 " AssetID=", r.strTicker, " CRoutine=", CorrectionRoutineToStr(r.crRoutine)),
                      RecordText("SendCorrectionRoutine : Conta=", r.strAccount)};
      });
  // The version comes last here and as 32 bits, unlike in the other requests that carry it.
  OnRequest<AlgoTaskEventRequestDesc>(
      to, WM_VELLUND_TASK_EVENT_REQUEST,
      [](const auto& r) {
        return Request(r, 7, r.strAccountID, r.nTaskID, r.nKestroID, static_cast<int32_t>(kVersion));
      },
      [](const auto& r) {
        const std::string ids = RecordText("TaskID=", r.nTaskID, " KestroID=", r.nKestroID);
        return TLines{RecordText("EventRequestPacket : Conta=", r.strAccountID, " ", ids),
                      "SendEventRequest : " + ids};
      });
  // The instruction goes as LongText, not as a plain string like the account, and bCancel travels
  // in the same frame instead of having its own code. The operator is named in the log but is not
  // sent.
  OnRequest<TCareRec>(
      to, WM_VELLUND_NEW_CARE,
      [](const auto& r) {
        return Request(r, 13, kVersion, r.nCareID, r.strSenderAccID, TServerAssetTickerFirst{r.AssetID},
                       r.bosSide, r.nQtd, r.dPrice, LongText{r.strInstruction}, r.bCancel);
      },
      [](const auto& r) {
        return TLines{RecordText("NewCarePacket : ContaSender=", r.strSenderAccID, " Operador=",
                                 r.strOperatorID, " CareID=", r.nCareID, " MessageID=", r.nMessageID),
                      RecordText("NewVellundCareOrder : Conta=", r.strSenderAccID, " MsgID=", r.nMessageID)};
      });
  // The text for a rejection is sent with each action, whatever catAction says, so the layout
  // stays the same.
  OnRequest<TCareActionRec>(
      to, WM_VELLUND_CARE_ACTION,
      [](const auto& r) {
        return Request(r, 12, kVersion, r.strOperatorID, r.nCareID, r.catAction, LongText{r.strRejectMsg});
      },
      [](const auto& r) { return CareLines("CareActionPacket", "NewVellundCareAction", r); });
  OnRequest<TCareManualFillRec>(
      to, WM_VELLUND_CARE_MANUALFILL,
      [](const auto& r) { return Request(r, 14, kVersion, r.strOperatorID, r.nCareID, r.nQtd, r.dPrice); },
      [](const auto& r) { return CareLines("CareManualFillPacket", "NewVellundCareManualFill", r); });
}

}  // namespace kestro
