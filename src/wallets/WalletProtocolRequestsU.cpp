// What wallet services and copy instances are asked for.
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"
#include "wallets/CopyPlanFields.h"
#include "wallets/WalletProtocolDecoderU.h"

namespace kestro {

// What became of a request, for the log and for whoever made it.
struct TSentRequest {
  // Held by reference and asked when a text is made, not when the frame was sent, so the log line
  // has to be made right after sending.
  const IKrellSession& Session;
  // What Send returned, or false when the session wasn't ready and Send wasn't called.
  bool bSent;
  // The default matters for a request refused before its frame was built: it counts as built, and
  // so is logged with the reason even under TUnbuilt::Silent.
  bool bBuilt = true;  // else a text is too long for its frame

  // The state of the session as a whole, whatever became of this request.
  std::string Flag() const { return RecordText(Session.HasSentAll()); }
  // Empty for a frame that couldn't be built, since the session isn't to blame for that.
  std::string WhyNot() const { return bSent || !bBuilt ? std::string() : Session.WhyNotReady(); }
  // What follows " AllSent=" in the log is therefore a flag after success and the session's reason
  // after a refusal.
  std::string AllSent() const { return bSent ? Flag() : WhyNot(); }
  std::string Text() const {
    return bSent ? TTranslator::Translate("KrellClientProcessorU", "OrderSentToKrellProxy") : WhyNot();
  }
};

namespace {

using krell::ExchangeOrBlank;
using krell::LongText;
using krell::Low32;

// A plain function pointer, so the lambdas passed for it can't capture anything. Callers that pass
// lambdas must name Record, because it can't be deduced from a lambda.
template <class Record>
using TSentLine = std::string (*)(const Record& request, const TSentRequest& sent);

// Requests sent by the decoder are logged under the processor's name as well, so look for both
// prefixes when following one request.
void LogSent(const std::string& line) { LogRoteamento("TKrellClientProcessor." + line); }

// An empty frame is how a text that is too long shows. The braces are evaluated from left to
// right, so Send has run before the bytes are looked at.
TSentRequest SendFrame(IKrellSession& session, const TKrellFrame& frame) {
  return {session, session.Send(frame), !frame.Bytes().empty()};
}

// Registers a wallet request that logs up to two lines: its content once it has been sent, and the
// outcome. With Silent, a frame that couldn't be built leaves no line at all.
template <class Record>
void OnWalletRequest(TKrellClientProcessor& to, uint32_t message, TKrellFrame (*build)(const Record& request),
                     void (*log)(const Record& request), TSentLine<Record> line,
                     TUnbuilt unbuilt = TUnbuilt::Logged) {
  // The processor is captured by reference, which holds because the handler is registered with
  // that same processor. The function pointers are copied.
  to.OnRequest<Record>(message, [&to, build, log, line, unbuilt](const Record& request) {
    // The frame isn't built unless the session can send. Otherwise bSent is false and bBuilt keeps
    // its default of true, so the line below gives the session's reason.
    const TSentRequest sent = to.CanSend() ? SendFrame(to, build(request)) : TSentRequest{to, false};
    if (sent.bSent) log(request);
    if (sent.bBuilt || unbuilt == TUnbuilt::Logged) LogSent(line(request, sent));
  });
}

// ---- Wallets

template <class Record, class... Fields>
TKrellFrame WalletRequest(const Record& request, uint8_t nCode, const Fields&... fields) {
  constexpr uint8_t kWalletRequest = 18;
  // The broker id is cut to 16 bits, the width in which ProcessWalletMessage reads it back, so ids
  // must not exceed 65535. The message number goes in twice, before and after the code.
  return TKrellFrame(kWalletRequest, static_cast<uint16_t>(IdValue(request.nBrokerID)), request.nMessageID,
                     nCode, request.nMessageID, fields...);
}

// The asset, chart period and name of a wallet's strategy, behind their length.
template <class Record>
struct TStrategyBlock {
  // A reference to the caller's record: build the block within the call that writes the frame and
  // don't keep it.
  const Record& Wallet;

