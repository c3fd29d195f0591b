/*
 * Tests downloads over HTTPS, the unpacking of archives and the whole update, from asking for a
 * version to staging its files. A local TWebServer answers by path, and a TMainWindow takes the
 * place of the program's window and collects the messages with which the library reports its
 * results. The update tests describe a version with Offer(), publish it with Announce() and drive
 * a TNewUpdateManager by messages: verify, download, install, in that order. Downloaded files end
 * up in the update folder beside the module. The library and the server share a home folder, a
 * registry and a window handle with the test, so each part has to be prepared before the manager
 * is asked.
 */
#include <gmock/gmock.h>

#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>

#include "background/HTTPManagerU.h"
#include "background/UpdateManagerU.h"
#include "core/FileUtilsU.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/ZipArchive.h"
#include "platform/Files.h"
#include "standin/StandInProxy.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro {
namespace {

using standin::Certificate;
using test::RunOnThread;
using test::WaitFor;
using testing::ElementsAre;
using testing::HasSubstr;

// A web server: what it answers, by path.
class TWebServer {
 public:
  explicit TWebServer(Certificate certificate = Certificate::Good)
      : m_Server({.certificate = certificate,
                  .cut = standin::CutHttp,
                  .answer = [this](standin::Line& line, const std::string& request) {
                    // The path is the second word of the request, as in "GET /whole HTTP/1.1".
                    const std::string path = SplitText(request, ' ').at(1);
                    // The test adds pages while the server may be answering, so both sides take
                    // the lock before they touch the map.
                    std::lock_guard lock(m_Mutex);
                    const auto page = m_Pages.find(path);
                    line.Send(page != m_Pages.end() ? page->second.strText
                                                    : "HTTP/1.1 404 Gone\r\nContent-Length: 0\r\n\r\n");
                    if (page == m_Pages.end() || page->second.bEnds) line.Close();
                  }}) {
    standin::TrustTestAuthority();
  }
  // Runs before the members are destroyed, so requests are stopped while the server and its pages
  // still exist.
  ~TWebServer() { platform::StopHttps(std::chrono::milliseconds(0)); }

  void Add(const std::string& path, const std::string& body) {
    AddAnswer(path, "200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
  }
  // Replaces what was there under the same path, so a test can first offer a file and then spoil
  // its answer.
  void AddAnswer(const std::string& path, const std::string& answer) {
    std::lock_guard lock(m_Mutex);
    m_Pages[path] = {"HTTP/1.1 " + answer};
  }
  // Sends that much and keeps the line open.
  void NeverFinish(const std::string& path, const std::string& start = "") {
    std::lock_guard lock(m_Mutex);
    m_Pages[path] = {start, false};
  }
  // Counts connections. Finished answers close theirs, so a further request needs a new one and
  // the two counts agree.
  size_t CountRequests() const { return m_Server.LineCount(); }
  std::string Host() const { return "localhost:" + std::to_string(m_Server.Port()); }

 private:
  struct TPage {
    std::string strText;
    // False leaves the connection open after the text, which to the client looks like an answer
    // still under way.
    bool bEnds = true;
  };
  std::mutex m_Mutex;
  std::map<std::string, TPage> m_Pages;
  // Comes last because its answers use the lock and the pages: they must exist before it starts
  // and until it is gone.
  standin::Server m_Server;
};

// The window of a program around the library: which messages it got.
class TMainWindow {
 public:
  // The library sends its results to this handle, so a TMainWindow has to exist before the first
  // request is made.
  TMainWindow() { g_MainWindowHandle = m_Window.Id(); }
  ~TMainWindow() { g_MainWindowHandle = 0; }
  // Waits for the next message of that kind.
  platform::Message Next(uint32_t id) {
    platform::Message found;
    const auto arrived = [&] {
      const auto message = std::ranges::find(m_Messages, id, &platform::Message::id);
      if (message == m_Messages.end()) return false;
      found = std::move(*message);
      // Drops the found message and those that came before it. A test must therefore ask for
      // messages in the order of their arrival; one that was passed over cannot be fetched later.
      m_Messages.erase(m_Messages.begin(), message + 1);
      return true;
    };
    EXPECT_TRUE(WaitFor(arrived)) << GetWindowMessageName(static_cast<int32_t>(id));
    return found;
  }

