// What the back office is asked for: the message by which each request is posted, its record, the code of the
// request and its fields.
#include <chrono>
#include <utility>

#include "core/MathUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "platform/Clock.h"
#include "platform/Thread.h"
#include "records/AccountRecords.h"
#include "records/PositionRecords.h"
#include "records/RecordText.h"
#include "records/RoutingRequestRecords.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"
#include "routing/services/BackOfficeProtocolDecoderU.h"

namespace kestro {
namespace {

using krell::ExchangeOrBlank;

constexpr int32_t kReserved = 0;

template <class... Fields>
TKrellFrame Request(TBrokerID nBrokerID, TMessageID nMessageID, uint8_t nCode, const Fields&... fields) {
  constexpr uint8_t kBackOffice = 5;
  return TKrellFrame(kBackOffice, static_cast<uint16_t>(IdValue(nBrokerID)), nMessageID, nCode, nMessageID,
                     fields...);
}
template <class Record, class... Fields>
TKrellFrame Request(const Record& request, uint8_t nCode, const Fields&... fields) {
  return Request(request.nBrokerID, request.nMessageID, nCode, fields...);
}

TKrellFrame LeverageChange(const TLeverageChangeRequest& r) {
  constexpr int32_t kVersion = 2;
  return Request(r.nBrokerID, TMessageID{r.nRequestID}, 14, kVersion, r.strAccountID, r.AssetID.strTicker,
                 ExchangeOrBlank(r.AssetID.nBolsa), static_cast<int32_t>(Trunc(r.dLeverBuy)), r.mtMargin,
                 r.pmPosition, r.dLeverBuy, r.dLeverSell);
}

// Some brokers have thousands of accounts, and after a login each is asked for: not all at once.
class TPace {
 public:
  static constexpr std::chrono::milliseconds kPause{50};

  bool MaySend() {
    constexpr int kMost = 200;
    const int64_t now = platform::MillisecondTicks();
    if (now - m_nSince >= kPause.count()) {
      m_nSince = now;
      m_nSent = 0;
    }
    return ++m_nSent <= kMost;
  }

 private:
  int64_t m_nSince = 0;
  int m_nSent = 0;
};

}  // namespace

void AddBackOfficeRequests(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellNotasListRequestRec>(WM_KRELL_BACKOFFICE_NOTAS_LIST,
                                              [](const auto& r) { return Request(r, 0, r.strAccountID); });
  to.OnPlainRequest<KrellNotasRequestRec>(WM_KRELL_BACKOFFICE_NOTAS, [](const auto& r) {
    return Request(r, 1, r.strAccountID, r.nBolsa, r.dtDate);
  });
  to.OnPlainRequest<KrellNotasRequestRec>(
      WM_KRELL_BACKOFFICE_EXTRATO_CC, [](const auto& r) { return Request(r, 2, r.strAccountID, r.dtDate); });
  to.OnPlainRequest<KrellBalanceRequestRec>(WM_KRELL_BACKOFFICE_BALANCE,
                                            [](const auto& r) { return Request(r, 3, r.strAccountID); });
  to.OnPlainRequest<KrellProventosRequestRec>(WM_KRELL_BACKOFFICE_PROVENTOS,
                                              [](const auto& r) { return Request(r, 4, r.strAccountID); });
  to.OnPlainRequest<KrellCorretagemRequestRec>(WM_KRELL_BACKOFFICE_CORRETAGEM, [](const auto& r) {
    return Request(r, 5, r.dtStartDate, r.dtEndDate);
  });
  to.OnMessage(WM_KRELL_BACKOFFICE_ACCOUNT_REQUEST, [&to, pace = TPace()](platform::Message& posted) mutable {
    if (!pace.MaySend()) {
      platform::PostToThreadDelayed(platform::CurrentThreadId(), std::move(posted), TPace::kPause);
      return;
    }
    const auto r = posted.Take<KrellBackOfficeAccountRec>();
    if (r && to.CanSend()) to.Send(Request(*r, 8, r->strAccountID));
  });
  to.OnPlainRequest<ConfirmationRec>(WM_BACKOFFICE_RLP_CONFIRMATION_RESP, [](const auto& r) {
    return Request(r, 11, r.strAccount, r.strResultID, r.bConfirm);
  });
  to.OnPlainRequest<KrellBackOfficeNewPositionRec>(WM_BACKOFFICE_SUB_NEW_POSITION, [](const auto& r) {
    LogRoteamento(RecordText("TBackOfficeProtocolDecoder.BuildNewSubscribePosition : CorretoraID=",
                             r.nBrokerID, " MsgID=", r.nMessageID));
    return Request(r, 12, r.bSubscribe);
  });
  to.OnPlainRequest<TLeverageChangeRequest>(WM_BACKOFFICE_CHANGE_LEVERAGE, LeverageChange);
  to.OnPlainRequest<TAccountTransfer>(WM_BACKOFFICE_ACCOUNT_TRANSFER, [](const auto& r) {
    constexpr int32_t kVersion = 1;
    return Request(r, 15, kVersion, r.strAccountID, r.SourceExchange, r.DestExchange, r.strTicker, r.nQtd);
  });
  to.OnPlainRequest<KrellExtratoRequest>(WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO, [](const auto& r) {
    return Request(r.nBrokerID, TMessageID{r.nRequestID}, 17, kReserved, r.strAccount, r.dtStartDate,
                   r.dtFinalDate, r.nRequestID);
  });
  // Accounts of a simulator are kept by the routing service itself, which has the same requests.
  to.OnPlainRequest<TPositionModeRequest>(WM_BACKOFFICE_POSITION_MODE, [](const auto& r) {
    return r.bSimulator
               ? BrokerRequest(r, 59, kReserved, r.strAccountID, r.strTicker, r.nBolsa, r.pmPositionMode)
               : Request(r, 18, kReserved, r.strAccountID, r.strTicker, r.nBolsa, r.pmPositionMode);
  });
  to.OnPlainRequest<TPositionModeRequest>(WM_BACKOFFICE_ACCOUNT_CONFIG, [](const auto& r) {
    return r.bSimulator ? BrokerRequest(r, 60, kReserved, r.strAccountID, r.strTicker, r.nBolsa)
                        : Request(r, 19, kReserved, r.strAccountID, r.strTicker, r.nBolsa);
  });
}

}  // namespace kestro
