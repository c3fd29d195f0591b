#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/MessageUtilsU.h"
#include "info/InfoDecoder.h"
#include "info/PartialAnswersU.h"
#include "info/SefiraDataTypesU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {

class TInfoClientProcessor;

// The data service "Sefira": financials, calendars, icons, Zeredi figures and insider information.
//
// Other threads ask for something by posting its request record; the constructor lists the message of each. A
// request waits until the service is there. It is forgotten when its answer is complete or the connection is
// lost. Answers go to the windows and threads that keep such data.
class TSefiraProtocolDecoder final : public IInfoDecoder {
 public:
  explicit TSefiraProtocolDecoder(TInfoClientProcessor& processor);

  void ProcessMessage(std::string_view frame) override;
  void ExecuteCreate() override;
  void ExecuteDestroy() override;
  void LoggedIn() override { SendAllPendingMessages(); }
  std::string_view LoggedInStep() const override { return "m_SefiraProtocolDecoder.SendAllPendingMessages"; }
  void Disconnect() override;
  void ConnectionStatusChanged(TServiceConnectionStatus state) override;

 private:
  struct TAnswer {
    int32_t nRequestID;             // -1: sent unasked
    TSefiraDataRequest* pRequest;   // null when it is unknown
    TProtocolFieldDecoder& fields;  // stands at the first one of the body

    // What was asked for; null when that is not known or of another kind.
    template <class T>
    T* Data() const {
      return pRequest ? std::get_if<T>(&pRequest->pData) : nullptr;
    }
  };

  // Requests of which only a few may be under way; the others wait. One that gets no answer goes to the end.
  struct TPacedRequests {
    TSefiraRequestType artType;
    std::string_view strName;
    uint32_t nErrorMessage;
    TKestroTimer tmrTimeout;
  };

  template <class T>
  void Accept(uint32_t message, TSefiraRequestType type);
  void Request(TSefiraRequestType type, TSefiraRequestData data);
  bool AppendToPendingCalendarEventsRequest(const TSefiraRequestData& data);
  bool CheckAlreadyRequested(TSefiraRequestType type, const TSefiraRequestData& data) const;
  TSefiraDataRequest* GetPendingRequest(int32_t nRequestID);
  // An answer says what kind of request it is for, which may be gone by then.
  void RequestDone(int32_t nRequestID, TSefiraRequestType answered = {});

  bool CanSend() const;
  void Send(TSefiraDataRequest& request);
  void SendPaced(TPacedRequests& paced);
  void SendAllPendingMessages();
  void SendCalendarCryptoListRequest(const CalendarCryptoListRequestRec& request);
  void SendZerediATVSubscribers();
  void OnTimeout(TPacedRequests& paced);
  TPacedRequests* FindPaced(TSefiraRequestType type);
  size_t CountSent(const TPacedRequests& paced) const;
  std::string QueueText(const TPacedRequests& paced) const;

  // Answers. Each reads all fields first and does nothing when some were missing.
  struct TAnswerKind;
  void ProcessError(TAnswer& answer);

  template <class T>
  std::optional<std::vector<T>> CollectCalendar(TAnswer& answer,
                                                void (*read)(TProtocolFieldDecoder&, std::vector<T>&));
  template <class T>
  void ProcessCalendarList(TAnswer& answer, uint32_t message,
                           void (*read)(TProtocolFieldDecoder&, std::vector<T>&));
  void ProcessCalendarEvents(TAnswer& answer);
  void ProcessEconomicCalendarCountries(TAnswer& answer);
  void ProcessCalendarCategories(TAnswer& answer);
  void ProcessCryptoCalendarCategories(TAnswer& answer);
  void ProcessCalendarCryptoList(TAnswer& answer);
  void PostWhatCameOfCalendar(const TAnswer& answer);

  void ProcessIconInfo(TAnswer& answer);
  void ProcessIconFile(TAnswer& answer);
  bool RefuseIconFileName(const TAnswer& answer, std::string_view name);

  static void PostZerediError(uint32_t message, const std::string& ticker);
  bool RefuseZerediStatus(const TAnswer& answer, std::string_view operation, uint32_t errorMessage);
  void ProcessZerediARRGData(TAnswer& answer);
  void ProcessZerediATVSubscriber(TAnswer& answer);
  void ProcessZerediATVSubscriberError(TAnswer& answer);
  void ProcessZerediATVHistoryData(TAnswer& answer);

  void ProcessInsiderHistory(TAnswer& answer);
  void ProcessInsiderRanking(TAnswer& answer);
  void ProcessInsiderAlarm(TAnswer& answer);
  void ProcessInsiderAlarmSummary(TAnswer& answer);
  void ProcessInsiderScreening(TAnswer& answer);
  void ProcessInsiderAlarmTrigger(TAnswer& answer);

  TInfoClientProcessor& m_InfoClientProcessor;
  int32_t m_nRequestID = 0;  // the last one given
  std::list<TSefiraDataRequest> m_lstPendingMessages;
  TServiceConnectionStatus m_scsSefiraServiceConnection = TServiceConnectionStatus::scsServiceDisconnected;
  std::array<TPacedRequests, 2> m_arPaced;
  std::optional<TMessageQueueHandler<TZerediATVSubscriberReq>> m_mqhZerediATVSubscriber;
  TPartialAnswers<EconCalendarEventRec, CryptoCalendarEventRec, EconCalendarCountryRec, CalendarCategoryRec,
                  CalendarCryptoRec, TZerediQuarter, TZerediATVHistory, TInsiderInformationData,
                  TInsiderRankingData, TInsiderScreeningData>
      m_Collected;
};

}  // namespace kestro
