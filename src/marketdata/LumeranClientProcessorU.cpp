#include "marketdata/LumeranClientProcessorU.h"

#include <algorithm>
#include <utility>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/SystemInfoU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogStartU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "net/LoginManagerU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

constexpr uint32_t kFirstTokenPause = 1'000, kLongestTokenPause = 60'000;  // ms

}  // namespace

TLumeranClientProcessor::TLumeranClientProcessor(TCustomLumeranClient& parent)
    : TCustomClientProcessor(parent, parent.GetServiceType()),
      m_Client(parent),
      m_tmrNewToken(
          "TLumeranClientProcessor.m_tmrNewToken", kFirstTokenPause, [this] { OnNewTokenTimer(); }, false),
      m_tmrRefusedAssets(
          "TLumeranClientProcessor.m_tmrRefusedAssets", kFirstRefusedPause, [this] { AskForRefusedAssets(); },
          false),
      m_tmrSubscriberCountStats(
          "TLumeranClientProcessor.m_tmrSubscriberCountStats", 300'000, [this] { OnSubscriberStatsTimer(); },
          false) {}

TLumeranClientProcessor::~TLumeranClientProcessor() = default;

void TLumeranClientProcessor::ExecuteCreate() {
  TCustomClientProcessor::ExecuteCreate();
  const int32_t client = GetClientIndex();
  m_ssrTinyBook.emplace("TinyBook", m_nstService, client, [this](int64_t id, const TAssetIdentifier& asset) {
    return OnSendTinyBookRequest(id, asset);
  });
  m_ssrDataSerie.emplace(
      "DataSerie", m_nstService, client,
      [this](int64_t id, const TDataSerieSubscribeRequest& job) { return OnSubscribeDataSerie(id, job); });
  m_ssrInfoTicker.emplace(
      "InfoTicker", m_nstService, client,
      [this](int64_t id, const TAssetIdentifier& asset) { return OnSendInfoTickerRequest(id, asset); });
}

void TLumeranClientProcessor::ExecuteDestroy() {
  m_tmrSubscriberCountStats.SetEnabled(false);
  m_tmrNewToken.SetEnabled(false);
  m_tmrRefusedAssets.SetEnabled(false);
  m_ssrTinyBook.reset();
  m_ssrDataSerie.reset();
  m_ssrInfoTicker.reset();
  TCustomClientProcessor::ExecuteDestroy();
}

// Connection and login

void TLumeranClientProcessor::Connected() {
  TCustomClientProcessor::Connected();
  DoLogIn();
  IDataManager* const dataManager = g_DataManager;
  if (IsReplayService()) return;
  if (dataManager) dataManager->ClearChecksum(m_Client.GetExchanges());
  m_nDataSerieSubscriberCount = m_nTinyBookSubscriberCount = m_nVintrelRankAssetSubscriberCount = 0;
  m_tmrSubscriberCountStats.SetEnabled(true);
  m_tmrSubscriberCountStats.Restart();
}

void TLumeranClientProcessor::Disconnect() {
  m_CountBook = m_CountTrade = m_CountQuote = {};
  RunStep("TLumeranClientProcessor.Disconnect : 1", [this] {
    if (IDataManager* const dataManager = g_DataManager) {
      dataManager->ClearCalcPendingQuotes(m_Client.GetExchanges());
      dataManager->AddConnectionStateSafe({.nstClient = m_nstService,
                                           .nClientIndex = GetClientIndex(),
                                           .arExchanges = m_Client.GetExchanges()});
    }
    if (m_ssrTinyBook) {
      m_ssrTinyBook->Stop();
      m_ssrDataSerie->Stop();
      m_ssrInfoTicker->Stop();
    }
    FreeHistoricLists();
  });
  m_lstTickerList.clear();
  RunStep("TLumeranClientProcessor.Disconnect : 4", [this] { MarkAllUnsubscribed(); });
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (m_Client.m_bPrimary && dataFeed) dataFeed->ChangePrimaryLumeran(GetClientIndex());
  Log("TLumeranClientProcessor.Disconnect : BeforeInherited");
  TCustomClientProcessor::Disconnect();
}

void TLumeranClientProcessor::DoLogIn() {
  const bool expired = m_LoginRec.bxtLoginType == TLoginType::GoogleToken &&
                       CompareDateTimeMs(Now(), m_LoginRec.dtExpiration) > 0;
  const bool hasCredentials =
      m_LoginRec.HasPassword() || !m_LoginRec.strToken.empty() || !m_LoginRec.strTokenSSO.empty();
  if (!expired && hasCredentials) {
    SendLoginMessage();
  } else {
    PostState(TConnectionState::csConnectedNotLogged);
  }
}

