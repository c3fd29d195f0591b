/*
 * Checks the functions through which the program asks for community services. They run against a
 * feed that records messages instead of passing them to a session, so no server or thread is
 * needed. A table covers the message number and record type of the calls, and the tests below it
 * look at values the functions fill in themselves and at requests they drop. Reading a record back
 * belongs directly after the call that made it.
 */
#include <gtest/gtest.h>

#include "community/CommunityRequests.h"
#include "support/RecordingFeed.h"

namespace kestro {
namespace {

using test::SentRecord;
using test::TRecordingFeed;

// An entry holds the target, the message number, the type of the record and the call to make, in
// which feed is the recording feed. With void the message has no record. Several calls share 1719
// with ChannelRequestRec, and two share TPhotoUpdateRequest under the numbers 1717 and 1730, so
// number and type have to be given together. A new request function needs an entry here, or this
// table does not notice when its number changes. Most arguments are empty records, as the table
// says nothing about their values.
const test::TOperation kRequests[] = {
    SENDS("Info", 1714, SearchRequestRec, SearchTradingRoomUser(feed, {})),
    SENDS("Info", 1715, UserRequest, TradingRoomUserRequest(feed, {})),
    SENDS("Info", 1717, TPhotoUpdateRequest, ChangeUserPhoto(feed, {})),
    SENDS("Info", 1718, PinnedChannelsListRec, ChangePinnedList(feed, {})),
    SENDS("Info", 1719, ChannelRequestRec, ValidateChannelName(feed, "Name", 1)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelDeleteRequest(feed, 1, 2)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelTyping(feed, 1, true)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelNotification(feed, 1, 0)),
    SENDS("Info", 1719, ChannelRequestRec, ChangeChannelUserState(feed, 1, 2, 3)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelMessageReactionList(feed, 1, 2, 3)),
    SENDS("Info", 1719, ChannelRequestRec, ChannelMessageReadList(feed, 1, 2)),
    SENDS("Info", 1720, ChannelMessageSingleRec, ChannelMessageSingle(feed, 1, 2)),
    SENDS("Info", 1726, ChannelMessageActionToSendRec, ChannelMessageReaction(feed, 1, 2, 3)),
    SENDS("Info", 1727, ChannelMessageHistoryRequest, ChannelMessageHistory(feed, {.nChannelID = 1})),
    SENDS("Info", 1728, ChannelMessageChecksumRequest, ChannelMessageChecksum(feed, {})),
    SENDS("Info", 1729, TChannelFileHistoryRequest, ChannelFileHistory(feed, {})),
    SENDS("Info", 1730, TPhotoUpdateRequest, ChangeChannelPhoto(feed, {})),
    SENDS("Info", 1731, CancelRequestRec, TradingRoomCancelFileDownloadRequest(feed, {.nChannelID = 1})),
    SENDS("Info", 1742, void, DisableCreateChannelTimer(feed)),
    SENDS("Info", 1744, TUserStatusRequest, TradingRoomSendUserStatusRequest(feed, {})),
    SENDS("Info", 1801, NotificationChannelRequestRec, NotificationCenterChannelRequest(feed, {})),
    SENDS("Info", 1802, TNotificationHistoryRequest, NotificationCenterChannelHistory(feed, {})),
    SENDS("Info", 1804, NotificationMessageActionToSendRec, NotificationCenterMessageAction(feed, {}, 1, {})),
    SENDS("Info", 1805, TNotificationPopedUpRec, NotificationCenterMarkPopedUp(feed, {}, {1, 2})),
    SENDS("Info", 1923, TStreamingInfoRec, SendStreamingData(feed, {})),
    SENDS("Info", 1925, int32_t, RequestSTUNServerList(feed, 1)),
    SENDS("Info", 1926, int64_t, StrategyStoreRequestMediaFile(feed, 1)),
    SENDS("Info", 1927, void, StrategyStoreRequestStrategyList(feed)),
    SENDS("Info", 1929, TUploadMediaReq,
          StrategyStoreRequestUploadMedia(feed, 1, "Name", {}, "a/b.png", "bytes")),
    SENDS("Info", 1930, TPlanActionRequest, StrategyStoreRequestPlanAction(feed, {})),
    SENDS("Info", 1931, TDeleteMediaReq, StrategyStoreRequestDeleteMedia(feed, {})),
    SENDS("Info", 1933, TNameCheckRequest, StrategyStoreNameCheck(feed, {})),
    SENDS("Info", 1934, int64_t, StrategyStoreRequestStratetyContract(feed, 1)),
    SENDS("Info", 1935, int64_t, StrategyStoreRequestStratetyContractSign(feed, 1)),
    SENDS("Info", 1936, int64_t, StrategyStoreRequestGalleryMedia(feed, 1)),
    SENDS("Info", 1716, UserExtendedInfoRec, ChangeUserExtendedInfo(feed, {})),
    SENDS("Info", 1722, ChannelExtendedInfoRec, ChangeChannelExtendedInfo(feed, {})),
    SENDS("Info", 1723, ChannelCreateRequestRec, ChannelCreateRequest(feed, {})),
    SENDS("Info", 1724, ChannelMemberSearchRequest, ChannelSearchMemberRequest(feed, {})),
    SENDS("Info", 1725, ChannelNewMessageToSendRec, ChannelNewMessage(feed, {})),
    SENDS("Info", 1732, int64_t, TradingRoomUploadFile(feed, 1)),
    SENDS("Info", 1757, std::vector<TUserInfoChecksum>, TradingRoomSendUserChecksumRequest(feed, {})),
    SENDS("Info", 1803, NotificationFileDownloadRequest, NotificationCenterDownloadFile(feed, {})),
    SENDS("Info", 1913, TAlarmRequest, AlarmRequest(feed, {})),
    SENDS("Info", 1928, TPlanDescription, StrategyStoreRequestEditOrCreatePlan(feed, {})),
    SENDS("Info", 1932, TStrategySearchQuery, StrategyStoreRequestSearchStrategy(feed, {})),
    SENDS("Info", 2071, TKestroAIInferenceRequest, RequestKestroAIInference(feed, {})),
    SENDS("Info", 2072, TKestroAIFeedbackRequest, RequestKestroAIFeedback(feed, {})),
};

TEST(CommunityRequests, EachSendsItsMessageWithItsRecord) {
  TRecordingFeed feed;
  // One feed serves the whole table, so the entries run one after another on the same recorder.
  test::ExpectEachIsSent(feed, kRequests);
}

TEST(CommunityRequests, FillInWhatTheCallerLeavesOpen) {
  TRecordingFeed feed;
  ChannelFileHistory(feed, {.nChannelID = 1});
  // Left open, the number wanted becomes the largest 32-bit value, which is written to the frame
  // as four bytes of FF.
  EXPECT_EQ(SentRecord<TChannelFileHistoryRequest>(feed).nDesiredCount, 0xFFFF'FFFF);
  ChannelMessageHistory(feed, {.nChannelID = 1});
  // Just the step from one request to the next is fixed. The first number depends on how many
  // histories were asked for earlier in the process, for example by the table above.
  const int64_t first = SentRecord<ChannelMessageHistoryRequest>(feed).nRequestID;
  ChannelMessageHistory(feed, {.nChannelID = 1});
  EXPECT_EQ(SentRecord<ChannelMessageHistoryRequest>(feed).nRequestID, first + 1);
  // The name is the part of the path after the last slash, and the size is that of the data handed
  // over, 5 for "bytes". The path is not opened for this, so the file need not exist.
  StrategyStoreRequestUploadMedia(feed, 1, "Name", {}, "/home/user/cover.png", "bytes");
  const auto upload = SentRecord<TUploadMediaReq>(feed);
  EXPECT_EQ(upload.strFileName, "cover.png");
  EXPECT_EQ(upload.nFileSize, 5);
}

TEST(CommunityRequests, AboutNoChannelAreDropped) {
  TRecordingFeed feed;
  // The channel ID -1 means that there is no channel. The two general functions are called
  // directly here, each with a record that is otherwise empty.
  ChannelMessageAction(feed, {.nChannelID = -1});
  TradingRoomChannelRequest(feed, {.nChannelID = -1});
  // Looked at once after both calls, so a message from either of them would make the test fail.
  EXPECT_TRUE(feed.Take().empty());
}

}  // namespace
}  // namespace kestro
