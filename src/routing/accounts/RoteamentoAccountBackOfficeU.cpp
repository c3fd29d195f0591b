// What the back office says of an account: exposure, statements, leverage and how positions are kept.
#include <algorithm>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "platform/Thread.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoBasicAccountU.h"
#include "routing/rules/RoutingAssets.h"

namespace kestro {
namespace {

// Keeps what the back office reports of an account and asks for the settings that are still
// unknown. Leverages lie by asset and hedge id, margin and position modes by the text of the
// asset, and updates go through AddLeverage and AddPositionTickerConfig, which tell whether
// something changed. AccountPositionConfig sends a request or, without a connection, puts it aside
// for RequestPendingConfigTicker; UpdateBackOfficeAccountConfig takes the answer and ends the
// wait. Both tables are saved to one file per account and read back from it.
constexpr uint8_t kLeveragesVersion = 2;

// Writes down that it was asked; false when it had been already.
bool Insert(std::vector<std::string>& keys, std::string key) {
  if (std::ranges::count(keys, key) > 0) return false;
  keys.push_back(std::move(key));
  return true;
}

}  // namespace

void TRoteamentoBasicAccount::UpdateExposureBalance(const TKrellExposureUpdate& hmbUpdate, bool bBalance) {
  const auto currency = static_cast<uint8_t>(hmbUpdate.pcCurrency);
  TAccountRealTimeExposure& held = m_AccountMarginBalance;
  // Balance and margin come in separate updates, each with its own currency; a balance update must
  // not touch the margin.
  if (bBalance) {
    held.curBalanceValue = hmbUpdate.curBalanceValue;
    held.pcBalance = currency;
    return;
  }
  const Currency balance = held.curBalanceValue;
  // This replaces the whole margin part at once. The balance is kept aside and put back, so a
  // margin update with balance 0 leaves a held 500 at 500.
  static_cast<TRealTimeMargin&>(held) = hmbUpdate;
  held.curBalanceValue = balance;
  held.pcMargin = currency;
}

void TRoteamentoBasicAccount::UpdateAccountBackOfficeTags(const TAccountBackOfficeTags& AbTags) {
  if (AbTags.gttType != TBackOfficeTagType::gttFundingRate || !AbTags.accFundingRate) return;
  const TAccountFundingRate& rate = *AbTags.accFundingRate;
  // A later rate replaces the earlier one of the same asset. The flag is true for a new key, so
  // the log shows its opposite.
  const bool isNew = m_dctAccFundigRate.insert_or_assign(rate.AssetID, rate).second;
  LogRoteamento(RecordText("TRoteamentoBasicAccount.UpdateAccountBackOfficeTags - FundingRate: AseetID=",
                           rate.AssetID.ToString(), " bFound=", !isNew));
}

void TRoteamentoBasicAccount::UpdateCindralExtrato(std::vector<KrellCindralExtrato> lstCindralExtrato) {
  // The new statement takes the place of the old one; entries are not merged.
  m_lstCindralExtrato = std::move(lstCindralExtrato);
}

// ---- Leverage, by asset and hedge id: 0 for both sides, 1 for buying, 2 for selling

bool TRoteamentoBasicAccount::AddLeverage(const TAssetIdentifier& AssetID, double dLeverage,
                                          int32_t nHedgeID) {
  // A new entry counts as a change even if its leverage is 1, which GetLeverage would have
  // answered anyway. After that only another value does: 5 and again 5 gives false, 5 and then 10
  // gives true.
  const auto [found, isNew] = m_dctAssetLeverages.try_emplace({AssetID, nHedgeID});
  if (!isNew && found->second.dLeverage == dLeverage) return false;
  found->second = {AssetID, dLeverage, nHedgeID};
  return true;
}

TLeverageInfo TRoteamentoBasicAccount::GetLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) const {
  // On exchange ';' each hedge id is answered from the entry for both sides.
  const auto found = m_dctAssetLeverages.find({AssetID, AssetID.nBolsa == ';' ? 0 : nHedgeID});
  if (found != m_dctAssetLeverages.end()) return found->second;
  // An unknown asset has leverage 1, which is an answer and not an entry: nothing is added to the
  // table.
  TLeverageInfo none{.AssetID = AssetID, .dLeverage = 1};
  if (AssetID.nBolsa == 'S' || AssetID.nBolsa == '-') none.AssetID.strTicker.clear();
  return none;
}