  void AddTo(TKrellFrame& frame) const {
    const std::string& ticker = Wallet.AssetID.strTicker;
    // Must change along with the fields written below, since it stands for the part of the length
    // that doesn't depend on the two texts. A ticker of 5 bytes and a name of 6 give 9 + 5 + 6 =
    // 20.
    constexpr size_t kFixed = 9;
    // The texts are measured after conversion to ANSI, because a letter with an accent may take a
    // different number of bytes there than in the string itself.
    frame.Add(static_cast<int32_t>(kFixed + AnsiFromText(ticker).size() +
                                   AnsiFromText(Wallet.strStrategyName).size()),
              Wallet.AssetID.nBolsa, ticker, Wallet.itInterval, Wallet.nOffset,
              LongText{Wallet.strStrategyName});
  }
};

// Leaves out the strategy's name, which the callers append themselves.
template <class Record>
std::string StrategyText(const Record& wallet) {
  return RecordText(" Bolsa=", wallet.AssetID.nBolsa, " Ticker=", wallet.AssetID.strTicker,
                    " Interval=", DataSerieLevelToDisplayString(TDataSerieLevel{wallet.itInterval}),
                    " Offset=", wallet.nOffset);
}

// Whoever makes a wallet hears at once whether the request has left.
WalletResultRec SendNewWallet(TKrellClientProcessor& to, const TNewWallet& r) {
  // Unknown is what the caller gets if the frame can't be built; the other outcomes overwrite it
  // further down.
  WalletResultRec result{
      .nMessageID = r.nMessageID, .nWalletID = r.nWalletID, .ResultCode = TOrderEventStatus::Unknown};
  // Built before the session is asked, unlike in OnWalletRequest, so a text that is too long gives
  // Unknown even without a connection.
  const TKrellFrame frame =
      WalletRequest(r, 2, r.strWalletName, r.nBrokerID, r.nWalletID, r.strAccountID,
                    LongText{r.strSubAccountID}, r.wtWallet, r.bDelete, TStrategyBlock{r});
  // Leaves before anything is logged. It also lets sent below keep bBuilt at true.
  if (frame.Bytes().empty()) return result;
  const TSentRequest sent{to, to.CanSend() && to.Send(frame)};
  if (sent.bSent) {
    LogRoteamento(RecordText("TWalletProtocolDecoder.BuildBrokerNewWalletPacket : nMessageID=", r.nMessageID,
                             " strWalletName=", r.strWalletName, " nWalletID=", r.nWalletID,
                             " WalletType=", WalletTypeToString(r.wtWallet), " strAccountID=", r.strAccountID,
                             " nBrokerID=", r.nBrokerID, " strSubAccountID=", r.strSubAccountID,
                             StrategyText(r), " StrategyName", r.strStrategyName));
  }
  LogSent(RecordText("SendNewWallet : strWalletName=", r.strWalletName, " nWalletID=", r.nWalletID,
                     " AllSent=", sent.AllSent()));
  // NotConnectedServer covers both a session that wasn't ready and a Send that returned false.
  result.ResultCode = sent.bSent ? TOrderEventStatus::SentToKrell : TOrderEventStatus::NotConnectedServer;
  // The translated confirmation, or the session's reason for not sending.
  result.strMessage = sent.Text();
  return result;
}

// Registers the wallet requests that nobody gets an immediate answer to. Making a wallet is
// registered in AddRequests, because its result is posted back to the wallet manager.
void AddWalletRequests(TKrellClientProcessor& to) {
  OnWalletRequest<TWalletStatusChange>(
      to, WM_WALLET_CHANGE_STATUS,
      [](const auto& r) {
        return WalletRequest(r, 3, r.nBrokerID, r.nWalletID, r.strAccountID, LongText{r.strSubAccountID},
                             r.wsStatus, r.wtWallet, TStrategyBlock{r});
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TWalletProtocolDecoder.BuildBrokerChangeWalletStatus : nMessageID=", r.nMessageID,
            " nWalletID=", r.nWalletID, " nBrokerID=", r.nBrokerID, " strAccountID=", r.strAccountID,
            " strSubAccountID=", r.strSubAccountID, " WalletStatus=", WalletStatusToString(r.wsStatus),
            StrategyText(r), " StrategyName=", r.strStrategyName));
      },
      [](const auto& r, const TSentRequest& sent) {
        return RecordText("SendChangeWalletStatus : nWalletID=", r.nWalletID, " AllSent=", sent.AllSent());
      },
      TUnbuilt::Silent);
  OnWalletRequest<TransferWalletAssetRec>(
      to, WM_WALLET_TRANSFER_ASSET,
      [](const auto& r) {
        // The asset is converted for the server here and again in the log line, so that the log
        // shows what was really sent.
        const TAssetIdentifier asset = ToServerAsset(r.AssetID);
        return BrokerRequest(r, 51, r.strAccountID, r.strSenha, asset.strTicker,
                             ExchangeOrBlank(asset.nBolsa), r.dPrice, r.nQtd, r.Side,
                             LongText{r.strSubAccountID}, r.nKestroID, Low32(r.nWalletSenderID),
                             Low32(r.nWalletReceiverID));
      },
      [](const auto& r) {
        // strSenha goes into the frame but is deliberately absent from this line; keep it out when
        // adding fields.
        LogRoteamento(RecordText(
            "TWalletProtocolDecoder.BuildWalletTransferPacket : nWalletSenderID=", r.nWalletSenderID,
            " nWalletReceiverID=", r.nWalletReceiverID, " Asset=", ToServerAsset(r.AssetID).ToString(),
            " nQtd=", r.nQtd, " dPrice=", r.dPrice, " MessageID=", r.nMessageID, " KestroId=", r.nKestroID));
      },
      [](const auto& r, const TSentRequest& sent) {
        return RecordText("TransferWalletAsset : nWalletSenderID=", r.nWalletSenderID,
                          " nWalletReceiverID=", r.nWalletReceiverID, " strText=", sent.Text());
      });
  // Shares its record type with the subscription below but sends other fields of it: the start and
  // end of a period. OnPlainRequest gets no function for an outcome line, so these two differ in
  // the log from the requests above.
  to.OnPlainRequest<RequestPerformance>(
      WM_WALLET_PERFORMANCE_REQUEST,
      [](const auto& r) {
        return WalletRequest(r, 1, std::to_string(r.nUserID), Low32(r.nWalletID), r.dtStart, r.dtEnd);
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TWalletProtocolDecoder.BuildBrokerRequestHistoryOperationsPacket : BrokerID=", r.nBrokerID,
            " WalletID=", r.nWalletID));
      });
  to.OnPlainRequest<RequestPerformance>(
      WM_WALLET_PERFORMANCE_SUBSCRIBE,
      [](const auto& r) {
        constexpr uint8_t kAll = 1;
        // bSubscribe travels in the frame, so the same message both starts and ends a
        // subscription. The log line below reads the same in either case.
        return WalletRequest(r, 10, std::to_string(r.nUserID), Low32(r.nWalletID), r.bSubscribe, r.nIDLast,
                             kAll);
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TWalletProtocolDecoder.BuildBrokerSubscribeTodayOperationsPacket : BrokerID=", r.nBrokerID,
            " WalletID=", r.nWalletID));
      });
}

