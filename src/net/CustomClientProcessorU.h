#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/ComponentStatisticWriterU.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/KestroTimerU.h"
#include "net/ClientDataTypesU.h"
#include "net/NetInterfaces.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/Socket.h"
#include "records/LoginRecords.h"

namespace kestro {

class TCustomClient;

// Bytes and frames of each message id in the current hour, in one direction.
struct TFrameTraffic {
  std::string_view strCaller;  // for the logs
  TStatisticType stBytes, stFrames;
  int64_t nHourStart;
  struct {
    int64_t nBytes = 0, nFrames = 0;
  } arMessages[256];
};

// The protocol half of a server connection: cuts what arrives into frames, hands each to the service's
// decoder, sends frames and keeps the connection alive. A service is a subclass. Everything runs on the
// client thread.
class TCustomClientProcessor : public IClientProcessorAliveVerify {
 public:
  static constexpr int kMsgInvalid = 250;  // no frame, but bytes to skip; never on the wire

  TCustomClientProcessor(TCustomClient& parent, BrevantiServiceType service);
  virtual ~TCustomClientProcessor();
  TCustomClientProcessor(const TCustomClientProcessor&) = delete;
  TCustomClientProcessor& operator=(const TCustomClientProcessor&) = delete;

  // At the start and the end of the client thread.
  virtual void ExecuteCreate();
  virtual void ExecuteDestroy();

  void SetSocket(platform::Socket* socket) { m_Socket = socket; }
  void SessionOpened();       // a new TCP connection: nothing of the one before is left
  virtual void Connected();   // the session is ready: the first keep-alive goes out, then the login
  virtual void Disconnect();  // the connection is lost
  void ProcessBuffer();       // data has arrived
  void VerifyLastAliveSent() override;

  virtual void DoLogIn() = 0;
  virtual void DoHardLogin();
  virtual void SetHardLogin();
  virtual void SendAckRequest() = 0;
  virtual void SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText = {});
  virtual void SendChangePassword(const PasswordRec&) {}
  virtual void SendRecoverPassword(const PasswordRec&) {}

  const LoginRec& Login() const { return m_LoginRec; }
  void SetLoginRec(const LoginRec& login);
  void SetToken(const TSecretText& token) { m_LoginRec.strToken = token; }
  bool Logged() const { return m_bLogged; }
  bool HardLogout() const { return m_bHardLogout; }
  void ClearLogging() { m_bLogging = false; }
  int32_t LastDecodedMsg() const { return m_nLastDecodedMsg; }
  IExchangeManager* ExchangeManager() const { return m_ExchangeManager.get(); }
  BrevantiServiceType Service() const { return m_nstService; }
  int32_t GetClientIndex() const;

  // A password request that waits for the connection.
  std::unique_ptr<PasswordRec> m_WaitingPassword;

 protected:
  struct TFrame {
    size_t nLength;  // bytes to take from the buffer; 0: wait for more
    int nMessageID;  // kMsgInvalid: skip them
  };
  // Whole length of the frame that begins there; -1 when the protocol has no such id.
  virtual int32_t GetMessageLength(std::string_view data, uint8_t id) const = 0;
  // For ids whose length is a little-endian word behind the id.
  static int32_t WordLength(std::string_view data);
  // A frame that doesn't hold what it should is logged and dropped here; an exception closes the connection.
  virtual void ProcessMessage(std::string_view frame, uint8_t id);
  // After all that arrived together, also when a frame of it failed: what it brought can go on at once.
  virtual void BufferDone() {}
  virtual void SendImAlive(TDateTime dtNow, std::string_view strText) = 0;
  virtual std::string GetMessageName(uint8_t id) const;
  virtual std::string_view GetHandlerName(uint8_t id) const;  // the class that such messages are for

  void DropInput() { m_bBufferError = true; }  // whatever arrives, until the next connection
  virtual void ReportSlowMessage(uint8_t id, int64_t elapsed) const;

  size_t SendMessageToServer(std::string_view frame);
  bool CanSendMessage() const;  // connected and logged in
  void ProcessAckReply();
  void PostConnectionState(TConnectionState state);
  IPingManager* PingManager() const;  // may be absent
  TDateTime GetServerDateTime() const;
  std::string GetStatisticsText();
  std::unique_ptr<TLoginFailRec> GetLoginFailInfo(TLoginResultType result) const;
  std::string GetLoginLogText(std::string_view machineID) const;
  std::string GetStateText() const;
  static std::array<uint8_t, 4> GetFileVersionBytes();
  bool CanLogFlood();                     // thins out lines that repeat
  void Log(std::string_view text) const;  // on the connection log of the service
  // One of several steps, of which none may keep the others from being done: what it throws is logged and
  // reported.
  void RunStep(std::string_view where, const std::function<void()>& step) const;

  TCustomClient& m_Parent;
  const BrevantiServiceType m_nstService;
  platform::Socket* m_Socket = nullptr;
  LoginRec m_LoginRec;
  std::atomic<bool>& m_bLogged;      // the client's, since other threads ask for them
  std::atomic<bool>& m_bHardLogout;  // the server ended the session: no login until one is asked for
  bool m_bLogging = false;
  bool m_bWasLogged = false;
  bool m_bHardLogin = false;
  TLoginResultType m_actLastLoginResult = TLoginResultType::None;
  int32_t m_nSendAliveInterval = 10'000;  // milliseconds
  int64_t m_nSilenceLimit = 60'000;       // milliseconds without data after which no keep-alive helps
  int64_t m_nSlowMessage = 500'000'000;   // nanoseconds from which the handling of a frame is worth a line
  TKestroTimer m_TimerImAlive;
  TServerTimeMarker m_stmLastServerTime;
  TDateTime m_dtLastAckReceived = 0;
  std::unique_ptr<IExchangeManager> m_ExchangeManager;
  int64_t m_nFloodLogControl = 0;  // lines that CanLogFlood was asked for

 private:
  struct MessageTime {
    int64_t nTime = 0, nCount = 0, nBytes = 0;
  };

  TFrame VerifyBuffer(std::string_view data, int lastID) const;
  TFrame Discard(std::string_view data, int id) const;
  int64_t Dispatch(std::string_view frame, uint8_t id, int64_t start);
  void CloseOnBadData(TCloseReasonType reason, int id, const std::string& logText,
                      const std::string& reportText);
  void CountFrame(TFrameTraffic& traffic, uint8_t id, size_t bytes, int64_t now);
  void ReportTraffic(TFrameTraffic& traffic, int64_t now);
  void OnImAliveTimer();

  std::array<char, kMaxFrameSize> m_Buffer;
  size_t m_nBufSize = 0;
  bool m_bBufferError = false;  // see DropInput
  int32_t m_nLastDecodedMsg = -1;
  size_t m_nLastDecodedMsgSize = 0;
  std::array<MessageTime, 256> m_arMessageTimeHistogram{};
  int64_t m_nSendImAliveMessagesCnt = 0, m_nSendImAliveBytesCnt = 0;        // since the last keep-alive
  int64_t m_nProcessImAliveMessagesCnt = 0, m_nProcessImAliveBytesCnt = 0;  // since the last statistics text
  int64_t m_nLastAliveSent;
  bool m_bDoCountBytes = true;
  TFrameTraffic m_Received, m_Sent;
};

}  // namespace kestro
