/*
 * Checks what the library tells of the machine it runs on and of the host's command line. Real
 * values differ from machine to machine, so those tests compare them with each other or with the
 * test's own process. Video controllers are read from a made-up device tree instead, and the
 * arguments from a table, so exact results can be expected there.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "platform/Files.h"
#include "platform/HostArguments.h"
#include "platform/Machine.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

TEST(Machine, KnowsItsProcessorMemoryAndSystem) {
  const Processor processor = GetProcessor();
  EXPECT_GT(processor.logicalProcessors, 0u);
  // One core may carry several logical processors, never the other way round.
  EXPECT_LE(processor.cores, processor.logicalProcessors);

  const MemoryStatus memory = GetMemoryStatus();
  EXPECT_GT(memory.availablePhysical, 0);
  EXPECT_LE(memory.availablePhysical, memory.totalPhysical);
  EXPECT_LE(memory.totalPhysical, memory.totalPageFile);
  EXPECT_GT(memory.availableVirtual, 0);
  EXPECT_LT(memory.availableVirtual, memory.totalVirtual);

  EXPECT_FALSE(GetOperatingSystem().name.empty());
  EXPECT_GT(GetOperatingSystem().major, 0);
  EXPECT_FALSE(ComputerName().empty());
}

TEST(Machine, MeasuresTheTimeOfItsProcesses) {
  const std::vector<Process> processes = GetProcesses();
  const auto own = std::ranges::find(processes, OwnProcessId(), &Process::id);
  ASSERT_NE(own, processes.end());
  EXPECT_EQ(own->executable, "test_platform");

  const int64_t before = ProcessCpuMilliseconds(OwnProcessId()).value();
  // The loop itself uses up the processor time that it waits for; sleeping would add next to none.
  while (ProcessCpuMilliseconds(OwnProcessId()).value() < before + 20) {
  }
  EXPECT_GE(MachineCpuMilliseconds(), *ProcessCpuMilliseconds(OwnProcessId()));
  // Linux gives out no process id this high, so there is no time to tell.
  EXPECT_FALSE(ProcessCpuMilliseconds(0x7FFFFFFF));
}

TEST(Machine, TellsOfVideoControllersAndTheirScreens) {
  const std::string root = test::HomeFolder() + "/sys", pci = root + "/bus/pci/devices/";
  const auto write = [&](const std::string& path, std::string_view text) {
    CreateFolders(path.substr(0, path.rfind('/')));
    WriteWholeFile(path, text);
  };
  write(pci + "0000:00:01.0/class", "0x020000\n");  // a network adapter
  // Only the class sets this device apart as a video controller. Its first screen is disconnected
  // and has no modes, so the size must come from the second, whose first mode is 1920x1080.
  const std::string video = pci + "0000:00:02.0/";
  for (const auto& [file, text] : {std::pair("class", "0x030000\n"),
                                   {"vendor", "0x8086\n"},
                                   {"device", "0x3ea0\n"},
                                   {"drm/card0/card0-DP-1/status", "disconnected\n"},
                                   {"drm/card0/card0-DP-1/modes", ""},
                                   {"drm/card0/card0-eDP-1/status", "connected\n"},
                                   {"drm/card0/card0-eDP-1/modes", "1920x1080\n1280x720\n"}}) {
    write(video + file, text);
  }
  // The link's target doesn't exist in this tree; its last part alone gives the name "i915".
  std::filesystem::create_symlink("../../../drivers/i915", video + "driver");
  const std::vector<VideoController> found = GetVideoControllers(root);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].name + " " + found[0].id, "i915 8086:3ea0");
  EXPECT_EQ(std::pair(found[0].width, found[0].height), std::pair(1920, 1080));
  EXPECT_TRUE(GetVideoControllers(root + "/none").empty());
}

TEST(HostArguments, LeaveOutTheInterpretersOwn) {
  // What goes is the interpreter, its options with their values, and the program: in "python3 -X
  // dev -u trader.py -m a", "dev" belongs to -X, while the -m after the script is the program's
  // own. "node-trader" only begins like an interpreter; taken for one, it would lose its "a".
  const struct {
    std::vector<std::string> commandLine;
    std::vector<std::string> arguments;
  } kCases[] = {
      {{"./trader", "-m", "server", "1"}, {"-m", "server", "1"}},
      {{"/usr/bin/python3.11", "-m", "trader", "a", "b"}, {"a", "b"}},
      {{"python3", "-X", "dev", "-u", "trader.py", "-m", "a"}, {"-m", "a"}},
      {{"python", "-c", "import trader", "a"}, {"a"}},
      {{"python", "-", "a"}, {"a"}},
      {{"python3"}, {}},
      {{"java", "-Xmx1g", "-cp", "a.jar", "trader.Main", "-h"}, {"-h"}},
      {{"java", "-jar", "a.jar", "-h"}, {"-h"}},
      {{"node-trader", "a"}, {"a"}},
      {{"dotnet", "trader.dll", "a"}, {"a"}},
      {{}, {}},
  };
  for (const auto& [commandLine, arguments] : kCases) EXPECT_EQ(ProgramArguments(commandLine), arguments);
}

}  // namespace
}  // namespace kestro::platform
