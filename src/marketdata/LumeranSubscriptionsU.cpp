// What is subscribed on a market-data connection.
#include <algorithm>
#include <iterator>
#include <utility>

#include "api/ConnectorSenderU.h"
#include "calc/IDataManager.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "marketdata/LumeranClientProcessorU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"

namespace kestro {
namespace {

// Both names of an asset that has two.
std::string GivenText(const TAssetIdentifier& asset, const TAssetIdentifier& serverID) {
  // An asset whose two identifiers are equal is printed once; otherwise the server's name follows
  // in brackets, as in A(B).
  return asset == serverID ? asset.ToString() : asset.ToString() + "(" + serverID.ToString() + ")";
}

// Takes the server's name of the asset. Without a manager there are no rules to apply and the
// answer is true. False is not a refusal: the asset is not marked as refused, and a series already
// on the register stays there as an open wish.
bool MaySubscribe(const TAssetIdentifier& serverID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return !lumeran || lumeran->CanSubscribeByRules(serverID);
}

std::string IVRankText(const TIVRankRequest& request) {
  const std::string text = "IVRankType=" + IVRankSubscribeTypeToString(request.stType);
  return request.stType == TIVRankSubscribeType::stMaturity
             ? text + " Maturity=" + DateToLogString(request.dtMaturity)
             : text;
}

// Series of these levels are turned away in SubscribeDataSerie before they reach the sender, so
// they get no register entry either.
bool HasSubscription(const TDataSerieIdentifier& serie) {
  return serie.Level != TDataSerieLevel::Volume && serie.Level != TDataSerieLevel::BookMap &&
         serie.Level != kNoSerieLevel;
}

}  // namespace

// Registers

TTickerRegister* TLumeranClientProcessor::FindRegister(const TAssetIdentifier& serverID) {
  // The registers are keyed by the server's identifier, so a caller holding the client's name has
  // to translate it with ToServerAsset first. Null means that nothing is registered under that
  // name.
  return m_dctSubcridedAssets.Find(serverID);
}

// Creates the register on first use, even when the asset is refused or the line is down, because
// the wish has to be kept somewhere until it can be sent.
TTickerRegister& TLumeranClientProcessor::GetAssetRegister(const TAssetIdentifier& serverID) {
  if (TTickerRegister* const known = FindRegister(serverID)) return *known;
  Log("TLumeranClientProcessor.GetAssetRegister: " + serverID.ToString() +
      " AssetValid=" + BoolToText(!IsRefused(FromServerAsset(serverID))));
  // Runs once in the life of a register, since a known one has returned above. Its counterpart is
  // the call with false in DropAssetRegister; the two have to stay paired.
  SeriesWanted(serverID, true);
  return m_dctSubcridedAssets.Add(serverID, TTickerRegister(serverID));
}

// Expects the client's identifier, unlike FindRegister and MaySubscribe. A caller that only has
// the server's name converts it with FromServerAsset. Without a manager no asset counts as
// refused.
bool TLumeranClientProcessor::IsRefused(const TAssetIdentifier& AssetID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return lumeran && !lumeran->IsAssetValid(AssetID);
}

// Called after each kind of unsubscribing that may have taken the last wish. The register may be
// gone afterwards, so a pointer obtained from FindRegister must not be used after this call.
void TLumeranClientProcessor::DropAssetRegister(const TAssetIdentifier& serverID) {
  const TTickerRegister* const asset = FindRegister(serverID);
  if (!asset || asset->HasWishes()) return;
  SeriesWanted(serverID, false);
  m_dctSubcridedAssets.Remove(serverID);
}

// Turns everything that was live into open wishes when the line is lost, so that SubscribeAll can
// ask for it again. The states are read before MarkUnsubscribed runs, while they still describe
// the lost line.
void TLumeranClientProcessor::MarkAllUnsubscribed() {
  IDataManager* const dataManager = g_DataManager;
  for (TTickerRegister& asset : m_dctSubcridedAssets.Values()) {
    if (dataManager && asset.m_ssTinyBookState == TSubscriptionState::ssSubscribed)
      dataManager->Add(
          TinyBookAggregatedData{.AssetID = FromServerAsset(asset.m_AssetID), .bLineLost = true});
    asset.m_bIncomplete = false;
    // Once set, the flag stays set: if a series was live at the first loss and none at the second,
    // it is still true. PartRefused relies on it to treat a subscription limit as passing for an
    // asset that was served before.
    asset.m_bWasHeld |=
        std::ranges::any_of(asset.m_dctDataSeries, [](const auto& serie) { return serie.second; });
    asset.MarkUnsubscribed();
  }
  // AskForRefusedAssets doubles the pause at each round, so a new line has to start again from the
  // short one.
  m_tmrRefusedAssets.SetEnabled(false);
  m_tmrRefusedAssets.SetInterval(kFirstRefusedPause);
}

void TLumeranClientProcessor::SubscribeAll() {
  // The search is repeated from a copy, so the argument stays intact even if the request stores
  // itself in the same member.
  if (!m_strLastSearchWord.empty()) RequestTickerList(TReqTickerMsgRec(m_LastRquestTickerList));
  // The wishes are gathered first and sent after the loop, because Subscribe goes through methods
  // that write to these same registers while they would still be iterated.
  std::vector<TSubscribeActionRec> wishes;
  for (const auto& [id, asset] : m_dctSubcridedAssets) {
    if (IsRefused(FromServerAsset(id))) {
      Log("TLumeranManager.GetSubscribeAllList: [InvalidAsset] | " + id.ToString());
      continue;
    }
    if (!MaySubscribe(id)) continue;
    // This only logs. An asset without series may still have a tiny book, a tunnel or an IV rank
    // to ask for, so its wishes are collected all the same.
    if (asset.m_dctDataSeries.empty()) {
      Log("TLumeranClientProcessor.GetSubscribeAllList: [NotSubscribed] | " + id.ToString() +
          " HasSeries=False");
    }
    std::ranges::move(asset.OpenWishes(), std::back_inserter(wishes));
  }
  Subscribe(wishes);
}

void TLumeranClientProcessor::Subscribe(const std::vector<TSubscribeActionRec>& wishes) {
  for (const TSubscribeActionRec& wish : wishes) {
    // Checked before each wish, as the line may go down halfway. What is left over remains open in
    // the registers and is collected again by the next SubscribeAll.
    if (!CanSendMessage()) return Log("TLumeranClientProcessor.SubscribeAll: [Aborted] | " + GetStateText());
    if (wish.saAction == TSubscribeAction::saSerie) {
      // A series keeps the identifier it was registered with, as that is its key in
      // m_dctDataSeries. The other kinds of wish carry the server's name and are translated back
      // below, because their subscribe methods expect the client's.
      m_ssrDataSerie->Send(wish.DataSerieID, {wish.DataSerieID, TFrequencySerieUpdate::fsuRealTime});
      continue;
    }
    const TAssetIdentifier asset = FromServerAsset(wish.DataSerieID.AssetID);
    if (wish.saAction == TSubscribeAction::saTinyBook) m_ssrTinyBook->Send(asset, asset);
    if (wish.saAction == TSubscribeAction::saTunnel) SubscribeTunnel(asset);
    if (wish.saAction == TSubscribeAction::saIVRank) {
      // The request is copied because its asset has to be replaced by the client's name;
      // SubscribeIVRank does the translation to the server's name itself.
      TIVRankRequest request = *wish.pData;
      request.AssetID = asset;
      SubscribeIVRank(request);
    }
  }
}

// The registers come first, since they hold what was asked for on an earlier line. The senders
// then resume what they still have waiting, and the books are sent from their own lists.
void TLumeranClientProcessor::StartDataRequest() {
  if (!CanSendMessage()) return;
  SubscribeAll();
  // What was never offered has no register yet.
  m_ssrDataSerie->Resume();
  m_ssrTinyBook->Resume();
  // Forcing sends an asset that is already listed without the "already requested" error and
  // without listing it twice.
  for (const TAssetIdentifier& asset : TAssetIDList(m_lstMiniBookClient)) SubscribeMiniBook(asset, true);
  for (const TAssetIdentifier& asset : TAssetIDList(m_lstFullBookClient)) SubscribeBook(asset, true);
  m_ssrInfoTicker->Resume();
}

// Reached when the server answers that it does not know the asset. The register and its wishes are
// kept, so the timer can ask again later.
void TLumeranClientProcessor::DoAssetRemove(const TAssetIdentifier& AssetID) {
  Log("TLumeranClientProcessor.DoAssetRemove: " + AssetID.ToString());
  TLumeranManager* const lumeran = g_LumeranManager;
  // The manager's answer decides whether the host is told below. Without a manager each refusal
  // counts as news.
  const bool isNews = !lumeran || lumeran->SetInvalidAsset(AssetID, &m_Client);
  if (TTickerRegister* const asset = FindRegister(ToServerAsset(AssetID))) {
    IConnectorSender* const host = g_ConnectorSender;
    if (host && isNews) host->AddInvalidTicker({AssetID});
    // The wishes become open again, and m_bRefused selects the asset for AskForRefusedAssets. With
    // m_bAskedAgain false, OnSubscribeDataSerie turns series of this asset away until the next
    // timer round lets them through.
    asset->MarkUnsubscribed();
    asset->m_bRefused = true;
    asset->m_bAskedAgain = false;
    m_tmrRefusedAssets.SetEnabled(true);
  }
  if (IDataManager* const dataManager = g_DataManager) dataManager->SetAssetInvalid(AssetID);
}

// The server knows the asset, and does not send all of it. What came until the line was lost comes back by
// itself; of another ticker the host has to decide.
void TLumeranClientProcessor::PartRefused(const TAssetIdentifier& AssetID, bool bNoRoom) {
  IConnectorSender* const host = g_ConnectorSender;
  TTickerRegister* const asset = FindRegister(ToServerAsset(AssetID));
  // Only a full subscription limit on an asset that was never live is final. With bNoRoom true and
  // m_bWasHeld false this gives false: the timer is left alone and the host hears that nothing
  // comes back. Any other failure on a registered asset is tried again.
  const bool comesBack = asset && (asset->m_bWasHeld || !bNoRoom);
  if (comesBack) m_tmrRefusedAssets.SetEnabled(true);
  // The host is told once per incomplete spell. The first refusal sets the flag and goes on to the
  // message; further ones, for instance for other series of the same asset, find it set and
  // return.
  if (comesBack && std::exchange(asset->m_bIncomplete, true)) return;
  if (host) host->AddInvalidTicker({.AssetID = AssetID, .bNoRoom = true, .bComesBack = comesBack});
}

// A server that has just started may not know all assets yet, or count those of the lost line.
void TLumeranClientProcessor::AskForRefusedAssets() {
  constexpr uint32_t kLongestPause = 300'000;  // ms
  // The pause doubles up to the limit: 100,000 ms becomes 200,000, and the next step gives 300,000
  // instead of 400,000.
  m_tmrRefusedAssets.SetInterval(std::min(2 * m_tmrRefusedAssets.Interval(), kLongestPause));
  std::vector<TSubscribeActionRec> wishes;
  for (TTickerRegister& asset : m_dctSubcridedAssets.Values()) {
    if (!asset.m_bRefused && !asset.m_bIncomplete) continue;
    std::vector<TSubscribeActionRec> open = asset.OpenWishes();
    // Opens the way for series of a refused asset, as OnSubscribeDataSerie is the one place that
    // looks at this flag. Its tiny book, tunnel and IV ranks are still held back by IsRefused
    // until an accepted answer makes the asset valid.
    asset.m_bAskedAgain = asset.m_bRefused;
    // The asset stays incomplete until a round finds nothing open. A refusal after that is news
    // again and reaches the host.
    asset.m_bIncomplete &= !open.empty();
    std::ranges::move(open, std::back_inserter(wishes));
  }
  // The timer stops only when a whole round has nothing left to ask for. DoAssetRemove and
  // PartRefused start it again, with the pause it had reached.
  if (wishes.empty()) m_tmrRefusedAssets.SetEnabled(false);
  Subscribe(wishes);
}

void TLumeranClientProcessor::ProcessSubscribeResponse(TProtocolFieldDecoder& decoder) {
  const uint8_t protocol = decoder.GetByteFromBuffer();
  // Only protocol 0 has a layout that is read here. Any other gets -1 and is dropped, before the
  // remaining bytes could be misread as a result and a message.
  const int64_t requestID = protocol == 0 ? decoder.GetInt64FromBuffer() : -1;
  if (requestID < 0) {
    return Log("TLumeranClientProcessor.ProcessSubscribeResponse: [Unknown] | Protocol=" +
               std::to_string(protocol));
  }
  const auto result = static_cast<TSubscribeResult>(decoder.GetByteFromBuffer());
  const std::string message = decoder.GetStringFromBufferUTF8();
  // A truncated answer must change nothing, so this stands before Done is called on either sender.
  if (decoder.Failed()) return;
  // AlreadySubscribed counts as success, because the server is then in the state that was asked
  // for.
  const bool accepted = result == TSubscribeResult::OK || result == TSubscribeResult::AlreadySubscribed;

  std::string subject = "[NotFound]";
  // The answer names no asset, only the request number. The tiny book sender is asked first, and
  // the series sender only if the first does not know the number.
  std::optional<TAssetIdentifier> answered = m_ssrTinyBook->Done(requestID);
  if (answered) {
    subject = "[TinyBook] | " + answered->ToString();
    TTickerRegister* const asset = FindRegister(ToServerAsset(*answered));
    // The state was set to subscribed when the request was sent, not when it was answered. A
    // rejection takes that back and leaves the wish open.
    if (asset && !accepted) asset->m_ssTinyBookState = TSubscriptionState::ssUnsubscribed;
  } else if (const std::optional<TDataSerieSubscribeRequest> job = m_ssrDataSerie->Done(requestID)) {
    answered = job->DataSerieID.AssetID;
    subject = "[DataSerie] | " + job->ToString();
    if (!accepted) {
      PostSubscribeFail(job->DataSerieID);
      TTickerRegister* const asset = FindRegister(ToServerAsset(*answered));
      // The series may have been unsubscribed while the answer was on its way. Without this check
      // the index operator would insert it again and revive a wish nobody has.
      if (asset && asset->m_dctDataSeries.contains(job->DataSerieID))
        asset->m_dctDataSeries[job->DataSerieID] = false;
    }
  }
  const std::string id = " | RequestID=" + std::to_string(requestID);
  if (answered && accepted) {
    Log("TLumeranClientProcessor.ProcessSubscribeResponse: " + subject + id +
        " Result=" + SubscribeResultToString(result));
  } else {
    Log("TLumeranClientProcessor.ProcessSubscribeResponse: " + (answered ? "[Error] | " + subject : subject) +
        id + " ErrorCode=" + SubscribeResultToString(result) + " Message=\"" + message + "\"");
  }
  if (!answered) return;
  // An unknown asset refuses everything asked of it, whereas the other errors concern this one
  // subscription and leave the asset valid.
  if (result == TSubscribeResult::UnknownAsset) return DoAssetRemove(*answered);
  if (!accepted) return PartRefused(*answered, result == TSubscribeResult::SubscribeLimit);
  TTickerRegister* const asset = FindRegister(ToServerAsset(*answered));
  // Only the first acceptance after a refusal goes on. The flag is cleared here, so later answers
  // for the same asset return at once.
  if (!asset || !std::exchange(asset->m_bRefused, false)) return;
  // The asset is valid after all; what is known of it has to say so, too.
  asset->m_bAskedAgain = false;
  if (TLumeranManager* const lumeran = g_LumeranManager) lumeran->SetValidAsset(*answered, &m_Client);
  RequestNewInfoTickerDynamic(*answered);
  // The asset has to be declared valid before this, because the tiny book, tunnel and IV rank
  // paths check IsRefused and would hold their wishes back again.
  Subscribe(asset->OpenWishes());
}

void TLumeranClientProcessor::PostSubscribeFail(const TDataSerieIdentifier& serie) const {
  // The receiver is another thread, so the message carries its own heap copy and not a reference
  // to the caller's series.
  SafePostThreadMessage(g_CalcDaemonThreadID, WM_SUBSCRIBE_FAIL,
                        std::make_unique<TDataSerieIdentifier>(serie));
}

// Series

void TLumeranClientProcessor::SubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID,
                                                 TFrequencySerieUpdate a_fsuFrequency) {
  if (!HasSubscription(a_DataSerieID)) {
    return LogError("TLumeranClientProcessor.SubscribeDataSerie: " + a_DataSerieID.ToString() +
                    " | Tentiva de subscribe de série sem subscribe");
  }
  m_ssrDataSerie->Send(a_DataSerieID, {a_DataSerieID, a_fsuFrequency});
}

