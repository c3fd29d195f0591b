// Which brokers there are is kept for the next start, when they and their accounts are there before the
// server answers.
#include "core/RegistryUtilsU.h"
#include "core/TextUtilsU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"

namespace kestro {
namespace {

constexpr int32_t kMaxDeleted = 20'000;  // account files of an older format, for each start

std::string RoutingFolder() { return GetModuleFolder() + "roteamento/"; }
std::string BrokersFile() { return RoutingFolder() + "Brokers.dat"; }

}  // namespace

// A version, then each id in two bytes, the high one first.
void TRoteamentoManager::LoadCorretorasFromFile() {
  platform::CreateFolders(RoutingFolder());
  if (!platform::FileExists(BrokersFile())) return;
  CallReported(this, "TRoteamentoManager.LoadCorretorasFromFile : Exception : ", [this] {
    const std::string bytes = platform::ReadWholeFile(BrokersFile());
    for (size_t i = 1; i + 1 < bytes.size(); i += 2) {
      const TBrokerID id{static_cast<uint8_t>(bytes[i]) * 256 + static_cast<uint8_t>(bytes[i + 1])};
      if (GetCorretoraByID(id)) continue;
      auto broker = std::make_unique<TCorretora>(id);
      broker->AfterCreate();
      if (!broker->Nome().empty() && broker->AgentID() >= 0) m_dctCorretora.Add(id, std::move(broker));
    }
  });
  ProcessInvalidBrokersFiles();
}

void TRoteamentoManager::SaveCorretorasToFile() const {
  CallReported(this, "TRoteamentoManager.SaveCorretorasToFile  - Error=", [this] {
    platform::CreateFolders(RoutingFolder());
    std::string bytes(1, '\0');
    for (const TBrokerID id : m_dctCorretora.Keys()) {
      const int32_t value = IdValue(id);
      if (value < 0 || value > 0xFFFF) continue;  // it would come back as another one
      bytes += static_cast<char>(value >> 8);
      bytes += static_cast<char>(value & 0xFF);
    }
    if (bytes.size() > 1) {
      platform::WriteWholeFile(BrokersFile(), bytes);
    } else {
      platform::DeleteFile(BrokersFile());
    }
  });
}

// Files of older formats: those of brokers that are gone, and all of accounts.
void TRoteamentoManager::ProcessInvalidBrokersFiles() const {
  const int64_t start = HighResNowNs();
  int32_t deleted = 0;
  for (const std::string& name : platform::FindFiles(RoutingFolder(), "*")) {
    const std::string path = RoutingFolder() + name;
    if (name.ends_with(".brkd")) {
      const size_t first = name.find('_') + 1, end = name.find('.');
      const std::string id = first <= end ? name.substr(first, end - first) : std::string();
      if (!m_dctCorretora.Find(TBrokerID{TextToInt32(id).value_or(0)})) platform::DeleteFile(path);
    } else if (name.ends_with(".accd") && deleted < kMaxDeleted) {
      deleted += platform::DeleteFile(path);
    }
  }
  LogPerformance("TRoteamentoManager.ProcessInvalidBrokersFiles Deleted=" + std::to_string(deleted),
                 HighResNowNs() - start, PerformanceLogType::pltRoteamento);
}

}  // namespace kestro