// ---- Copy trading. The records name their instance and message in two ways.

template <class Record>
int64_t InstanceOf(const Record& request) {
  // Chosen while compiling, by whether the record has the field. A record with neither name
  // doesn't compile.
  if constexpr (requires { request.nInstanceID; })
    return request.nInstanceID;
  else
    return request.InstanceID;
}
template <class Record>
int64_t MessageOf(const Record& request) {
  // nMessageID is an id type and has to be unwrapped, while MessageID is already a plain number.
  if constexpr (requires { request.nMessageID; })
    return IdValue(request.nMessageID);
  else
    return request.MessageID;
}
// The counterpart of MessageOf. It changes the record, so OnCopyRequest works on its own copy.
template <class Record>
void SetMessage(Record& request, int64_t nMessageID) {
  if constexpr (requires { request.nMessageID; })
    request.nMessageID = TMessageID{nMessageID};
  else
    request.MessageID = nMessageID;
}

template <class Record, class... Fields>
TKrellFrame CopyRequest(const Record& request, uint8_t nCode, const Fields&... fields) {
  constexpr uint8_t kCopyRequest = 19, kFirstAboutPlans = 8;
  // The comparison becomes 1 or 0: code 7 is sent with version 1, code 8 with version 0. A new
  // code gets its version from which side of 8 it falls on.
  const uint8_t version = nCode < kFirstAboutPlans;
  // The instance id goes in with its full 64 bits, as ProcessCopyTradeMessage reads it. As in
  // wallet requests, the message number stands on both sides of the code.
  return TKrellFrame(kCopyRequest, InstanceOf(request), MessageOf(request), nCode, MessageOf(request),
                     version, fields...);
}

struct TAssetList {
  const TAssetsPerClass& dctAssets;