bool TLumeranClientProcessor::SendLoginMessage() {
  if (m_bLogged) {
    const std::string text = "TLumeranClientProcessor.SendLoginMessage : Already Connected and Logged";
    LogError(text);
    TExceptionObject::SilentException(this, text);
    return false;
  }
  constexpr std::string_view kNoAdapter = "00:00:00:00:00:00";
  constexpr size_t kBuffer = 4'001;
  const std::string adapter = GetPhysicalAdapterMAC();
  const bool useToken = m_Client.GetUseToken() && lumeran::TakesToken(m_LoginRec.bxtLoginType);
  const std::string frame = lumeran::Login({.arVersion = GetFileVersionBytes(),
                                            .strComputer = GetComputerNetBIOSName(),
                                            .strAdapter = adapter.empty() ? std::string(kNoAdapter) : adapter,
                                            .nLanguage = static_cast<uint8_t>(TTranslator::CurrentLanguage()),
                                            .bHardLogin = m_bHardLogin,
                                            .bUseToken = useToken,
                                            .nService = static_cast<uint8_t>(m_nstService)},
                                           m_LoginRec);
  const std::string login = GetLoginLogText(GetRunModeSettings().strMachineID);
  if (frame.empty() || frame.size() > kBuffer) {
    Log("TLumeranClientProcessor.SendLoginMessage: Length (" + std::to_string(frame.size()) + ") > Buffer (" +
        std::to_string(kBuffer) + ") |" + login);
    return false;
  }
  m_bLogging = true;
  if (SendWhole(frame)) {
    Log("TLumeranClientProcessor.SendLoginMessage: UseToken=" + BoolToText(useToken) + " |" + login +
        " AccessType=" + PlatformToString(TPlatform::Desktop));
  } else {
    Log("TLumeranClientProcessor.SendLoginMessage: Not Sent | HardLogin=" + BoolToText(m_bHardLogin));
  }
  return true;
}

void TLumeranClientProcessor::DoHardLogin() {
  ForgetRefusedTokens();
  TCustomClientProcessor::DoHardLogin();
}
void TLumeranClientProcessor::SetHardLogin() {
  ForgetRefusedTokens();
  TCustomClientProcessor::SetHardLogin();
}

// Another one may do. A server that refuses several in a row is asked less and less often, also when it hangs
// up each time.
void TLumeranClientProcessor::TokenRefused() {
  constexpr int32_t kMostAttemptsAtOnce = 5;
  m_bHardLogout = true;
  m_tmrNewToken.SetEnabled(true);
  if (m_nWrongTokenAttempts >= kMostAttemptsAtOnce) return PostState(TConnectionState::csConnectedNotLogged);
  PostState(TConnectionState::csConnectedWaiting);
  ++m_nWrongTokenAttempts;
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestNewToken();
}

void TLumeranClientProcessor::OnNewTokenTimer() {
  m_tmrNewToken.SetInterval(std::min(2 * m_tmrNewToken.Interval(), kLongestTokenPause));
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestNewToken();
}

void TLumeranClientProcessor::ForgetRefusedTokens() {
  m_nWrongTokenAttempts = 0;
  m_tmrNewToken.SetEnabled(false);
  m_tmrNewToken.SetInterval(kFirstTokenPause);
}

bool TLumeranClientProcessor::KeepNewToken(const TSecretText& strToken) {
  if (!m_bLogging) return false;
  SetToken(strToken);
  m_bHasNewToken = true;
  return true;
}

void TLumeranClientProcessor::PostState(TConnectionState state) {
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddConnectionStateSafe({.strServer = m_Client.GetServer().strAddress,
                                         .csState = state,
                                         .nstClient = m_nstService,
                                         .nClientIndex = GetClientIndex(),
                                         .arExchanges = m_Client.GetExchanges()});
  }
  PostConnectionState(state);
}

std::string TLumeranClientProcessor::TokenStateText() const {
  return " HardLogin=" + BoolToText(m_bHardLogin) + " HasNewToken=" + BoolToText(m_bHasNewToken) +
         " Logged=" + BoolToText(m_bLogged) + " Logging=" + BoolToText(m_bLogging);
}

std::string TLumeranClientProcessor::LoginFlagsText() const {
  return " WrongTokenAtt=" + std::to_string(m_nWrongTokenAttempts) +
         " WasLogged=" + BoolToText(m_bWasLogged) + " Logged=" + BoolToText(m_bLogged) +
         " HardLogout=" + BoolToText(m_bHardLogout) + " HardLogin=" + BoolToText(m_bHardLogin) +
         " UseToken=" + BoolToText(m_Client.GetUseToken()) + " HasNewToken=" + BoolToText(m_bHasNewToken);
}