bool TRoteamentoBasicAccount::UpdateBackOfficeLeverages(const BackOfficeAccountLeverage& AccountLeverage) {
  bool hasChanged = false;
  for (const TLeverageAsset& entry : AccountLeverage.lstLeverage) {
    const TTModeConfigInfo& info = entry.LeverageInfo;
    hasChanged |= AddLeverage(entry.AssetID, info.dLeverage, info.nHedgeID);
    // The entry brings a margin but no position mode, so the mode in force is read and handed back
    // unchanged. The operator |= does not stop early, so both calls run whatever the first
    // returns.
    hasChanged |= AddPositionTickerConfig(entry.AssetID, info.mtMargin,
                                          GetModeTickerConfig(entry.AssetID, 0).pmPositionMode, false);
    LogRoteamento(RecordText("TRoteamentoBasicAccount.UpdateBackOfficeLeverages: AssetID=",
                             entry.AssetID.ToString(), " nLeverage=", info.dLeverage));
  }
  return hasChanged;
}

// ---- Margin and position mode of each ticker

bool TRoteamentoBasicAccount::AddPositionTickerConfig(const TAssetIdentifier& AssetID, TMarginType mtMargin,
                                                      TPositionMode pmPositionMode, bool bFromServer) {
  const auto [found, isNew] = m_dctPositionModeInfo.try_emplace(AssetID.ToString());
  TPositionModeInfo& info = found->second;
  // What is allowed comes from the broker only when the entry is made; later calls leave it alone,
  // and UpdateBackOfficeAccountConfig may replace it.
  if (isNew) {
    info.mtMarginAllowed = m_Corretora.MarginAllowed();
    info.pmPositionAllowed = m_Corretora.PositionAllowed();
  } else if (info.pmPositionMode == pmPositionMode && info.mtMargin == mtMargin) {
    // Leaves before bFromServer is taken over, which is why UpdateBackOfficeAccountConfig sets
    // that flag itself.
    return false;
  }
  info.AssetID = AssetID;
  info.mtMargin = mtMargin;
  info.pmPositionMode = pmPositionMode;
  // Once true it stays true: a later change that is not from the server does not take it back.
  info.bFromServer |= bFromServer;
  return true;
}

TTModeConfigInfo TRoteamentoBasicAccount::GetModeTickerConfig(const TAssetIdentifier& AssetID,
                                                              int32_t nHedgeID) const {
  // Starts from the leverage and adds the modes from the first source that fits: the ticker's own
  // entry, the broker's permissions for a listed exchange, or cross margin for a position mode
  // exchange. If none fits, the defaults stay.
  TTModeConfigInfo config{GetLeverage(AssetID, nHedgeID)};
  if (const auto found = m_dctPositionModeInfo.find(AssetID.ToString());
      found != m_dctPositionModeInfo.end()) {
    const TPositionModeInfo& info = found->second;
    config.mtMargin = info.mtMargin;
    config.pmPositionMode = info.pmPositionMode;
    config.mtMarginAllowed = info.mtMarginAllowed;
    config.pmPositionAllowed = info.pmPositionAllowed;
  } else if (std::ranges::count(m_lstAllowExchanges, AssetID.nBolsa) > 0) {
    config.mtMarginAllowed = m_Corretora.MarginAllowed();
    config.pmPositionAllowed = m_Corretora.PositionAllowed();
    // The permission becomes the current setting only for mtCross and, below, for Hedge. With
    // another permission the default stays.
    if (config.mtMarginAllowed == TMarginType::mtCross) config.mtMargin = TMarginType::mtCross;
    if (config.pmPositionAllowed == TPositionMode::Hedge) config.pmPositionMode = TPositionMode::Hedge;
  } else if (IsPositionModeExchange(AssetID.nBolsa)) {
    config.mtMarginAllowed = config.mtMargin = TMarginType::mtCross;
  }
  return config;
}

