/*
 * Checks the CSV export from the request to the text on disk and the messages about it.
 * TExportScene calls RequestExport2Csv directly and reads the file, while TMainWindow gathers the
 * progress texts that reach the main window; Outcome waits for them and hands them over. The last
 * test goes the long way instead: a message to the calculation thread, a request that the feed
 * counts, and history handed back through the data manager.
 */
#include <gtest/gtest.h>

#include "core/RuntimeInformationU.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "indicators/CalcScene.h"
#include "indicators/IExportCSV.h"
#include "platform/Files.h"
#include "reference/AgentManagerU.h"

namespace kestro::test {
namespace {

// The main window, and what it hears of exports.
struct TMainWindow {
  TMainWindow() { g_MainWindowHandle = Window.Id(); }
  ~TMainWindow() { g_MainWindowHandle = 0; }

  // All that was sent until now.
  std::string Outcome() {
    // The marker queues up behind whatever was sent before, so once it arrives the earlier texts
    // are in Heard. Handing them over empties Heard for the next export.
    SafePostMessage(Window.Id(), WM_EXPORT_CSV_FINISHED);
    EXPECT_TRUE(WaitFor([this] { return IsEnd; }));
    IsEnd = false;
    return std::exchange(Heard, {});
  }

  std::string Heard;
  bool IsEnd = false;
  // Declared after Heard and IsEnd because the handler writes to both, and members are destroyed
  // in reverse order.
  platform::Window Window{[this](platform::Message& message) {
    if (const auto progress = message.Take<TProgressExportCSV>()) Heard += progress->strMessage;
    IsEnd = message.id == WM_EXPORT_CSV_FINISHED;
  }};
};

// Writes PETR4.
struct TExportScene : TIndicatorScene {
  std::string Export(const TConfigExportCSV& config) {
    RequestExport2Csv(Daemon, {"PETR4", 'B', 0}, config);
    return MainWindow.Outcome();
  }
  static std::string File(const std::string& suffix) {
    return platform::ReadWholeFile(HomeFolder() + "/PETR4_B_0" + suffix);
  }