void TLumeranClientProcessor::ProcessLoginResult(TProtocolFieldDecoder& decoder) {
  m_bLogging = false;
  const auto result = static_cast<TLoginResultType>(decoder.GetByteFromBuffer());
  const std::string name = LoginResultToStr(result);
  Log("TLumeranClientProcessor.ProcessLoginResult: Start | LoginResult=" + name + LoginFlagsText());
  m_bLogged = result == TLoginResultType::OK;
  if (m_bLogged) {
    m_bWasLogged = true;
    m_bHardLogout = m_bHardLogin = m_bHasNewToken = false;
    ForgetRefusedTokens();
    if (TLumeranManager* const lumeran = g_LumeranManager) lumeran->ForgetInvalidAssets(&m_Client);
    PostState(TConnectionState::csConnectedLogged);
    if (ICalcDaemon* const calc = g_CalcDaemonIntf) {
      calc->StartDataRequest(m_nstService, m_Client.GetExchanges(), false);
    } else {
      StartDataRequest();
    }
    UpdateHandles();
  } else if (result == TLoginResultType::WrongToken) {
    std::exchange(m_bHasNewToken, false) ? DoLogIn() : TokenRefused();
  } else {
    ForgetRefusedTokens();
    FreeHistoricLists();
    ResetProtocolAssets();
    m_bHardLogout = NeedsNewLogin(result);
    SafePostMessage(g_LoginManagerHandle, WM_LOGIN_FAIL, GetLoginFailInfo(result));
    m_bWasLogged = false;
    PostState(TConnectionState::csConnectedNotLogged);
  }
  m_actLastLoginResult = result;
  Log("TLumeranClientProcessor.ProcessLoginResult: End | LoginResult=" + name + LoginFlagsText());
}

void TLumeranClientProcessor::ProcessHardlogout(TProtocolFieldDecoder& decoder) {
  decoder.GetByteFromBuffer();
  const auto result = static_cast<TLoginResultType>(decoder.GetByteFromBuffer());
  std::string text = decoder.GetTextAnsi();
  if (decoder.Failed()) return;
  Log("TLumeranClientProcessor.ProcessHardlogout : HardLogoutResult=" + LoginResultToStr(result) +
      " Message=" + text);
  m_bHardLogout = true;
  SafePostMessage(g_LoginManagerHandle, WM_HARD_LOGOUT,
                  std::make_unique<THardLogoutRec>(m_nstService, GetClientIndex(), result, std::move(text)));
}

// Keep-alive and clock

int32_t TLumeranClientProcessor::GetMessageLength(std::string_view data, uint8_t) const {
  return MarketDataFrameLength(data);
}

void TLumeranClientProcessor::SendImAlive(TDateTime dtNow, std::string_view strText) {
  SendMessageToServer(lumeran::ImAlive(dtNow));
  std::string text = "TLumeranClientProcessor.SendImAlive : " + std::string(strText);
  if (m_Socket) {
    text += " Socket: ReceivedBytes=" + std::to_string(m_Socket->BytesRead()) +
            " Socket: WriteBytes=" + std::to_string(m_Socket->BytesWritten()) +
            " InBufferNotReceivedBytes=" + std::to_string(m_Socket->BytesWaiting());
  }
  Log(text);
}

std::string_view TLumeranClientProcessor::GetHandlerName(uint8_t id) const {
  constexpr uint8_t kOfTheSession[] = {3, 6, 23, 28, 90, 91, 107, 110};
  return std::ranges::count(kOfTheSession, id) > 0 ? "TLumeranClientProcessor" : "TLumeranClientRTProcessor";
}

void TLumeranClientProcessor::ReportSlowMessage(uint8_t id, int64_t elapsed) const {
  TCustomClientProcessor::ReportSlowMessage(id, elapsed);
  SendDelayStatistic(TStatisticType::stDelayLumeran, GetMessageName(id), elapsed);
}

void TLumeranClientProcessor::SendAckRequest() {
  Log("TLumeranClientProcessor.SendAckRequest");
  SendMessageToServer(lumeran::AckRequest(GetServerDateTime()));
  if (IPingManager* const ping = PingManager()) ping->ActivateAckTimer();
}

void TLumeranClientProcessor::SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText) {
  const std::string text = DateTimeToStr(m_dtLastAckReceived) + " " + std::string(strText);
  const bool sent = SendWhole(lumeran::CloseReason(static_cast<uint8_t>(crCloseReason), text));
  Log(std::string("TLumeranClientProcessor.SendCloseReason : Disconnected - ") +
      (sent ? "Message sent to server" : "Unable to send message to server") +
      " | Reason: " + CloseReasonToStr(crCloseReason) + " Text=" + text);
  DropInput();
  TCustomClientProcessor::SendCloseReason(crCloseReason, text);
}

