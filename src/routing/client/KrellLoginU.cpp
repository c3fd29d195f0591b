// Logging in to the routing server, and what its answer brings.
#include <bit>

#include "calc/IDataManager.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/SystemInfoU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "net/LoginManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellClientU.h"

namespace kestro {
namespace {

using krell::LongAnsi;
using krell::LongBytes;
using krell::LowBytesText;
using krell::Unused;

constexpr size_t kLongestLogin = 4'001;
constexpr uint8_t kLoginLayout = 34;

struct TCredentials {
  const LoginRec& Login;

  void AddTo(TKrellFrame& frame) const {
    frame.Add(Login.bxtLoginType);
    if (Login.bxtLoginType == TLoginType::SSOToken) {
      return frame.Add(LowBytesText{Login.strTokenSSO.Reveal()});
    }
    frame.Add(LowBytesText{Login.strLogin}, LowBytesText{Login.GetPassword().Reveal()});
  }
};

// The ids of a list, after its count. What the frame does not hold, it does not have.
template <class Id, class Wire>
std::vector<Id> ReadIds(TKrellFields& fields, Wire) {
  std::vector<Id> ids;
  for (auto left = fields.Take<uint16_t>(); left > 0 && !fields.Failed(); --left) {
    ids.push_back(static_cast<Id>(fields.Take<Wire>()));
  }
  return ids;
}

}  // namespace

void TKrellClientProcessor::DoLogIn() {
  const bool expired = m_LoginRec.bxtLoginType == TLoginType::GoogleToken &&
                       CompareDateTimeMs(Now(), m_LoginRec.dtExpiration) > 0;
  if (!expired && m_LoginRec.bxtLoginType != TLoginType::Unknown && SendLoginMessage()) return;
  PostConnectionState(TConnectionState::csConnectedNotLogged);
  Log("TKrellClientProcessor.DoLogIn : Expired=" + BoolToText(expired) + m_LoginRec.ToString());
}

bool TKrellClientProcessor::SendLoginMessage() {
  const uint8_t noPlatform = 0;
  const TKrellFrame frame(6, kLoginLayout, std::bit_cast<uint32_t>(GetFileVersionBytes()),
                          LowBytesText{GetComputerNetBIOSName()}, TTranslator::CurrentLanguage(),
                          m_nstService, m_bHardLogin, TCredentials{m_LoginRec}, noPlatform,
                          g_nApplicationProcessId);
  const std::string hardLogin = BoolToText(m_bHardLogin);
  const bool isNameless = m_LoginRec.bxtLoginType != TLoginType::SSOToken && m_LoginRec.strLogin.empty();
  if (isNameless || frame.Bytes().empty() || frame.Bytes().size() > kLongestLogin) {
    Log(RecordText("TKrellClientProcessor.SendLoginMessage: Length (", frame.Length(), ") > Buffer (",
                   kLongestLogin, ") | HardLogin=", hardLogin, m_LoginRec.ToString()));
    return false;
  }
  m_bLogging = true;
  Log(Send(frame) ? "TKrellClientProcessor.SendLoginMessage : HardLogin=" + hardLogin +
                        m_LoginRec.ToString() + " AccessType=" + PlatformToString(m_LoginRec.paPlatform)
                  : "TKrellClientProcessor.SendLoginMessage : Not Sent | HardLogin: " + hardLogin);
  return true;
}

void TKrellClientProcessor::ProcessAuthResult(std::string_view frame) {
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  m_bLogging = false;
  auto result = fields.Take<TLoginResultType>();
  std::string message;
  fields.Read(LongBytes{message});
  std::vector<TBrokerID> brokers = ReadIds<TBrokerID>(fields, int32_t{});
  std::vector<int64_t> instances;
  if (fields.RemainingSize() >= 2) instances = ReadIds<int64_t>(fields, int64_t{});
  if (fields.Failed()) {
    // Half a list of brokers would have the others deleted, with all that is stored of them.
    LogError(RecordText("TKrellClientProcessor.ProcessAuthResult : Bad frame | Length=", frame.size()));
    LoginFailed(TLoginResultType::Error, message);
    return Reconnect();
  }
  if (result != TLoginResultType::OK) return LoginFailed(result, message);
  HandOverBrokers(std::move(brokers));
  HandOverInstances(std::move(instances));
  LoggedIn();
}

void TKrellClientProcessor::HandOverBrokers(std::vector<TBrokerID> brokers) {
  if (brokers.empty()) return;
  Log(RecordText("TKrellClientProcessor.ProcessAuthResult: Brokers=", brokers.size()));
  if (IRoteamentoManager* const routing = g_Roteamento) {
    SafePostMessage(routing->GetHandle(), WM_LOGIN_BROKER_LIST,
                    std::make_unique<std::vector<TBrokerID>>(std::move(brokers)));
  }
}

void TKrellClientProcessor::HandOverInstances(std::vector<int64_t> instances) {
  if (instances.empty()) return;
  Log(RecordText("TKrellClientProcessor.ProcessAuthResult: Copy Instances=", instances.size()));
  if (IRoteamentoManager* const routing = g_Roteamento) {
    SafePostMessage(routing->GetWalletManagerHandle(), WM_WALLET_INSTANCE_ALLOWED,
                    std::make_unique<std::vector<int64_t>>(std::move(instances)));
  }
}

void TKrellClientProcessor::LoggedIn() {
  m_bLogged = m_bWasLogged = true;
  BeginLogin();
  m_bHardLogout = m_bHardLogin = false;
  m_actLastLoginResult = TLoginResultType::OK;
  Log("TKrellClientProcessor.ProcessAuthResult: OK");
  PostState(TConnectionState::csConnectedLogged);
  // What was asked for before the login
  m_OrderHistories.RequestNextOrderHistory();
  m_TradeHistories.RequestNext();
  m_TaskHistories.RequestNext();
  m_CareHistories.RequestNext();
}

void TKrellClientProcessor::LoginFailed(TLoginResultType result, const std::string& message) {
  m_bLogged = false;
  m_bHardLogout = result == TLoginResultType::WrongPass || result == TLoginResultType::ExpiredToken ||
                  result == TLoginResultType::UnsafeConnection;
  Log("TKrellClientProcessor.ProcessAuthResult: LoginResult=" + LoginResultToStr(result) + " Message=\"" +
      message + "\" HardLogout=" + BoolToText(m_bHardLogout));
  SafePostMessage(g_LoginManagerHandle, WM_LOGIN_FAIL, GetLoginFailInfo(result));
  m_bWasLogged = false;
  m_actLastLoginResult = result;
  PostConnectionState(TConnectionState::csConnectedNotLogged);
}

void TKrellClientProcessor::PostState(TConnectionState state) {
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddConnectionStateSafe({.strServer = Client().GetServer().strAddress,
                                         .csState = state,
                                         .nstClient = m_nstService,
                                         .nClientIndex = GetClientIndex(),
                                         .arExchanges = Client().GetExchanges()});
  }
  PostConnectionState(state);
}

void TKrellClientProcessor::ProcessHardlogout(std::string_view frame) {
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  TLoginResultType result{};
  std::string text;
  if (!fields.Read(Unused{1}, result, LongAnsi{text})) return;
  m_bHardLogout = true;
  Log("TKrellClientProcessor.ProcessHardlogout : HardLogoutResult=" + LoginResultToStr(result) +
      " Message=" + text);
  SafePostMessage(g_LoginManagerHandle, WM_HARD_LOGOUT,
                  std::make_unique<THardLogoutRec>(m_nstService, GetClientIndex(), result, text));
}

}  // namespace kestro