  void AddTo(TKrellFrame& frame) const {
    // The classes are flattened into one list whose total goes first. Classes with 3 and 2 assets
    // give a count of 5 and then five entries; an empty class adds nothing, and no assets give
    // just 0.
    size_t count = 0;
    for (const auto& [type, assets] : dctAssets) count += assets.size();
    frame.Add(static_cast<int32_t>(count));
    for (const auto& [type, assets] : dctAssets) {
      // The class is repeated with every asset, since the flat list has no other trace of it.
      for (const TradedAssetRec& asset : assets) frame.Add(asset.strTicker, asset.nBolsa, type);
    }
  }
};
struct TBrokerList {
  const std::vector<TBrokerID>& lstBrokers;

  void AddTo(TKrellFrame& frame) const {
    // The count lets the reader find what follows the list; an empty list is a lone 0.
    frame.Add(static_cast<int32_t>(lstBrokers.size()));
    for (const TBrokerID broker : lstBrokers) frame.Add(broker);
  }
};
struct TPlanSettings {
  const TCopySubAccountPlanDescription& Plan;

  void AddTo(TKrellFrame& frame) const {
    // Which settings go out, and in what order, is decided by WithPlanSettings, so a change there
    // changes this frame too.
    WithPlanSettings(Plan, [&](const auto&... setting) { frame.Add(setting...); });
  }
};

// Serves both new and edited follows, which bCreate tells apart. The order of the arguments is the
// layout of the frame, and many neighbours are numbers of like type, so two that were swapped
// would still compile.
TKrellFrame FollowPacket(const FollowStrategyRequestRec& r) {
  return CopyRequest(r, 1, r.bCreate, r.nFollowBrokerID, r.strFollowAccountID, r.strFollowSubAccountID,
                     r.nFollowWalletID, r.nSignalBrokerID, r.nSignalUserID, r.nSignalWalletID,
                     r.bCopyWhenFollow, r.bFollowInverted, r.cosEntryStrategy, r.dEntrySpread,
                     r.nEntrySpreadTimer, r.cosOutStrategy, r.dOutSpread, r.nOutSpreadTimer, r.pcCurrency,
                     r.dDailyLossLimit, r.dMonthlyLossLimit, r.dDailyGainLimit, r.dDailyDrawdown,
                     r.dMonthlyDrawdown, r.dFinancialTotal, r.dMarginFutures, r.dMarginSpot, r.dOptionsLimit,
                     r.dtStartOperation, r.dtEndOperation, r.dMultiplier, r.bAllowSpot, r.bAllowFuture,
                     r.bAllowOptions, r.bAllowOptionSell);
}
std::string FollowSentLine(const FollowStrategyRequestRec& r, const TSentRequest& sent) {
  return RecordText("NewFollow : nSignalUserID=", r.nSignalUserID, " nSignalWalletID=", r.nSignalWalletID,
                    " nSignalBrokerID=", r.nSignalBrokerID, " nFollowWalletID=", r.nFollowWalletID,
                    " nFollowBrokerID=", r.nFollowBrokerID, " strText=", sent.Text(),
                    " strFollowAccountID=", r.strFollowAccountID);
}
std::string FollowText(const FollowStrategyRequestRec& r) {
  return "BuildCopyTradeFollowPacket : " + r.ToString();
}

