/*
 * Passive records and choice lists for notices, survey answers, video announcements, proxy
 * settings and order entry. Data goes one way through them: a producer fills a record and the
 * interface reads it. The exception is GenericPopUp, which also carries a callback, so a click on
 * its link leads back into the code that made the notice.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"

// What a user interface shows and lets the user choose.
namespace kestro {

struct TNpsAnswer {  // to the satisfaction survey
  int32_t nScore = 0;
  std::string strFeedback;
};

// The numbers follow from the order, for example ntNews is 6 and ntOthers is 8. Add new names at
// the end, because one inserted earlier shifts the value of those behind it.
enum class TNotificationType : uint8_t {
  ntRoteamento,
  ntOrders,
  ntRoteamentoSubAcc,
  ntRoteamentoRisk,
  ntRoteamentoError,
  ntRoteamentoText,
  ntNews,
  ntAlarm,
  ntOthers,
  ntTapeReading,
  ntMeta,
  ntHorario,
  ntStrategy,
  ntError,
  ntWarning,
  ntRotWarning,
  ntInfo,
  ntRotNewOrder,
  ntRotAlert,
  ntRoteamentoRejection,
  ntRoteamentoBlockedByRisk,
  ntRoteamentoBlockedByBroker,
  ntRoteamentoBalanceRejection,
  ntRoteamentoMarginRejection,
  ntRoteamentoApiRejection,
  ntKrellWarning,
  ntRiskBlock,
  ntRiskUnblock,
  ntChat,
  ntBrokerMonitor,
  ntNotification,
  ntExtern,
  ntChatCall,
  ntCrossMarket,
  ntTransfer,
  ntPerformance,
  ntEconomicCalendarAlarm,
  ntOrderSignalFollower,
  ntOrdersAutoStratLight,
  ntOrdersAutoStratPremium,
  ntCopilotConfirmationOrder,
  ntAlgoEncilhamento,
  ntAlgoNotification,
  ntKestroAI,
  ntOrderMAMFollower
};

using TURLEvent = std::function<void(std::string_view url)>;

// A notice for the user. The event is called when its link is clicked.
struct GenericPopUp {
  std::string strID;
  std::string strTitle;
  std::string strMessage;
  std::string strURL;
  uint32_t clColor = 0;
  // Empty unless the producer sets it, and calling an empty std::function throws, so test it
  // first. The handler gets a string_view and must copy the text if it keeps it after the call.
  TURLEvent urlEvent;
  // A notice whose type is never set counts as ntRoteamento, the value 0, and not as ntOthers.
  TNotificationType ntNotification{};
};

// A live video is announced.
struct VideoLiveRec {
  int32_t nMsgFromYoutube = 0, nProtocolVersion = 0;
  std::string strChannelTitle;
  std::string strVideoTitle;
  std::string strVideoDescription;
  std::string strVideoID;
  std::string strDefaultThumbnailUrl;
  int32_t nDefaultThumbnailHeight = 0, nDefaultThumbnailWidth = 0;
  std::string strMediumThumbnailUrl;
  int32_t nMediumThumbnailHeight = 0, nMediumThumbnailWidth = 0;
  std::string strHighThumbnailUrl;
  int32_t nHighThumbnailHeight = 0, nHighThumbnailWidth = 0;
  TDateTime dtPublishedAt = 0;
};

enum class ProxyConnectionType : uint8_t { pcNone, pcHTTP, pcSocks };

// How the user enters orders.
enum class TOneClickTradingType : uint8_t { otDisabled, otMouseRight, otMouseMiddle };
enum class TBoletaFocusType : uint8_t { ftQtd, ftTicker, ftPrice, ftAccount };
enum class TBoletaType : uint8_t { btNormal, btMini, btMicro };
enum class TBoletaPriceType : uint8_t { bpLast, bpBuy, bpSell };

}  // namespace kestro
