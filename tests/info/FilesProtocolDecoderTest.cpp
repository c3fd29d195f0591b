/*
 * Plays a server that sends its files in compressed parts and checks what the client hands on. Cut
 * compresses the pieces of a file, the Part functions frame them, and a scripted session sends
 * them. The decoded results reach TOwners, which notes them on its window for the tests to wait
 * for. The last test looks the other way, at the questions the client sends for files it already
 * holds. TOwners registers itself in globals, so each test creates it before the session and lets
 * it outlive the session.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "InfoSession.h"
#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "info/FilesProtocolDecoderU.h"
#include "records/MarketDataRecords.h"
#include "support/IdleDataFeed.h"

namespace kestro {
namespace {

using standin::Line;
using test::RunOnThread;
using test::WaitFor;
using enum BrevantiServiceType;

// Notes what the owners of the files are given.
class TOwners final : public test::TIdleDataFeed {
 public:
  // The window is a member and so exists before this body runs, which makes its id valid here.
  TOwners() {
    g_DataFeeder = this;
    g_FilesManagerHandle = m_Window.Id();
  }
  ~TOwners() {
    g_DataFeeder = nullptr;
    g_FilesManagerHandle = 0;
  }
  // A list's first line is its version, so a single line means that no servers came. The size must
  // be read before the lines are moved away. The message is posted in both cases, so an empty list
  // counts in m_Count too.
  bool ServerFileUpdate(BrevantiServiceType service, std::vector<std::string> lines) override {
    const bool hasServers = lines.size() > 1;
    SafePostMessage(m_Window.Id(), 0, std::make_unique<std::vector<std::string>>(std::move(lines)),
                    static_cast<int64_t>(service));
    return hasServers;
  }
  platform::WindowId GetWndHandle() const override { return m_Window.Id(); }

  std::map<uint32_t, std::string> m_Files;  // by message
  std::map<uint8_t, std::string> m_MarketHours;
  std::map<int64_t, std::vector<std::string>> m_ServerLists;
  std::vector<int64_t> m_Confirmed;
  int m_Count = 0;

 private:
  // Declared last, so the window goes before the containers its handler fills. Each message counts
  // once, whatever it carries, and Take tells the payloads apart by type. Server lists are keyed
  // by the service in wParam.
  platform::Window m_Window{[this](platform::Message& message) {
    ++m_Count;
    if (const auto text = message.Take<std::string>()) m_Files[message.id] = *text;
    if (const auto hours = message.Take<TMarketHoursData>()) m_MarketHours[hours->nExchange] = hours->strData;
    if (const auto lines = message.Take<std::vector<std::string>>()) m_ServerLists[message.wParam] = *lines;
    if (message.id == WM_SERVER_FILE_OK) m_Confirmed.push_back(message.wParam);
  }};
};

struct TPart {
  std::string data;
  bool last;
};
// Each piece is compressed on its own, so a part can be inflated without its neighbours. The sizes
// count bytes before compression: 9,005 bytes cut by 1,000 give ten parts, the tenth with 5 bytes
// and the last flag. Empty input gives no part at all.
std::vector<TPart> Cut(const std::string& bytes, size_t size) {
  std::vector<TPart> parts;
  for (size_t start = 0; start < bytes.size(); start += size) {
    parts.push_back({Deflate(bytes.substr(start, size), 6), start + size >= bytes.size()});
  }
  return parts;
}

// Each kind of file, as the server frames its parts.
std::string AgentsPart(const TPart& part, const std::string& digest) {
  // The digest follows only the last part, when the file is complete.
  TFrameWriter frame(5);
  frame.Byte(part.last).Word(static_cast<uint16_t>(part.data.size())).Bytes(part.data);
  return part.last ? frame.Text8(digest).Finish() : frame.Finish();
}
std::string FilePart(uint8_t id, const TPart& part) {
  return TFrameWriter(id)
      .Byte(part.last)
      .Word(static_cast<uint16_t>(part.data.size()))
      .Bytes(part.data)
      .Finish();
}
std::string HoursPart(const std::string& exchange, const TPart& part) {
  // The exchange is sent as text. The tests expect "B" under the code of that character and "200"
  // under the number 200.
  return TFrameWriter(20)
      .Byte(part.last)
      .Text8(exchange)
      .Word(static_cast<uint16_t>(part.data.size()))
      .Bytes(part.data)
      .Finish();
}
std::string ServersPart(BrevantiServiceType service, const TPart& part) {
  // Here the length stands before the last flag, unlike in the other kinds.
  return TFrameWriter(8)
      .Byte(static_cast<uint8_t>(service))
      .Word(static_cast<uint16_t>(part.data.size()))
      .Byte(part.last)
      .Bytes(part.data)
      .Finish();
}

// Lines that don't compress well, with characters beyond ASCII.
std::string SomeFile(unsigned seed, std::string_view encodedAccent) {
  // The generator gives the same numbers for the same seed, so calling this again yields the same
  // file. Lines are added until 9,000 bytes are reached, hence the text ends a few bytes beyond at
  // most.
  std::mt19937 random(seed);
  std::string text = "//05/03/2024 14:07:09.250\r\n";
  while (text.size() < 9'000) text += std::to_string(random()) + std::string(encodedAccent) + "\r\n";
  return text;
}

TEST(ServerFiles, ComeWholeAlsoWhenTheConnectionWasLostMidway) {
  RunOnThread([] {
    // The accent is one byte in the first four files, which are compared through TextFromBytes
    // except for the grid, checked byte for byte on disk. The server list carries it as UTF-8.
    // Different seeds make any mix-up between files show.
    const std::string agents = SomeFile(1, "\xE7"), zones = SomeFile(2, "\xE7"),
                      holidays = SomeFile(3, "\xE7"), grid = SomeFile(7, "\xE7"), hoursB = SomeFile(4, ""),
                      hours200 = SomeFile(5, ""), servers = SomeFile(6, "ç");
    TOwners owners;
    std::atomic<int> lines{0};
    // Sending part 0 of each file, then part 1 of each, forces the client to collect the files
    // separately, and the hours also by exchange.
    const auto sendFiles = [&](Line& line, size_t count) {
      for (size_t index = 0; index < count; ++index) {  // the files take turns
        const auto part = [&](const std::string& file) { return Cut(file, 1'000).at(index); };
        line.Send(FilePart(10, part(grid)));
        line.Send(AgentsPart(part(agents), "D1GE5T"));
        line.Send(FilePart(7, part(zones)));
        line.Send(FilePart(9, part(holidays)));
        line.Send(HoursPart("B", part(hoursB)));
        line.Send(HoursPart("200", part(hours200)));
        line.Send(ServersPart(Krell, part(servers)));
      }
    };
    test::TInfoSession session(
        [&](Line& line, const std::string& frame) {
          // Byte 1 of a frame is its id. Each login ends its questions with id 10, so the reply
          // starts once per connection. The first gets four of ten parts and is closed; the second
          // gets the whole files. Four parts kept from the first would spoil the comparisons
          // below.
          if (frame[1] != 10) return;  // the last of the versions
          const bool first = lines++ == 0;
          sendFiles(line, first ? 4 : 10);
          if (first) line.Close();
        },
        [](TInfoClient& client) {
          client.Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{Krell, {45'000, "br"}});
        });

    // The six are agents, time zones, holidays, two sets of hours and the server list. The grid is
    // looked up on disk instead; it goes first in each round, so its last part precedes theirs.
    ASSERT_TRUE(WaitFor([&] { return owners.m_Count >= 6; }));
    EXPECT_EQ(lines, 2);
    EXPECT_EQ(owners.m_Files[WM_RELOAD_NEW_AGENT_FILE], TextFromBytes(agents));
    EXPECT_EQ(RegReadStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", ""), "D1GE5T");
    EXPECT_EQ(owners.m_Files[WM_NEW_TIMEZONE_FILE], TextFromBytes(zones));
    EXPECT_EQ(owners.m_Files[WM_NEW_HOLIDAY_FILE], TextFromBytes(holidays));
    EXPECT_EQ(owners.m_MarketHours['B'], hoursB);
    EXPECT_EQ(owners.m_MarketHours[200], hours200);
    // The list arrives split into lines, version line included, so joining them must give back the
    // file exactly.
    std::string received;
    for (const std::string& line : owners.m_ServerLists[static_cast<int64_t>(Krell)])
      received += line + "\r\n";
    EXPECT_EQ(received, servers);
    const std::string gridPath = GetModuleFolder() + "Cotgridfiletemp.dat";
    EXPECT_EQ(platform::ReadWholeFile(gridPath), grid);
    // The temporary grid file lasts only as long as the connection.
    session.LoseConnection();
    EXPECT_FALSE(platform::FileExists(gridPath));
  });
}

// Servers that are missing are asked for again and again, which would begin a long list anew each time.
TEST(ServerFiles, AreNotAskedForWhileTheyCome) {
  g_nMissingServersPause = 20;
  RunOnThread([] {
    const std::string servers = SomeFile(6, "");
    const std::vector<TPart> parts = Cut(servers, 5'000);
    TOwners owners;
    int others = 0;
    test::TInfoSession session(
        [&](Line& line, const std::string& frame) {
          // Byte 4 is the first after the header, here the service asked for. Lumeran never gets
          // an answer, so its repeated questions serve as a clock: Krell's list begins at the
          // first and ends at the fifth. Were Krell's list begun anew in between, its first 5,000
          // bytes would be missing.
          if (frame[1] != 9 || frame[4] != static_cast<char>(Lumeran)) return;
          ++others;
          if (others == 1) line.Send(ServersPart(Krell, parts[0]));
          if (others == 5) line.Send(ServersPart(Krell, parts[1]));
        },
        [](TInfoClient& client) {
          for (const BrevantiServiceType service : {Lumeran, Krell})
            client.Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{service, {}});
        });
    ASSERT_TRUE(WaitFor([&] { return owners.m_Count > 0; }));
    std::string received;
    for (const std::string& line : owners.m_ServerLists[static_cast<int64_t>(Krell)])
      received += line + "\r\n";
    EXPECT_EQ(received, servers);
  });
}

// A server that begins many of them, or sends without an end, fills no memory.
TEST(ServerFiles, AreLimitedTogether) {
  RunOnThread([] {
    TOwners owners;
    test::TInfoSession session;
    // Spaces shrink to a few kilobytes, so the part still fits the 16-bit length of its frame
    // although it inflates to 3.5 million bytes.
    const std::string part = Deflate(std::string(3'500'000, ' '), 9);
    for (const char* const exchange : {"A", "B"}) {
      for (int i = 0; i < 10; ++i) session.Line().Send(HoursPart(exchange, {part, false}));
    }
    // Ten parts each already make 70 million bytes for A and B together. B must be dropped, while
    // A may still finish with its eleventh part at 38.5 million. C goes last, so its arrival shows
    // that the fate of the other two is settled, and that new files are still taken.
    for (const char* const exchange : {"B", "A", "C"}) session.Line().Send(HoursPart(exchange, {part, true}));
    constexpr std::chrono::minutes kPatience{3};  // some 70 MB, also on a busy machine and with a sanitizer
    ASSERT_TRUE(WaitFor([&] { return owners.m_MarketHours.contains('C'); }, kPatience));
    EXPECT_EQ(owners.m_MarketHours['A'].size(), 11u * 3'500'000);
    EXPECT_FALSE(owners.m_MarketHours.contains('B')) << "together they were too long";
  });
}

TEST(ServerFiles, AgentsCountWithoutTheirDigestToo) {
  RunOnThread([] {
    TOwners owners;
    test::TInfoSession session;
    const std::string data = Deflate("agents", 6);
    // What follows the data is nothing, a single byte, or a length that promises more text than
    // there is.
    for (const std::string digest : {"", "\x09", "\x09\x01MD5"}) {
      // Without this the wait below would be met by the file of the round before.
      owners.m_Files.clear();
      session.Line().Send(TFrameWriter(5)
                              .Bool(true)
                              .Word(static_cast<uint16_t>(data.size()))
                              .Bytes(data)
                              .Bytes(digest)
                              .Finish());
      EXPECT_TRUE(WaitFor([&] { return owners.m_Files[WM_RELOAD_NEW_AGENT_FILE] == "agents"; }));
      // The default "none" would show up if the value were missing, so an empty one must really
      // have been stored.
      EXPECT_EQ(RegReadStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", "none"), "");
    }
  });
}

TEST(ServerFiles, AreNotHandedOnWithAPartMissing) {
  RunOnThread([] {
    TOwners owners;
    test::TInfoSession session;
    const std::string file = SomeFile(1, "");
    for (const bool damaged : {true, false}) {
      for (TPart part : Cut(file, 5'000)) {
        // One flipped bit spoils the first of the two parts, while the last arrives intact. That
        // round must deliver nothing, and the second, undamaged one must not be joined to its
        // remains.
        if (damaged && !part.last) part.data[part.data.size() / 2] ^= 1;
        session.Line().Send(FilePart(9, part));
        session.Line().Send(ServersPart(BrevantiServiceType{5}, part));  // no service of ours
      }
    }
    ASSERT_TRUE(WaitFor([&] { return owners.m_Count > 0; }));
    EXPECT_EQ(owners.m_Files[WM_NEW_HOLIDAY_FILE], file);
    EXPECT_TRUE(owners.m_ServerLists.empty());
  });
}

class TTwoExchanges final : public IExchangeManager {
 public:
  // Only 'N' counts as newly added; 'B' and 'R' are already there, and 'R' is a replay.
  bool AddExchangeInfo(std::unique_ptr<ExchangeInfoRec> info) override { return info->nExchange == 'N'; }
  void Remove(uint8_t) override {}
  void LoadFromFile() override {}
  std::vector<uint8_t> GetExchanges() const override { return {'B', 'R'}; }
  bool IsReplay(uint8_t exchange) const override { return exchange == 'R'; }
};

TEST(ServerFiles, AreAskedForByTheVersionsThatTheLibraryHas) {
  RunOnThread([] {
    const std::string version = "//01/02/2024 10:20:30.400";
    // The day comes first in the files: 01/02/2024 is the first of February.
    const TDateTime date = MakeDateTime(2024, 2, 1, 10, 20, 30, 400);
    const auto store = [](std::string_view name, std::string_view text) {
      platform::WriteWholeFile(GetModuleFolder() + std::string(name), text);
    };
    platform::CreateFolders(GetModuleFolder() + "MarketHours2");
    store("newagents.dat", version + "\r\n1:A:A::1");
    // The file is named after the exchange's code, 66 for 'B'. Neither the byte order mark nor the
    // region after the comma may disturb the date.
    store("MarketHours2/66.dat", "\xEF\xBB\xBF" + version + ",br\r\n");
    // Only the first line counts as the version, so 57 is asked with and not 99. The holidays'
    // stamp below lacks milliseconds, and their question is expected to carry 0.
    store("timezone2.dat", "\xEF\xBB\xBF//57\r\n//99");
    store("holidays.dat", "//01/02/2024 10:20:30\r\n");
    store("cotgridlist.dat", version + ",\xE7\r\n");
    EXPECT_EQ(TFilesProtocolDecoder::BuildQuotationGridPacket(), TFrameWriter(11).Double(date).Finish());
    g_CreateExchangeManager =
        +[]() -> std::unique_ptr<IExchangeManager> { return std::make_unique<TTwoExchanges>(); };
    TOwners owners;
    test::TInfoSession session(nullptr, [](TInfoClient& client) {
      // Krell is given twice and the later version replaces the earlier, so it is asked for once,
      // with 45,000 and no region.
      client.Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{Krell, {1, "old"}});
      client.Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{Info, {45'001, "ç"}});
      client.Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{Krell, {45'000, ""}});
    });
    g_CreateExchangeManager = nullptr;

    // Id 10 is the last question of a login, so once it is there the other five precede it.
    session.Sent(10, 1);
    const std::vector<std::string> frames = session.Line().Frames();
    const std::string digest = GetMD5FIle(GetModuleFolder() + "newagents.dat");
    const auto servers = [](uint8_t service, double held, std::string_view region) {
      return TFrameWriter(9).Byte(service).Double(held).TextUTF8(region).Byte(1).Finish();
    };
    const std::vector<std::string> expected{TFrameWriter(6).Double(date).Text8(digest).Finish(),
                                            TFrameWriter(28).Double(date).Word(1).Byte('B').Finish(),
                                            TFrameWriter(27).Integer(57).Finish(),
                                            servers(19, 45'000, ""),
                                            servers(20, 45'001, "ç"),
                                            TFrameWriter(10).Double(0).Finish()};
    EXPECT_EQ(std::vector(frames.end() - 6, frames.end()), expected);

    // Only a new exchange that is no replay is worth a question.
    for (const uint8_t exchange : {'B', 'R', 'N'}) {
      // Had 'B' or 'R' led to a question, it would stand at index 1, right after the one from the
      // login. 'N' has no stored hours and asks with version 0.
      session.Client().Request(WM_EXCHANGE_INFO, ExchangeInfoRec{.nExchange = exchange});
    }
    EXPECT_EQ(session.Sent(28, 2).at(1), TFrameWriter(28).Double(0).Word(1).Byte('N').Finish());

    // A confirmation; a list whose version cannot be read, after which the next login asks for any; and one
    // without servers, which changes nothing.
    session.Line().Send(TFrameWriter(43).Byte(0).Byte(19).Double(45'000).Text8("br").Finish());
    for (const TPart& part : Cut("no version\r\n1.1.1.1:one:1\r\n", 100))
      session.Line().Send(ServersPart(Info, part));
    for (const TPart& part : Cut("//01/01/2026 00:00:00.000\r\n", 100))
      session.Line().Send(ServersPart(Krell, part));
    // One message for the confirmation and one for each list, as the owner posts even the list
    // without servers.
    ASSERT_TRUE(WaitFor([&] { return owners.m_Count == 3; }));
    EXPECT_EQ(owners.m_Confirmed, std::vector<int64_t>{19});
    session.LoseConnection();
    // The new login still asks for Krell with 45,000, because its list held only a version line.
    // Info goes from 45,001 and "ç" to 0 and no region after its unreadable version.
    EXPECT_EQ(session.Sent(9, 2), (std::vector{servers(19, 45'000, ""), servers(20, 0, "")}));
  });
}

}  // namespace
}  // namespace kestro