  // Destroyed before the base scene, so the global handle is already 0 when the loader is
  // finalized.
  TMainWindow MainWindow;
};

TConfigExportCSV DailyExport(TDateTime first, TDateTime last) {
  // The blank in front has to be trimmed by the export, as the files are read back from the folder
  // without it.
  return {.strFolder = " " + HomeFolder(),
          .itLevel = TDataSerieLevel::Day,
          .nOffset = 1,
          .dtInitialDate = first,
          .dtFinalDate = last};
}

TEST(ExportCSV, WritesWhatSpreadsheetsReadBack) {
  RunOnThread([] {
    TExportScene scene;
    TCalcData& data = scene.Data("PETR4");
    for (int day = 0; day < 5; ++day) scene.Add(data, kDays, kDay + day, 1234.5, 1236 + day);
    TConfigExportCSV config = DailyExport(kDay + 1, kDay + 2);
    const std::string first = DateToLogString(kDay + 1), last = DateToLogString(kDay + 2);
    EXPECT_EQ(scene.Export(config), "PETR4...OK");
    // Newest day first, and no header. Day 2 opens at 1234.5 and closes at 1238, so its high is
    // 1239 and its low 1233.5; the columns run open, high, low, close, volume, quantity.
    EXPECT_EQ(scene.File("_Diário.csv"), "PETR4;" + last +
                                             ";1234,50;1239,00;1233,50;1238,00;1234567,50;1500\n" + "PETR4;" +
                                             first + ";1234,50;1238,00;1233,50;1237,00;1234567,50;1500\n");
    config.bFormatData = true;
    // Only day 2 remains, and its row alone below the header shows that the file is replaced, not
    // added to.
    config.dtInitialDate = config.dtFinalDate;
    scene.Export(config);
    // The header is in a single-byte encoding: E1 is á and ED is í.
    EXPECT_EQ(scene.File("_Diário.csv"),
              "Ativo;Data;Abertura;M\xE1ximo;M\xEDnimo;Fechamento;Volume;Quantidade\nPETR4;" + last +
                  ";1.234,50;1.239,00;1.233,50;1.238,00;1.234.567,50;1.500\n");
  });
}

TEST(ExportCSV, SaysWhatItCouldWrite) {
  RunOnThread([] {
    TExportScene scene;
    TCalcData& data = scene.Data("PETR4");
    TNewTickerInfo info = data.Asset().Info();
    info.dtFirstDaily = info.dtFirstTrade = kDay + 0.5;  // nothing to wait for
    data.Asset().AddDescription(info);
    const TCustomCalcPriceSGDB minutes(data, kMinutes);
    for (const int day : {0, 1, 2}) {
      scene.Add(data, kDays, kDay + day, 1, 1);
      scene.Add(data, kMinutes, kDay + day + 0.5, 1e10, 1e9);
    }
    // Starts three days before the first item. The outcome then names the range that was written,
    // here day 0 to day 1.
    TConfigExportCSV config = DailyExport(kDay - 3, kDay + 1);
    const std::string first = DateToLogString(kDay), last = DateToLogString(kDay + 1);
    EXPECT_EQ(scene.Export(config), "PETR4...OK (" + first + " -> " + last + ")");
    config.itLevel = TDataSerieLevel::Minute;
    EXPECT_EQ(scene.Export(config), "PETR4...OK (" + first + " 12:00:00 -> " + last + " 12:00:00)");
    // The open is 1e10 and the high one more, yet both read 1E10, while the close of 1e9 is still
    // written out.
    const std::string line = "PETR4;" + last + ";12:00:00;1E10;1E10;999999999,00;1000000000,00;";
    EXPECT_EQ(scene.File("_1min.csv").substr(0, line.size()), line);
  });
}

TEST(ExportCSV, WaitsForTheHistoryAndWritesOnce) {
  RunOnThread([] {
    TExportScene scene;
    TCalcData& data = scene.Data("PETR4");
    scene.Add(data, kDays, kDay + 3, 1, 1);
    const auto exporter = RequestExport2Csv(scene.Daemon, {"PETR4", 'B', 0}, DailyExport(kDay, kDay + 1));
    // A new day at the end brings the wanted range no nearer; the export waits until the history
    // reaches back to kDay.
    scene.Add(data, kDays, kDay + 4, 1, 1);
    scene.AddHistory(data, kDays, kDay + 1, 3);  // not old enough
    EXPECT_THROW(scene.File("_Diário.csv"), std::exception);
    scene.AddHistory(data, kDays, kDay, 4);
    const std::string day = DateToLogString(kDay), next = DateToLogString(kDay + 1);
    EXPECT_EQ(scene.File("_Diário.csv"), "PETR4;" + next + ";1,00;2,00;0,00;1,00;1234567,50;1500\n" +  //
                                             "PETR4;" + day + ";0,00;1,00;-1,00;0,00;1234567,50;1500\n");
    // More history after the file is written; a second export would put the text into the outcome
    // twice.
    scene.AddHistory(data, kDays, kDay - 1, 4);
    EXPECT_EQ(scene.MainWindow.Outcome(), "PETR4...OK");
  });
}

TEST(ExportCSV, SaysWhyThereIsNoFile) {
  RunOnThread([] {
    TExportScene scene;
    TCalcData& data = scene.Data("PETR4");
    for (const int day : {0, 1, 6}) scene.Add(data, kDays, kDay + day, 1, 1);
    const std::string missing = HomeFolder() + "/missing", taken = HomeFolder() + "/taken";
    // A folder with content stands where the file should go, so the export cannot write there.
    platform::CreateFolders(taken + "/PETR4_B_0_Diário.csv/file");
    // Items exist for days 0, 1 and 6: days 2 to 4 fall into the gap, 7 and 8 lie behind the end.
    const struct {
      std::string strFolder;
      int nFirst, nLast;
      std::string strOutcome;
    } cases[] = {
        {missing, 0, 1, "..." + TTranslator::Translate("ExportCSVU", "AccessDenied")},
        {taken, 0, 1, " não pode ser exportado."},
        {taken, 2, 4, "...Não possui na base o intraday desta data."},
        {taken, 7, 8, "...Não possui na base o intraday desta data."},
    };
    for (const auto& [folder, first, last, outcome] : cases) {
      TConfigExportCSV config = DailyExport(kDay + first, kDay + last);
      config.strFolder = folder;
      EXPECT_EQ(scene.Export(config), "PETR4" + outcome);
      EXPECT_EQ(platform::FindFiles(folder, "*").size(), 0u) << "nothing half done";
    }
  });
}

// The thread is asked, and asks the server, as for programs that show series.
TEST(ExportCSV, GetsTradesFromTheServerForTheMainWindow) {
  TCalcScene scene;
  g_bAllowAssetData = true;
  TAgentManager agents;
  agents.ReloadAgentsFile("//01/02/2024 10:20:30.400\r\n3:Três:T::True\r\n8:Oito:O::True\r\n");
  g_AgentManager = &agents;
  const TDateTime today = DatePartOf(GetSynchronizedNow());
  // The last weekday before today: on a Monday it goes from Sunday over Saturday to Friday.
  TDateTime wanted = today - 1;
  while (ISODayOfWeek(wanted) > 5) --wanted;
  const auto id = TDataSerieIdentifier::CreateTrade({"PETR4", 'B', 0});
  const auto trades = [&](TDateTime date, std::vector<std::pair<int32_t, int32_t>> parties) {
    auto history = std::make_shared<TPageDataSerie>(id);
    for (const auto& [buyer, seller] : parties) {
      const IntraSignal trade{.dtDate = date,
                              .nTradeNumber = static_cast<uint32_t>(history->Count() + 1),
                              .dPrice = 20,
                              .nQtd = 100,
                              .nBuyAgent = buyer,
                              .nSellAgent = seller,
                              .TradeType = TTradeType::Buyer};
      history->Add(&trade);
    }
    return history;
  };
  RunOnThread([&] {
    TMainWindow mainWindow;
    TDataManager manager;
    manager.Start();
    static_cast<TCalcDaemon*>(manager.GetCalcDaemon())
        ->StartDataRequest(BrevantiServiceType::Lumeran, {{'B', 1, 0}}, false);
    TConfigExportCSV config{.strFolder = HomeFolder(), .itLevel = TDataSerieLevel::Trade, .nOffset = 1};
    config.dtInitialDate = config.dtFinalDate = wanted;
    config.lstAssets = {id.AssetID};
    SafePostThreadMessage(g_CalcDaemonThreadID, WM_EXPORT_CSV, std::make_unique<TConfigExportCSV>(config));
    Settle(manager);
    const int asked = scene.Feed.Count("RequestQuoteSerie PETR4_B_0");
    manager.AddDataSerieHistorySafe({.DataSerieID = id}, trades(today + 0.5, {{3, 8}}), false);
    Settle(manager);
    EXPECT_EQ(scene.Feed.Count("RequestQuoteSerie PETR4_B_0"), asked + 1) << "for the day before";
    // The rows come out newest first: {9, 8}, {3, 9}, {3, 8}. Agent 9 is not in the agents file,
    // and a trade with it shows neither side's number.
    manager.AddDataSerieHistorySafe({.DataSerieID = id}, trades(wanted + 0.5, {{3, 8}, {3, 9}, {9, 8}}),
                                    false);
    Settle(manager);
    EXPECT_EQ(mainWindow.Outcome(), "PETR4...OK");
    const std::string start = "PETR4;" + DateToLogString(wanted) + ";12:00:00;",
                      type = ";" + TradeTypeToString(TTradeType::Buyer) + "\n";
    EXPECT_EQ(platform::ReadWholeFile(HomeFolder() + "/PETR4_B_0_Trade_" +
                                      FormatDateTime("dd-mm-yyyy", wanted) + ".csv"),
              start + "- - ;20,00;100;- - " + type +             //
                  start + "- - Tr\xEAs;20,00;100;- - " + type +  //
                  start + "3 - Tr\xEAs;20,00;100;8 - Oito" + type);

    config.dtInitialDate = wanted - 7;
    SafePostThreadMessage(g_CalcDaemonThreadID, WM_EXPORT_CSV, std::make_unique<TConfigExportCSV>(config));
    // Makes the calculation thread give up the export that still waits for trades of a week
    // earlier; their arrival then leads to no outcome.
    SafePostThreadMessage(g_CalcDaemonThreadID, WM_EXPORT_CSV_FINISHED);
    Settle(manager);
    manager.AddDataSerieHistorySafe({.DataSerieID = id}, trades(wanted - 7, {{3, 8}}), false);
    Settle(manager);
    EXPECT_EQ(mainWindow.Outcome(), "") << "nobody waits for it any more";
    manager.Release();
    manager.WaitFor();
  });
  // The global would otherwise point to an agent manager that ends with this test.
  g_AgentManager = nullptr;
}

}  // namespace
}  // namespace kestro::test
