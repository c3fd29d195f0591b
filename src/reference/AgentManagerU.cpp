/*
 * Keeps the names of brokerage firms, read from data files in the module's folder, and answers
 * lookups by code. LoadAgentsFile copies the present map, merges the lines of the newest file
 * format into it and publishes the copy as a whole, so a lookup sees either the old names or the
 * new ones. ReloadAgentsFile checks the server's data against the announced digest, writes it to
 * disk and loads it from there; if writing fails, it merges the data straight from memory. One
 * mutex guards the files across all managers.
 */
#include "reference/AgentManagerU.h"

#include <mutex>
#include <optional>

#include "core/BufferUtilsU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

// Of the agents files, for all managers.
constinit std::mutex g_FileLock;

std::string DataFile(std::string_view name) { return GetModuleFolder() + std::string(name); }

int32_t ParseCode(const std::string& text) {
  const std::optional<int32_t> code = TextToInt32(Trim(text));
  if (!code) throw EConvertError("'" + text + "' is not a valid integer value");
  return *code;
}

// "85:Name:Short name:31/12/2024:True". Nothing for an agent whose time is over.
std::optional<AgentRec> ParseAgent(std::string_view line) {
  TTokenizer fields(line, ':');
  // Short lines are skipped without counting as damage; a bad code or flag throws and does count.
  // Since ':' separates the fields, the date must come without a time: after "31/12/2024 10:00"
  // the minutes would be read as the flag.
  if (fields.GetItemCount() < 5) return std::nullopt;
  AgentRec agent{.nAgentID = ParseCode(fields.GetNextElement())};
  agent.strName = Trim(fields.GetNextElement());
  agent.strShortName = Trim(fields.GetNextElement());
  const TDateTime validUntil = TryStrToDateTime(fields.GetNextElement(), FixedFormatSettings()).value_or(0);
  const std::string active = fields.GetNextElement();
  const std::optional<bool> isActive = TryTextToBool(Trim(active));
  if (!isActive) throw EConvertError("'" + active + "' is not a valid boolean value");
  agent.bActive = *isActive;
  // A date that is empty or unreadable became 0 above and means no end. A date without a time is
  // midnight, so with 31/12/2024 the agent drops out as that day begins. The test runs only when a
  // line is parsed, not at lookups.
  if (validUntil != 0 && GetSynchronizedNow() >= validUntil) return std::nullopt;
  return agent;
}

// The formats of earlier versions: "85:Name:Short name", and with a field that nobody reads behind the code.
std::optional<AgentRec> ParseOldAgent(std::string_view line, size_t fieldCount) {
  TTokenizer fields(line, ':');
  const std::optional<int32_t> code = TextToInt32(fields.GetNextElement());
  // The count must match exactly. A line that does not fit is dropped without an exception, so the
  // old files never take part in the repair that LoadAgentsFile does for the current one.
  if (fields.GetItemCount() != fieldCount || !code) return std::nullopt;
  if (fieldCount == 4) fields.GetNextElement();
  AgentRec agent{.nAgentID = *code};
  agent.strName = fields.GetNextElement();
  agent.strShortName = fields.GetNextElement();
  return agent;
}

// Calls `add` for each line that holds an agent.
template <class Add>
void ForEachAgentLine(std::string_view text, Add&& add) {
  // The lines are views into `text`, which therefore has to live until the last call of `add`
  // returns.
  const std::vector<std::string_view> lines = SplitDataLines(text);
  for (size_t i = 1; i < lines.size(); ++i) {  // the first is the version
    if (lines[i].size() >= 3 && !lines[i].starts_with("//")) add(lines[i]);
  }
}

}  // namespace

TAgentManager::TAgentManager() { LoadAgentsFile(); }

std::string TAgentManager::GetCorretoraName(int32_t nAgentID) const {
  // Holding the snapshot keeps its map, and with it the iterator, valid while another thread
  // publishes a new one.
  const auto agents = m_Agents.Get();
  const auto agent = agents->find(nAgentID);
  return agent != agents->end() ? agent->second.strName : std::to_string(nAgentID);
}