TKrellFrame SignalWalletPacket(const TStrategyAdminConfig& r) {
  // bDayTradeStrat comes last, behind two lists of varying length. It can be found because each
  // list starts with its count.
  return CopyRequest(r, 3, r.bCreate, r.nBrokerID, r.strAccountID, r.strSubAccountID, r.nWalletID,
                     LongText{r.strStrategyName}, r.wtWallet, LongText{r.strStrategyDescription}, r.bVisible,
                     r.bEnabled, r.nChatID, r.dFollowCost, r.nMaxFollowers, r.dtStartOperation,
                     r.dtEndOperation, r.dRecommendedFinancial, r.dRecommendedMin, r.bAllowSpot,
                     r.bAllowFuture, r.bAllowOptions, r.bAllowOptionSell, r.dMarginTotal, r.dMarginFutures,
                     r.dMarginSpot, r.dMarginOptions, TAssetList{r.dctAssets},
                     TBrokerList{r.lstAllowedBrokers}, r.bDayTradeStrat);
}
std::string SignalWalletText(const TStrategyAdminConfig& r) {
  // Writes true as -1 and false as 0 for the four bAllow flags; the other flags are left to
  // RecordText.
  const auto flag = [](bool value) { return value ? -1 : 0; };
  std::string text = RecordText(
      "BuildCopyTradeCreateEditSignalWalletPacket :  bCreate=", r.bCreate, " nMessageID=", r.nMessageID,
      " nWalletID=", r.nWalletID, " nInstanceID=", r.nInstanceID, " strStrategyName=", r.strStrategyName,
      " strStrategyDescription=", r.strStrategyDescription, " WalletType=", WalletTypeToString(r.wtWallet),
      " strAccountID=", r.strAccountID, " nBrokerID=", r.nBrokerID, " strSubAccountID=", r.strSubAccountID,
      " dFollowCost=", r.dFollowCost, " nMaxFollowers=", r.nMaxFollowers,
      " dtStartOperation=", DateToLogString(r.dtStartOperation),
      " dtEndOperation=", DateToLogString(r.dtEndOperation),
      " dRecommendedFinancial=", r.dRecommendedFinancial, " dRecommendedMin=", r.dRecommendedMin,
      " bAllowSpot=", flag(r.bAllowSpot), " bAllowFuture=", flag(r.bAllowFuture),
      " bAllowOptions=", flag(r.bAllowOptions), " bAllowOptionSell=", flag(r.bAllowOptionSell),
      " dMarginTotal=", r.dMarginTotal, " dMarginFutures=", r.dMarginFutures, " dMarginSpot=", r.dMarginSpot,
      " dMarginOptions=", r.dMarginOptions, " nChatID=", r.nChatID, " bVisible=", r.bVisible,
      " bEnabled=", r.bEnabled, " bDayTradeStrat=", r.bDayTradeStrat);
  // Just the tickers, without class or exchange: two assets give something like "|ABCD3|WXYZ4" at
  // the end of the line, and none give nothing.
  for (const auto& [type, assets] : r.dctAssets) {
    for (const TradedAssetRec& asset : assets) text += "|" + asset.strTicker;
  }
  return text;
}

// Unlike AllSent(), this writes the session's flag even when the request wasn't sent and puts the
// reason in a field of its own, which is empty after success.
template <class Record>
std::string SubAccountSentLine(std::string_view operation, const Record& r, const TSentRequest& sent) {
  return RecordText(operation, "  CopySubAccount=", r.ToString(), " AllSent=", sent.Flag(),
                    " Text=", sent.WhyNot());
}

// What the answer to a request is completed with; most need nothing.
struct TNothing {};
// The fallback for any record without an overload of its own; the plain functions below win over
// this template for their types. A request whose answer needs completing gets an overload here,
// and its result type must be in TPendingCopyRequest.
template <class Record>
TNothing CompletionOf(const Record&) {
  return {};
}
// Keeps the strategy's side, the signal user and wallet, and not the wallet that follows it.
FavoriteStrat CompletionOf(const FollowStrategyRequestRec& r) {
  return {.nInstanceID = r.nInstanceID, .nUserID = r.nSignalUserID, .nWalletID = r.nSignalWalletID};
}
// Starts empty because the days of the chart are added as they arrive.
ChartInfoResultRec CompletionOf(const ChartInfoRequestRec&) { return {}; }
// Both sides and the plan are kept, as the answer brings back just the number. Create and
// CopyWhenFollow aren't needed for the result.
TCopySubAccountResult CompletionOf(const TCopySubAccountRequest& r) {
  return {.PlanID = r.PlanID,
          .FollowerBrokerID = r.FollowerBrokerID,
          .FollowerAccountID = r.FollowerAccountID,
          .FollowerSubAccountID = r.FollowerSubAccountID,
          .SignalBrokerID = r.SignalBrokerID,
          .SignalAccountID = r.SignalAccountID,
          .SignalSubAccountID = r.SignalSubAccountID};
}

}  // namespace

