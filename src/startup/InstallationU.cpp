/*
 * Looks after what an installation carries from run to run, in the registry and in files beside
 * the module. VerifyInstall reads the marks left by an updater or a broken run, reports them and
 * sets them anew for this run; ConfirmCleanEnd takes back the CloseCrash mark at the end.
 * VerifyInstall has to run before CountLogin, because a stored login count rules out a first run.
 * The other functions are separate steps that clear temporary files, number saved layouts or write
 * the uninstall entry.
 */
#include "startup/InstallationU.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/ComponentStatisticWriterU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "series/DataSerieUtilsU.h"

namespace kestro {
namespace {

constexpr std::string_view kMonitors = "Software\\Brevanti\\Monitors";

}  // namespace

void ApplyFormatSettings() {
  const auto text = [](std::string_view key) {
    return TTranslator::Translate("InitializationManagerU", key);
  };
  // Starting from the current settings keeps the fields that aren't set below.
  TFormatSettings settings = GetFormatSettings();
  settings.ThousandSeparator = text("ThousandSeparator");
  settings.DecimalSeparator = text("DecimalSeparator");
  settings.DateSeparator = "/";
  settings.TimeSeparator = ":";
  settings.ShortDateFormat = text("DateYear");
  settings.LongTimeFormat = text("FullTime");
  SetFormatSettings(settings);
}

void ClearDatabaseTempFiles() {
  const std::string folder = GetModuleFolder() + "database/temp/";
  platform::CreateFolders(folder);
  DeleteFilesInFolder(folder);
}

void ClearCorruptTickers() {
  const platform::RegistryKey list(RegistryPaths().strBaseKey + "DataReload");
  // The files go before the mark: if the run breaks off between the two, the name is still listed
  // and the next start deletes the files again.
  for (const std::string& key : list.ValueNames()) {
    DeleteSerieFiles(ParseAssetIdentifierKey(key));
    list.DeleteValue(key);
  }
}

void ClearTempFolder() {
  // The error code takes file errors that would otherwise be thrown, which matters in the
  // destructor of TInitializationManager.
  std::error_code ignored;
  std::filesystem::remove_all(platform::NativePath(GetModuleFolder() + "Temp"), ignored);
}

// Updates

namespace {

void ReportUpdate(const std::string& before, const std::string& wanted) {
  const std::string running = GetProgramVersion();
  const std::string line = "TInitializationManager.VerifyInstall : (Novo Updater) ";
  if (IsDevelopmentVersion(running)) {
    LogUpdater(line + "DEV");
    return ComponentSendStatistic(TStatisticType::stUpdateRestart, before, wanted, "DEV");
  }
  // The texts must match exactly: coming from A with B wanted, a running B is a success, while A
  // or C is logged as a failure.
  const bool good = running == wanted;
  ComponentSendStatistic(TStatisticType::stUpdateRestart, before, wanted, BoolToText(good));
  const std::string versions = " Version=" + before + ". Update Version=" + wanted;
  good ? LogUpdater(line + "UpdateSuccess" + versions) : LogError(line + "UpdateFail" + versions);
}

// The old updater told only what the version was before.
void ReportOldUpdate(const std::string& before) {
  const std::string running = GetProgramVersion();
  const std::string line = "TInitializationManager.VerifyInstall : (Antigo Updater) ";
  if (IsDevelopmentVersion(running)) {
    LogUpdater(line + "DEV");
    ComponentSendStatistic(TStatisticType::stUpdateOldSuccess, before, running, "DEV");
  } else if (running != before) {
    // With no wanted version to compare, any change counts as success: coming from A, both B and C
    // do.
    LogUpdater(line + "UpdateSuccess");
    ComponentSendStatistic(TStatisticType::stUpdateOldSuccess, before, running);
  } else {
    LogError(line + "UpdateFail Version=" + before);
    ComponentSendStatistic(TStatisticType::stUpdateFail, before);
  }
}

// Crashes

// Hands the log of a stack overflow, of today or the three days before, to the failure reports.
void SendStackOverflow() {
  // Newest first: day 0 is today and day 3 the last one tried. The first file found ends the
  // search, even when it can't be read.
  for (int days = 0; days < 4; ++days) {
    const std::string path =
        GetModuleFolder() + "Logs/LogStackOverflow_" + FormatDateTime("yyyy_mm_dd", Now() - days) + ".log";
    if (!platform::FileExists(path)) continue;
    std::string text;
    const bool isRead = platform::Guard(
        [&] { text = platform::ReadWholeFile(path); },
        [] {
          LogError("TInitializationManager.SendStackOverflow: Error reading=" + CurrentExceptionText());
        });
    if (!isRead) return;
    text = ReplaceAll(text, "\r\n", "\n");
    auto lines = std::make_unique<std::vector<std::string>>(SplitText(text, '\n'));
    // Ownership of the lines goes into the call, so they can't be used here afterwards. The table
    // makes the exception thread before VerifyInstall runs.
    return SafePostThreadMessage(g_ExceptionThreadId, WM_SEND_STACK_OVERFLOW, std::move(lines));
  }
}

void ReportCloseCrash(const std::string& key) {
  LogError("TInitializationManager.VerifyInstall : CloseCrash");
  const bool overflow = RegReadBoolDefault(key, "StackOverflow", false);
  if (overflow) {
    LogError("TInitializationManager.VerifyInstall : StackOverflow");
    CallReported(nullptr, "TInitializationManager.SendStackOverflow: ", SendStackOverflow);
  }
  if (!IsDeveloper()) ComponentSendStatistic(TStatisticType::stCloseCrash, BoolToText(overflow));
  // Copied once, so that the check and the post use the same id. With 0 there is no thread to post
  // to.
  if (const platform::ThreadId files = g_nFilesThreadID; files != 0) {
    SafePostThreadMessage(files, WM_CHECK_CLOSE_CRASH_REASON);
  }
}

// Whether nobody has ever logged in or settled anything for trading. What can't be read may tell of that.
bool IsFirstRun() {
  try {
    return !platform::HasDamagedRegistry() && !RegistryKey(RegistryPaths().strBaseKey).Read("LoginCount") &&
           !RegistryKey(RegistryPaths().strRoteamentoKey).Exists();
  } catch (const std::exception&) {
    return false;
  }
}

// What the settings tell of it.
struct TPreviousRun {
  std::string strUpdatedVersion;  // an update began from there
  bool bCloseCrash = false;
  bool bLoginCrash = false;
};

// Fills run as it goes, so that VerifyInstall can still report what was found when a later step
// throws.
void VerifyPreviousRun(TPreviousRun& run) {
  g_bNewInstallation = IsFirstRun();
  const std::string& base = RegistryPaths().strBaseKey;
  const std::string& before = run.strUpdatedVersion = RegReadStringPath(base, "UpdateVersion", "");
  const std::string wanted = RegReadStringPath(base, "NewUpdateVersion", "");
  // Both marks are cleared before the report, so that a report that fails isn't repeated at the
  // next start. A wanted version selects the newer report, an earlier version alone the older one,
  // and neither means no report.
  RegWriteStringPath(base, "UpdateVersion", "");
  RegWriteStringPath(base, "NewUpdateVersion", "");
  if (!wanted.empty()) {
    ReportUpdate(before, wanted);
  } else if (!before.empty()) {
    ReportOldUpdate(before);
  }

  const std::string& key = RegistryPaths().strMainFormKey;
  run.bCloseCrash = RegReadBoolDefault(key, "CloseCrash", false);
  if (run.bCloseCrash) ReportCloseCrash(key);
  // From here on the run counts as crashed until ConfirmCleanEnd writes false. This must follow
  // the read above, which is about the run before. The reset of StackOverflow must also wait, as
  // ReportCloseCrash reads it.
  RegWriteBoolPath(key, "CloseCrash", true);
  RegWriteBoolPath(key, "StackOverflow", false);

  run.bLoginCrash = RegReadBoolDefault(key, "LoginCrash", false);
  if (run.bLoginCrash) {
    if (!IsDeveloper()) ComponentSendStatistic(TStatisticType::stLoginCrash, "");
    LogError("TInitializationManager.VerifyInstall : LoginCrash");
  }
  // Cleared whether or not it was set, so that one broken login is reported at a single start.
  RegWriteBoolPath(key, "LoginCrash", false);
  LogKestro("TInitializationManager.VerifyInstall : LoginCrash=False");
}

}  // namespace

void VerifyInstall() {
  // Lives outside the guarded call because the failure text reads it. If the update report throws,
  // the version is already filled in, while CloseCrash still shows its default of false.
  TPreviousRun run;
  platform::Guard([&] { VerifyPreviousRun(run); },
                  [&] {
                    const std::string text =
                        RecordText("TInitializationManager.VerifyInstall : Version=", run.strUpdatedVersion,
                                   " FreshInstall=", IsNewInstallation(), " CloseCrash=", run.bCloseCrash,
                                   " LoginCrash=", run.bLoginCrash, " IsDeveloper=", IsDeveloper(),
                                   " Error=", CurrentExceptionText());
                    LogError(text);
                    SilentExceptionText(text);
                  });
}

void ConfirmCleanEnd() { RegWriteBoolPath(RegistryPaths().strMainFormKey, "CloseCrash", false); }

// Logins and monitors

void CountLogin() {
  RegWriteBoolPath(RegistryPaths().strUpdateKey, "Updating", false);
  IncrementLoginCount();
  // A stored date wins. Without one, a new installation takes today, and an older one, whose first
  // login isn't known, takes the last day of 2099.
  const TDateTime first =
      RegReadDoubleDefault(RegistryPaths().strBaseKey, "FirstLoginDate",
                           IsNewInstallation() ? CurrentDate() : MakeDateTime(2099, 12, 31));
  LogKestro("FirstLoginDate=" + DateTimeToStr(first));
}

namespace {

void SendMonitors() {
  const RegistryKey key(kMonitors);
  const std::vector<std::string> monitors = key.Subkeys();
  if (monitors.empty()) return;
  // The smaller number rules: 3 subkeys with Count 2 send two. A negative Count is raised to 0
  // before the cast, where -1 would become a huge size; a missing one also sends none.
  const auto count =
      std::min(monitors.size(), static_cast<size_t>(std::max(RegReadIntegerDefault(key, "Count", 0), 0)));
  for (size_t index = 0; index < count; ++index) {
    const RegistryKey monitor = key.Subkey(monitors[index]);
    const auto read = [&](std::string_view name) {
      return std::to_string(RegReadIntegerDefault(monitor, name, 0));
    };
    ComponentSendStatistic(TStatisticType::stMonitorInfo, BoolToText(read("Primary") == "1"),
                           read("Width") + "x" + read("Height"), read("PPI"));
  }
}

}  // namespace

void SendMonitorInformation() {
  CallReported(nullptr, "TInitializationManager.SendMonitorInformation ", SendMonitors);
}

// Runs after login in each start, so the listed version follows an update. The folder is joined
// without a separator and so has to end with one. The quotes keep an uninstall path with spaces in
// one piece.
void WriteUninstallKey() {
  const std::string& folder = GetModuleFolder();
  const std::string version = GetProgramVersion();
  const std::pair<std::string_view, std::string> values[] = {
      {"DisplayName", "Brevanti Kestro Dll"},
      {"DisplayIcon", folder + "kestrochart.exe"},
      {"DisplayVersion", version},
      {"InstallLocation", folder},
      {"Publisher", "Brevanti"},
      {"URLInfoAbout", ""},
      {"NoModify", "1"},
      {"NoRepair", "1"},
      {"Language", "1046"},
      {"Version", version},
      {"UninstallString", '"' + folder + "Desinstalar.exe\""},
  };
  for (const auto& [name, value] : values) RegWriteStringPath(RegistryPaths().strUninstallKey, name, value);
}

// Layouts

namespace {

// Takes off exactly two leading digits: 03Main gives Main, 3Main stays, and 100Main gives 0Main.
// The result points into name and must not outlive it.
std::string_view WithoutNumber(std::string_view name) {
  const auto isDigit = [](char character) { return character >= '0' && character <= '9'; };
  return name.size() >= 2 && isDigit(name[0]) && isDigit(name[1]) ? name.substr(2) : name;
}

// The position gives the number, and a repeated text also gets the count of its equals before it:
// 05Main, 07Main, Chart become 00Main, 01Main_1, 02Chart. A second run leaves these alone, since
// Main_1 no longer equals Main.
std::vector<std::string> NumberNames(const std::vector<std::string>& names) {
  std::vector<std::string> wanted;
  for (const std::string& name : names) {
    const size_t index = wanted.size();
    const std::string_view text = WithoutNumber(name);
    const auto same =
        std::count_if(names.begin(), names.begin() + static_cast<ptrdiff_t>(index),
                      [&](const std::string& other) { return SameText(WithoutNumber(other), text); });
    wanted.push_back(ZeroPadNumber(static_cast<int32_t>(index), text, 2) +
                     (same > 0 ? "_" + std::to_string(same) : ""));
  }
  return wanted;
}

void NumberSubkeys(std::string_view caller, const RegistryKey& key) {
  // A failure is logged with its number and the work goes on with the next key. If the list itself
  // can't be read, names stays empty and nothing is renamed.
  const auto attempt = [&](int number, const std::function<void()>& change) {
    try {
      change();
    } catch (const std::exception& error) {
      LogError("TInitializationManager." + std::string(caller) + ": Exception " + std::to_string(number) +
               "=" + error.what());
    }
  };
  std::vector<std::string> names;
  attempt(1, [&] { names = key.Subkeys(); });
  if (names.size() > 100) return;  // a third digit would be taken for part of the name
  const std::vector<std::string> wanted = NumberNames(names);
  // The new name of one may be the old one of another, which then has to move first.
  for (bool moved = true; moved;) {
    // Take 00A, 00B, 01B, which should become 00A, 01B, 02B_1. If MoveTo refuses a taken name, the
    // first pass moves only 01B, the second moves 00B, and the third finds nothing to do. Each
    // move settles one name for good, so the loop ends; a key that can't move keeps its old name.
    moved = false;
    for (size_t index = 0; index < names.size(); ++index) {
      if (names[index] == wanted[index]) continue;
      attempt(2, [&] {
        if (!key.Subkey(names[index]).MoveTo(key.Subkey(wanted[index]))) return;
        names[index] = wanted[index];
        moved = true;
      });
    }
  }
}

}  // namespace

void OrganizeLayouts() { NumberSubkeys("OrganizeLayouts", RegistryPaths().strLayoutGraphicKey); }
void OrganizeMarketView() { NumberSubkeys("OrganizeMarketView", RegistryPaths().strMarketViewKey); }

void DeleteAlarmsReferences() {
  const std::string& key = RegistryPaths().strBaseKey;
  IDataLoader* const loader = g_DataLoader;
  // Without a loader nothing is marked as done, so the next start tries again. The mark is written
  // last for the same reason: an exception on the way leaves it unset.
  if (!loader || RegReadBoolDefault(key, "DeletedAlarmsReferences", false)) return;
  loader->RemoveAllAlarms();
  platform::DeleteFile(GetModuleFolder() + "database/alarms/alarm2.dat");
  RegWriteBoolPath(key, "DeletedAlarmsReferences", true);
}

}  // namespace kestro