 private:
  std::vector<platform::Message> m_Messages;
  // Declared after the list that its handler fills, so that the list is there first and goes last.
  platform::Window m_Window{[this](platform::Message& message) { m_Messages.push_back(std::move(message)); }};
};

TEST(HTTPManager, KeepsWholeFilesAlone) {
  TWebServer server, stranger(Certificate::Untrusted);
  server.Add("/whole", "whole");
  // Promises 9 bytes and sends 4, so the file is cut short.
  server.AddAnswer("/short", "200 OK\r\nContent-Length: 9\r\n\r\npart");
  // Without a length nobody can tell whether the text is whole, so this counts as a failure
  // although the server ended it in good order.
  server.AddAnswer("/unknown", "200 OK\r\nConnection: close\r\n\r\nperhaps whole");
  server.AddAnswer("/moved", "302 Moved\r\nLocation: /whole\r\nContent-Length: 0\r\n\r\n");
  // A redirect within HTTPS is followed, but one that leads to plain HTTP is refused.
  server.AddAnswer("/open",
                   "302 Moved\r\nLocation: http://" + server.Host() + "/whole\r\nContent-Length: 0\r\n\r\n");
  stranger.Add("/whole", "false");
  const struct {
    const TWebServer& server;
    std::string path;
    bool good;
  } kCases[] = {{server, "/whole", true},    {server, "/short", false}, {server, "/unknown", false},
                {server, "/missing", false}, {server, "/moved", true},  {server, "/open", false},
                {stranger, "/whole", false}};
  const std::string file = test::HomeFolder() + "/download";
  RunOnThread([&] {
    TMainWindow window;
    THTTPManager manager;
    for (const auto& [from, path, good] : kCases) {
      manager.DownloadHTTPFile({.strLink = "https://" + from.Host() + path, .strFile = file});
      const platform::Message end = window.Next(WM_DOWNLOAD_HTTP_FILE_RETURN);
      EXPECT_EQ(end.wParam, good) << path;
      // The cases share one file name, and the first of them leaves a file there. A failed
      // download must therefore also leave no file from an earlier one.
      EXPECT_EQ(platform::FileExists(file), good) << path;
      EXPECT_EQ(good ? platform::ReadWholeFile(file) : "", good ? "whole" : "");
    }
  });
}

TEST(HTTPManager, RefusesASecondDownloadAndGoesOnWithTheFirst) {
  TWebServer server;
  server.Add("/file", "text");
  const std::string link = "https://" + server.Host() + "/file", file = test::HomeFolder() + "/download";
  RunOnThread([&] {
    TMainWindow window;
    THTTPManager manager;
    manager.DownloadHTTPFile({.nID = 1, .strLink = link, .strFile = file});
    manager.DownloadHTTPFile({.nID = 2, .strLink = link, .strFile = file});
    // The refusal of the second request comes at once, before the end of the first. The message
    // carries the request back, which is how the two are told apart.
    for (const int64_t id : {2, 1}) {
      platform::Message end = window.Next(WM_DOWNLOAD_HTTP_FILE_RETURN);
      EXPECT_EQ(end.wParam, id == 1);
      EXPECT_EQ(end.Take<TFileDownloadRequest>()->nID, id);
    }
  });
}

TEST(ExtractFiles, WritesNothingOfAnArchiveThatLeadsElsewhere) {
  const std::string home = test::HomeFolder() + "/", archive = home + "a.zip";
  platform::WriteWholeFile(home + "file", "text");
  for (const char* name : {"../evil", "/evil", "good/../../evil", "..\\evil", "C:\\evil"}) {
    // The good entry stands first on purpose: if names were checked one by one while unpacking, it
    // would already have been written, and the folder would exist.
    PackFiles(
        archive, {{home + "file", "good"}, {home + "file", name}}, [] { return true; }, nullptr);
    EXPECT_THROW(ExtractFiles(archive, home + "to", 100), std::runtime_error) << name;
    EXPECT_FALSE(platform::FolderExists(home + "to")) << name;
  }
  PackFiles(
      archive, {{home + "file", "good"}, {home + "file", "a\\b/c"}}, [] { return true; }, nullptr);
  // Two entries of 4 bytes make 8, which just fits the limit; with 7 it throws. A backslash in a
  // name separates folders like a slash.
  EXPECT_EQ(ExtractFiles(archive, home + "to", 8), 8);
  EXPECT_EQ(platform::ReadWholeFile(home + "to/a/b/c"), "text");
  EXPECT_THROW(ExtractFiles(archive, home + "to", 7), std::runtime_error);
}

class UpdateTest : public testing::Test {
 protected:
  // A file of the new version, packed under that name.
  void Offer(const std::string& file, const std::string& text, const std::string& packedAs,
             const std::string& digest = {}) {
    const std::string source = test::HomeFolder() + "/source", archive = test::HomeFolder() + "/source.zip";
    platform::WriteWholeFile(source, text);
    PackFiles(
        archive, {{source, packedAs}}, [] { return true; }, nullptr);
    const std::string bytes = platform::ReadWholeFile(archive);
    // The digest is that of the unpacked file, while the size below is that of the archive. A
    // digest given by the test replaces the real one both in the path and in the version, so the
    // file is still found but need not match.
    const std::string md5 = digest.empty() ? LowerCase(GetMD5FIle(source)) : digest;
    m_Server.Add("/files/" + md5, bytes);
    m_Version["files"].push_back({{"file", file}, {"md5", md5}, {"size", bytes.size()}});
  }
  // From now on the server knows of the version.
  void Announce() {
    const std::string path = KestroVersionPath({.strEdition = RegistryPaths().strProductName,
                                                .strRunningVersion = GetProgramVersion(),
                                                .Running = TKestroVersionType::putBeta,
                                                .Wanted = TKestroVersionType::putBeta});
    m_Server.Add(path, m_Version.dump());
  }
  // Has it checked for, downloaded and installed; what the last two said.
  std::vector<std::string> Update() {
    std::vector<std::string> errors;
    Announce();
    RunOnThread([&] {
      // The window comes before the manager, and so outlives it.
      TMainWindow window;
      TNewUpdateManager manager(m_Server.Host());
      manager.ProcessMessage({.id = WM_VERIFY_UPDATE});
      const auto info = window.Next(WM_VERIFY_UPDATE_RETURN).Take<UpdateInfoRec>();
      EXPECT_EQ(info->UpdateResult, TUpdateQueryResult::uqAvailable);
      EXPECT_EQ(info->strNewVersion, "9.8.7.6");
      for (const auto& [request, answer] : {std::pair{WM_DOWNLOAD_UPDATE, WM_DOWNLOAD_UPDATE_RETURN},
                                            std::pair{WM_INSTALL_UPDATE, WM_INSTALL_UPDATE_RETURN}}) {
        manager.ProcessMessage({.id = static_cast<uint32_t>(request)});
        platform::Message end = window.Next(answer);
        errors.push_back(*end.Take<std::string>());
        // The number in the message and the text must agree: 1 goes with an empty error, 0 with a
        // reason.
        EXPECT_EQ(end.wParam, errors.back().empty());
      }
    });
    return errors;
  }