// Sent means that the whole message went out. Cancel is given where the series is already live,
// refused, or has to wait for the next login; NotSent where the name cannot be translated, the
// rules hold it back or the socket failed.
TSendAnswer TLumeranClientProcessor::OnSubscribeDataSerie(int64_t requestID,
                                                          const TDataSerieSubscribeRequest& job) {
  const TDataSerieIdentifier& serie = job.DataSerieID;
  const std::string text = "TLumeranClientProcessor.SubscribeDataSerie: ";
  const TAssetIdentifier serverID = ToServerAsset(serie.AssetID);
  // Checked before GetAssetRegister, so that no register is created under a name that could not be
  // translated.
  if (IsNameless(serie.AssetID, serverID)) {
    LogError(text + serie.ToString() +
             " | Não foi possível traduzir o ativo de replay: " + serverID.ToString());
    return TSendAnswer::NotSent;
  }
  // An unsupported frequency is reported but does not stop the subscription. The message to the
  // server has no field for it, so the series is asked for in real time.
  if (job.fsuFrequency != TFrequencySerieUpdate::fsuRealTime) {
    LogError(text + serie.ToString() + " | Got Unsupported Frequency");
    SendStatistic(TStatisticType::stUnsupportedFrequency, FrequencySerieUpdateToString(job.fsuFrequency),
                  serie.ToString());
  }
  const std::string id = " RequestID=" + std::to_string(requestID);
  TTickerRegister& asset = GetAssetRegister(serverID);
  // The answer may say that the asset is valid after all.
  if (CanSendMessage() && serie.IsDailySerie() && !asset.m_bRequested)
    RequestNewInfoTickerDynamic(serie.AssetID);
  // An existing flag is left as it is and a new series starts with false. The entry is the wish
  // itself: the early returns below leave it there for a later round to find.
  bool& subscribed = asset.m_dctDataSeries.try_emplace(serie, false).first->second;
  // During a round of AskForRefusedAssets m_bAskedAgain is true, and the series is sent although
  // the asset still counts as refused.
  if (IsRefused(serie.AssetID) && !asset.m_bAskedAgain) {
    Log(text + "[InvalidAsset] | " + serie.ToString() + id);
    PostSubscribeFail(serie);
    if (IDataManager* const dataManager = g_DataManager) dataManager->SetAssetInvalid(serie.AssetID);
    return TSendAnswer::Cancel;
  }
  const std::string state = " | Subscribed=" + BoolToText(subscribed) + " Frequency=RealTime";
  if (!CanSendMessage()) {  // it is remembered, and asked for after the next login
    Log(text + "[Failed] | " + serie.ToString() + id + state + " |" + GetStateText());
    return TSendAnswer::Cancel;
  }
  if (subscribed) {
    Log(text + "[SameFrequency] | " + serie.ToString() + id + state);
    return TSendAnswer::Cancel;
  }
  if (!MaySubscribe(serverID)) return TSendAnswer::NotSent;
  CountSubscriber(m_nDataSerieSubscriberCount);
  // The flag is raised on sending, without waiting for the answer, so a second call meanwhile does
  // not subscribe twice. ProcessSubscribeResponse lowers it again if the server rejects the
  // request.
  subscribed = SendWhole(lumeran::DataSerie(true, requestID, serie, serverID));
  Log(text + (subscribed ? "[Success] | " : "[SocketFail] | ") + serie.ToString() + " Frequency=RealTime" +
      id);
  return subscribed ? TSendAnswer::Sent : TSendAnswer::NotSent;
}

