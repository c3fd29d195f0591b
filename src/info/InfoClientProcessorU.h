#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

#include "core/TranslatorU.h"
#include "info/InfoDecoder.h"
#include "net/CustomClientProcessorU.h"
#include "net/RequestHandlers.h"
#include "records/MarketRequestRecords.h"
#include "records/NoticeRecords.h"

namespace kestro {

class TInfoClient;

// Adds the decoders of all services that this library has. Written where they are (info/InfoDecoders.cpp).
void AddInfoDecoders(class TInfoClientProcessor& processor);
// Adds those of the services for communities, which stand on a higher floor. Null: the library does without.
inline constinit std::atomic<void (*)(TInfoClientProcessor& processor)> g_AddCommunityDecoders{nullptr};

inline constexpr TInfoService kNoInfoService{255};

// The session with the Info server: login, tokens and account requests. What else travels on the connection
// belongs to the decoders.
class TInfoClientProcessor final : public TCustomClientProcessor, public TRequestHandlers {
 public:
  explicit TInfoClientProcessor(TInfoClient& parent);
  ~TInfoClientProcessor() override;

  // Gives a decoder the messages with these ids, and the states of its service.
  void AddDecoder(std::unique_ptr<IInfoDecoder> decoder, std::initializer_list<uint8_t> messageIDs,
                  TInfoService service = kNoInfoService);
  // For the decoders.
  using TCustomClientProcessor::CanSendMessage;
  using TCustomClientProcessor::Log;
  // Answers whether the frame has left; an empty one, which was too long, has not.
  bool Send(std::string_view frame) { return !frame.empty() && SendMessageToServer(frame) == frame.size(); }
  // Whether what was sent before has gone to the network, so that more does not pile up here.
  bool HasSentAll() const { return !m_Socket || m_Socket->BytesToLeave() == 0; }
  platform::SocketState SocketState() const {
    return m_Socket ? m_Socket->State() : platform::SocketState::Closed;
  }
  // Logs a frame that is shorter than its fields say.
  void ReportBadFrame(std::string_view decoder, std::string_view frame) const;

  uint32_t m_nLoginLimit = 15'000;  // milliseconds that the server has to answer a login

  void SetBypassRetry(bool value);
  void SendCreateToken();
  void SendNpsAnswer(const TNpsAnswer& answer);
  void SendChangeLanguage(TKestroLanguage language);
  void ResetTokenSSO();

  void ExecuteCreate() override;
  void ExecuteDestroy() override;
  void Connected() override;
  void Disconnect() override;
  void DoLogIn() override;
  void SendAckRequest() override;
  void SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText = {}) override;
  void SendChangePassword(const PasswordRec& request) override;
  void SendRecoverPassword(const PasswordRec& request) override;

 private:
  int32_t GetMessageLength(std::string_view data, uint8_t id) const override;
  void ProcessMessage(std::string_view frame, uint8_t id) override;
  void SendImAlive(TDateTime dtNow, std::string_view strText) override;
  std::string GetMessageName(uint8_t id) const override;

  TInfoClient& Client();
  struct TMessageInfo;
  static const TMessageInfo* FindMessage(uint8_t id);
  // Calls it for every decoder; one that throws doesn't keep it from the others.
  void ForEachDecoder(std::string_view step, const std::function<void(IInfoDecoder&)>& call);

  void SendLoginMessage();
  void ProcessImAlive(TProtocolFieldDecoder& fields);
  void ProcessLoginResult(TProtocolFieldDecoder& fields);
  void ReadLoginTail(TProtocolFieldDecoder& fields, LoginInfoType& result);
  void LoginSucceeded();
  void LoginFailed(const LoginInfoType& result);
  void ProcessLogout(TProtocolFieldDecoder& fields);
  void ProcessHardlogout(TProtocolFieldDecoder& fields);
  void ProcessServiceState(TProtocolFieldDecoder& fields);
  void ProcessPasswordChange(TProtocolFieldDecoder& fields);
  void ProcessPasswordRecover(TProtocolFieldDecoder& fields);
  void ProcessSSOToken(TProtocolFieldDecoder& fields);
  void ProcessCreateToken(TProtocolFieldDecoder& fields);
  void ProcessShowNps(TProtocolFieldDecoder& fields);
  void Ignore(TProtocolFieldDecoder&) {}
  void OnLoginTimeoutProc();

  std::vector<std::unique_ptr<IInfoDecoder>> m_lstDecoders;
  std::array<IInfoDecoder*, 256> m_arDecoderOfMessage{};
  std::array<IInfoDecoder*, 256> m_arDecoderOfService{};

  TKestroTimer m_LoginTimeout;
  int64_t m_nDelayLogout = 0;    // when the last close reason was sent
  bool m_BypassRetry = false;    // goes back with the next login result
  bool m_bWaitingToken = false;  // a token was asked for and has not come
  bool m_bShowNps = false;       // the server offers its survey
  std::string m_strSubmissionID;
};

}  // namespace kestro
