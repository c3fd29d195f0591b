/*
 * Keeps the user's strategies and stops in two maps and mirrors each map in a file of its own. The
 * constructor reads both files; a later change goes through Add(), which stores the record and
 * tells the subscribers, after which the whole map is written out again. When strategies had to be
 * repaired or nameless stops were left out, the file is rewritten after the last record is stored.
 */
#include "routing/manager/SpecialOrderManagerU.h"

#include <utility>
#include <vector>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/KrellRequestsU.h"
#include "routing/manager/SpecialOrderUtilsU.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {
namespace {

// Null when there is no such name. The pointer leads into the map: other insertions leave it
// valid, and replacing the definition of that name changes the record it points to.
template <class Map>
auto Find(const Map& definitions, std::string_view name) {
  const auto found = definitions.find(name);
  return found != definitions.end() ? &found->second : nullptr;
}

template <class Map>
auto PointersTo(const Map& definitions) {
  std::vector<const typename Map::mapped_type*> records;
  for (const auto& [name, record] : definitions) records.push_back(&record);
  return records;
}

std::string DetailOf(const StrategyDefinitionRec& definition) { return definition.ToString(); }
std::string DetailOf(const StopDefinitionRec& definition) { return definition.StopRule.ToString(); }

}  // namespace

TSpecialOrderManager::TSpecialOrderManager()
    : m_StrategyFile("StrategyDefinitions.dat"), m_StopFile("StopDefinitions.dat") {
  // Both loads go through Add(), but nobody can have subscribed yet, so no notification reaches
  // anyone.
  LoadStrategyDefinitionsFromFile();
  LoadStopDefinitionsFromFile();
}

const StrategyDefinitionRec* TSpecialOrderManager::GetStrategyDefinition(std::string_view strName) const {
  return Find(m_lstStrategyDefinitions, strName);
}
const StopDefinitionRec* TSpecialOrderManager::GetStopDefinition(std::string_view strName) const {
  return Find(m_lstStopDefinitions, strName);
}

template <class Record>
void TSpecialOrderManager::Add(TDefinitions<Record>& definitions, Record Definition, bool bStrategy) {
  // Copied because the record is moved into the map below, while the subscribers still need the
  // name. The key keeps its first spelling: after "Scalp", adding "SCALP" replaces the record
  // under the key "Scalp" and reports a change of "SCALP".
  const std::string name = Definition.strName;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TSpecialOrderManager.", bStrategy ? "AddDefinition" : "AddStopDefinition",
                              " : ", DetailOf(Definition)));
  }
  bool isNew = false;
  {
    // Held for the map alone and released before the subscribers are called.
    const TRoutingGuard guard(g_RoutingLock);
    isNew = definitions.insert_or_assign(name, std::move(Definition)).second;
  }
  m_lstNotifiables.Notify(
      {.strWhere = "TSpecialOrderManager.AddDefinition : ", .Order = TNotifyOrder::FirstToLast},
      [&](ISpecialOrderStrategyNotifiable& subscriber) {
        isNew ? subscriber.DefinitionAdded(name, bStrategy) : subscriber.DefinitionChanged(name, bStrategy);
      });
}

// Subscribers hear of the definition before it is on disk. When saving fails, it stays in memory
// and the user gets a message.
void TSpecialOrderManager::AddDefinition(StrategyDefinitionRec Definition) {
  Add(m_lstStrategyDefinitions, std::move(Definition), true);
  SaveStrategyDefinitionsToFile();
}
void TSpecialOrderManager::AddStopDefinition(StopDefinitionRec Definition) {
  Add(m_lstStopDefinitions, std::move(Definition), false);
  SaveStopDefinitionsToFile();
}

// ---- Files

void TSpecialOrderManager::LoadStrategyDefinitionsFromFile() {
  const std::string& path = m_StrategyFile.Path();
  LogProfile("TSpecialOrderManager.LoadStrategyDefinitionsFromFile Path=" + path);
  if (!m_StrategyFile.Exists())
    return LogError("TSpecialOrderManagaer.LoadStrategyDefinitionsFile File does not exist=" + path);
  bool isRepaired = false;
  for (StrategyDefinitionRec& definition : LoadStrategyDefinitionsFile(m_StrategyFile, isRepaired))
    Add(m_lstStrategyDefinitions, std::move(definition), true);
  // The save writes the whole map, so it has to wait until every definition is in; earlier it
  // would cut the file short.
  if (!isRepaired) return;
  LogError("TSpecialOrderManager.LoadStrategyDefinitionsFromFile Fixing Invalid Strategy");
  SaveStrategyDefinitionsToFile();
}

void TSpecialOrderManager::SaveStrategyDefinitionsToFile() {
  LogProfile("TSpecialOrderManager.SaveStrategyDefinitionsToFile Path=" + m_StrategyFile.Path());
  std::string bytes;
  {
    const TRoutingGuard guard(g_RoutingLock);
    // The check gets the stored records themselves, before they become bytes, so whatever it
    // alters in them reaches the file too.
    for (auto& [name, definition] : m_lstStrategyDefinitions) CheckDateTimeStrategyError(definition);
    bytes = WriteStrategyDefinitions(PointersTo(m_lstStrategyDefinitions));
  }
  // The bytes are complete by now, so the disk is written without holding up others that want the
  // routing lock.
  const bool isSaved = CallReported(
      this, "TSpecialOrderManager.SaveStrategyDefinitionsToFile ERROR=", [&] { m_StrategyFile.Save(bytes); });
  if (!isSaved) ShowFileError("ErrorSaveStrategy");
}

void TSpecialOrderManager::LoadStopDefinitionsFromFile() {
  LogProfile("TSpecialOrderManager.LoadStopDefinitionsFromFile Path=" + m_StopFile.Path());
  if (!m_StopFile.Exists()) return;
  bool isComplete = true;
  for (StopDefinitionRec& definition : LoadStopDefinitionFile(m_StopFile)) {
    if (!definition.strName.empty()) {
      Add(m_lstStopDefinitions, std::move(definition), false);
      continue;
    }
    // A stop without a name could not be looked up. It is logged and left out, and the file is
    // then rewritten without it.
    isComplete = false;
    LogError("TSpecialOrderManager.LoadStopDefinitionsFromFile : (Empty name) " +
             definition.StopRule.ToString());
  }
  if (!isComplete) SaveStopDefinitionsToFile();
}

void TSpecialOrderManager::SaveStopDefinitionsToFile() {
  LogProfile("TSpecialOrderManager.SaveStopDefinitionsToFile Path=" + m_StopFile.Path());
  // The bytes are made inside the reported call, so a failure there is handled like one of the
  // disk.
  const bool isSaved = CallReported(this, "TSpecialOrderManager.SaveStopDefinitionsToFile ERROR=", [&] {
    m_StopFile.Save(WriteStopDefinitions(PointersTo(m_lstStopDefinitions)));
  });
  if (!isSaved) ShowFileError("ErrorSaveStrategy");
}

}  // namespace kestro
