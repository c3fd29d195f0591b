// Logging in to the Info server, and what else concerns the user's account.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "info/InfoClientProcessorU.h"
#include "info/InfoClientU.h"
#include "logging/ExceptionObjectU.h"
#include "net/LoginManagerU.h"
#include "net/TokenUtilsU.h"
#include "platform/Machine.h"

namespace kestro {
namespace {

constexpr uint8_t kProtocolVersion = 18;
constexpr uint8_t kProductFamily = 255;
constexpr size_t kMaxLoginTexts = 3972;  // characters of all its texts together

uint8_t Language() { return static_cast<uint8_t>(TTranslator::CurrentLanguage()); }
// Once its token is refused such a login is of no use: the next one has to bring a new token. Name and
// password stay good.
bool IsByToken(TLoginType type) {
  return type == TLoginType::FacebookToken || type == TLoginType::GoogleToken || type == TLoginType::SSOToken;
}

uint8_t InfoServiceID() { return static_cast<uint8_t>(BrevantiServiceType::Info); }

}  // namespace

// The login

void TInfoClientProcessor::DoLogIn() {
  const bool expired = m_LoginRec.bxtLoginType == TLoginType::GoogleToken &&
                       CompareDateTimeMs(Now(), m_LoginRec.dtExpiration) > 0;
  if (!expired) SendLoginMessage();
  Log("TInfoClientProcessor.DoLogIn : LoginType=" + LoginTypeToString(m_LoginRec.bxtLoginType));
}

void TInfoClientProcessor::SendLoginMessage() {
  const std::string computer = platform::ComputerName();
  const LoginRec& login = m_LoginRec;
  if (login.strLogin.empty()) {
    return Log("TInfoClientProcessor.SendLoginMessage: Login=\"\" |" + login.ToString());
  }
  const size_t length = TextLength(computer) + TextLength(login.strLogin) +
                        TextLength(login.GetPassword().Reveal()) + TextLength(login.str2FAPin.Reveal());
  const std::array<uint8_t, 4> version = GetFileVersionBytes();
  const std::string frame = TFrameWriter(13)
                                .Byte(kProtocolVersion)
                                .Text8("")
                                .Text8("")
                                .Bytes({reinterpret_cast<const char*>(version.data()), version.size()})
                                .Text8("")
                                .Text8(computer)
                                .Byte(TRunModeSettings::nProductCode)
                                .Byte(Language())
                                .Byte(InfoServiceID())
                                .Bool(m_bHardLogin)
                                .Byte(static_cast<uint8_t>(login.bxtLoginType))
                                .Text8(login.strLogin)
                                .Text8(login.GetPassword().Reveal())
                                .Text1("")
                                .Byte(0)
                                .Byte(kProductFamily)
                                .Integer(static_cast<int32_t>(platform::OwnProcessId()))
                                .Text1(login.str2FAPin.Reveal())
                                .Bool(login.bReqResendPin)
                                .Finish();
  if (length > kMaxLoginTexts || frame.empty()) {
    return Log("TInfoClientProcessor.SendLoginMessage: Length (" + std::to_string(length + 29) +
               ") > Buffer (4001) |" + login.ToString());
  }
  m_bLogging = true;
  m_bWaitingToken = true;
  Log(Send(frame)
          ? "TInfoClientProcessor.SendLoginMessage : HardLogin=" + BoolToText(m_bHardLogin) + login.ToString()
          : "TInfoClientProcessor.SendLoginMessage : Not Sent | HardLogin: " + BoolToText(m_bHardLogin));
  m_LoginTimeout.SetEnabled(true);
  m_LoginTimeout.Restart();
}

void TInfoClientProcessor::OnLoginTimeoutProc() {
  m_LoginTimeout.SetEnabled(false);
  TCustomClient::TServerAddress server = Client().GetServer();
  Log("TInfoClientProcessor.OnLoginTimeoutProc: Not Logged : Server:" + server.strAddress +
      " Port=" + server.strPort + " LoginForm=False");
  PostConnectionState(TConnectionState::csConnectedNotLogged);
  Client().Reconnect(false);
}

void TInfoClientProcessor::ProcessLoginResult(TProtocolFieldDecoder& fields) {
  m_bLogging = false;
  m_bWaitingToken = false;  // whether it brings one or not
  m_LoginTimeout.SetEnabled(false);

  LoginInfoType result{.nQtd2FA = 6};
  result.LoginResult = static_cast<TLoginResultType>(fields.GetByteFromBuffer());
  result.strMessage = fields.GetText8();
  // Three blocks that this library has no use for
  fields.GetBytes(size_t{4} * fields.GetSimpleWordFromBuffer());
  for (uint16_t entries = fields.GetSimpleWordFromBuffer(); entries > 0 && !fields.Failed(); --entries) {
    fields.GetSimpleIntegerFromBuffer();
    fields.GetText8();
    fields.GetBytes(6);
  }
  fields.GetText8();
  if (!fields.Failed()) ReadLoginTail(fields, result);
  if (fields.Failed())
    result = {.LoginResult = TLoginResultType::Error, .strMessage = result.strMessage, .nQtd2FA = 6};

  Log("TInfoClientProcessor.ProcessLoginResult :");
  Log("  Mensagem=" + result.strMessage);
  Log("  HasToken=" + BoolToText(!result.strToken.empty()));
  Log("  ExchangeType=" + ServerExchangesToStr(result.arExchanges));
  const bool good = result.LoginResult == TLoginResultType::OK;
  good ? LoginSucceeded() : LoginFailed(result);

  m_LoginRec.strToken = result.strToken;
  result.bBypassRetry = m_BypassRetry;
  result.bHardLogout = m_bHardLogout;
  m_actLastLoginResult = result.LoginResult;
  const platform::ThreadId calculation = g_CalcDaemonThreadID;
  if (good && calculation != 0) {
    SafePostThreadMessage(calculation, WM_LOGIN_RESULT,
                          std::make_unique<TServerExchanges>(result.arExchanges));
  }
  if (good) m_BypassRetry = false;
  SafePostMessage(g_LoginManagerHandle, WM_LOGIN_RESULT,
                  std::make_unique<TLoginResultRec>(TLoginResultRec{std::move(result), m_LoginRec}));
}

// What follows the common fields; each part may be missing at the end of the frame.
void TInfoClientProcessor::ReadLoginTail(TProtocolFieldDecoder& fields, LoginInfoType& result) {
  const auto more = [&] { return fields.RemainingSize() > 0 && !fields.Failed(); };
  switch (result.LoginResult) {
    case TLoginResultType::OK: {
      fields.GetText8();
      fields.GetByteFromBuffer();
      if (more()) fields.GetBytes(9);
      if (more()) fields.GetBytes(2);
      if (more()) fields.GetText8();
      if (more()) result.strToken = fields.GetText8();
      if (more()) result.nCurrency = fields.GetByteFromBuffer();
      if (!more()) return;
      for (uint16_t entries = fields.GetSimpleWordFromBuffer(); entries > 0 && !fields.Failed(); --entries) {
        const int32_t length = fields.GetSimpleIntegerFromBuffer();  // of the whole entry
        const uint8_t exchange = fields.GetByteFromBuffer(), feedType = fields.GetByteFromBuffer();
        if (length < 6) return fields.Fail();
        fields.GetBytes(static_cast<size_t>(length) - 6);
        if (!fields.Failed()) result.arExchanges.push_back({exchange, feedType, 0});
      }
      return;
    }
    case TLoginResultType::InvalidToken:
    case TLoginResultType::ExpiredToken:
      if (IsByToken(m_LoginRec.bxtLoginType)) m_LoginRec = {.bxtLoginType = TLoginType::SSOToken};
      return;
    case TLoginResultType::TwoFactor:
      if (!more()) return;
      result.nQtd2FA = std::clamp<uint8_t>(fields.GetByteFromBuffer(), 6, 8);
      result.csValidCharSet = static_cast<TCharSet>(fields.GetByteFromBuffer());
      return;
    default:
      return;
  }
}

void TInfoClientProcessor::LoginSucceeded() {
  m_bLogged = m_bWasLogged = true;
  m_bHardLogout = m_bHardLogin = false;
  PostConnectionState(TConnectionState::csConnectedLogged);
  ForEachDecoder("StartDataRequest", [](IInfoDecoder& decoder) {
    try {
      decoder.LoggedIn();
    } catch (const std::exception& error) {
      if (decoder.LoggedInStep().empty()) throw;
      throw std::runtime_error(
          "TInfoClientProcessor.StartDataRequest : " + std::string(decoder.LoggedInStep()) + error.what());
    }
  });
}

void TInfoClientProcessor::LoginFailed(const LoginInfoType& result) {
  m_bLogged = false;
  m_bHardLogout = NeedsNewLogin(result.LoginResult);
  SafePostMessage(g_LoginManagerHandle, WM_LOGIN_FAIL, GetLoginFailInfo(result.LoginResult));
  Log("TInfoClientProcessor.ProcessLoginResult: LoginResult=" + LoginResultToStr(result.LoginResult) +
      " Message=\"" + result.strMessage + "\" HardLogout=" + BoolToText(m_bHardLogout));
  m_bWasLogged = false;
  PostConnectionState(TConnectionState::csConnectedNotLogged);
}

void TInfoClientProcessor::SetBypassRetry(bool value) {
  m_BypassRetry = value;
  Log("TInfoClient.HandleBypassRetry: BypassRetry=" + BoolToText(value));
}

void TInfoClientProcessor::ResetTokenSSO() {
  Log("TInfoClient.HandleResetSSOToken");
  SetLoginRec({.bxtLoginType = TLoginType::SSOToken});
}

// Passwords

void TInfoClientProcessor::SendChangePassword(const PasswordRec& request) {
  Send(TFrameWriter(14)
           .Byte(TRunModeSettings::nProductCode)
           .Byte(InfoServiceID())
           .Byte(Language())
           .Byte(request.bxtLoginType)
           .Text8(request.strLogin)
           .Text8(request.strPassword.Reveal())
           .Text8(request.strNewPassword.Reveal())
           .Finish());
  Log("TInfoClientProcessor.SendChangePassword : Enviou ao servidor pedido de changepassword");
}

void TInfoClientProcessor::SendRecoverPassword(const PasswordRec& request) {
  const bool byEmail = request.bxtLoginType == static_cast<uint8_t>(TLoginType::UserEmail);
  Send(TFrameWriter(15)
           .Byte(TRunModeSettings::nProductCode)
           .Byte(InfoServiceID())
           .Byte(Language())
           .Byte(request.bxtLoginType)
           .Text8(byEmail ? request.strConfirmation : request.strLogin)
           .Byte(0)
           .Text8(request.strConfirmation)
           .Text8("")
           .Text8("")
           .Finish());
  Log("TInfoClientProcessor.SendRecoverPassword : " + std::to_string(TRunModeSettings::nProductCode));
}

namespace {

void PostPasswordResult(uint32_t message, TProtocolFieldDecoder& fields) {
  LoginInfoType result;
  result.LoginResult = static_cast<TLoginResultType>(fields.GetByteFromBuffer());
  result.strMessage = fields.GetText8();
  if (fields.Failed() || g_LoginManagerHandle == 0) return;
  SafePostMessage(g_LoginManagerHandle, message, std::make_unique<LoginInfoType>(std::move(result)));
}

}  // namespace

void TInfoClientProcessor::ProcessPasswordChange(TProtocolFieldDecoder& fields) {
  PostPasswordResult(WM_CHANGE_PASS_RESULT, fields);
}
void TInfoClientProcessor::ProcessPasswordRecover(TProtocolFieldDecoder& fields) {
  PostPasswordResult(WM_RECOVER_PASS_RESULT, fields);
}

// Tokens

void TInfoClientProcessor::SendCreateToken() {
  const std::string state = " SocketState=" + (m_Socket ? SocketStateToStr(m_Socket->State()) : "nil") +
                            " Valid=True Logged=" + BoolToText(m_bLogged);
  if (m_bWaitingToken) {
    Log("TInfoClientProcessor.SendCreateToken: NotSent | WaitingToken=True" + state);
  } else if (CanSendMessage()) {
    m_bWaitingToken = Send(TFrameWriter(35).Byte(kProtocolVersion).Finish());
    Log("TInfoClientProcessor.SendCreateToken: Sent=" + BoolToText(m_bWaitingToken));
  } else if (m_Socket && m_Socket->SessionOpen() && !m_bHardLogout) {
    DoLogIn();  // which brings one
    Log("TInfoClientProcessor.SendCreateToken: DoLogin | WaitingToken=False" + state);
  } else {
    Log("TInfoClientProcessor.SendCreateToken: NotSent | WaitingToken=False" + state);
  }
}

void TInfoClientProcessor::ProcessCreateToken(TProtocolFieldDecoder& fields) {
  m_bWaitingToken = false;
  fields.GetByteFromBuffer();  // version
  const uint8_t result = fields.GetByteFromBuffer();
  const std::string error = fields.GetText8(), token = fields.GetText8();
  if (fields.Failed()) return;
  if (result != 0) {
    LogError("TInfoClientProcessor.ProcessCreateToken: Failed to create token | Result=" +
             std::to_string(result) + " Error=\"" + error + "\"");
    return;
  }
  Log("TInfoClientProcessor.ProcessCreateToken: Got new token | Length=" + std::to_string(TextLength(token)));
  SafePostMessage(g_LoginManagerHandle, WM_NEW_TOKEN, std::make_unique<TSecretText>(token));
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->NewToken(token);
}

void TInfoClientProcessor::ProcessSSOToken(TProtocolFieldDecoder& fields) {
  fields.GetBytes(2);
  const std::string_view data = fields.GetBytes(fields.GetSimpleWordFromBuffer());
  if (data.empty()) return LogError("TInfoClientProcessor.ProcessSSOToken : NoDATA");
  const nlohmann::json answer = nlohmann::json::parse(Base64UrlDecode(data).value_or(""), nullptr, false);
  if (!answer.is_object()) return LogError("TInfoClientProcessor.ProcessSSOToken : NoJSON");
  const auto text = [&](const char* name) {
    const auto member = answer.find(name);
    return member != answer.end() && member->is_string() ? std::optional(member->get<std::string>())
                                                         : std::nullopt;
  };
  if (const auto token = text("token")) {
    Log("TInfoClientProcessor.ProcessSSOToken : Length=" + std::to_string(TextLength(*token)));
    LogError("TInfoClientProcessor.ParseSSOToken : NoLoginForm");
  } else if (const auto error = text("error")) {
    const auto id = answer.find("error_id");
    LogError("TInfoClientProcessor.ProcessSSOToken : ErrorID=" +
             std::to_string(id != answer.end() && id->is_number_integer() ? id->get<int64_t>() : 0) +
             " | Error=" + *error + " | ErrorDesc=" + text("error_description").value_or(""));
  } else {
    LogError("TInfoClientProcessor.ProcessSSOToken : NoToken");
  }
}

// Other notices of the server

void TInfoClientProcessor::ProcessShowNps(TProtocolFieldDecoder& fields) {
  const uint8_t version = fields.GetByteFromBuffer();
  const bool show = fields.GetByteFromBuffer() != 0;
  const uint16_t size = fields.GetSimpleWordFromBuffer();
  const std::string submissionID(fields.GetBytes(size));
  if (fields.Failed()) return;
  std::string error;
  if (version < 2) {
    error = "Unsupported version";
  } else {
    m_bShowNps = show && size > 0;
    if (size > 0) m_strSubmissionID = submissionID;
    if (show && size == 0) error = "Invalid payload size=0";
  }
  if (error.empty()) {
    return Log("TInfoClientProcessor.ProcessShowNps : Version=" + std::to_string(version) + " ShowNPS=" +
               BoolToText(show) + " PayloadSize=" + std::to_string(size) + " SubmissionID=" + submissionID);
  }
  LogError("TInfoClientProcessor.ProcessShowNps: ERROR=" + error);
  TExceptionObject::SilentException(this, "TInfoClientProcessor.ProcessShowNps: ERROR=" + error);
}

void TInfoClientProcessor::SendNpsAnswer(const TNpsAnswer& answer) {
  std::string error;
  if (m_strSubmissionID.empty()) {
    error = "Invalid submissionID ShowNPS=" + BoolToText(m_bShowNps);
  } else if (!m_bShowNps) {
    error = "SendNpsAnswer : Nps survey not available";
  } else if (!Send(TFrameWriter(32)
                       .Byte(2)
                       .TextUTF8(m_strSubmissionID)
                       .Byte(0)
                       .Word(static_cast<uint16_t>(answer.nScore))
                       .TextUTF8(answer.strFeedback)
                       .Double(TTimeZone::ToUniversalTime(GetSynchronizedNow()))
                       .Finish())) {
    error = "Unable to send";
  }
  if (error.empty()) return;
  LogError("TInfoClientProcessor.SendNpsAnswer: ERROR=" + error);
  TExceptionObject::SilentException(this, "TInfoClientProcessor.SendNpsAnswer: ERROR=" + error);
}

}  // namespace kestro
