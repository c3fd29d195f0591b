/*
 * Checks how the client uploads logs, a configuration or a single file in packets of 1,025 bytes.
 * The tests ask for an upload, by a server frame or a client request, and collect the resulting
 * frames of id 12. TUpload joins their contents again and notes where the client waits for an
 * acknowledgement and where a file ends. Acknowledge(false) releases the next burst of the same
 * file, Acknowledge(true) the next file.
 */
#include <gtest/gtest.h>

#include <random>

#include "InfoSession.h"
#include "core/CompressionU.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "info/InfoLogUploadU.h"
#include "info/InfoRequests.h"
#include "logging/ImportExportUtilities.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using test::RunOnThread;

// Stores a log that packs into an archive of this size.
bool MakeLogsPacking(size_t size) {
  // Random bytes hardly compress, so the archive grows in step with the log and its excess can be
  // taken off the length. If 51,250 bytes pack into 51,400, the next attempt uses 51,100. It gives
  // up after five attempts.
  platform::CreateFolders(GetModuleFolder() + "Logs");
  std::string noise;
  for (std::mt19937 random(1); noise.size() < size;) noise += static_cast<char>(random());
  size_t length = size;
  for (int attempt = 0; attempt < 5; ++attempt) {
    platform::WriteWholeFile(GetModuleFolder() + "Logs/LogDesktop_2024_01_31.log", noise.substr(0, length));
    const auto path = GenerateLogsFile(0, 0, [] { return true; });
    const size_t packed = path ? static_cast<size_t>(platform::FileSize(*path).value_or(0)) : 0;
    if (packed == size) return true;
    length -= packed - size;
  }
  return false;
}

std::string Acknowledge(bool complete) { return TFrameWriter(29).Word(0).Bool(complete).Finish(); }

struct TUpload {
  std::string data;
  std::vector<size_t> waits;  // after which packets the server is to answer
  std::vector<size_t> ends;   // which are the last of a file

  // Byte 4 marks the last packet of a file, byte 5 the kind, and the byte before the closing 0x03
  // asks for an answer. The compressed data starts at byte 8, after its 16-bit length. Packets are
  // numbered from 1, counting from start.
  TUpload(const std::vector<std::string>& frames, size_t start) {
    for (size_t index = start; index < frames.size(); ++index) {
      const std::string& frame = frames[index];
      const size_t number = index - start + 1;
      EXPECT_EQ(frame.at(5), 1);
      if (frame.at(4)) ends.push_back(number);
      if (frame.at(frame.size() - 2)) waits.push_back(number);
      data += Inflate(frame.substr(8)).value_or("damaged");
    }
  }
};

TEST(LogUpload, SendsArchivesInBurstsAndPassesOverWhatItCannotSend) {
  RunOnThread([] {
    const std::string path = GetModuleFolder() + "LOGS_Temp.zip";
    const std::string withAck = TFrameWriter(11).Byte(1).Double(0).Double(0).Byte(1).Finish();
    const auto plain = [](uint8_t kind) { return TFrameWriter(11).Byte(kind).Finish(); };

    ASSERT_TRUE(MakeLogsPacking(51'250));  // 50 full packets
    test::TInfoSession session;
    // Kinds 0 and 7 bring no packets here, leaving three log uploads: two with acknowledgements
    // and one without.
    session.Line().Send(plain(0) + plain(7) + withAck + withAck + plain(1));
    std::vector<std::string> frames = session.Sent(12, 50);
    ASSERT_EQ(frames.size(), 50u);
    const TUpload first(frames, 0);
    EXPECT_TRUE(first.data == platform::ReadWholeFile(path));
    EXPECT_EQ(first.waits, std::vector<size_t>{50});
    EXPECT_EQ(first.ends, std::vector<size_t>{50});

    // The next archive must be ready before the acknowledgement that starts its upload. 60,000
    // bytes make 58 full packets and a shorter one, so the client waits after 50 and again after
    // 59.
    ASSERT_TRUE(MakeLogsPacking(60'000));
    session.Line().Send(Acknowledge(true));
    ASSERT_EQ(session.Sent(12, 100).size(), 100u);
    session.Line().Send(Acknowledge(false));
    frames = session.Sent(12, 109);
    ASSERT_EQ(frames.size(), 109u);
    const TUpload second(frames, 50);
    EXPECT_TRUE(second.data == platform::ReadWholeFile(path));
    EXPECT_EQ(second.waits, (std::vector<size_t>{50, 59}));
    EXPECT_EQ(second.ends, std::vector<size_t>{59});

    // Without acknowledgements all goes as fast as the connection takes it. A lost one ends it.
    ASSERT_TRUE(MakeLogsPacking(1'025 * 1'000));
    session.Line().Send(Acknowledge(true));
    frames = session.Sent(12, 1'109);
    const TUpload third(frames, 109);
    EXPECT_TRUE(third.data == platform::ReadWholeFile(path));
    EXPECT_EQ(third.waits, std::vector<size_t>{1'000});
    session.LoseConnection();
    EXPECT_FALSE(platform::FileExists(path));
  });
}

TEST(LogUpload, SendsTheConfigurationOfAProgramThatHasOne) {
  RunOnThread([] {
    // Static, so that the lambda below can use it without a capture.
    static const std::string path = GetModuleFolder() + "settings.txt";
    g_GenerateConfigFile = []() -> std::optional<std::string> {
      platform::WriteWholeFile(path, "settings");
      return path;
    };
    test::TInfoSession session;
    session.Line().Send(TFrameWriter(11).Byte(0).Finish());
    const std::vector<std::string> frames = session.Sent(12, 1);
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].at(5), 0);
    EXPECT_EQ(Inflate(frames[0].substr(8)), "settings");
    session.LoseConnection();
    EXPECT_FALSE(platform::FileExists(path));
  });
}

TEST(LogUpload, SendsAFileOfTheProgramAndKeepsIt) {
  RunOnThread([] {
    const std::string path = GetModuleFolder() + "report.txt", text(2 * 1'025, 'x');
    platform::WriteWholeFile(path, text);
    test::TInfoSession session;
    // The missing file is passed over and the next request still served.
    session.Client().Request(WM_SEND_LOG_FILE, TInfoProxyFile{1, GetModuleFolder() + "none.txt"});
    session.Client().Request(WM_SEND_LOG_FILE, TInfoProxyFile{1, path});
    const TUpload upload(session.Sent(12, 2), 0);
    EXPECT_EQ(upload.data, text);
    // Exactly two full packets: the second already carries the end mark, with no empty one after
    // it.
    EXPECT_EQ(upload.ends, std::vector<size_t>{2});
    EXPECT_TRUE(platform::FileExists(path));
  });
}

}  // namespace
}  // namespace kestro
