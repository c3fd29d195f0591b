#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "calc/CalcParts.h"
#include "logging/ListSubscriberU.h"
#include "net/ClientDataTypesU.h"
#include "platform/Thread.h"
#include "records/ZerediDataTypesU.h"

namespace kestro {

// Gets to hear of the Zeredi figures of assets. Without figures the code says why; they stay valid until the
// next answer.
class IZerediSubscriber {
 public:
  virtual void OnARRGData(const std::string& strTicker, const TARRGDataResponse* data,
                          TZerediErrorCode code) = 0;
  virtual void OnATVData(const std::string& strTicker, const TZerediATVSubscriber* data,
                         TZerediErrorCode code) = 0;
  virtual void OnATVHistoryData(const std::string& strTicker, const TZerediATVHistoryDataResponse* data,
                                TZerediErrorCode code) = 0;

 protected:
  ~IZerediSubscriber() = default;
};

// Keeps the latest answer for each ticker, and asks for all of them again when the service comes back. One
// serves the connector thread; the calculation thread has another, which gets the ARRG figures alone. Each
// belongs to the thread that made it.
class TZerediDataManager final : public ICalcPart {
 public:
  // Publishes its window there while it exists.
  explicit TZerediDataManager(std::atomic<platform::WindowId>& a_Handle);
  ~TZerediDataManager() override;
  TZerediDataManager(const TZerediDataManager&) = delete;
  TZerediDataManager& operator=(const TZerediDataManager&) = delete;

  void Subscribe(IZerediSubscriber* a_Subscriber) { m_lstSubscribers.Add(a_Subscriber); }
  void Unsubscribe(IZerediSubscriber* a_Subscriber) { m_lstSubscribers.Remove(a_Subscriber); }

 private:
  template <class Data>
  using TAnswers = std::map<std::string, std::optional<Data>, std::less<>>;  // by ticker; nothing: an error

  void ProcessMessage(platform::Message& message);
  void ProcessServiceState(TServiceConnectionStatus state);
  void ResendRequests() const;
  template <class Data, class Tell>
  void Store(platform::Message& message, TAnswers<Data>& answers, Tell tell, std::string_view name);

  std::atomic<platform::WindowId>& m_Handle;
  TListSubscriber<IZerediSubscriber> m_lstSubscribers;
  TServiceConnectionStatus m_scsServiceConnection = TServiceConnectionStatus::scsDisconnected;
  TAnswers<TARRGDataResponse> m_dctARRGData;
  TAnswers<TZerediATVSubscriber> m_dctATVData;
  TAnswers<TZerediATVHistoryDataResponse> m_dctATVHistoryData;
  platform::Window m_Window;
};

void CreateZerediDataManager();
void DestroyZerediDataManager();

}  // namespace kestro