bool TLumeranClientProcessor::CloseOnBadSignal(TCloseReasonType reason, const std::string& text) {
  SendCloseReason(reason);
  if (m_Socket) m_Socket->CloseDelayed();
  Log(text);
  return false;
}

void TLumeranClientProcessor::ProcessImAlive(TProtocolFieldDecoder& decoder) {
  constexpr int64_t kMuchTooLong = 2'592'000'000;  // ms
  const auto waited = static_cast<double>(CaptureMessageTimeMarker().m_nQueueDelay);
  const TDateTime serverTime = decoder.GetDoubleFromBuffer();
  if (decoder.Failed()) return;
  m_stmLastServerTime = MakeServerTimeMarker(DateTimeToServerTime(serverTime), CaptureTimeMarker());
  if (waited > kMuchTooLong) {
    LogError(Format("TLumeranClientProcessor.ProcessImAlive: Mensagem em fila por muito tempo! %.0n",
                    waited * 1'000));
  }
  const auto counted = [](std::string_view what, const TCounters& count) {
    return Format(" %sBMF=%d %sBovespa=%d %sRerize=%d", what, count.nBMF, what, count.nBovespa, what,
                  count.nRerize);
  };
  std::string quotes = m_dctCountQuote.empty() ? counted("Quotes", m_CountQuote) : std::string();
  for (const auto& [serie, count] : std::exchange(m_dctCountQuote, {}))
    quotes += Format(" ReplayAsset=%s (ReplayQuotes=%d)", serie.ToString(), count);
  Log(Format("TLumeranClientProcessor.ProcessImAlive : %s.%.3d | TimeSpentInQueue=%.0n | CanSendMessage=%s",
             DateTimeToStr(serverTime), MillisecondOfTime(serverTime), waited * 1'000,
             BoolToText(CanSendMessage())) +
      counted("Book", m_CountBook) + counted("Trades", m_CountTrade) + quotes + GetStatisticsText());
  m_CountBook = m_CountTrade = m_CountQuote = {};
  if (!IsReplayService() && m_Client.m_bPrimary) SendClock(m_stmLastServerTime);
}

// One connection sets the clocks of the whole library. That of the program is set at once: what comes next on
// this connection belongs to a day of the server, whichever thread gets it.
void TLumeranClientProcessor::SendClock(const TServerTimeMarker& marker) {
  SetServerTimeMarker(marker);
  if (!m_bSentTimezone && SendTimeZone())
    Log("TLumeranClientProcessor.ProcessImAlive : TimeZone : " + std::to_string(m_nTimeZone));
  SafePostMessage(g_hClockManagerWnd, WM_CLOCK);
  PostClockToEventWriters(marker);
  PostClockToStructuredLog(marker);
}

bool TLumeranClientProcessor::SendTimeZone() {
  if (g_hClockManagerWnd == 0) return false;
  SafePostMessage(g_hClockManagerWnd, WM_TIMEZONE_SERVER, m_nTimeZone);
  return m_bSentTimezone = true;
}

void TLumeranClientProcessor::ProcessTimeZoneServer(TProtocolFieldDecoder& decoder) {
  const int32_t zone = decoder.GetSimpleIntegerFromBuffer();
  if (decoder.Failed()) return;
  m_nTimeZone = zone;
  m_bSentTimezone = false;
  if (m_Client.m_bPrimary) SendTimeZone();
  Log("TLumeranClientProcessor.ProcessTimeZoneServer : TimeZone : " + std::to_string(zone));
}

// Sending

bool TLumeranClientProcessor::SendWhole(const std::string& frame) {
  return !frame.empty() && SendMessageToServer(frame) == frame.size();
}

bool TLumeranClientProcessor::IsNameless(const TAssetIdentifier& asset, const TAssetIdentifier& serverID) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return asset.strTicker == serverID.strTicker && exchanges && exchanges->IsReplay(asset.nBolsa);
}

void TLumeranClientProcessor::OnSubscriberStatsTimer() {
  m_tmrSubscriberCountStats.SetEnabled(false);
  const std::string series = std::to_string(m_nDataSerieSubscriberCount),
                    tinyBooks = std::to_string(m_nTinyBookSubscriberCount),
                    rankings = std::to_string(m_nVintrelRankAssetSubscriberCount);
  SendStatistic(TStatisticType::stLumeranSubscriber, "DataSeries", series);
  SendStatistic(TStatisticType::stLumeranSubscriber, "TinyBook", tinyBooks);
  SendStatistic(TStatisticType::stLumeranSubscriber, "VintrelRankAsset", rankings);
  LogPerformance("TLumeranClientProcessor.OnSubscriberStatsTimer: DataSeriesCount=" + series +
                     " TinyBookCount=" + tinyBooks + " VintrelRankAssetCount=" + rankings,
                 0, PerformanceType(), false, GetClientIndex());
}

}  // namespace kestro