void TLumeranClientProcessor::SendUnsubscribe(const TDataSerieIdentifier& serie,
                                              const TAssetIdentifier& serverID, std::string_view operation) {
  // Unsubscribing is not tracked. ProcessSubscribeResponse discards negative numbers, so this one
  // can never be matched with a waiting request.
  constexpr int64_t kNoRequest = -1;
  if (!CanSendMessage()) return;
  SendMessageToServer(lumeran::DataSerie(false, kNoRequest, serie, serverID));
  Log("TLumeranClientProcessor." + std::string(operation) + " : " + serie.ToString());
}

void TLumeranClientProcessor::UnSubscribeDataSerie(const TDataSerieIdentifier& a_DataSerieID) {
  // A request still waiting in the sender is withdrawn first; otherwise it could go out later and
  // subscribe the series again.
  m_ssrDataSerie->Cancel(a_DataSerieID);
  const TAssetIdentifier serverID = ToServerAsset(a_DataSerieID.AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  // A series that is not on the register has nothing to undo at the server, so no message is sent.
  if (!asset || asset->m_dctDataSeries.erase(a_DataSerieID) == 0) return;
  SendUnsubscribe(a_DataSerieID, serverID, "UnSubscribeDataSerie");
  DropAssetRegister(serverID);
}

void TLumeranClientProcessor::UnSubscribeAllDataSeries(const TAssetIdentifier& AssetID) {
  m_ssrDataSerie->CancelIf([&](const TDataSerieIdentifier& serie) { return serie.AssetID == AssetID; });
  const TAssetIdentifier serverID = ToServerAsset(AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset) return;
  // The map is taken out of the register before the loop, so the register is already empty when
  // DropAssetRegister looks for remaining wishes. Each series gets its message, whether its flag
  // was true or not.
  for (const auto& [serie, subscribed] : std::exchange(asset->m_dctDataSeries, {}))
    SendUnsubscribe(serie, serverID, "UnSubscribeAllDataSeries");
  DropAssetRegister(serverID);
}

// Books

void TLumeranClientProcessor::SubscribeBook(const TAssetIdentifier& AssetID, bool bForce) {
  const TAssetIdentifier asset = ToServerAsset(AssetID);
  Log("TLumeranClientProcessor.SubscribeBook :" + asset.ToString() + " Forced:" + BoolToText(bForce));
  const bool listed = m_lstFullBookClient.IndexOf(asset) >= 0;
  if (listed && !bForce) {
    return LogError("TLumeranClientProcessor.SubscribeBook: Subscribe já solicitado para o ativo " +
                    asset.ToString());
  }
  // The asset is listed even when the line is down; StartDataRequest then sends it after the
  // login. A forced call is such a repetition and must not list it again.
  if (!bForce) m_lstFullBookClient.push_back(asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::Subscribe, asset));
}