// Copy instances know requests by numbers of this connection, whatever number the caller gave.
template <class Record>
void TWalletProtocolDecoder::OnCopyRequest(
    TKrellClientProcessor& processor, uint32_t nMessage, TKrellFrame (*build)(const Record& request),
    std::string (*describe)(const Record& request),
    std::string (*line)(const Record& request, const TSentRequest& sent), TUnbuilt unbuilt) {
  // The record is taken by value because its message number is replaced below. The handler keeps
  // this, so the decoder must outlive it.
  processor.OnRequest<Record>(nMessage, [this, build, describe, line, unbuilt](Record request) {
    // Uses up no number, and logs the request even under TUnbuilt::Silent. The caller's own
    // message number is still in the record here.
    if (!m_Session.CanSend()) return LogSent(line(request, {m_Session, false}));
    // Must precede build, which writes the number into the frame, and describe, which logs it. The
    // first request gets 1. A number whose frame fails is skipped, not used again, so it can't
    // meet a completion that is still waiting.
    SetMessage(request, ++m_nLastCopyMessageID);
    const TSentRequest sent = SendFrame(m_Session, build(request));
    // A completion is stored just for a request that has left; any other would wait for an answer
    // that can't come.
    if (sent.bSent) {
      auto completion = CompletionOf(request);
      // TNothing isn't among the types of the variant, so the branch has to vanish while
      // compiling. The key is new each time because the counter only rises, so emplace doesn't
      // meet an older entry.
      if constexpr (!std::is_same_v<decltype(completion), TNothing>)
        m_dctPendingMessages.emplace(TMessageID{m_nLastCopyMessageID}, std::move(completion));
      LogRoteamento("TWalletProtocolDecoder." + describe(request));
    }
    // Sent requests and refused ones are both logged; what Silent holds back is a frame that
    // couldn't be built.
    if (sent.bBuilt || unbuilt == TUnbuilt::Logged) LogSent(line(request, sent));
  });
}

