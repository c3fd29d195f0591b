/*
 * Checks that brokers, accounts and orders survive being written to disk and read back. Some tests
 * write the broker file byte by byte for each version, others let the broker save itself and then
 * delete, damage or interrupt its files. The files lie in the roteamento folder, and a new broker
 * reads them when it is created, so a test must prepare the disk before it calls NewBroker. Orders
 * are kept apart from the broker file and may come back only at the login that lists their
 * account.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "BrokerWorld.h"
#include "core/FileUtilsU.h"
#include "core/Text.h"
#include "platform/Files.h"

namespace kestro::test {
namespace {

// The tests write, damage and delete this file directly, so the path has to stay the one that the
// broker under test reads.
std::string BrokerFile() { return GetModuleFolder() + "roteamento/Broker_12.broker"; }

// The broker file as each version has written it: two accounts, one permission.
std::string FileOfVersion(int32_t version) {
  TBinaryWriter writer;
  // The length counts the converted bytes, not those of the source text: in a single-byte code
  // page "Açores" has 6, in UTF-8 it has 7.
  const auto text = [&](std::string_view value) {
    const std::string bytes = AnsiFromText(value);
    writer.Write(static_cast<int32_t>(bytes.size()));
    writer.WriteBytes(bytes);
  };
  const auto flags = [&](int count, uint8_t value = 1) {
    for (int i = 0; i < count; ++i) writer.Write(value);
  };
  writer.Write(version);
  writer.Write(uint8_t{3});
  text("Açores");
  text("Corretora dos Açores");
  writer.Write(int32_t{33});
  writer.Write(uint8_t{2});
  // Fields do not stand in the order in which versions brought them. Version 3 has the swing flag
  // alone, version 5 schedule and swing, version 6 all three.
  if (version > 4) flags(1);   // schedule
  if (version >= 6) flags(1);  // thermometer
  if (version >= 3) flags(1);  // swing
  flags(6);
  if (version >= 1) flags(2);
  if (version >= 7) flags(1);
  if (version >= 8) flags(2, 2);
  // Older files lack this byte and are expected to give bAuthenticatePasswd as true, so a 1 here
  // would not show that it was read.
  if (version >= 9) flags(1, 0);
  writer.Write(int32_t{1});
  // Both forms must end up as the same permission, since CanSendOrder is asked about 'F' for all
  // versions.
  if (version < 2) {
    text("F");
  } else {
    flags(1);
  }
  flags(2);
  writer.Write(int32_t{1});
  writer.Write(int32_t{1002});
  writer.Write(int32_t{2});
  flags(2);
  writer.Write(int32_t{1});
  flags(1, 2);
  if (version >= 10) flags(1);
  if (version >= 11) flags(1);
  // This count has to match the list of accounts below it.
  writer.Write(int32_t{2});
  for (const char* const account : {"4711", "4712"}) {
    text(account);
    flags(1, 0);
    if (version > 3) {
      flags(2, 2);
      text("B");
      text("");
    }
    if (version > 6) flags(1);
  }
  // A quarter is exact in binary, so the value can be compared with EXPECT_EQ after its way
  // through the file.
  if (version > 11) writer.Write(45'000.25);
  if (version > 12) {
    writer.Write(int32_t{7});
    flags(2);
  }
  if (version > 13) {
    flags(1);
    text("https://logo");
    flags(1);
  }
  return writer.TakeBytes();
}

TEST(BrokerFiles, OfAllVersionsAreRead) {
  RunOnThread([] {
    TBrokerWorld world;
    for (int32_t version = 0; version <= 15; ++version) {
      SCOPED_TRACE(version);
      platform::CreateFolders(GetModuleFolder() + "roteamento");
      platform::WriteWholeFile(BrokerFile(), FileOfVersion(version));
      world.NewBroker();
      const TCorretora& broker = *world.Broker;
      // Its bytes after the version number are those of version 14, so the number alone is what
      // turns the file away.
      if (version == 15) {
        EXPECT_EQ(broker.Nome(), "") << "of a later program";
        continue;
      }
      EXPECT_EQ(broker.Nome(), "Açores");
      EXPECT_EQ(broker.AgentID(), 33);
      EXPECT_EQ(broker.Definition().bHasSwing, version >= 3);
      EXPECT_EQ(broker.Definition().bServerDelvane, version >= 7);
      EXPECT_EQ(broker.MarginAllowed(), version >= 8 ? TMarginType::mtBoth : TMarginType::mtNone);
      EXPECT_EQ(broker.Definition().bAuthenticatePasswd, version < 9);
      EXPECT_TRUE(broker.CanSendOrder('F', TKrellOrderType::Limit));
      EXPECT_EQ(broker.LastConsistent(), version > 11 ? 45'000.25 : 0);
      EXPECT_EQ(broker.Definition().nKrellAgentID, version > 12 ? 7 : -1);
      EXPECT_EQ(broker.BackOffice().strLogoURL, version > 13 ? "https://logo" : "");
      ASSERT_EQ(broker.AccountItems().Count(), 2U);
      // The second account is reached at the right place only if all fields of the first, which
      // vary by version, were read in full length.
      const TRoteamentoAccount& account = *broker.AccountItems().GetValueByIndex(1);
      EXPECT_EQ(account.AccountID(), "4712");
      EXPECT_EQ(account.CurrencyID(), version > 3 ? 2 : 1);
      EXPECT_EQ(account.AllowExchanges(), version > 3 ? std::vector<uint8_t>{'B'} : std::vector<uint8_t>{});
    }
  });
}

// What was read before the damage stays, and nothing is read beyond it.
TEST(BrokerFiles, MayEndAnywhere) {
  RunOnThread([] {
    TBrokerWorld world;
    platform::CreateFolders(GetModuleFolder() + "roteamento");
    for (int32_t version = 0; version <= 14; ++version) {
      const std::string whole = FileOfVersion(version);
      // Starts with an empty file and stops one byte short of the whole one.
      for (size_t size = 0; size < whole.size(); ++size) {
        platform::WriteWholeFile(BrokerFile(), whole.substr(0, size));
        TCorretora broker(kBroker);
        broker.AfterCreate();
        // A name that is cut off must be dropped, not shortened. It follows 9 bytes of version,
        // one byte and length, so a file of 14 bytes holds five of its six letters and has to give
        // an empty name.
        EXPECT_TRUE(broker.Nome().empty() || broker.Nome() == "Açores") << version << " " << size;
      }
      std::string huge = whole;
      // Starts behind the version number, which has to stay valid for the rest to be read. The
      // bytes make 2147483647, low byte first, and four replace four, so the file keeps its
      // length. No value is expected here: the test passes if reading comes to an end without a
      // crash.
      for (size_t i = 4; i + 4 <= whole.size(); ++i) {  // any count at its maximum
        huge.replace(i, 4, "\xFF\xFF\xFF\x7F");
        platform::WriteWholeFile(BrokerFile(), huge);
        TCorretora broker(kBroker);
        broker.AfterCreate();
        huge = whole;
      }
    }
  });
}

TEST(BrokerFiles, BringBackAccountsWithTheirOrders) {
  RunOnThread([] {
    TBrokerWorld world;
    std::vector<std::string> accounts{"4711"};
    // With 4711 that makes 151 accounts. Their ids contain a slash, which can't be part of a file
    // name.
    for (int i = 0; i < 150; ++i) accounts.push_back("A/" + std::to_string(i));
    world.LogIn(accounts);
    world.OpenOrder("S1");
    world.OpenOrder("S2");
    // A copy, because NewBroker replaces the broker that owns the original.
    const TCorretora::TDefinition definition = world.Broker->Definition();
    world.SaveBroker();

    world.NewBroker();
    EXPECT_EQ(world.Broker->Definition(), definition);
    EXPECT_EQ(world.Broker->AccountItems().Count(), 151U);
    const TRoteamentoAccount* const account = world.Broker->GetAccountByID("4711");
    ASSERT_NE(account, nullptr);
    EXPECT_EQ(account->GetOrderCount(false), 2U);
    EXPECT_NE(account->GetOrder("S1", TLocalOrderID::None), nullptr);

    // Without the broker's file the orders wait until the server lists their account.
    platform::DeleteFile(BrokerFile());
    world.NewBroker();
    EXPECT_EQ(world.Broker->AccountItems().Count(), 0U);
    world.LogIn({"4711"});
    EXPECT_EQ(world.Broker->GetAccountByID("4711")->GetOrderCount(false), 2U);

    // An account that the file lacks has no orders, whatever an older program has left of it.
    std::vector<std::function<void()>> others;
    TSectionedBinaryWriter sections;
    world.Broker->GetAccountByID("4711")->SaveAccount(sections, others);
    TSectionedBinaryReader reader(sections.Bytes());
    reader.BeginRead();
    // Skips the number and the counted bytes at the front, so that the rest can stand as a file of
    // the older kind. It holds the two orders of 4711 under the name of 4999.
    reader.ReadInteger();
    reader.ReadBytes(reader.ReadWord());
    platform::WriteWholeFile(GetModuleFolder() + "roteamento/12_4999V2.accd",
                             sections.Bytes().substr(reader.Position()));
    world.LogIn({"4711", "4999"});
    EXPECT_EQ(world.Broker->GetAccountByID("4999")->GetOrderCount(false), 0U);
    for (const auto& file : std::filesystem::directory_iterator(GetModuleFolder() + "roteamento")) {
      if (file.path().extension() == ".accsd") std::filesystem::remove(file);
    }
    world.NewBroker();
    world.LogIn({"4999"});
    EXPECT_EQ(world.Broker->GetAccountByID("4999")->GetOrderCount(false), 2U) << "until it has such a file";
  });
}

// Only the server says which accounts there are no more.
TEST(BrokerFiles, KeepTheOrdersOfAccountsUntilTheyAreWithdrawn) {
  RunOnThread([] {
    TBrokerWorld world;
    // Leaves a broker that knows no accounts, while the files with the orders stay where the save
    // has left them.
    const auto startAgain = [&] {
      world.SaveBroker();
      platform::DeleteFile(BrokerFile());  // or it is another user's
      world.NewBroker();
    };
    const auto orders = [&] {
      world.LogIn();
      return world.Broker->GetAccountByID("4711")->GetOrderCount(false);
    };
    world.LogIn();
    world.OpenOrder("S1");
    startAgain();
    // This second save comes from a broker without any accounts, and must not take that for a
    // reason to drop S1.
    startAgain();
    EXPECT_EQ(orders(), 1U) << "no account was known";
    startAgain();
    world.Broker->GetAccountByID("4712", true);
    startAgain();
    EXPECT_EQ(orders(), 1U) << "one was, but no list had come";
    startAgain();
    // An empty list from the server does count: the save that follows gives up the orders, and a
    // later login with 4711 finds none.
    world.List({});
    startAgain();
    EXPECT_EQ(orders(), 0U);
  });
}

// The next save replaces what can't be read.
TEST(BrokerFiles, AreKeptElsewhereWhenTheyAreDamaged) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    world.OpenOrder("S1");
    world.SaveBroker();
    const std::string folder = GetModuleFolder() + "roteamento/",
                      path = folder + platform::FindFiles(folder, "*.accsd").at(0),
                      kept = GetModuleFolder() + "ProfileHistory/CorretoraError/";
    const std::string sound = platform::ReadWholeFile(path);
    // 40 bytes are overwritten in place, once near the start and once at the very end, so the
    // length of the file stays right.
    for (const size_t damage : {size_t{8}, sound.size() - 40}) {  // whose orders they are, and an order
      SCOPED_TRACE(damage);
      std::string damaged = sound;
      damaged.replace(damage, 40, 40, '\xFF');
      platform::WriteWholeFile(path, damaged);
      platform::DeleteFile(BrokerFile());
      world.NewBroker();
      // Reading alone copies nothing. The copy is there once the login and the save are done.
      EXPECT_TRUE(platform::FindFiles(kept, "*").empty());
      world.LogIn();
      world.SaveBroker();
      const std::vector<std::string> copies = platform::FindFiles(kept, "CorretoraError_*");
      ASSERT_EQ(copies.size(), 1U);
      EXPECT_EQ(platform::ReadWholeFile(kept + copies[0]), damaged);
      // The next round again expects exactly one copy.
      platform::DeleteFile(kept + copies[0]);
    }
  });
}

TEST(BrokerFiles, SurviveTheDeathOfTheirWriter) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"4711", "4712"});
    world.OpenOrder("S1");
    std::vector<std::function<void()>> writes;
    world.Broker->SaveBroker(writes);
    // One full run first, so that there are complete files even if the first writer dies at once.
    WriteBrokerFiles(writes);
    for (int i = 0; i < 30; ++i) {
      const pid_t writer = fork();
      if (writer == 0) {
        // Never leaves the loop, so the child can't run on into the rest of the test.
        for (;;) WriteBrokerFiles(writes);
      }
      // Waits from 1000 to 4973 microseconds, a little longer each round, so that the kill meets
      // the writer at different points of its work.
      usleep(1'000 + static_cast<useconds_t>(i) * 137);
      kill(writer, SIGKILL);
      int status = 0;
      // The writer must be gone before the files are read, or it could still change them.
      waitpid(writer, &status, 0);
      world.NewBroker();
      ASSERT_EQ(world.Broker->AccountItems().Count(), 2U);
      ASSERT_EQ(world.Broker->GetAccountByID("4711")->GetOrderCount(false), 1U);
    }
  });
}

}  // namespace
}  // namespace kestro::test
