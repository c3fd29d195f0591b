/*
 * Holds the ticker information in m_Store and writes it to a file when something has changed. The
 * constructor loads the file through AddTickerInfo, so loaded and received entries enter the store
 * the same way. Later lists reach the object's window as messages, and ProcessTickerInfoList
 * adapts each update, hands it to the callback and then stores it. Changes set m_bNeedSave, which
 * the destructor consults through SaveToFile.
 */
#include "calc/CalcTickerInfoManagerU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "assets/TickerInfoFileU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/HandleMessageU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

constexpr int64_t kSlow = 100'000'000;  // ns
constexpr size_t kListsPerMessage = 100;

constexpr TTickerInfoFileRules kFileRules{.strClass = "TCalcTickerInfoManager",
                                          .strDigitsText = "TTickerInfoManager.FromStream: FloatDigits = ",
                                          .bAnsiInVersion1 = true,
                                          .bFromServerSince12 = true,
                                          .bOnlyPutsAreNoCalls = true};

void SaveInfoHistory(TDateTime day) { RegWriteDouble(RegistryPaths().strImportKey, "InfoHistory", day); }

}  // namespace

// The queue handler takes the window's Id, so m_Window has to stay declared before it in the
// class. Loaded entries go to the store only; the updateInfo callback isn't called for them.
TCalcTickerInfoManager::TCalcTickerInfoManager(const TExchangeManager& a_ExchangeManager,
                                               std::function<void(const TNewTickerInfo&)> updateInfo)
    : m_ExchangeManager(a_ExchangeManager),
      m_UpdateInfo(std::move(updateInfo)),
      m_Store(a_ExchangeManager),
      m_Window([this](const platform::Message& message) { ProcessMessage(message); }),
      m_mhTickerInfoList(m_Window.Id(), WM_NEW_TICKER_INFO) {
  const auto add = [this](TNewTickerInfo info) { AddTickerInfo(std::move(info)); };
  if (LoadTickerInfo(kFileRules, a_ExchangeManager, add) != TTickerInfoLoad::Loaded) SaveInfoHistory(0);
  WriteMessagesLog("TCalcTickerInfoManager Handle:" + std::to_string(m_Window.Id()));
  WriteMessagesLog("TCalcTickerInfoManager Creation Completed");
}

TCalcTickerInfoManager::~TCalcTickerInfoManager() {
  CallReported(this, "TCalcTickerInfoManager.SaveToFile : ", [this] { SaveToFile(); });
}

void TCalcTickerInfoManager::SaveToFile() {
  if (!m_bNeedSave) return;
  SaveTickerInfo(m_ExchangeManager, m_Store.GetAll());
  // The day starts at 0 and isn't read back here, so a run without server lists leaves the
  // registered day as it was.
  if (m_dtInfoHistory > 0) SaveInfoHistory(m_dtInfoHistory);
}

void TCalcTickerInfoManager::AddTickerInfo(TNewTickerInfo Info) {
  // Replay entries are stored too, but on their own they don't cause a save.
  if (!m_ExchangeManager.IsReplay(Info.AssetID.nBolsa)) m_bNeedSave = true;
  m_Store.Add(std::move(Info));
}

void TCalcTickerInfoManager::SetImported(const TAssetIdentifier& AssetID, bool bImport) {
  const TTickerInfoRef known = GetTicker(AssetID);
  // An unknown ticker counts as not imported, so false for it returns here without a change.
  if ((known && known->bImport) == bImport) return;
  m_Store.Change(AssetID, [=](TNewTickerInfo& info) { info.bImport = bImport; });
  m_bNeedSave = true;
}

void TCalcTickerInfoManager::ProcessMessage(const platform::Message& message) {
  if (message.id != WM_NEW_TICKER_INFO) return;
  HandleMessage(
      this, "TCalcTickerInfoManager.ProcessMessage : ", message, [this] { ProcessTickerInfoList(); }, kSlow,
      PerformanceLogType::pltCalc);
}

void TCalcTickerInfoManager::ProcessTickerInfoList() {
  constexpr std::string_view where = "TCalcTickerInfoManager.ProcessTickerInfoList : ";
  m_bNeedSave = true;
  // floor drops the time of day, so 45000.73 becomes 45000; max keeps the day from moving back
  // with the clock.
  m_dtInfoHistory = std::max(m_dtInfoHistory, std::floor(GetSynchronizedNow()));
  m_mhTickerInfoList.Drain(kListsPerMessage, 0, where, [&](std::vector<TInfoHolderRec> updates) {
    for (TInfoHolderRec& update : updates) {
      if (update.nAction != 0) continue;
      CallReported(this, where, [&] {
        AdaptServerInfo(update.Info);
        m_UpdateInfo(update.Info);
        // The move comes last because the callback still reads the adapted entry.
        AddTickerInfo(std::move(update.Info));
      });
    }
  });
}

}  // namespace kestro
