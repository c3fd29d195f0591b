#pragma once

#include "net/CustomClientU.h"
#include "routing/client/KrellClientProcessorU.h"

namespace kestro {

// The connection to the routing server. Other threads ask by the functions of RoutingRequests.h; its answers
// go to the routing manager (IRoteamentoManager, KrellReports.h).
class TKrellClient : public TCustomClient {
 public:
  TKrellClient(platform::WindowId ParentHandle, IPingManager* Ping, TConnectionMode a_cmPreferedMode);
  ~TKrellClient() override;
  void UpdateHandles() override;

 protected:
  TKrellClientProcessor& Processor() { return static_cast<TKrellClientProcessor&>(*m_Processor); }

 private:
  void ProcessMessage(platform::Message& message) override;
};

}  // namespace kestro