// Called once by AddTo, before the processor takes over the decoder. Most copy requests go through
// OnCopyRequest and differ in their code, fields and log texts.
void TWalletProtocolDecoder::AddRequests(TKrellClientProcessor& to) {
  AddWalletRequests(to);
  to.OnRequest<TNewWallet>(WM_WALLET_NEW_WALLET, [&to](const TNewWallet& wallet) {
    // Posted whatever the outcome, so the wallet manager hears of a frame that couldn't be built
    // too, with the code Unknown.
    PostToWallets(WM_WALLET_MESSAGE_RETURN, SendNewWallet(to, wallet));
  });
  // Record is deduced from the plain functions here; the calls below that pass lambdas have to
  // name it.
  OnCopyRequest(to, WM_WALLET_STRATEGY_FOLLOW, FollowPacket, FollowText, FollowSentLine);
  OnCopyRequest(to, WM_WALLET_STRATEGY_FOLLOW_EDIT, FollowPacket, FollowText, FollowSentLine);
  OnCopyRequest<TStrategyAdminConfig>(
      to, WM_WALLET_NEW_CONFIG_SIGNAL, SignalWalletPacket, SignalWalletText,
      [](const auto& r, const TSentRequest& sent) {
        return RecordText("SendStrategyAdminConfig : nWalletID=", r.nWalletID, " AllSent=", sent.AllSent());
      },
      TUnbuilt::Silent);
  OnCopyRequest<CopyTradeActionRec>(
      to, WM_WALLET_STRATEGY_ACTION,
      [](const auto& r) {
        // The wallet comes before its broker here, while the details and chart requests put the
        // broker first.
        return CopyRequest(r, 2, r.nWalletID, r.nBrokerID, r.strAccountID, r.strSubAccountID, r.nUserID,
                           r.caAction, r.AssetId.strTicker, r.AssetId.nBolsa);
      },
      [](const auto& r) {
        return RecordText("BuildCopyTradeActionPacket :  nMessageID=", r.nMessageID, " nUserID=", r.nUserID,
                          " nBrokerID=", r.nBrokerID, " nWalletID=", r.nWalletID,
                          " caAction=", CopyActionToString(r.caAction));
      },
      [](const auto& r, const TSentRequest& sent) {
        // AllSent() gives either a flag or a reason, so the label in front of it changes to match.
        return RecordText("SendCopyTradeAction : nWalletID=", r.nWalletID, " nUserID=", r.nUserID,
                          " nBrokerID=", r.nBrokerID, " caAction=", CopyActionToString(r.caAction),
                          sent.bSent ? " AllSent=" : " Message=", sent.AllSent());
      },
      TUnbuilt::Silent);
  OnCopyRequest<StrategyInfoRequestRec>(
      to, WM_WALLET_STRATEGY_DETAILS,
      [](const auto& r) {
        return CopyRequest(r, 4, r.nBrokerID, r.nWalletID, r.nUserID, r.strAccount, r.strSubAccount);
      },
      [](const auto& r) {
        return RecordText("BuildCopyTradeDetailsRequest :  nMessageID=", r.nMessageID,
                          " nWalletID=", r.nWalletID, " nBrokerID=", r.nBrokerID,
                          " strAccount=", r.strAccount, " strSubAccount=", r.strSubAccount,
                          " nUserID=", r.nUserID);
      },
      [](const auto& r, const TSentRequest& sent) {
        return RecordText("RequestStrategyInfo : nWalletID=", r.nWalletID, " strText=", sent.Text());
      });
  OnCopyRequest<ChartInfoRequestRec>(
      to, WM_WALLET_STRATEGY_CHARTINFO,
      [](const auto& r) {
        // Begins with the same fields as the details request and adds the first day and the number
        // of days. The answer is gathered in the empty ChartInfoResultRec that CompletionOf
        // supplies.
        return CopyRequest(r, 5, r.nBrokerID, r.nWalletID, r.nUserID, r.strAccount, r.strSubAccount,
                           r.dtStart, r.nDays);
      },
      [](const auto& r) {
        return RecordText("BuildCopyTradeChartHistoryPacket :  nMessageID=", r.nMessageID,
                          " nUserID=", r.nUserID, " nWalletID=", r.nWalletID, " nBrokerID=", r.nBrokerID,
                          " strAccount=", r.strAccount, " strSubAccount=", r.strSubAccount,
                          " dtStart=", DateToLogString(r.dtStart), " nDays=", r.nDays);
      },
      [](const auto& r, const TSentRequest& sent) {
        return RecordText("RequestStrategyChartInfo : nWalletID=", r.nWalletID, " strText=", sent.Text());
      });

  // Between sub-accounts
  OnCopyRequest<TCopySubAccountRequest>(
      to, WM_COPY_SUBACCOUNT_FOLLOW_REQUEST,
      [](const auto& r) {
        // Code 7 is below the first code about plans, so this still goes out with version 1,
        // although it names a plan.
        return CopyRequest(r, 7, r.Create, r.FollowerBrokerID, r.FollowerAccountID, r.FollowerSubAccountID,
                           r.SignalBrokerID, r.SignalAccountID, r.SignalSubAccountID, r.CopyWhenFollow,
                           r.PlanID);
      },
      [](const auto& r) { return "BuildCopySubAccountRequest :" + r.ToString(); },
      [](const auto& r, const TSentRequest& sent) {
        return SubAccountSentLine("SendCopySubAccountRequest", r, sent);
      });
  // The first of the codes sent with version 0. The plan's id and name come first, then the
  // settings in the order of WithPlanSettings.
  OnCopyRequest<TCopySubAccountPlanDescription>(
      to, WM_COPY_SUBACCOUNT_PLAN_CREATE_REQUEST,
      [](const auto& r) { return CopyRequest(r, 8, r.ID, LongText{r.Name}, TPlanSettings{r}); },
      [](const auto& r) { return "BuildCopySubAccountPlanCreateRequest :" + r.ToString(); },
      [](const auto& r, const TSentRequest& sent) {
        return SubAccountSentLine("SendCopySubAccountPlanCreateRequest", r, sent);
      });
  // Deleting a plan and asking about one share a record and send just its id, so the codes 9 and
  // 10 are all that tells the two frames apart.
  OnCopyRequest<TCopySubAccountPlanActionRequest>(
      to, WM_COPY_SUBACCOUNT_PLAN_DELETE_REQUEST, [](const auto& r) { return CopyRequest(r, 9, r.PlanID); },
      [](const auto& r) { return "BuildCopySubAccountPlanDeleteRequest :" + r.ToString(); },
      [](const auto& r, const TSentRequest& sent) {
        return SubAccountSentLine("SendCopySubAccountPlanDeleteRequest", r, sent);
      });
  OnCopyRequest<TCopySubAccountPlanActionRequest>(
      to, WM_COPY_SUBACCOUNT_PLAN_INFO_REQUEST, [](const auto& r) { return CopyRequest(r, 10, r.PlanID); },
      [](const auto& r) { return "BuildCopySubAccountPlanInfoRequest :" + r.ToString(); },
      [](const auto& r, const TSentRequest& sent) {
        // Gives the outcome of sending and no more; the plan itself comes later in frames of the
        // copy-trading service.
        return SubAccountSentLine("SendCopySubAccountPlanInfoRequest", r, sent);
      });
}

}  // namespace kestro