void TLumeranClientProcessor::UnsubscribeBook(const TAssetIdentifier& AssetID) {
  const TAssetIdentifier asset = ToServerAsset(AssetID);
  Log("TLumeranClientProcessor.UnsubscribeBook :" + asset.ToString());
  // Taken off the list whether or not the message can be sent, so an unsubscribed book is not
  // restored at the next login.
  std::erase(m_lstFullBookClient, asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::Unsubscribe, asset));
}

void TLumeranClientProcessor::RefreshSubscribeBook(const TAssetIdentifier& a_AssetID) {
  Log("TLumeranClientProcessor.RefreshSubscribeBook: " + a_AssetID.ToString());
  if (m_lstFullBookClient.IndexOf(ToServerAsset(a_AssetID)) < 0) return;
  // The order matters: unsubscribing removes the asset from the list, and without that the
  // unforced call after it would be rejected as already requested.
  UnsubscribeBook(a_AssetID);
  SubscribeBook(a_AssetID, false);
}

void TLumeranClientProcessor::SubscribeMiniBook(const TAssetIdentifier& AssetID, bool bForce) {
  const TAssetIdentifier asset = ToServerAsset(AssetID);
  Log("TLumeranClientProcessor.SubscribeMiniBook :" + asset.ToString() + " Forced:" + BoolToText(bForce));
  const bool listed = m_lstMiniBookClient.IndexOf(asset) >= 0;
  if (listed && !bForce) {
    return LogError("TLumeranClientProcessor.SubscribeMiniBook: Subscribe já solicitado para o ativo " +
                    asset.ToString());
  }
  // Mini books have a list of their own, so an asset can have both kinds of book at once and lose
  // one without the other.
  if (!bForce) m_lstMiniBookClient.push_back(asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::SubscribeMini, asset));
}