std::string TAgentManager::GetCorretoraShortname(int32_t nAgentID) const {
  const auto agents = m_Agents.Get();
  const auto agent = agents->find(nAgentID);
  return agent != agents->end() ? agent->second.strShortName : std::to_string(nAgentID);
}

// The newest format that is there replaces the older files. Agents that a new file leaves out stay known.
void TAgentManager::LoadAgentsFile() {
  const std::string current = DataFile("newagents.dat"), older = DataFile("agents.dat"),
                    oldest = DataFile("co.dat");
  auto agents = std::make_shared<TAgents>(*m_Agents.Get());
  const auto add = [&](std::optional<AgentRec> agent) {
    // An expired agent arrives here as nullopt and removes nothing: if an earlier load in this run
    // knew it, its name stays.
    if (agent) agents->insert_or_assign(agent->nAgentID, std::move(*agent));
  };
  const auto read = [this](const std::string& path, bool isUtf8 = false) {
    std::string text;  // a file that cannot be read holds nothing
    CallReported(this, "TAgentManager.LoadLines : ", [&] { text = ReadDataFile(path, isUtf8); });
    return text;
  };
  std::lock_guard lock(g_FileLock);
  if (platform::FileExists(current)) {
    const std::string text = read(current, true);
    bool isDamaged = false;
    ForEachAgentLine(text, [&](std::string_view line) {
      try {
        add(ParseAgent(line));
      } catch (const EConvertError&) {
        isDamaged = true;
      }
    });
    // Without a version, the server sends the file again.
    if (isDamaged) {
      // Everything from the first line break on is kept and only the version line before it is
      // replaced; in a text without a break, `rest` is empty. The new version is day 0 of
      // TDateTime, older than any real file.
      const std::string_view rest =
          std::string_view(text).substr(std::min(text.find_first_of("\r\n"), text.size()));
      CallReported(this, "TAgentManager.SaveLines : ", [&] {
        platform::WriteWholeFile(current, "//30/12/1899 00:00:00.000" + std::string(rest));
      });
    }
    platform::DeleteFile(older);
    platform::DeleteFile(oldest);
  } else if (platform::FileExists(older)) {
    ForEachAgentLine(read(older), [&](std::string_view line) { add(ParseOldAgent(line, 4)); });
    platform::DeleteFile(oldest);
  } else if (platform::FileExists(oldest)) {
    ForEachAgentLine(read(oldest), [&](std::string_view line) { add(ParseOldAgent(line, 3)); });
  }
  m_Agents.Set(std::move(agents));
}

void TAgentManager::ReloadAgentsFile(std::string_view strAgentData) {
  const std::string announced = RegReadStringPath(RegistryPaths().strBaseKey, "INFO_AGENT_MD5", "");
  TMD5 md5;
  md5.Update(strAgentData);
  const std::string digest = md5.AsString();
  // With no announced digest the data is accepted unchecked. On a mismatch, file and map both stay
  // as they were.
  if (!announced.empty() && digest != announced) {
    return LogError("TAgentManager.NewAgentsFile : ERROR : MD5Server=" + announced + " MD5File=" + digest);
  }
  try {
    // The lock has to end with this block: LoadAgentsFile takes the same mutex, which is not
    // recursive, and would otherwise block for good.
    std::lock_guard lock(g_FileLock);
    platform::WriteWholeFile(DataFile("newagents.dat"), strAgentData);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(this, Format("TFilesProtocolDecoder.ReloadAgentFile: ERROR=%s : %s",
                                                   ClassName(&error), error.what()));
    // They are known in this run all the same.
    auto agents = std::make_shared<TAgents>(*m_Agents.Get());
    ForEachAgentLine(strAgentData, [&](std::string_view line) {
      try {
        if (std::optional<AgentRec> agent = ParseAgent(line))
          agents->insert_or_assign(agent->nAgentID, std::move(*agent));
      } catch (const EConvertError&) {  // a damaged line
      }
    });
    return m_Agents.Set(std::move(agents));
  }
  LoadAgentsFile();
}

void CreateAgentManager() { g_AgentManager = new TAgentManager; }
// The pointer is cleared before the object is deleted, but nothing waits for threads that fetched
// it earlier; they must be done by then.
void DestroyAgentManager() { delete g_AgentManager.exchange(nullptr); }

}  // namespace kestro
