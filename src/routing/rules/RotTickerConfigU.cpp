/*
 * Reads the presets of single tickers from the registry, fits their quantities to the lot and the
 * order limit of the asset, and answers lookups by asset. LoadTickerConfig turns the name of each
 * subkey into an asset, has ReadTicker build the preset, completes the account with the caller's
 * resolve function and finally swaps the finished list in. RefreshTickerConfig later resolves the
 * accounts of that list again, without reading the registry. The list is shared under the routing
 * lock, which LoadTickerConfig takes itself, so its caller must not hold it.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "assets/ITickerInfoManager.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "core/Format.h"
#include "core/MathUtilsU.h"
#include "core/Text.h"
#include "dataload/IDataLoader.h"
#include "logging/LogU.h"
#include "platform/SteadySettings.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/rules/RotConfigManagerU.h"
#include "routing/rules/TradedAssets.h"

// What the user has set for single tickers: quantities to choose from, the largest one, an account, a
// strategy.
namespace kestro {
namespace {

using TQuantity = int64_t RotAssetConfigType::*;
// The order matters: the place in this array gives the number in the stored name and the multiple
// of the default quantity.
constexpr TQuantity kQuantities[] = {&RotAssetConfigType::nQtd,  &RotAssetConfigType::nQtd2,
                                     &RotAssetConfigType::nQtd3, &RotAssetConfigType::nQtd4,
                                     &RotAssetConfigType::nQtd5, &RotAssetConfigType::nQtd6};

// Reads the values of one ticker. A damaged one counts as missing, and nothing is written.
class TTickerKey {
 public:
  explicit TTickerKey(platform::RegistryKey key) : m_Key(std::move(key)) {}

  // Empty as well when the value exists but is of another kind, so a binary value under this name
  // counts as missing.
  std::optional<std::string> Text(std::string_view name) const {
    return Read(name, platform::RegistryValue::Kind::Text);
  }
  // Numbers are stored as text here; one that can't be converted gives the same result as one that
  // isn't there.
  int64_t Number(std::string_view name, int64_t missing) const {
    const std::optional<std::string> text = Text(name);
    return text ? TextToInt64(*text).value_or(missing) : missing;
  }
  bool Flag(std::string_view name, bool missing) const { return Number(name, missing) != 0; }
  // A little-endian number of so many bytes
  template <class T>
  std::optional<int64_t> Binary(std::string_view name) const {
    // Accepts from sizeof(T) up to 8 bytes and takes the first sizeof(T) of them: for int32_t 4 to
    // 8 bytes will do, for int64_t it must be 8. The copy avoids reading a number from an address
    // that may not be aligned for it.
    const std::optional<std::string> bytes = Read(name, platform::RegistryValue::Kind::Binary);
    if (!bytes || bytes->size() < sizeof(T) || bytes->size() > sizeof(int64_t)) return std::nullopt;
    T value;
    std::memcpy(&value, bytes->data(), sizeof value);
    return value;
  }

 private:
  std::optional<std::string> Read(std::string_view name, platform::RegistryValue::Kind kind) const {
    std::optional<platform::RegistryValue> value = m_Key.Read(name);
    return value && value->kind == kind ? std::optional(std::move(value->data)) : std::nullopt;
  }

  platform::RegistryKey m_Key;
};

// The six quantities. Older versions stored them in 32 bits, as text, or in steps of the asset.
void ReadQuantities(const TTickerKey& key, int64_t nDefault, double dStep, RotAssetConfigType& config) {
  // A key without a version gives 0, the format in which the quantities are text.
  const int64_t version = key.Number("Version", 0);
  for (size_t i = 0; i < std::size(kQuantities); ++i) {
    // The first has no number: Quantidade, Quantidade2 and so on to Quantidade6. With version 3
    // the second one is read from Quantidade2V3.
    const std::string name = "Quantidade" + (i > 0 ? std::to_string(i + 1) : std::string());
    std::optional<int64_t> quantity;
    if (version >= 3) {
      quantity = key.Binary<int64_t>(name + "V3");
    } else if (version == 2) {
      quantity = key.Binary<int64_t>(name + "V2");
      // Version 2 counts steps: a stored 5 with a step of 100 becomes 500.
      if (quantity) quantity = Round(static_cast<double>(*quantity) * dStep);
    } else if (version == 1) {
      quantity = key.Binary<int32_t>(name);
    } else if (const std::optional<std::string> text = key.Text(name)) {
      quantity = TextToInt64(*text);
    }
    // Each missing quantity is filled in by itself. With a default of 100 the first becomes 100,
    // the second 200 and the sixth 600; those that could be read stay as they are.
    config.*kQuantities[i] = quantity.value_or(nDefault * static_cast<int64_t>(i + 1));
  }
}

// A whole number of lots, one at least.
int64_t WholeLots(int64_t quantity, int64_t lot) { return quantity < lot ? lot : quantity - quantity % lot; }

// Used before and after the check in ReadTicker, so that both log entries can be compared field by
// field.
std::string QuantitiesText(const RotAssetConfigType& config) {
  std::string text = " | AssetID=" + config.AssetID.ToString();
  for (size_t i = 0; i < std::size(kQuantities); ++i)
    text += RecordText(" | Qtd", i + 1, "=", config.*kQuantities[i]);
  return text;
}

// Works for an asset that isn't known too: step, lot and standard quantity are then 1 and there is
// no order limit. The quantities are read raw first and fitted last, because the fitting needs the
// largest quantity, which is read in between.
RotAssetConfigType ReadTicker(const TTickerKey& key, const TAssetIdentifier& id) {
  const TTradedAsset* const asset = FindTradedAsset(id);
  const double step =
      asset && asset->QtdIncrement() > 0 ? asset->QtdRotIncrement() / asset->QtdIncrement() : 1;
  // A lot of at least 1 keeps the remainder in WholeLots from dividing by zero. A negative limit
  // means that none is known, and the comparisons with most below leave it out.
  const int64_t lot = asset ? std::max<int64_t>(asset->Lote(), 1) : 1,
                most = asset ? asset->MaxRotOrderQtd() : -1, standard = asset ? asset->Info().nQtdDefault : 1;

  RotAssetConfigType config{.AssetID = id};
  config.bUseDefaultQtd = key.Flag("UseDefaultQtd", false);
  ReadQuantities(key, standard, step, config);
  config.cqsQtdConfig = static_cast<uint8_t>(key.Number("QtdOption", 1));
  config.bUseMaxQtd = key.Flag("UseMaxQtd", false);
  // The binary value goes first, then the older text, then the standard quantity of the asset.
  config.nMaxQtd = key.Binary<int64_t>("Max_Qtd2").value_or(key.Number("Max_Qtd", standard));
  const std::string account = key.Text("Conta").value_or("");
  // Without an account the stored flag is ignored, as there would be nothing to use.
  config.bUseDefaultAcc = !account.empty() && key.Flag("UseDefaultAcc", false);
  config.AccountDesc = TAccountDescription::Empty();
  if (!account.empty()) {
    config.AccountDesc =
        TAccountDescription::Create(TBrokerID{static_cast<int32_t>(key.Number("Account_Corretora", -1))},
                                    account, {}, key.Number("nWalletID", 0));
  }
  config.strStrategy = key.Text("Estrategia").value_or("");
  config.bUseDefaulStrategy = key.Flag("UseDefaulStrategy", !config.strStrategy.empty());
  const TFormatSettings& format = RegistryFormatSettings();
  // The thousands separator has to go before the conversion: where it is a point and the decimal
  // sign a comma, "1.250,5" becomes "1250,5" and then 1250.5. Text that still isn't a number gives
  // 0, and 0 leaves the offset switched off unless its flag is stored.
  config.dStopOffset =
      TryStrToFloat(ReplaceAll(key.Text("StopOffset").value_or("0"), format.ThousandSeparator, ""), format)
          .value_or(0);
  config.bUseDefStopOffset = key.Flag("UseStopOffset", config.dStopOffset > 0);

  // Lots first, the limit of the asset second, so the limit wins: with a lot of 100, 250 becomes
  // 200, and a limit of 150 then makes it 150.
  config.nMaxQtd = WholeLots(config.nMaxQtd, lot);
  if (most >= 0) config.nMaxQtd = std::min(config.nMaxQtd, most);
  const bool hasOffset = config.bUseDefStopOffset && asset;
  LogRoteamento(RecordText(
      "TRotConfigManager.LoadTickerConfig", QuantitiesText(config), " | bUseMaxQtd=", config.bUseMaxQtd,
      " | Lote=", lot, " | MaxQtd=", config.nMaxQtd, " | MaxOrderQtd=", most, " | bUseDefaultAcc=",
      config.bUseDefaultAcc, config.bUseDefaultAcc ? " | strAccountID=" + account : std::string(),
      " | bUseDefStopOffset=", config.bUseDefStopOffset,
      hasOffset ? Format(" | dStopOffset=%.*n", asset->DisplayDigits(), config.dStopOffset) : ""));

  bool isChanged = false;
  for (const TQuantity field : kQuantities) {
    int64_t quantity = WholeLots(config.*field, lot);
    // With a lot of 100, a stored 30 is raised to 100 and 250 lowered to 200; a largest quantity
    // of 100 in use then brings both to 100. That one already respects the limit of the asset, so
    // the other branch matters when it isn't in use.
    if (config.bUseMaxQtd && config.nMaxQtd < quantity) {
      quantity = config.nMaxQtd;
    } else if (most >= 0) {
      quantity = std::min(quantity, most);
    }
    isChanged = isChanged || quantity != config.*field;
    config.*field = quantity;
  }
  if (isChanged) {
    LogRoteamento("TRotConfigManager.LoadTickerConfig (changed after check)" + QuantitiesText(config));
  }
  return config;
}

// "PETR4_B_0", or a ticker alone: the asset that is traded under it. Empty when there is none.
TAssetIdentifier AssetOfKey(const std::string& name) {
  // Only a name without an underscore needs the data loader; while there is none, such a key gives
  // the empty asset and LoadTickerConfig passes over it.
  if (name.find('_') != name.npos) return StrToAssetIdentifier(name);
  IDataLoader* const loader = g_DataLoader;
  const ITickerInfoManager* const infos = loader ? loader->GetTickerInfoManager() : nullptr;
  const TAssetIdentifier id = infos ? infos->GetAssetIDFromTicker(name, false) : TAssetIdentifier::Empty();
  return id.nBolsa != ' ' ? id : TAssetIdentifier::Empty();
}

}  // namespace

void TRotConfigManager::LoadTickerConfig(const TResolve& resolve) {
  const platform::SteadySettings settings;
  std::vector<RotAssetConfigType> presets;
  const platform::RegistryKey tickers(RegistryPaths().strRoteamentoKey + "TickerConfig\\");
  for (const std::string& name : RegReadSubkeys(tickers)) {
    const TAssetIdentifier id = AssetOfKey(name);
    // A full name and a bare ticker can lead to the same asset. The first one listed is kept, so
    // the list has one preset per asset.
    if (id.strTicker.empty() || std::ranges::count(presets, id, &RotAssetConfigType::AssetID) > 0) continue;
    CallReported(this, "LoadTickerConfig Ticker= " + name + " ", [&] {
      const TRoutingGuard guard(g_RoutingLock);  // for each by itself: an order waits for one at most
      RotAssetConfigType& preset = presets.emplace_back(ReadTicker(TTickerKey(tickers.Subkey(name)), id));
      // An account that can't be resolved stays as it was stored, so that RefreshTickerConfig can
      // try again.
      const TAccountDescription account = resolve(preset.AccountDesc);
      if (!account.IsEmpty()) preset.AccountDesc = account;
    });
  }
  // The guards of the loop are released by now. This one is destroyed before presets, so the old
  // list is freed after the lock is given back. Pointers from GetRotConfig into the old list end
  // with it.
  const TRoutingGuard guard(g_RoutingLock);
  m_lstAtivosConfig.swap(presets);
}

void TRotConfigManager::RefreshTickerConfig(const TResolve& resolve) {
  for (RotAssetConfigType& config : m_lstAtivosConfig) {
    if (config.AccountDesc.IsEmpty()) continue;
    const TAccountDescription old = config.AccountDesc;
    config.AccountDesc = resolve(old);
    if (!config.AccountDesc.IsEmpty()) continue;
    // Falls back to the broker and the part of the account before the hyphen: "12345-6" becomes
    // "12345", and without a hyphen the whole text stays. The next refresh starts from this
    // shorter account.
    config.AccountDesc =
        TAccountDescription::Create(old.nCorretoraID, old.strAccountID.substr(0, old.strAccountID.find('-')));
  }
}

// The pointer leads into the list itself, so use it under the routing lock and don't keep it
// beyond that.
const RotAssetConfigType* TRotConfigManager::GetRotConfig(const TAssetIdentifier& AssetID) const {
  const auto found = std::ranges::find(m_lstAtivosConfig, AssetID, &RotAssetConfigType::AssetID);
  return found != m_lstAtivosConfig.end() ? &*found : nullptr;
}

int64_t TRotConfigManager::GetRotConfigMaxQtd(const TAssetIdentifier& AssetID) const {
  const RotAssetConfigType* const config = GetRotConfig(AssetID);
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!config || !config->bUseMaxQtd) {
    // Without a largest quantity in use, the answer is a fixed 10,000 except for this ticker,
    // which goes by the limit of its asset.
    if (AssetID.strTicker != "DOLPRO") return 10'000;
    return asset ? asset->MaxRotOrderQtd() : -1;
  }
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool hasOwnStep =
      exchanges && (exchanges->IsRerize(AssetID.nBolsa) || exchanges->IsTallowmere(AssetID.nBolsa));
  // Written as a negation so that an increment that is not a number is turned away along with zero
  // and negative ones, before it is divided by.
  if (!hasOwnStep || !asset || !(asset->QtdRotIncrement() > 0)) return config->nMaxQtd;
  // The inverse of the step in ReadTicker. Increments of 1 and 0.001 give 1000, rounded to clear
  // the error of the division, and a largest quantity of 5 becomes 5000.
  const double ratio = std::nearbyint(asset->QtdIncrement() / asset->QtdRotIncrement());
  const double scaled = static_cast<double>(config->nMaxQtd) * ratio;
  // A ratio that rounds to 0 would forbid every order, and a product from 2^63 on doesn't fit the
  // result; in both cases the quantity is returned unscaled.
  return ratio > 0 && scaled < 0x1p63 ? Round(scaled) : config->nMaxQtd;
}

}  // namespace kestro
