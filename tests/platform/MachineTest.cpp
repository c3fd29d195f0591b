#include <gtest/gtest.h>

#include <algorithm>

#include "platform/HostArguments.h"
#include "platform/Machine.h"

namespace kestro::platform {
namespace {

TEST(Machine, KnowsItsProcessorMemoryAndSystem) {
  const Processor processor = GetProcessor();
  EXPECT_GT(processor.logicalProcessors, 0u);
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
  while (ProcessCpuMilliseconds(OwnProcessId()).value() < before + 20) {
  }
  EXPECT_GE(MachineCpuMilliseconds(), *ProcessCpuMilliseconds(OwnProcessId()));
  EXPECT_FALSE(ProcessCpuMilliseconds(0x7FFFFFFF));
}

TEST(HostArguments, LeaveOutTheInterpretersOwn) {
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