  TWebServer m_Server;
  nlohmann::json m_Version = nlohmann::json::parse(
      R"({"major":9,"minor":8,"release":7,"build":6,"video":"","version_type":"beta","is_latest":false,)"
      R"("bugged":false,"changes":["better"],"files":[]})");
  const std::string m_strStaging = GetModuleFolder() + "update/";
};

TEST_F(UpdateTest, StagesWhatHasChanged) {
  // The file beside the module already has the digest that the version names, so it is not staged.
  platform::WriteWholeFile(GetModuleFolder() + "same.txt", "same");
  Offer("same.txt", "same", "same.txt");
  // The archive holds the bare name only; the folder comes from the version.
  Offer("lib/new.txt", "new", "new.txt");
  Offer("other.txt", "other", "other.txt");
  EXPECT_THAT(Update(), ElementsAre("", ""));
  EXPECT_FALSE(platform::FileExists(m_strStaging + "same.txt"));
  EXPECT_EQ(platform::ReadWholeFile(m_strStaging + "lib/new.txt"), "new");
  EXPECT_EQ(platform::ReadWholeFile(m_strStaging + "other.txt"), "other");
  EXPECT_FALSE(platform::FileExists(GetModuleFolder() + "other.txt")) << "nothing is replaced";
}

// The program that puts the files into their places is the one thing that is replaced.
TEST_F(UpdateTest, ReplacesItsOwnPatcherWhenAllFilesAreTheOnesNamed) {
  const std::string updater = GetModuleFolder() + "FileUpd.exe", patcher = GetModuleFolder() + "patcher.exe";
  platform::WriteWholeFile(updater, "old");
  platform::WriteWholeFile(patcher, "old");
  // The failing round comes first, while both programs are still old. A third file with a digest
  // that is not its own must keep the other two from being replaced.
  for (const bool good : {false, true}) {
    m_Version["files"].clear();
    Offer("FileUpd.exe", "new", "FileUpd.exe");
    Offer("patcher.exe", "newer", "patcher.exe");
    Offer("file.txt", "text", "file.txt", good ? "" : "00000000000000000000000000000000");
    EXPECT_EQ(Update().at(1).empty(), good);
    EXPECT_EQ(platform::ReadWholeFile(updater), good ? "new" : "old");
    EXPECT_EQ(platform::ReadWholeFile(patcher), good ? "newer" : "old");
    EXPECT_EQ(platform::FileExists(m_strStaging + "patcher.exe"), good) << "until the next download";
  }

  platform::DeleteFile(patcher);
  // A folder with something in it now stands where the patcher belongs, so it cannot be replaced.
  // The updater must then stay old too: the two change together or not at all.
  platform::CreateFolders(patcher + "/in the way");
  platform::WriteWholeFile(updater, "old");
  EXPECT_NE(Update().at(1), "");
  EXPECT_EQ(platform::ReadWholeFile(updater), "old") << "it fits the old patcher";
}

TEST_F(UpdateTest, GoesThroughTheUsersSocksProxy) {
  const standin::ProxyServer proxy("user", "secret");
  const std::string& settings = RegistryPaths().strPreferencesKey;
  // The settings are stored before Update() creates its manager, so that both of its connections
  // find them.
  RegWriteInteger(settings, "ProxySelection", 3);
  RegWriteInteger(settings, "ProxyAuthentication", 1);
  RegWriteString(settings, "ProxySocksServer", "127.0.0.1");
  RegWriteInteger(settings, "ProxySocksPort", proxy.Port());
  StoreProxyUserName("user");
  StoreProxyPassword("secret");
  Offer("new.txt", "new", "new.txt");
  EXPECT_THAT(Update(), ElementsAre("", ""));
  EXPECT_THAT(proxy.Targets(), ElementsAre(m_Server.Host(), m_Server.Host())) << "version and file";
}

TEST_F(UpdateTest, TakesNoFileThatIsNotTheOneNamed) {
  const struct {
    const char *packedAs, *digest;
  } kCases[] = {{"file.txt", "00000000000000000000000000000000"}, {"another.txt", ""}, {"../file.txt", ""}};
  for (const auto& [packedAs, digest] : kCases) {
    m_Version["files"].clear();
    Offer("file.txt", "text", packedAs, digest);
    const std::vector<std::string> errors = Update();
    // The download itself succeeds in these cases. Digest and name are checked when installing,
    // and a file that fails there leaves the staging folder empty.
    EXPECT_EQ(errors.at(0), "");
    EXPECT_THAT(errors.at(1), HasSubstr("file.txt"));
    EXPECT_TRUE(platform::FindFiles(m_strStaging, "*").empty());
  }
}

TEST_F(UpdateTest, AsksForTheWantedChannelAndTakesHaste) {
  using enum TKestroVersionType;
  const TKestroVersionQuery query{.strEdition = RegistryPaths().strProductName,
                                  .strRunningVersion = GetProgramVersion(),
                                  .Running = putBeta,
                                  .Wanted = putStable};
  const std::string path = KestroVersionPath(query);
  // The language in the path is that of the user, so either of two endings will do.
  EXPECT_THAT(path, testing::MatchesRegex("/version/[^/]+/beta/to/stable/en-US.*|.*/stable/pt-BR.*"));
  TKestroVersionQuery mandatory = query;
  mandatory.bMandatory = true;
  // A mandatory query also names the running version, and "mandatory" stands in place of the
  // wanted channel.
  EXPECT_THAT(KestroVersionPath(mandatory), HasSubstr("/beta/" + GetProgramVersion() + "/to/mandatory/"));
  RunOnThread([&] {
    TMainWindow window;
    TNewUpdateManager manager(m_Server.Host());
    const auto check = [&](bool bAutoUpdate) {
      // Put up again at each check, since m_Version changes in between. The page lies under the
      // stable path, so an answer also shows that a wParam of 0 chose that channel.
      m_Server.Add(path, m_Version.dump());
      manager.ProcessMessage({.id = WM_REFRESH_UPDATE_TYPE, .wParam = 0, .lParam = bAutoUpdate});
      return *window.Next(WM_VERIFY_UPDATE_RETURN).Take<UpdateInfoRec>();
    };
    // The same version is necessary with automatic updates and merely available without them.
    EXPECT_EQ(check(true).UpdateResult, TUpdateQueryResult::uqNecessary);
    EXPECT_EQ(check(false).UpdateStatus, TUpdateStatus::usAvailable);
    manager.ProcessMessage({.id = WM_REQUEST_UPDATE_NEWS});
    EXPECT_THAT(*window.Next(WM_REQUEST_UPDATE_NEWS_RETURN).Take<std::vector<std::string>>(),
                ElementsAre("better"));
    // Once the running version is the latest, the numbers in the answer no longer count: the new
    // version is reported as the running one, not as 9.8.7.6.
    m_Version["is_latest"] = true;
    const UpdateInfoRec latest = check(true);
    EXPECT_EQ(latest.UpdateResult, TUpdateQueryResult::uqNotAvailable);
    EXPECT_EQ(latest.strNewVersion, GetProgramVersion());
  });
}

TEST_F(UpdateTest, InstallsNoHalfOfAVersion) {
  Offer("later.txt", "text", "later.txt", "abc");
  Offer("file.txt", "text", "file.txt");
  // Must follow Offer(), which puts a complete archive under the same path.
  m_Server.NeverFinish("/files/abc");
  Announce();
  RunOnThread([&] {
    TMainWindow window;
    TNewUpdateManager manager(m_Server.Host());
    manager.ProcessMessage({.id = WM_VERIFY_UPDATE});
    window.Next(WM_VERIFY_UPDATE_RETURN);
    manager.ProcessMessage({.id = WM_DOWNLOAD_UPDATE});
    ASSERT_TRUE(WaitFor([&] { return m_Server.CountRequests() >= 3; }));  // for the second file
    // Aborts while the answer for "abc" is still open, so the download cannot have finished by
    // itself.
    manager.ProcessMessage({.id = WM_ABORT_UPDATE});
    platform::Message end = window.Next(WM_DOWNLOAD_UPDATE_RETURN);
    EXPECT_EQ(end.wParam, 0);
    EXPECT_EQ(*end.Take<std::string>(), TTranslator::Translate("UpdateManagerU", "UpdateCanceled"));
    // The folder may be emptied only after the message was sent, hence the wait. Installing is
    // refused afterwards, although one of the two files could be had.
    EXPECT_TRUE(WaitFor([&] { return platform::FindFiles(m_strStaging, "*").empty(); }));
    manager.ProcessMessage({.id = WM_INSTALL_UPDATE});
    EXPECT_EQ(window.Next(WM_INSTALL_UPDATE_RETURN).wParam, 0);
  });
}

TEST_F(UpdateTest, InstallsOnlyWhatWasDownloadedAndAgainWhenAsked) {
  Offer("file.txt", "text", "file.txt");
  Offer("FileUpd.exe", "program", "FileUpd.exe");
  Announce();
  RunOnThread([&] {
    TMainWindow window;
    TNewUpdateManager manager(m_Server.Host());
    const auto ask = [&](uint32_t request, uint32_t answer) {
      manager.ProcessMessage({.id = request});
      return window.Next(answer).wParam;
    };
    ask(WM_VERIFY_UPDATE, WM_VERIFY_UPDATE_RETURN);
    // The version is known by now but nothing has been downloaded, so installing is refused.
    EXPECT_EQ(ask(WM_INSTALL_UPDATE, WM_INSTALL_UPDATE_RETURN), 0);
    EXPECT_EQ(ask(WM_DOWNLOAD_UPDATE, WM_DOWNLOAD_UPDATE_RETURN), 1);
    EXPECT_EQ(ask(WM_INSTALL_UPDATE, WM_INSTALL_UPDATE_RETURN), 1);
    // Installing a second time must work although the first one has already dealt with
    // FileUpd.exe, which is not merely staged but put into its place.
    EXPECT_EQ(ask(WM_INSTALL_UPDATE, WM_INSTALL_UPDATE_RETURN), 1);
    EXPECT_EQ(platform::ReadWholeFile(m_strStaging + "file.txt"), "text");
  });
}

TEST_F(UpdateTest, TriesAFileThreeTimes) {
  Offer("file.txt", "text", "file.txt", "abc");
  m_Server.AddAnswer("/files/abc", "500 Busy\r\nContent-Length: 0\r\n\r\n");
  EXPECT_THAT(Update().at(0), HasSubstr("500 Busy"));
  // One request for the version and three for the file; the installation that Update() asks for
  // afterwards adds none.
  EXPECT_EQ(m_Server.CountRequests(), 1u + 3u);
  EXPECT_EQ(RegReadStringPath(RegistryPaths().strBaseKey, "NewUpdateVersion", ""), "9.8.7.6")
      << "the next start is to tell that it does not run";
}

TEST_F(UpdateTest, TakesNoMoreThanWasNamed) {
  Offer("file.txt", "text", "file.txt", "abc");
  // Sends 10,000 bytes without a length and keeps the line open. The version names the size of the
  // small archive, so the download has to end by that size, as the server never ends it.
  m_Server.NeverFinish("/files/abc", "HTTP/1.1 200 OK\r\n\r\n" + std::string(10'000, 'x'));
  EXPECT_THAT(Update().at(0), HasSubstr("200 OK"));
  const size_t requests = m_Server.CountRequests();
  // Such a size is refused before the file is asked for, which is why only one more request is
  // counted.
  m_Version["files"][0]["size"] = uint32_t{2'000'000'000};
  EXPECT_EQ(Update().at(0), "Erro no download.");
  EXPECT_EQ(m_Server.CountRequests(), requests + 1) << "for the version alone";
}

TEST_F(UpdateTest, SaysWhenItMayNotWrite) {
  // The archive of "file" is stored as "file.zip", the very name the other entry needs for a
  // folder. Whichever comes first blocks the other, so both orders have to report it.
  for (const bool isFolderFirst : {false, true}) {
    m_Version["files"].clear();
    if (isFolderFirst) Offer("file", "other", "file");
    Offer("file.zip/inside.txt", "text", "inside.txt");  // where the archive of the other file lies
    if (!isFolderFirst) Offer("file", "other", "file");
    EXPECT_THAT(Update().at(0), HasSubstr("Acesso negado")) << isFolderFirst;
  }
}

TEST_F(UpdateTest, GivesUpAfterFailuresInARow) {
  RunOnThread([&] {
    TMainWindow window;
    // With 1 as the last argument a single failed check is already reported as an error. Nothing
    // was announced, so the server answers 404.
    TNewUpdateManager manager(m_Server.Host(), 1);  // which knows no version
    manager.ProcessMessage({.id = WM_VERIFY_UPDATE});
    const auto info = window.Next(WM_VERIFY_UPDATE_RETURN).Take<UpdateInfoRec>();
    EXPECT_EQ(info->UpdateResult, TUpdateQueryResult::uqError);
    manager.ProcessMessage({.id = WM_INSTALL_UPDATE});
    EXPECT_EQ(window.Next(WM_INSTALL_UPDATE_RETURN).wParam, 0);
  });
}

TEST(UpdateReader, RefusesFilesOutsideTheLibrary) {
  const std::string text =
      R"({"major":1,"minor":0,"release":0,"build":0,"video":"","version_type":"","is_latest":false,)"
      R"("bugged":true,"changes":["a",1],"files":[{"file":"%s","md5":"0","size":1}]})";
  // The backslash is escaped twice, for C++ and for JSON, so the reader sees a/b\c and turns it
  // into a/b/c.
  const TKestroVersion version = ParseKestroVersion(ReplaceAll(text, "%s", "a/b\\\\c"));
  EXPECT_EQ(version.lstFiles.at(0).strFile, "a/b/c");
  EXPECT_TRUE(version.lstChanges.empty()) << "one of them is no text";
  // The name is judged after its backslashes have become slashes, so ..\a is refused like ../a. A
  // path that goes down first and then further up, such as a/../../b, is refused as well.
  for (const char* file : {"../a", "/a", "a/../../b", "..\\\\a", ""})
    EXPECT_THROW(ParseKestroVersion(ReplaceAll(text, "%s", file)), std::runtime_error) << file;
}

}  // namespace
}  // namespace kestro