void TLumeranClientProcessor::UnsubscribeMiniBook(const TAssetIdentifier& AssetID) {
  const TAssetIdentifier asset = ToServerAsset(AssetID);
  Log("TLumeranClientProcessor.UnsubscribeMiniBook :" + asset.ToString());
  std::erase(m_lstMiniBookClient, asset);
  if (CanSendMessage()) SendMessageToServer(lumeran::Book(lumeran::TBookRequest::UnsubscribeMini, asset));
}

void TLumeranClientProcessor::RefreshSubscribeMiniBook(const TAssetIdentifier& a_AssetID) {
  Log("TLumeranClientProcessor.RefreshSubscribeBook: " + a_AssetID.ToString());
  if (m_lstMiniBookClient.IndexOf(ToServerAsset(a_AssetID)) < 0) return;
  // As with the full book, the asset has to leave the list before it can be subscribed without
  // force.
  UnsubscribeMiniBook(a_AssetID);
  SubscribeMiniBook(a_AssetID, false);
}

// Best offers

void TLumeranClientProcessor::SubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  m_ssrTinyBook->Send(a_AssetID, a_AssetID);
}

TSendAnswer TLumeranClientProcessor::OnSendTinyBookRequest(int64_t requestID,
                                                           const TAssetIdentifier& AssetID) {
  const std::string text = "TLumeranClientProcessor.SubscribeTinyBook";
  const TAssetIdentifier serverID = ToServerAsset(AssetID);
  if (IsNameless(AssetID, serverID)) {
    LogError(text + " : Não foi possível traduzir o ativo de replay : " + serverID.ToString());
    return TSendAnswer::NotSent;
  }
  const std::string id = " RequestID=" + std::to_string(requestID);
  TTickerRegister& asset = GetAssetRegister(serverID);
  TSubscriptionState& state = asset.m_ssTinyBookState;
  const bool subscribed = state == TSubscriptionState::ssSubscribed;
  // Unlike series, the tiny book makes no exception for m_bAskedAgain. It is noted as
  // unsubscribed, which keeps the wish open until the asset is accepted.
  if (IsRefused(AssetID)) {
    if (!subscribed) state = TSubscriptionState::ssUnsubscribed;
    Log(text + ": [InvalidAsset] | " + AssetID.ToString() + id);
    return TSendAnswer::Cancel;
  }
  // Two cases end here. A live tiny book needs no second request and keeps its state; one asked
  // for while the line is down is noted as an open wish.
  if (subscribed || !CanSendMessage()) {  // it is remembered, and asked for after the next login
    if (!subscribed) state = TSubscriptionState::ssUnsubscribed;
    Log(text + ": [Failed] | " + AssetID.ToString() + id + " | bCancel= " + BoolToText(subscribed) +
        " | TickerActive= True | " + GetStateText());
    return TSendAnswer::Cancel;
  }
  if (!MaySubscribe(serverID)) return TSendAnswer::NotSent;
  CountSubscriber(m_nTinyBookSubscriberCount);
  const bool sent = SendWhole(lumeran::SubscribeTinyBook(requestID, serverID));
  // As with series, the state follows the sending, and a rejection in ProcessSubscribeResponse
  // sets it back.
  state = sent ? TSubscriptionState::ssSubscribed : TSubscriptionState::ssUnsubscribed;
  Log(text + (sent ? ": [Success] | " : ": [SocketFail] | ") + GivenText(AssetID, serverID) + id);
  return sent ? TSendAnswer::Sent : TSendAnswer::NotSent;
}

