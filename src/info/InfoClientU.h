#pragma once

#include "info/InfoClientProcessorU.h"
#include "net/CustomClientU.h"

namespace kestro {

// The connection to the Info server. Other threads ask for its services by posting a record, which the
// decoder of that service has said it handles (TRequestHandlers::OnRequest).
class TInfoClient : public TCustomClient {
 public:
  TInfoClient(platform::WindowId parentHandle, IPingManager* ping, TConnectionMode a_cmPreferedMode);
  ~TInfoClient() override;

  void RequestNewToken();
  void RequestSSOToken(const TSSOInfo& infoSSO);
  void ResetTokenSSO();
  void SetBypassRetry(bool bRetry);

 protected:
  TInfoClientProcessor& Processor() { return static_cast<TInfoClientProcessor&>(*m_Processor); }

 private:
  void ProcessMessage(platform::Message& message) override;
  void HandleRequestSSOToken();
};

}  // namespace kestro
