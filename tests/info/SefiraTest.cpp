/*
 * Drives an info client over a scripted server line and checks both directions: the exact bytes
 * that each kind of request puts on the wire, and the records that reach other windows when
 * answers come in. Small builders compose expected and incoming frames byte by byte. A session
 * object asks through the client and plays the server, while a receiver object publishes its
 * window and thread IDs in the global handles and collects what is posted there. Tests that need
 * records create the receivers before the session, so the session is destroyed first. The session
 * spends request number 1 in its constructor, so the first request of a test is number 2.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "InfoSession.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "info/SefiraDataTypesU.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using test::RunOnThread;
using test::WaitFor;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::SizeIs;

// Fields as they stand on the wire.
template <class T>
std::string Raw(T value) {
  // Copies the bytes of the value as they lie in memory, so T must be a plain number type. The
  // frames use little-endian order, as the 7 written as 07 00 in ServiceState shows, so these
  // helpers fit a little-endian host.
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
std::string Byte(int value) { return Raw(static_cast<uint8_t>(value)); }
std::string Word(size_t value) { return Raw(static_cast<uint16_t>(value)); }
std::string Int(int32_t value) { return Raw(value); }
std::string Number(double value) { return Raw(value); }
// The length word counts only the bytes after it: "BR" becomes 02 00 42 52. Bytes are counted, not
// characters, so an accented letter in UTF-8 adds two.
std::string Text(std::string_view bytes) { return Word(bytes.size()) + std::string(bytes); }
// Unlike in Text, the length here includes its own two bytes: an item of 3 bytes is preceded by 5.
// With it a reader can step over trailing fields that it does not know.
std::string Sized(const std::string& item) { return Word(item.size() + 2) + item; }

// The length covers the whole frame: start byte, message, two length bytes, four of request ID,
// sub ID and end byte make 10, plus the body. The request ID therefore starts at offset 4, the sub
// ID stands at 8 and the body begins at 9; the tests index frames by these offsets.
std::string Frame(int message, int32_t requestID, int subID, const std::string& body) {
  return "\x02"s + Byte(message) + Word(10 + body.size()) + Int(requestID) + Byte(subID) + body + "\x03";
}
std::string Answer(int32_t requestID, int subID, const std::string& body) {
  return Frame(25, requestID, subID, body);
}
// The answer, and before it each piece of it that lacks something. Those must have no effect.
std::string AnswerAfterPieces(int32_t requestID, int subID, const std::string& body) {
  // Starts at two bytes, so a body of 5 bytes gives four frames, with 2, 3, 4 and 5 bytes. A body
  // shorter than two bytes would give no frame at all, not even the complete one; such answers are
  // sent with Answer.
  std::string frames;
  for (size_t length = 2; length <= body.size(); ++length)
    frames += Answer(requestID, subID, body.substr(0, length));
  return frames;
}
// Seven bytes in all, which is the length given in the third and fourth. The s suffix is needed
// because the literal contains a zero byte, where a plain C string would end.
std::string ServiceState(int state) { return "\x02\x11\x07\0\x07"s + Byte(state) + "\x03"; }

// Everyone who gets answers of the service.
class TReceivers {
 public:
  // One window stands in for three managers, so their messages land in one list; the calc manager
  // has a window of its own so that a second delivery of the same data can be told apart. The
  // thread ID is published before the thread starts.
  TReceivers() {
    g_CalendarManagerHandle = g_ZerediDataManagerHandle = g_InsiderInformationManagerHandle = m_Window.Id();
    g_CalcZerediDataManagerHandle = m_CalcWindow.Id();
    g_nFilesThreadID = m_FilesThread.Id();
    m_FilesThread.Start();
  }
  // The handles are global and outlive this object. Resetting them keeps a later test from posting
  // to windows that no longer exist.
  ~TReceivers() {
    g_CalendarManagerHandle = g_ZerediDataManagerHandle = g_InsiderInformationManagerHandle = 0;
    g_CalcZerediDataManagerHandle = 0;
    g_nFilesThreadID = 0;
  }

  // The next record that comes with this message.
  template <class T>
  T Take(uint32_t id, int64_t* lParam = nullptr) {
    return TakeFrom<T>(m_Messages, id, lParam);
  }
  template <class T>
  T TakeFromCalc(uint32_t id) {
    return TakeFrom<T>(m_CalcMessages, id, nullptr);
  }
  bool Has(uint32_t id) const {
    return std::ranges::find(m_Messages, id, &platform::Message::id) != m_Messages.end();
  }
  size_t Count() const { return m_Messages.size(); }

 private:
  using TMessages = std::vector<platform::Message>;

  // Waits for the first message with this ID, wherever it stands in the list, and removes it, so
  // repeated calls return records in order of arrival and messages with other IDs stay for later
  // calls. If none comes, the expectation fails but the test goes on with a default record. The
  // same default is returned when the message holds no T, so callers check the contents too.
  template <class T>
  T TakeFrom(TMessages& messages, uint32_t id, int64_t* lParam) {
    T record{};
    const bool came = WaitFor([&] {
      const auto message = std::ranges::find(messages, id, &platform::Message::id);
      if (message == messages.end()) return false;
      if (lParam) *lParam = message->lParam;
      if (const auto taken = message->Take<T>()) record = *taken;
      messages.erase(message);
      return true;
    });
    EXPECT_TRUE(came) << GetWindowMessageName(static_cast<int32_t>(id));
    return record;
  }

  // The order of these members matters. The window callbacks append to the lists, and the thread
  // takes the ID of m_Window when it is initialised, so lists come first, then windows, then the
  // thread. Destruction runs the other way round.
  TMessages m_Messages, m_CalcMessages;
  platform::Window m_Window{[this](platform::Message& message) { m_Messages.push_back(std::move(message)); }};
  platform::Window m_CalcWindow{
      [this](platform::Message& message) { m_CalcMessages.push_back(std::move(message)); }};
  // Passes everything posted to this thread on to the main window, so that Take finds file data in
  // the same list as the rest. The window ID is captured by value, and the loop ends when
  // ReadMessage returns false.
  platform::Thread m_FilesThread{"files", [window = m_Window.Id()] {
                                   platform::Message message;
                                   while (platform::ReadMessage(message))
                                     platform::PostToWindow(window, std::move(message));
                                 }};
};

// A session whose server says that the service is there.
class TSefiraSession {
 public:
  // Announces the service with state 5, then waits until the category request is out. That request
  // has number 1 and sub ID 11, and it stays unanswered unless a test answers it.
  TSefiraSession() {
    m_Session.Line().Send(ServiceState(5));
    m_Session.Client().Request(WM_CALENDAR_CATEGORIES);  // the first request: when it is out, others follow
    Sent(1);
  }

  template <class T>
  void Ask(uint32_t message, T record) {
    m_Session.Client().Request(message, std::move(record));
  }
  void Say(const std::string& bytes) { m_Session.Line().Send(bytes); }
  // Looks only at frames of message 25; the crypto calendar requests go out as 31 and must be
  // fetched from m_Session directly. The count is a minimum, so the result can hold more frames
  // than asked for.
  std::vector<std::string> Sent(size_t count) { return m_Session.Sent(25, count); }
  std::vector<int32_t> SentIDs(size_t count) {
    std::vector<int32_t> ids;
    // The number is copied out with memcpy because offset 4 of a string need not be aligned for an
    // int32_t.
    for (const std::string& frame : Sent(count)) std::memcpy(&ids.emplace_back(), &frame[4], 4);
    return ids;
  }

  test::TInfoSession m_Session;
};

// The lower-case ticker shows which requests change it: the financial requests send PETR4, the
// insider requests send petr4 as given.
const TAssetIdentifier kPetr{"petr4", 'B', 0};

TEST(Sefira, SendsEachRequestInItsForm) {
  RunOnThread([] {
    TSefiraSession session;
    std::vector<std::string> expected = {Frame(25, 1, 11, Byte(0))}, expectedCrypto;
    int32_t id = 1;
    // Both messages draw from one counter, so a crypto request leaves a gap in the numbers of
    // message 25. The counter starts at 1, the number of the session's own category request, and
    // is raised before use, so the first frame added here expects 2.
    const auto add = [&](int message, int subID, const std::string& body) {
      (message == 25 ? expected : expectedCrypto).push_back(Frame(message, ++id, subID, body));
    };

    session.Ask(WM_FINANCIALS_BASIC_DATA, TBasicFinancialsDataRec{45'000, 45'365.5, kPetr});
    add(25, 1, "\x01" + Number(45'000) + Number(45'365.5) + Text("PETR4"));
    session.Ask(WM_FINANCIALS_FULL_DATA,
                TFullFinancialsDataRec{1, 2, TFinancialsFrequencyType::fftLast12Months,
                                       TFinancialsReportType::fftFlow, kPetr});
    add(25, 2, "\x01" + Number(1) + Number(2) + "\x03\x02" + Text("PETR4"));

    CalendarEventsRec events{.nRelevance = TImpact::tiHigh, .dtStart = 1, .dtEnd = 2};
    events.plLanguage = TKestroLanguage::ES_ES;
    session.Ask(WM_ECONCALENDAR_EVENTS, events);
    // With no countries given, nine default codes are sent: a count byte and then two letters
    // each, without separators. The zero at the end is the count of categories.
    add(25, 3, "\x03\x02\x03" + Number(1) + Number(2) + "\x09USDEBRCNFRJPGBRUEA" + Byte(0));
    events.lstCountryCodes = {"BR", "US"};
    events.lstCategories = {7, 9, 200};
    session.Ask(WM_ECONCALENDAR_EVENTS, events);
    // The count and the letters are separate literals because B is a hex digit: "\x02BRUS" would
    // be read as the one character 0x2B followed by RUS. Categories take one byte each, so 200 is
    // sent as C8.
    add(25, 3, "\x03\x02\x03" + Number(1) + Number(2) + "\x02" + "BRUS" + "\x03\x07\x09\xC8");
    session.Ask(WM_CRYPTOCALENDAR_EVENTS,
                CryptoCalendarEventsRec{5, TKestroLanguage::EN_US, 1, 2, "btc,eth", {4}});
    add(31, 3, "\x02\x01" + Number(1) + Number(2) + Text("BTC,ETH") + "\x01\x04");
    session.Ask(WM_ECONCALENDAR_COUNTRIES_LIST, CalendarCountriesListRec{5, 45'000});
    // The 45'000 in the request does not reach the wire; a zero is expected in its place.
    add(25, 4, "\x01" + Number(0));
    session.m_Session.Client().Request(WM_CALENDAR_CATEGORIES_CRYPTO);
    add(31, 7, Byte(0));

    TServerIconFileData icon{.strName = "Açúcar",
                             .nType = TIconType::itCrypto,
                             .nFormat = TIconFormat::ifPNG,
                             .nDimensions = TIconDimension::id20x20,
                             .nTheme = TIconTheme::ithColor,
                             .nFileStart = 70'000};
    session.Ask(WM_SERVER_ICON_INFO, icon);
    add(25, 5, "\x02" + Text("Açúcar") + "\x03\x02\x07\x03");
    session.Ask(WM_SERVER_ICON_FILE, icon);
    // The same body as for the icon info, followed by the start offset. 70'000 does not fit in 16
    // bits, so a shortened offset would be noticed. The name goes out in the bytes it was given
    // in.
    add(25, 6, "\x02" + Text("Açúcar") + "\x03\x02\x07\x03" + Int(70'000));

    session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, "petr4"s);
    add(25, 12, Byte(0) + Text("petr4"));
    session.Ask(WM_REQUEST_ZEREDI_ATV_HISTORY_DATA, "petr4"s);
    add(25, 15, Byte(0) + Text("petr4"));

    const TInsiderFilterRequest filter{TInsiderInformationGroupType::igtTesouraria, 1.5, 2.5};
    // 17 is the number of bytes that follow it: one for the group and eight for each of the two
    // limits. Here the length does not include itself, unlike in Sized.
    const std::string filterItem = Int(17) + "\x03" + Number(1.5) + Number(2.5);
    session.Ask(WM_REQUEST_INSIDER_INFORMATION,
                TInsiderInformationRequest{9, kPetr, TInsiderInformationDataType::idtBalance, 1, 2});
    add(25, 16, "\x01\x01" + Text("petr4") + "B" + Number(1) + Number(2));
    session.Ask(WM_SUBSCRIBE_INSIDER_INFORMATION, TSubsInsiderInformation{9, true, false, kPetr});
    add(25, 17, "\x01\x01"s + Byte(0) + Text("petr4") + "B");
    session.Ask(WM_REQUEST_INSIDER_RANKING, TInsiderRankingRequest{9, 'B', 55, 1, 2});
    add(25, 18, Byte(0) + "B\x37" + Number(1) + Number(2));
    session.Ask(WM_REQUEST_INSIDER_ALARM, TInsiderServerAlarm{.iaAction = TInsiderActionAlarm::iaEdit,
                                                              .nAlarmID = 77,
                                                              .opType = TInsiderInformationOpType::iotSell,
                                                              .atType = TInsiderAlarmType::atBolsa,
                                                              .strDescription = "ação",
                                                              .strSound = "beep",
                                                              .nColor = 0xFF00,
                                                              .lstData = {filter, filter},
                                                              .strFilterName = "f"});
    // The body repeats the request number as 64 bits. It is written as id + 1 because the argument
    // is evaluated before add raises the counter. The description is converted to one byte per
    // character, so "ação" is expected as four bytes, and the list of filters is preceded by its
    // count.
    add(25, 19,
        Byte(0) + Raw<int64_t>(id + 1) + "\x01" + Raw<int64_t>(77) + "\x01\x03" + Text("a\xE7\xE3o") +
            Int(0xFF00) + Text("beep") + Text("f") + Int(2) + filterItem + filterItem);
    session.Ask(WM_REQUEST_INSIDER_SUMMARY, TInsiderServerSummary{.dtLastUpdate = 3});
    add(25, 20, Byte(0) + Number(3) + Raw<int64_t>(id + 1));
    session.Ask(WM_REQUEST_INSIDER_SCREENING,
                TInsiderServerScreening{.strDescription = "d",
                                        .nStartIndex = 100,
                                        .dtBegin = 1,
                                        .dtEnd = 2,
                                        .dctFilters = {{filter.gtPlayer, filter}}});
    add(25, 21,
        Byte(0) + Raw<int64_t>(id + 1) + "\x03" + Byte(0) + Text("d") + Number(1) + Number(2) + Int(100) +
            Int(100) + Int(1) + filterItem);

    session.Ask(WM_CRYPTOCALENDAR_CRYPTOS_LIST, CalendarCryptoListRequestRec{4'000, 1, 300});
    // The list of cryptos uses the number from its own record, 4'000, and takes none from the
    // counter. That is why it is pushed by hand, and the next request still gets id + 1.
    expectedCrypto.push_back(Frame(31, 4'000, 8, Word(1) + Word(300)));
    session.Ask(WM_REQUEST_ZEREDI_ATV_SUBSCRIBER, TZerediATVSubscriberReq{true, "petr4"});
    add(25, 13, Byte(0) + "\x01" + Text("petr4"));

    // Order is checked within each message kind. Across the two kinds it shows only in the request
    // numbers.
    EXPECT_EQ(session.Sent(expected.size()), expected);
    EXPECT_EQ(session.m_Session.Sent(31, expectedCrypto.size()), expectedCrypto);
  });
}

TEST(Sefira, KeepsRequestsUntilTheServiceIsThere) {
  RunOnThread([] {
    // The callback makes its requests before the service has been announced, and no category
    // request is made here, so numbering begins at 1 with the subscription.
    test::TInfoSession session(nullptr, [](TInfoClient& client) {
      client.Request(WM_SUBSCRIBE_INSIDER_INFORMATION, TSubsInsiderInformation{.AssetID = kPetr});
      client.Request(WM_REQUEST_INSIDER_ALARM, TInsiderServerAlarm{});  // not sent later
      client.Request(WM_REQUEST_INSIDER_SUMMARY, TInsiderServerSummary{});
      client.Request(WM_REQUEST_INSIDER_RANKING, TInsiderRankingRequest{.nInsiderID = 1});
      client.Request(WM_REQUEST_INSIDER_RANKING, TInsiderRankingRequest{.nInsiderID = 2});  // the same again
      client.Request(WM_REQUEST_INSIDER_SCREENING,
                     TInsiderServerScreening{.strDescription = std::string(5'000, 'x')});  // too long
      client.Request(WM_REQUEST_ZEREDI_ARRG_DATA, "PETR4"s);
    });
    // The second announcement must not send the kept requests again. Numbers are used up even by
    // requests that never go out: the alarm takes 2 and the overlong screening 5, while the
    // repeated ranking takes none. The frames sent are therefore 1, 3, 4 and 6.
    for (int i = 0; i < 2; ++i) {
      session.Line().Send(ServiceState(5));
      const auto sent = session.Sent(25, 4);
      ASSERT_THAT(sent, SizeIs(4));
      EXPECT_EQ(sent[0], Frame(25, 1, 17, "\x01"s + Byte(0) + Byte(0) + Text("petr4") + "B"));
      EXPECT_EQ(sent[1][4], 3);
      EXPECT_EQ(sent[2][4], 4);
      EXPECT_EQ(sent[3], Frame(25, 6, 12, Byte(0) + Text("PETR4")));
    }
  });
}

TEST(Sefira, KeepsThreeZerediRequestsUnderWayAndRepeatsLateOnes) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    // A complete last answer without quarters or forecast. It always names the ticker T, whatever
    // was asked, so the error for request 3 shows whether the ticker comes from the answer or from
    // the request.
    const auto noData = [](int32_t id) { return Answer(id, 12, "\0\x01"s + Text("T") + "\0\0"s); };
    for (const char* ticker : {"A", "B", "C", "D", "E"})
      session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, std::string(ticker));
    // Number 1 is the category request and does not count towards the three; A, B and C are 2, 3
    // and 4. D and E have their numbers 5 and 6 already but go out only as earlier requests end.
    EXPECT_THAT(session.SentIDs(4), ElementsAre(1, 2, 3, 4));
    session.Say(noData(3));
    EXPECT_THAT(session.SentIDs(5), ElementsAre(1, 2, 3, 4, 5));
    session.Say(Answer(4, 12, "\x07"));  // a status that nobody knows ends the request as well
    EXPECT_THAT(session.SentIDs(6), ElementsAre(1, 2, 3, 4, 5, 6));
    int64_t code = 0;
    EXPECT_EQ(receivers.Take<std::string>(WM_ZEREDI_ARRG_DATA_ERROR, &code), "T");
    // The answer with status 7 carries no ticker, so C must come from the request that was stored
    // under number 4.
    EXPECT_EQ(receivers.Take<std::string>(WM_ZEREDI_ARRG_DATA_ERROR, &code), "C");
    EXPECT_EQ(code, 2);

    // 2 and 5 are answered, 6 is lost. What came of its first answer does not count.
    const std::string quarter = Number(45'000) + Number(1) + Number(2) + Number(3) + Number(4);
    // The second byte is 0, so more is to follow and this quarter is held back. 0x28 is the size
    // of one quarter, 40 bytes or five doubles.
    session.Say(Answer(6, 12, "\0\0"s + Text("E") + "\x01\x28" + quarter));
    session.Say(noData(2) + noData(5));
    // The repeat of request 6 keeps its number. The quarter that came before it must be dropped,
    // or the list checked below would hold two quarters instead of one.
    EXPECT_THAT(session.SentIDs(7), ElementsAre(1, 2, 3, 4, 5, 6, 6));
    session.Say(Answer(6, 12, "\0\x01"s + Text("E") + "\x01\x28" + quarter + Byte(0)));
    EXPECT_THAT(receivers.Take<TARRGDataResponse>(WM_ZEREDI_ARRG_DATA).lstQuarters, SizeIs(1));

    // A new connection knows of no old request, and numbers go on.
    for (const char* ticker : {"F", "G", "H", "I"})
      session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, std::string(ticker));
    session.SentIDs(10);
    session.m_Session.LoseConnection();
    ASSERT_TRUE(WaitFor([&] { return session.m_Session.Client().GetLogged(); }));
    for (const char* ticker : {"J", "K", "L"}) session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, std::string(ticker));
    EXPECT_THAT(session.SentIDs(3), ElementsAre(11, 12, 13));
  });
}

TEST(Sefira, DeliversZerediFigures) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    const auto quarter = [](double date) {
      return Number(date) + Number(1) + Number(2) + Number(3) + Number(4);
    };
    session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, "PETR4"s);
    session.Ask(WM_REQUEST_ZEREDI_ATV_HISTORY_DATA, "PETR4"s);
    session.Sent(3);
    const std::string ticker = Text("PETR4");
    // Answers to two requests are interleaved, so each must gather its own parts. An answer
    // without quarters in the middle must neither end the request nor add anything. The last part
    // uses a quarter size of 0x38, 56 bytes: the usual 40 and two more doubles, the first of which
    // is the date of the results. The final frame has number -1 and belongs to no request.
    session.Say(AnswerAfterPieces(2, 12, "\0\0"s + ticker + "\x02\x28" + quarter(300) + quarter(200)) +
                AnswerAfterPieces(3, 16, "\0\0"s + ticker + "B\x01" + Number(9) + Number(8) + Number(7)) +
                Answer(2, 12, "\0\0"s + ticker + Byte(0)) +
                AnswerAfterPieces(2, 12,
                                  "\0\x01"s + ticker + "\x01\x38" + quarter(100) + Number(150) + Number(0) +
                                      "\x01" + quarter(400) + Number(5) + Number(6) + Number(7)) +
                AnswerAfterPieces(3, 16, "\0\x01"s + ticker + "B\x01" + Number(6) + Number(5) + Number(4)) +
                Answer(-1, 13, "\0"s + ticker + "B" + Number(0.5) + Number(-0.5)));

    const auto arrg = receivers.Take<TARRGDataResponse>(WM_ZEREDI_ARRG_DATA);
    EXPECT_EQ(arrg.strTicker, "PETR4");
    ASSERT_THAT(arrg.lstQuarters, SizeIs(3));
    EXPECT_EQ(arrg.lstQuarters[0].dtDate, 300);
    // Quarters of 40 bytes carry no results date, so the date of the quarter is used: 300 here.
    // The third quarter has its own, 150 beside the date 100.
    EXPECT_EQ(arrg.lstQuarters[0].dtResults, 300);
    EXPECT_EQ(arrg.lstQuarters[2].dtResults, 150);
    EXPECT_EQ(arrg.lstQuarters[2].dCompanySumAcceleration, 4);
    ASSERT_TRUE(arrg.pForecast);
    EXPECT_EQ(arrg.pForecast->zerediQuarter.dtDate, 400);
    EXPECT_EQ(arrg.pForecast->sKPXRadiusOptimistic, 7);
    // The same figures must reach the calc manager's window as well.
    EXPECT_THAT(receivers.TakeFromCalc<TARRGDataResponse>(WM_ZEREDI_ARRG_DATA).lstQuarters, SizeIs(3));
    EXPECT_THAT(receivers.Take<TZerediATVHistoryDataResponse>(WM_ZEREDI_ATV_HISTORY_DATA).lstHistory,
                ElementsAre(Field(&TZerediATVHistory::dtDate, 9), Field(&TZerediATVHistory::dLongValue, 4)));
    EXPECT_EQ(receivers.Take<TZerediATVSubscriber>(WM_ZEREDI_ATV_DATA).dLongTermSignal, -0.5);
  });
}

TEST(Sefira, FetchesIconFilesInParts) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    const auto info = [](std::string_view name) { return Text(name) + Int(2'500) + Int(-2); };
    for (const char* name : {"../../evil", "a/b.png", "", "a\nb", "logo.png"})
      session.Ask(WM_SERVER_ICON_INFO, TServerIconFileData{.strName = name});
    session.Sent(6);
    // Four of the names are empty or contain a slash or a line break. Take returns the oldest
    // message, so finding logo.png there shows that the answers before it produced none.
    session.Say(Answer(2, 5, info("../../evil")) + Answer(3, 5, info("a/b.png")) + Answer(4, 5, info("")) +
                Answer(5, 5, info("a\nb")) + Answer(6, 5, info("logo.png")));
    auto icon = receivers.Take<TServerIconFileData>(WM_SERVER_ICON_INFO_RETURN);
    EXPECT_EQ(icon.strFileName, "logo.png");
    EXPECT_EQ(icon.nFileSize, 2'500);
    // The checksum is sent as the signed value -2 and must arrive as the same 32 bits unsigned.
    EXPECT_EQ(icon.nChecksum, 0xFFFFFFFE);

    session.Ask(WM_SERVER_ICON_FILE, icon);
    int32_t start = 0;
    // The parts add up to the 2'500 bytes announced. Each answer makes the client ask for the next
    // part on its own, so the frame count rises from 7 to 8 and 9 while the request number stays
    // 7.
    for (const int32_t size : {1'000, 1'000, 500}) {
      const std::string request = session.Sent(7 + start / 1'000).back();
      // The start offset is the last field, so it occupies the four bytes before the end byte: 0,
      // then 1'000, then 2'000.
      EXPECT_EQ(request.substr(request.size() - 5, 4), Int(start));
      EXPECT_EQ(request[4], 7);
      const bool last = size == 500;
      session.Say(Answer(7, 6, Byte(last) + Int(size) + std::string(size, 'x')));
      const auto part = receivers.Take<TServerIconProcessData>(WM_SERVER_ICON_FILE_RETURN);
      EXPECT_EQ(part.ServerIconFD.nFileStart, start);
      EXPECT_EQ(part.ServerIconFD.strTempFileName, "temp_logo.png");
      EXPECT_EQ(part.arrByteBuffer, std::string(size, 'x'));
      EXPECT_EQ(part.bLastPacket, last);
      start += size;
    }
  });
}

TEST(Sefira, DeliversCalendars) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    // Three calendars ask for the same events.
    for (const int32_t id : {5, 2, 5})
      session.Ask(WM_ECONCALENDAR_EVENTS, CalendarEventsRec{.lstCalendarID = {id}, .dtEnd = 1});
    session.Ask(WM_ECONCALENDAR_EVENTS, CalendarEventsRec{.lstCalendarID = {7}, .dtEnd = 2});
    session.Ask(WM_CRYPTOCALENDAR_EVENTS, CryptoCalendarEventsRec{.nCalendarID = 8});
    session.Ask(WM_ECONCALENDAR_COUNTRIES_LIST, CalendarCountriesListRec{.nCalendarID = 9});
    // The three equal requests share number 2, and the one with another end date is 3. Number 4 is
    // the crypto request, which goes out as message 31 and so is absent from this list.
    EXPECT_THAT(session.SentIDs(4), ElementsAre(1, 2, 3, 5));

    const auto event = [](int last, std::string_view name, int feeling, std::string_view period) {
      return Byte(last) + Number(45'000.5) + Byte(0) + "\x02" + Text("BR") + Text(name) + Text("1") +
             Text("2") + Text("3") + Text("4") + Byte(feeling) + Text(period) + "\x02\x07\x08";
    };
    // Request 2 ends with an answer marked as last, request 3 with an answer of sub ID 0. In the
    // second case the one event gathered so far is still delivered.
    session.Say(AnswerAfterPieces(2, 3, event(0, "GDP", 5, "Q3")) + Answer(3, 3, event(0, "Other", 2, "")) +
                Answer(2, 3, event(1, "CPI", 2, "")) + Answer(3, 0, Text("no more")));
    auto events = receivers.Take<EconCalendarEvents>(WM_ECONCALENDAR_EVENTS);
    // The calendars asked in the order 5, 2, 5; the record names each once, in ascending order.
    EXPECT_THAT(events.lstCalendarID, ElementsAre(2, 5));
    ASSERT_THAT(events.lstEvents, SizeIs(2));
    // A period is appended to the name in brackets. The feeling was sent as 5 and arrives as 1.
    EXPECT_EQ(events.lstEvents[0].strEvent, "GDP (Q3)");
    EXPECT_EQ(events.lstEvents[0].efFeeling, 1);
    EXPECT_EQ(events.lstEvents[0].strTEForecast, "3");
    EXPECT_THAT(events.lstEvents[1].lstCategoriesIDs, ElementsAre(7, 8));
    events = receivers.Take<EconCalendarEvents>(WM_ECONCALENDAR_EVENTS);  // what came before the error
    EXPECT_THAT(events.lstCalendarID, ElementsAre(7));
    EXPECT_THAT(events.lstEvents, SizeIs(1));

    // 300 characters need both bytes of the length word. The votes, 300, and the hot index, 257,
    // likewise exceed one byte: cut to the low byte they would arrive as 44 and 1.
    const std::string title(300, 't');
    session.Say(AnswerAfterPieces(4, 3,
                                  "\x01\x02" + Number(1) + Number(2) + "\x01" + Byte(0) +
                                      Raw<int64_t>(1'000) + Text(title) + Text("d") + Text("p") + Text("s") +
                                      Text("o") + Number(0.5) + Int(300) + "\x01" + Int(257) + "\x01" +
                                      Int(2) + Byte(0) + Int(3) + Text("BTC") + "\x01\x04"));
    int64_t calendar = 0;
    const auto crypto =
        receivers.Take<std::vector<CryptoCalendarEventRec>>(WM_CRYPTOCALENDAR_EVENTS, &calendar);
    // Crypto events carry the calendar in lParam, whereas economic events list their calendars in
    // the record.
    EXPECT_EQ(calendar, 8);
    ASSERT_THAT(crypto, SizeIs(1));
    EXPECT_EQ(crypto[0].strTitle, title);
    EXPECT_EQ(crypto[0].nVotes, 300);
    EXPECT_EQ(crypto[0].nHotIndex, 257);
    EXPECT_EQ(crypto[0].nRelevance, 3);
    EXPECT_EQ(crypto[0].strCoins, "BTC");

    session.Say(AnswerAfterPieces(5, 4, "\0BR"s + Text("Brasil") + Text("Brazil")) + Answer(5, 4, "\0"s));
    const auto countries =
        receivers.Take<std::vector<EconCalendarCountryRec>>(WM_ECONCALENDAR_COUNTRIES_LIST, &calendar);
    EXPECT_EQ(calendar, 9);
    EXPECT_THAT(countries, ElementsAre(Field(&EconCalendarCountryRec::strENName, "Brazil")));
    session.Say(Answer(5, 4, "\0BR"s + Text("Brasil") + Text("Brazil")));  // nobody waits for more
    // An empty list is also what Take returns after waiting in vain, but then its own expectation
    // fails. So a message did come, with calendar 0 and no countries.
    EXPECT_THAT(
        receivers.Take<std::vector<EconCalendarCountryRec>>(WM_ECONCALENDAR_COUNTRIES_LIST, &calendar),
        IsEmpty());
    EXPECT_EQ(calendar, 0);

    // Answers the category request made by the session's constructor. The crypto list carries the
    // number 9'000, which was not asked for here, and is delivered all the same.
    session.Say(Answer(1, 11, "\x01\x02\x07" + Text("Rates") + "\x08" + Text("Jobs")) +
                Answer(9'000, 8, "\x01" + Word(1) + Text("1") + Text("Bitcoin") + Text("BTC") + Word(300)));
    EXPECT_THAT(
        receivers.Take<std::vector<CalendarCategoryRec>>(WM_CALENDAR_CATEGORIES),
        ElementsAre(Field(&CalendarCategoryRec::nID, 7), Field(&CalendarCategoryRec::strName, "Jobs")));
    EXPECT_THAT(receivers.Take<std::vector<CalendarCryptoRec>>(WM_CRYPTOCALENDAR_CRYPTOS_LIST),
                ElementsAre(Field(&CalendarCryptoRec::nRank, 300)));
  });
}

// An insider on a date, with one move.
std::string Insider(std::string_view name, int group, int32_t quantity) {
  // The text at the end stands for fields that the client does not read. The size in front of the
  // move lets it find the next item in spite of them.
  const std::string move = "\x05" + Text("ON") + Text("c") + Text("XP") + Int(3) + Text("op") + "\x01" +
                           Int(quantity) + Number(1) + Number(2) + Number(3) + Number(4) + "later fields";
  return Sized(Number(45'000) + Byte(group) + Text(name) + Text("1") + Text("q") + Word(1) + Sized(move));
}

TEST(Sefira, DeliversInsiderInformation) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    session.Ask(WM_REQUEST_INSIDER_INFORMATION,
                TInsiderInformationRequest{.nInsiderID = 9, .AssetID = kPetr});
    session.Ask(WM_REQUEST_INSIDER_RANKING, TInsiderRankingRequest{.nInsiderID = 8, .nBolsa = 'B'});
    session.Ask(WM_REQUEST_INSIDER_SCREENING, TInsiderServerScreening{.strDescription = "d"});
    session.Ask(WM_REQUEST_INSIDER_ALARM, TInsiderServerAlarm{.strDescription = "new"});
    session.Ask(WM_REQUEST_INSIDER_SUMMARY, TInsiderServerSummary{.dtLastUpdate = 5});
    session.Ask(WM_REQUEST_INSIDER_SUMMARY, TInsiderServerSummary{.dtLastUpdate = 5});
    // Number 1 plus six requests: the two equal summaries are both sent, as 6 and 7, unlike equal
    // calendar requests, which share one frame.
    session.Sent(7);

    const auto history = [](int last, size_t count, const std::string& insiders) {
      return "\x01" + Byte(last) + Text("petr4") + "B" + Byte(0) + Word(count) + insiders;
    };
    // The unrequested answer with number -1 comes between the two parts of request 2. It must be
    // delivered at once with insider ID 0, and its insider must not get into the list being
    // gathered.
    session.Say(AnswerAfterPieces(2, 17,
                                  history(0, 4,
                                          Insider("Ana", 9, 1) + Insider("Ana", 9, -2) +
                                              Insider("Eva", 2, 3) + Insider("Ana", 9, 4))) +
                Answer(-1, 17, history(1, 1, Insider("Ida", 9, 5))) +
                AnswerAfterPieces(2, 17, history(1, 1, Insider("Eva", 2, 6))));
    auto insiders = receivers.Take<TInsiderInformationResponse>(WM_REQUEST_INSIDER_INFORMATION);
    EXPECT_EQ(insiders.nInsiderID, 0);
    EXPECT_THAT(insiders.lstData, SizeIs(1));
    insiders = receivers.Take<TInsiderInformationResponse>(WM_REQUEST_INSIDER_INFORMATION);
    EXPECT_EQ(insiders.nInsiderID, 9);
    EXPECT_EQ(insiders.AssetID, kPetr);
    // Five insiders were sent for request 2 and three records remain. The two neighbouring Ana
    // entries share the first, which stays at two moves although another Ana follows Eva. The move
    // of 6 from the closing answer joins a record that was already there.
    ASSERT_THAT(insiders.lstData, SizeIs(3));
    ASSERT_THAT(insiders.lstData[0].lstMove, SizeIs(2));
    EXPECT_EQ(insiders.lstData[0].igtGroup, TInsiderInformationGroupType::igtOutros);
    EXPECT_EQ(insiders.lstData[0].lstMove[1].idBalanceMove.nQtd, -2);
    EXPECT_EQ(insiders.lstData[0].lstMove[1].idBalanceMove.strPlayer, "Ana");
    EXPECT_EQ(insiders.lstData[0].lstMove[1].dCapital, 4);
    ASSERT_THAT(insiders.lstData[1].lstMove, SizeIs(2));
    EXPECT_EQ(insiders.lstData[1].lstMove[1].idBalanceMove.nQtd, 6);
    // The move from group 2 does not show the name that was sent, while the one from group 9 above
    // keeps it.
    EXPECT_NE(insiders.lstData[1].lstMove[1].idBalanceMove.strPlayer, "Eva");

    const auto ranking = [](int last, std::string_view ticker) {
      return Byte(0) + Byte(last) + Word(1) +
             Sized(Text(ticker) + Word(1) + Sized("\x02" + Number(1) + Number(2)));
    };
    // Rankings are joined by ticker across answers, even with another ticker in between: A, B, A
    // gives two entries for A and one for B.
    session.Say(AnswerAfterPieces(3, 18, ranking(0, "A")) + Answer(3, 18, ranking(0, "B")) +
                Answer(3, 18, ranking(1, "A")));
    const auto ranks = receivers.Take<TInsiderRankingResponse>(WM_REQUEST_INSIDER_RANKING);
    EXPECT_EQ(ranks.nInsiderID, 8);
    EXPECT_THAT(ranks.lstData, ElementsAre(Field(&TInsiderRankingData::lstData, SizeIs(2)),
                                           Field(&TInsiderRankingData::lstData, SizeIs(1))));

    const std::string echo = Byte(0) + Raw<int64_t>(0);
    const std::string row = Int(0) + Text("A") + "B" + Number(1) + "\x02" + Text("n") + Text("c") +
                            Text("q") + Text("v") + Text("f") + Text("i") + Int(3) + Text("op") + "\x01" +
                            Raw<int64_t>(5'000'000'000) + Number(1) + Number(2) + Number(3) + Number(4) +
                            Number(5);
    // The total changes from 40 to 3 between the parts, and the value of the last part counts. The
    // quantity of 5'000'000'000 does not fit in 32 bits.
    session.Say(AnswerAfterPieces(4, 21, echo + Byte(0) + Int(40) + Int(2) + row + row) +
                AnswerAfterPieces(4, 21, echo + Byte(1) + Int(3) + Int(1) + row));
    const auto screening = receivers.Take<TInsiderServerScreening>(WM_REQUEST_INSIDER_SCREENING);
    EXPECT_EQ(screening.strDescription, "d");
    EXPECT_EQ(screening.nTotalCount, 3);
    ASSERT_THAT(screening.lstData, SizeIs(3));
    EXPECT_EQ(screening.lstData[2].nQtd, 5'000'000'000);
    EXPECT_EQ(screening.lstData[2].dMarketValue, 5);

    // The created alarm gets its ID from the answer. The first trigger ends without a date, which
    // is then delivered as 0; the second has one.
    session.Say(Answer(5, 19, echo + Raw<int64_t>(77) + "\x01" + Text("done")) +
                Answer(-1, 22, Byte(0) + Raw<int64_t>(77) + Text("hit")) +
                Answer(-1, 22, Byte(0) + Raw<int64_t>(78) + Text("hit") + Number(45'000)));
    const auto created = receivers.Take<TInsiderAlarmResponse>(WM_REQUEST_INSIDER_ALARM);
    EXPECT_EQ(created.saRequest.nAlarmID, 77);
    EXPECT_EQ(created.strResult, "done");
    EXPECT_EQ(receivers.Take<TInsiderAlarmTrigger>(WM_TRIGGER_INSIDER_ALARM).dtDate, 0);
    EXPECT_EQ(receivers.Take<TInsiderAlarmTrigger>(WM_TRIGGER_INSIDER_ALARM).dtDate, 45'000);

    const std::string alarm = Int(0) + Raw<int64_t>(77) + "\x01\x02" + Text("ação") + Int(5) + Text("beep") +
                              Text("f") + Int(1) + Int(17) + "\x03" + Number(1) + Number(2);
    // The answer to request 6 holds no alarms and must give no message, so the first summary taken
    // is the one dated 6, not 5.
    session.Say(Answer(6, 20, echo + Int(1) + Byte(0) + Number(5) + Int(0)) +  // nothing new
                AnswerAfterPieces(7, 20, echo + Int(1) + Byte(0) + Number(6) + Int(1) + alarm));
    const auto summary = receivers.Take<TInsiderServerSummary>(WM_REQUEST_INSIDER_SUMMARY);
    EXPECT_EQ(summary.dtLastUpdate, 6);
    EXPECT_THAT(summary.lstData, ElementsAre(Field(&TInsiderServerAlarm::strFilterName, "f")));
  });
}

TEST(Sefira, SurvivesAnswersThatAreNone) {
  RunOnThread([] {
    TReceivers receivers;
    TSefiraSession session;
    // The fixed seed makes the generator yield the same sequence in every run.
    std::mt19937 random(1);
    // Mostly small values, so that counts and lengths often hold and much is read before something is
    // missing.
    const auto body = [&] {
      std::string bytes(random() % 200, '\0');
      for (char& byte : bytes) {
        // About one byte in four is changed from zero, and of these one in eight takes any value
        // while the rest stay between 0 and 3.
        if (random() % 4 == 0) byte = static_cast<char>(random() % 8 == 0 ? random() : random() % 4);
      }
      return bytes;
    };
    size_t asked = 1;
    for (int round = 0; round < 100; ++round) {
      // The date differs in each round so that the request is not joined with an equal one still
      // waiting, which would upset the count of frames and numbers.
      session.Ask(WM_ECONCALENDAR_EVENTS, CalendarEventsRec{.dtStart = 1.0 * round});
      session.Ask(WM_ECONCALENDAR_COUNTRIES_LIST, CalendarCountriesListRec{});
      session.Ask(WM_SERVER_ICON_INFO, TServerIconFileData{});
      session.Ask(WM_SERVER_ICON_FILE, TServerIconFileData{.strFileName = "a"});
      session.Ask(WM_REQUEST_INSIDER_INFORMATION, TInsiderInformationRequest{.dtBegin = 1.0 * round});
      session.Ask(WM_REQUEST_INSIDER_RANKING, TInsiderRankingRequest{.dtBegin = 1.0 * round});
      session.Ask(WM_REQUEST_INSIDER_ALARM, TInsiderServerAlarm{});
      session.Ask(WM_REQUEST_INSIDER_SUMMARY, TInsiderServerSummary{});
      session.Ask(WM_REQUEST_INSIDER_SCREENING, TInsiderServerScreening{});
      // Nine requests a round, so numbers and frame counts advance together: the first round uses
      // 2 to 10 and the second 11 to 19. Sent then makes sure that they are out before anything is
      // answered.
      const auto first = static_cast<int32_t>(asked + 1);
      asked += 9;
      session.Sent(asked);
      std::string frames;
      for (int32_t id = first; id < first + 9; ++id) {
        for (int i = 0; i < 24; ++i)
          frames += Answer(random() % 8 ? id : -1, static_cast<int>(random() % 24), body());
      }
      session.Say(frames);
    }
    // On the same connection, another request is served.
    session.Ask(WM_REQUEST_ZEREDI_ARRG_DATA, "last"s);
    std::string request;
    // The last frame may still be an older one, so this waits until it has sub ID 12, the Zeredi
    // request just made.
    ASSERT_TRUE(WaitFor([&] { return (request = session.Sent(1).back())[8] == 12; }));
    EXPECT_GT(session.Sent(1).size(), asked);
    // A frame of 11 bytes with one byte of body, the unknown status 7, which ends the request with
    // an error naming its ticker. The number is copied from the request itself instead of being
    // worked out.
    session.Say("\x02\x19\x0B\0"s + request.substr(4, 4) + "\x0C\x07\x03");
    // Random answers may have left other errors in the list, so these are passed over until the
    // one for "last" comes. If it never does, Take records a failure, and the second condition
    // ends the loop.
    while (receivers.Take<std::string>(WM_ZEREDI_ARRG_DATA_ERROR) != "last" && !testing::Test::HasFailure()) {
    }
  });
}

}  // namespace
}  // namespace kestro
