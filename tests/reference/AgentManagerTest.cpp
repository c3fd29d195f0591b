/*
 * Checks how the table of agents is filled, from files and from text handed in. A TAgentManager
 * reads the data files in the module folder while it is constructed, so the first test writes a
 * file and then asks a new object. ReloadAgentsFile instead merges text into a living object. The
 * tests share that folder and the registry, so the expected counts need a folder without agent
 * files from an earlier test.
 */
#include <gtest/gtest.h>

#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "reference/AgentManagerU.h"

namespace kestro {
namespace {

std::string DataFile(std::string_view name) { return GetModuleFolder() + std::string(name); }
std::string Day(int fromToday) { return FormatDateTime("dd/mm/yyyy", CurrentDate() + fromToday); }

TEST(Agents, ComeFromTheNewestFormatThatIsThere) {
  // The byte E3 is a one-byte ã and comes back as UTF-8. Code 3 has one field too many, so the
  // line is dropped and the name is just the number.
  platform::WriteWholeFile(DataFile("co.dat"), "//3\r\n1:One:1st\r\n2:Jo\xE3o:J\r\nx:y:z\r\n3:a:b:c\r\n");
  EXPECT_EQ(TAgentManager().GetCorretoraName(2), "João");
  EXPECT_EQ(TAgentManager().GetCorretoraShortname(1), "1st");
  EXPECT_EQ(TAgentManager().GetCorretoraName(3), "3");
  platform::WriteWholeFile(DataFile("agents.dat"), "//3\r\n1:0:Uno:1o\r\n2:Due:2o\r\n");
  EXPECT_EQ(TAgentManager().GetCorretoraName(1), "Uno");
  EXPECT_EQ(TAgentManager().Count(), 1u);
  EXPECT_FALSE(platform::FileExists(DataFile("co.dat")));
  platform::WriteWholeFile(DataFile("newagents.dat"), "//01/02/2024 10:20:30.400\r\n1:Eins:1.::1\r\n");
  EXPECT_EQ(TAgentManager().GetCorretoraShortname(1), "1.");
  EXPECT_FALSE(platform::FileExists(DataFile("agents.dat")));
}

TEST(Agents, AreKnownWhileTheyAreValid) {
  TAgentManager agents;
  // Code 121 ended yesterday and is left out, 123 runs until tomorrow, and the unreadable date of
  // 122 sets no end. With 124 commented out, three remain.
  agents.ReloadAgentsFile("//01/02/2024 10:20:30.400\r\n 120 : Ágora : AG : : True \r\n121:Old:O:" + Day(-1) +
                          ":True\r\n122:Unclear:U:soon:False\r\n123:New:N:" + Day(1) +
                          ":1:more\r\n// 124:No:N::1\r\n");
  EXPECT_EQ(agents.GetCorretoraName(120), "Ágora");
  EXPECT_EQ(agents.GetCorretoraName(121), "121");
  EXPECT_EQ(agents.GetCorretoraName(122), "Unclear") << "whatever its neighbour's date is";
  EXPECT_EQ(agents.GetCorretoraName(123), "New");
  EXPECT_EQ(agents.Count(), 3u);
  agents.ReloadAgentsFile("//01/02/2024 10:20:30.400\r\n120:Agora:A::True");
  EXPECT_EQ(agents.GetCorretoraName(120), "Agora");
  EXPECT_EQ(agents.Count(), 3u) << "what a file leaves out stays known";
}

TEST(Agents, AreAskedForAgainAfterADamagedLine) {
  TAgentManager agents;
  // Codes 1 and 3 are taken. The damaged lines stay in the saved file, but its stamp becomes day
  // zero of TDateTime.
  agents.ReloadAgentsFile(
      "//01/02/2024 10:20:30.400\r\n1:A:B::True\r\nx:Ã:B::True\r\n2:A:B::maybe\r\n3:C:D::0\r\n");
  EXPECT_EQ(agents.Count(), 2u);
  EXPECT_EQ(platform::ReadWholeFile(DataFile("newagents.dat")),
            "//30/12/1899 00:00:00.000\r\n1:A:B::True\r\nx:Ã:B::True\r\n2:A:B::maybe\r\n3:C:D::0\r\n");
}

TEST(Agents, AreTakenOnlyAsAnnounced) {
  const std::string file = "//01/02/2024 10:20:30.400\r\n1:A:B::True\r\n";
  const auto announce = [](std::string_view digest) {
    RegWriteStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", digest);
  };
  TAgentManager agents;
  announce("00000000000000000000000000000000");
  agents.ReloadAgentsFile(file);
  EXPECT_EQ(agents.Count(), 0u);
  EXPECT_FALSE(platform::FileExists(DataFile("newagents.dat")));
  // The digest is computed from a file, so the same bytes go to disk first.
  platform::WriteWholeFile(DataFile("same"), file);
  announce(GetMD5FIle(DataFile("same")));
  agents.ReloadAgentsFile(file);
  EXPECT_EQ(agents.Count(), 1u);
}

}  // namespace
}  // namespace kestro
