#include "assets/TickerInfoManagerU.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "assets/TickerInfoFileU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "dataload/IDataLoader.h"
#include "logging/HandleMessageU.h"
#include "records/RecordText.h"
#include "records/TestTickersU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

constexpr int64_t kSlow = 500'000'000;  // ns
constexpr size_t kListsPerMessage = 100;
constexpr int64_t kRenewAfterDays = 7;
constexpr uint8_t kNoExchange = ' ';

constexpr TTickerInfoFileRules kFileRules{.strClass = "TTickerInfoManager",
                                          .strDigitsText = "TTickerInfoManager.FromStrea FloatDigits = ",
                                          .bAnsiInVersion1 = false,
                                          .bFromServerSince12 = false,
                                          .bOnlyPutsAreNoCalls = false};

bool IsRealExchange(uint8_t exchange) { return exchange != kNoExchange && exchange != '0'; }

// After a week everything is asked for anew.
void CheckInfoLastRenew() {
  const RegistryKey key = RegistryPaths().strImportKey;
  const TDateTime last = RegReadDoubleDefault(key, "InfoLastRenew", 0),
                  today = std::floor(GetSynchronizedNow());
  if (last != 0 && WholeDaysBetween(last, today) <= kRenewAfterDays) return;
  RegWriteDouble(key, "InfoLastRenew", today);
  DeleteRegistryValue(key, "InfoHistory");
}

std::string DescribeUpdate(const TInfoHolderRec& update) {
  const TNewTickerInfo& info = update.Info;
  std::string text = "(" + info.AssetID.ToString() + " ";
  if (info.stSecurityType == TSecurityType::Option) {
    text += RecordText("Strike=", info.sStrikePrice, " Validity=", DateTimeToStr(info.dtValidity), " ");
  }
  const std::string_view action = update.nAction == 0 ? "Add" : update.nAction == 1 ? "Remove" : "";
  return text.append(SecurityTypeToString(info.stSecurityType)).append("|").append(action).append(")");
}

}  // namespace

TTickerInfoManager::TTickerInfoManager(const TExchangeManager& a_ExchangeManager)
    : TTickerInfoManager(a_ExchangeManager, {}, true) {}

TTickerInfoManager::TTickerInfoManager(const TExchangeManager& a_ExchangeManager,
                                       const std::vector<TTickerInfoRef>& InfoList)
    : TTickerInfoManager(a_ExchangeManager, InfoList, false) {}

TTickerInfoManager::TTickerInfoManager(const TExchangeManager& a_ExchangeManager,
                                       const std::vector<TTickerInfoRef>& InfoList, bool bFromFile)
    : m_ExchangeManager(a_ExchangeManager),
      m_Store(a_ExchangeManager),
      m_Window([this](const platform::Message& message) { ProcessMessage(message); }),
      m_mhTickerInfoList(m_Window.Id(), WM_NEW_TICKER_INFO) {
  WriteMessagesLog("TTickerInfoManager     Handle:" + std::to_string(m_Window.Id()));
  LogKestro("TTickerInfoManager.Create: FromFile=" + BoolToText(bFromFile));
  for (const TTickerInfoRef& info : InfoList) m_Store.Add(info);
  const auto add = [this](TNewTickerInfo info) { m_Store.Add(std::move(info)); };
  if (bFromFile && LoadTickerInfo(kFileRules, a_ExchangeManager, add) == TTickerInfoLoad::NoFile) {
    LogError("TTickerInfoManager.LoadFromFile: File not Found");
  }
  CheckInfoLastRenew();
  WriteMessagesLog("TTickerInfoManager     Creation Completed");
}

uint8_t TTickerInfoManager::GetBolsa(std::string_view strTicker, bool bForceNotFuture,
                                     bool bDoRequest) const {
  if (const std::optional<uint8_t> exchange = GetTestTickerExchange(strTicker)) return *exchange;

  uint8_t found = kNoExchange;
  const auto consider = [&](uint8_t exchange) {
    if (IsRealExchange(found) || (found != kNoExchange && !IsRealExchange(exchange))) return;
    const bool isFuture = m_ExchangeManager.IsThisExchange(exchange, TExchangeGroup::RerizeFutures);
    if (!bForceNotFuture || !isFuture) found = exchange;
  };
  for (const TTickerInfoRef& info : m_Store.GetTickers(strTicker)) consider(info->AssetID.nBolsa);
  if (IDataLoader* const dataLoader = g_DataLoader; dataLoader && found == kNoExchange) {
    const auto isThis = [&](const TAssetIdentifier& asset) { return asset.strTicker == strTicker; };
    for (const TAssetIdentifier& asset : dataLoader->GetAssetIDs(isThis)) consider(asset.nBolsa);
  }
  if (ITickerInfoRepoManager* const servers = g_TickerInfoRepo;
      servers && bDoRequest && found == kNoExchange) {
    return servers->GetBolsa(strTicker);
  }
  return found;
}

// ---- News from the servers

void TTickerInfoManager::AddTickerInfoList(std::vector<TInfoHolderRec> lstNewInfo) {
  m_mhTickerInfoList.Send(std::move(lstNewInfo));
}

void TTickerInfoManager::ProcessMessage(const platform::Message& message) {
  if (message.id != WM_NEW_TICKER_INFO) return;
  HandleMessage(
      this, "TTickerInfoManager.ProcessMessage : ", message, [this] { ProcessNewTickerInfo(); }, kSlow);
}

void TTickerInfoManager::ProcessNewTickerInfo() {
  constexpr std::string_view where = "TTickerInfoManager.ProcessNewTickerInfo : ";
  std::string text;
  m_mhTickerInfoList.Drain(kListsPerMessage, 0, where, [&](std::vector<TInfoHolderRec> updates) {
    for (TInfoHolderRec& update : updates) {
      text += DescribeUpdate(update);
      CallReported(this, where, [&] {
        if (update.nAction == 0) ApplyInfo(std::move(update.Info));
        if (update.nAction == 1) m_Store.Remove(update.Info.AssetID);
      });
    }
  });
  LogKestro(std::string(where) + text);
}

void TTickerInfoManager::ApplyInfo(TNewTickerInfo Info) {
  AdaptServerInfo(Info);
  const TTickerInfoRef info = m_Store.Add(std::move(Info));
  if (IDataLoader* const dataLoader = g_DataLoader) dataLoader->UpdateInfo(*info);
  m_lstTickerInfoSubscribers.Notify(
      {.strWhere = "TTickerInfoManager.NotifyInfoTickerUpdate: ", .nSlowCall = kSlow},
      [&](ITickerInfoNotifiable& subscriber) { subscriber.UpdateTickerInfoChange(*info); });
}

void TTickerInfoManager::AddTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) {
  m_lstTickerInfoSubscribers.Add(a_Subscriber);
}
void TTickerInfoManager::RemoveTickerInfoSubscriber(ITickerInfoNotifiable* a_Subscriber) {
  m_lstTickerInfoSubscribers.Remove(a_Subscriber);
}

}  // namespace kestro
