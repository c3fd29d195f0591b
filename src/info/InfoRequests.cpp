#include "info/InfoRequests.h"

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {

void RequestNewsHistory(IDataFeedRequests& feed, NewsHistoryRequestRec request,
                        std::string_view a_strAgency) {
  feed.TellInfo(WM_NEWS_HISTORY, request);
  LogPerformance(RecordText("TDataFeedManager.RequestNewsHistory ", a_strAgency, " from ",
                            DateTimeToStr(request.dtStart), " To ", DateTimeToStr(request.dtEnd)),
                 0, PerformanceLogType::pltKestro);
}

bool RequestServerIconInfo(IDataFeedRequests& feed, std::string_view strTicker, TIconType nType,
                           TIconFormat nFormat, TIconDimension nDimensions, TIconTheme nTheme) {
  if (feed.GetInfoState() == TConnectionState::csDisconnected) return false;
  feed.TellInfo(WM_SERVER_ICON_INFO, TServerIconFileData{.strName = std::string(strTicker),
                                                         .nType = nType,
                                                         .nFormat = nFormat,
                                                         .nDimensions = nDimensions,
                                                         .nTheme = nTheme,
                                                         .bRequested = true});
  return true;
}

}  // namespace kestro