bool TRoteamentoBasicAccount::UpdateBackOfficeAccountConfig(const TPositionAccoutConfig& AccountConfig) {
  const TAssetIdentifier asset{AccountConfig.strTicker, AccountConfig.nBolsa, 0};
  // The answer is here, so the key leaves the waiting list; while it stood there,
  // AccountPositionConfig would not send another request for this asset.
  std::erase(m_lstWaitingModeConfig, asset.ToString());
  bool hasChanged = false;
  // A buying leverage alone stands for both sides: 10 and 0 give one entry of 10 under hedge id 0,
  // while 10 and 5 give 10 under 1 and 5 under 2.
  if (AccountConfig.dLeverBuy != 0 && AccountConfig.dLeverSell == 0) {
    hasChanged |= AddLeverage(asset, AccountConfig.dLeverBuy, 0);
  } else {
    hasChanged |= AddLeverage(asset, AccountConfig.dLeverBuy, 1);
    hasChanged |= AddLeverage(asset, AccountConfig.dLeverSell, 2);
  }
  hasChanged |= AddPositionTickerConfig(asset, AccountConfig.mtMargin, AccountConfig.pmPositionMode, true);
  // The entry surely exists, as the call above has made or found it under the same key; at() would
  // throw otherwise.
  TPositionModeInfo& info = m_dctPositionModeInfo.at(asset.ToString());
  // The exchange stores the new value and returns the old one, so a single expression both updates
  // and compares.
  const auto take = [&](auto& held, auto allowed) { hasChanged |= std::exchange(held, allowed) != allowed; };
  take(info.mtMarginAllowed, AccountConfig.mtMarginAllowed);
  take(info.pmPositionAllowed, AccountConfig.pmPositionAllowed);
  info.bFromServer = true;
  return hasChanged;
}

bool TRoteamentoBasicAccount::UpdateBackOfficePositionMode(const TPositionModeRequest& PositionMode) {
  const TAssetIdentifier asset{PositionMode.strTicker, PositionMode.nBolsa, 0};
  const auto known = m_dctPositionModeInfo.find(asset.ToString());
  // With the mode all else may be another one.
  if (known != m_dctPositionModeInfo.end() && known->second.pmPositionMode != PositionMode.pmPositionMode &&
      IsRerizeFutureExchange(asset) && std::ranges::count(m_lstAllowExchanges, asset.nBolsa) > 0) {
    // Forced, since an entry that came from the server would otherwise stop the request. The old
    // mode has to be compared before the call below stores the new one.
    AccountPositionConfig(asset, true);
  }
  return AddPositionTickerConfig(asset, GetModeTickerConfig(asset, 0).mtMargin, PositionMode.pmPositionMode,
                                 true);
}

void TRoteamentoBasicAccount::AccountPositionConfig(const TAssetIdentifier& AssetID, bool bForce) {
  const std::string key = AssetID.ToString();
  // Without a feed or a connected broker the key is only noted, once, until
  // RequestPendingConfigTicker tries again.
  if (!g_DataFeeder || m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) {
    Insert(m_lstPendingModeConfig, key);
    return;
  }
  const auto known = m_dctPositionModeInfo.find(key);
  if (!bForce && known != m_dctPositionModeInfo.end() && known->second.bFromServer) return;
  // While an answer is awaited no second request goes out, not even a forced one.
  if (Insert(m_lstWaitingModeConfig, key))
    m_Corretora.SendAccountPositionConfigRequest(m_strAccountID, AssetID.nBolsa, AssetID.strTicker);
}

void TRoteamentoBasicAccount::RequestPendingConfigTicker() {
  // The list is emptied before the loop, because AccountPositionConfig puts keys back into it when
  // the broker is still not connected. Walking the member itself would then break the iteration.
  for (const std::string& key : std::exchange(m_lstPendingModeConfig, {}))
    AccountPositionConfig(StrToAssetIdentifier(key), false);
}

// ---- What outlives the program