void TLumeranClientProcessor::UnSubscribeTinyBook(const TAssetIdentifier& a_AssetID) {
  m_ssrTinyBook->Cancel(a_AssetID);
  const TAssetIdentifier serverID = ToServerAsset(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset || !SubscriptionStateIsActive(asset->m_ssTinyBookState)) return;
  // Set before the line is checked, so a tiny book given up while offline is not asked for again,
  // and before DropAssetRegister decides whether the register is still needed.
  asset->m_ssTinyBookState = TSubscriptionState::ssInactive;
  if (CanSendMessage()) {
    SendMessageToServer(lumeran::UnsubscribeTinyBook(serverID));
    Log("TLumeranClientProcessor.UnsubscribeTinyBook : " + a_AssetID.ToString() + "(" + serverID.ToString() +
        ")");
  }
  DropAssetRegister(serverID);
}

// Implied volatility and price tunnels

void TLumeranClientProcessor::SubscribeIVRank(const TIVRankRequest& Request) {
  const std::string text = "TLumeranClientProcessor.SubscribeIVRank";
  TIVRankRequest request = Request;
  // From here on the copy carries the server's name, for the register and the message. The
  // caller's request keeps the client's, which IsRefused and the log need.
  request.AssetID = ToServerAsset(Request.AssetID);
  if (IsNameless(Request.AssetID, request.AssetID)) {
    return LogError(text + " : Não foi possível traduzir o ativo de replay : " + Request.AssetID.ToString());
  }
  TTickerRegister& asset = GetAssetRegister(request.AssetID);
  // An unknown key starts as inactive, so unsubscribing something never asked for ends at the next
  // check without a message.
  const auto known = asset.m_dctIVRankState.try_emplace(request.GetKey(), TSubscriptionState::ssInactive);
  TSubscriptionState& state = known.first->second;
  if (Request.bSubscribe ? state == TSubscriptionState::ssSubscribed : !SubscriptionStateIsActive(state))
    return;
  // The wish is recorded before anything can stop the request. After a refusal, a lost line or a
  // rule, a subscription stays open for the next SubscribeAll.
  state = request.bSubscribe ? TSubscriptionState::ssUnsubscribed : TSubscriptionState::ssInactive;
  if (Request.bSubscribe && IsRefused(Request.AssetID))
    return Log(text + ": [InvalidAsset] | " + Request.AssetID.ToString());
  if (!CanSendMessage()) {
    return Log(text + ": [Failed] | " + Request.AssetID.ToString() +
               " State=" + SubscriptionStateToString(state) + " |" + GetStateText());
  }
  // The rules apply to subscribing only; giving something up is not held back by them.
  if (request.bSubscribe && !MaySubscribe(request.AssetID)) return;
  // The message has no request number, so no answer is matched to it and the state rests on the
  // sending alone. If that fails, the wish stays open.
  if (SendWhole(lumeran::IVRank(request)) && request.bSubscribe) state = TSubscriptionState::ssSubscribed;
  Log(text + ": [Success] | " + GivenText(Request.AssetID, request.AssetID) + " " + IVRankText(request) +
      " State=" + SubscriptionStateToString(state));
}

