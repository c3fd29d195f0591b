/*
 * Sends requests for news history and server icons to the Info client through TellInfo. Neither
 * method waits for the data.
 */
#include "startup/IDataFeedInfo.h"

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {

void IDataFeedInfo::RequestNewsHistory(NewsHistoryRequestRec request, std::string_view a_strAgency) {
  // Passed without a move, because the log line below still reads both dates.
  TellInfo(WM_NEWS_HISTORY, request);
  LogPerformance(RecordText("TDataFeedManager.RequestNewsHistory ", a_strAgency, " from ",
                            DateTimeToStr(request.dtStart), " To ", DateTimeToStr(request.dtEnd)),
                 0, PerformanceLogType::pltKestro);
}

bool IDataFeedInfo::RequestServerIconInfo(std::string_view strTicker, TIconType nType, TIconFormat nFormat,
                                          TIconDimension nDimensions, TIconTheme nTheme) {
  // False means that nothing was sent and the caller may try again once connected. True only says
  // that the request was handed on, not that the server has such an icon.
  if (GetInfoState() == TConnectionState::csDisconnected) return false;
  TellInfo(WM_SERVER_ICON_INFO, TServerIconFileData{.strName = std::string(strTicker),
                                                    .nType = nType,
                                                    .nFormat = nFormat,
                                                    .nDimensions = nDimensions,
                                                    .nTheme = nTheme,
                                                    .bRequested = true});
  return true;
}

}  // namespace kestro