void TRoteamentoBasicAccount::LoadLeveragesFromFile() {
  const std::string path = AccountFileName("roteamento/Leverages/", "_Leverages.lvg");
  if (!platform::FileExists(path)) return;
  const auto report = [&](std::string_view problem) {
    LogError(RecordText("TRoteamentoBasicAccount.LoadLeveragesFromFile ", problem,
                        " AccountID=", m_strAccountID, " CorretoraID=", m_nCorretoraID));
  };
  const auto read = [&] {
    const std::string content = platform::ReadWholeFile(path);
    TBinaryReader file(content, TTextEncoding::Utf16);
    const uint8_t version = file.ReadByte();
    if (version == 1) return report(": Different file version");
    // Version 0 holds a whole-number leverage and a margin for each asset and ends there. The
    // later layout holds a fractional leverage with its hedge id, followed by the table of modes.
    for (int32_t count = file.ReadInteger(); count > 0; --count) {
      const TAssetIdentifier asset = StrToAssetIdentifier(file.ReadString());
      if (version == 0) {
        AddLeverage(asset, file.ReadInteger(), 0);
        AddPositionTickerConfig(asset, TMarginType{static_cast<uint8_t>(file.ReadInteger())}, {}, false);
      } else {
        // Read in a statement of its own, since C++ does not fix the order in which arguments are
        // evaluated and the two reads could change places.
        const double leverage = file.ReadDouble();
        AddLeverage(asset, leverage, file.ReadInteger());
      }
    }
    if (version == 0) return;
    for (int32_t count = file.ReadInteger(); count > 0; --count) {
      TPositionModeInfo info{.AssetID = StrToAssetIdentifier(file.ReadString())};
      // Each call moves the reader on, so the four lines below must keep the order in which
      // SaveLeveragesToFile writes the codes.
      const auto code = [&] { return static_cast<uint8_t>(file.ReadInteger()); };
      info.mtMargin = TMarginType{code()};
      info.pmPositionMode = TPositionMode{code()};
      info.mtMarginAllowed = TMarginType{code()};
      info.pmPositionAllowed = TPositionMode{code()};
      m_dctPositionModeInfo[info.AssetID.ToString()] = info;
    }
  };
  // Entries are stored as they are read, so those before an error remain.
  platform::Guard(read, [&] { report("ERROR=" + CurrentExceptionText()); });
}

void TRoteamentoBasicAccount::SaveLeveragesToFile() const {
  // Without leverages no file is written, and one from an earlier save stays as it is.
  if (m_dctAssetLeverages.empty()) return;
  TBinaryWriter file(TTextEncoding::Utf16);
  file.Write(kLeveragesVersion);
  // The count goes ahead of its entries, as the loader has no other sign of where a table ends.
  file.Write(static_cast<int32_t>(m_dctAssetLeverages.size()));
  for (const auto& [key, leverage] : m_dctAssetLeverages) {
    file.Write(leverage.AssetID.ToString());
    file.Write(leverage.dLeverage);
    file.Write(leverage.nHedgeID);
  }
  file.Write(static_cast<int32_t>(m_dctPositionModeInfo.size()));
  for (const auto& [key, info] : m_dctPositionModeInfo) {
    file.Write(key);
    for (const int32_t code :
         {static_cast<int32_t>(info.mtMargin), static_cast<int32_t>(info.pmPositionMode),
          static_cast<int32_t>(info.mtMarginAllowed), static_cast<int32_t>(info.pmPositionAllowed)}) {
      file.Write(code);
    }
  }
  const std::string folder = "roteamento/Leverages/";
  // The bytes are made on the calling thread and the task owns copies of all it uses, so it does
  // not need the account. In the capture of the path, folder still means the short name outside;
  // the longer one exists only in the body.
  platform::PostTask(platform::ServiceThread(),
                     [folder = GetModuleFolder() + folder, path = AccountFileName(folder, "_Leverages.lvg"),
                      content = file.TakeBytes()] {
                       CallReported(nullptr, "TRoteamentoBasicAccount.SaveLeveragesToFile ERROR=", [&] {
                         platform::CreateFolders(folder);
                         platform::WriteWholeFile(path, content);
                       });
                     });
}

// Written by other software of the user.
void TRoteamentoBasicAccount::LoadPreferencesFromReg() {
  const std::string base =
      RegistryPaths().strRoteamentoKey + "BrokerVisibilityV2\\" + IdToStr(m_nCorretoraID);
  if (!RegistryEntryExists(base)) return;
  const std::string key = ResolveAccountRegistryKeyAt(m_strAccountID, m_strSubAccountID, base);
  // Without the entry the current visibility stays; it is not reset to true.
  if (RegistryEntryExists(key, "Visibility")) m_bVisible = RegReadBoolDefault(key, "Visibility", true);
}

}  // namespace kestro