void TLumeranClientProcessor::UnsubscribeAllIVRanks(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ToServerAsset(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  if (!asset) return;
  // The whole map is detached first, so the ranks are forgotten even when the line is down and no
  // message can be sent.
  for (const auto& [key, state] : std::exchange(asset->m_dctIVRankState, {})) {
    if (!SubscriptionStateIsActive(state) || !CanSendMessage()) continue;
    const TIVRankRequest request{.AssetID = serverID, .stType = key.stType, .dtMaturity = key.dtMaturity};
    SendMessageToServer(lumeran::IVRank(request));
    Log("TLumeranClientProcessor.UnSubscribeIVRank: " + GivenText(a_AssetID, serverID) + " " +
        IVRankText(request));
  }
  DropAssetRegister(serverID);
}

void TLumeranClientProcessor::SubscribeTunnel(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ToServerAsset(a_AssetID);
  TTickerRegister& asset = GetAssetRegister(serverID);
  const auto log = [&](std::string_view result) {
    Log("TLumeranClientProcessor.SubscribeTunnel: " + std::string(result) + a_AssetID.ToString());
  };
  if (asset.m_TunnelState == TSubscriptionState::ssSubscribed) return;
  // Recorded before the checks below, so each early return leaves an open wish behind.
  asset.m_TunnelState = TSubscriptionState::ssUnsubscribed;
  if (IsRefused(a_AssetID)) return log("[InvalidAsset] | ");
  if (!CanSendMessage()) return log("[Failed] |");
  if (!MaySubscribe(serverID)) return;
  if (SendWhole(lumeran::Tunnel(true, serverID))) asset.m_TunnelState = TSubscriptionState::ssSubscribed;
  log("[Success] |");
}

void TLumeranClientProcessor::UnSubscribeTunnel(const TAssetIdentifier& a_AssetID) {
  const TAssetIdentifier serverID = ToServerAsset(a_AssetID);
  TTickerRegister* const asset = FindRegister(serverID);
  const auto log = [&](std::string_view result) {
    Log("TLumeranClientProcessor.UnSubscribeTunnel: " + std::string(result) + a_AssetID.ToString());
  };
  if (!asset) return log("[TickerNotFound] | ");
  if (!SubscriptionStateIsActive(asset->m_TunnelState)) return;
  // Cleared before the line is checked; otherwise a tunnel given up while offline would be
  // subscribed again after the login.
  asset->m_TunnelState = TSubscriptionState::ssInactive;
  if (!CanSendMessage()) return log("[Failed] | ");
  SendMessageToServer(lumeran::Tunnel(false, serverID));
  log("[Success] | ");
}

}  // namespace kestro
