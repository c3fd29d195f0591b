#include "reference/ExchangeNamesU.h"

#include <algorithm>
#include <array>

#include "core/NoDestroy.h"
#include "core/TranslatorU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

struct TIcon {
  std::string_view strExchanges, strName;
};
constexpr TIcon kIcons[] = {
    {"\x0C", "PngExchangeBlockFillsFut"},
    {"\x0D", "PngExchangeOKX"},
    {"\x0E", "PngExchangeByBit"},
    {"!", "PngExchangeBitfinex"},
    {"#F", "PngStockBmf"},
    {"$", "PngExchangeDeribit"},
    {"&", "PngExchangeBitso"},
    {"'", "PngExchangeXtage"},
    {"-", "PngExchangeFTXUS"},
    {"1", "PngExchangeBinanceUS"},
    {"3", "PngExchangeBinanceCoin"},
    {"5", "PngExchangeBinanceVanilla"},
    {";", "PngExchangeBitgetFutures"},
    {"=", "PngExchangeQuellisCrypto"},
    {"B", "PngStockB3"},
    {"J", "PngExchangeBitcoinTrade"},
    {"L", "PngExchangeNovaDAX"},
    {"\x10\x34\xFC\xFD", "AppIconImageList_21"},
    {"\xFF", "PngExchangeCoinbase"},
    {"M", "PngStockCme"},
    {"N", "PngStockNasdaq"},
    {"O", "PngExchangeOXR"},
    {"Q", "PngExchangeBinance"},
    {"R\\`", "PngExchangeMarrowick"},
    {"S", "PngExchangeFTX"},
    {"U", "PngExchangeBinanceFutures"},
    {"W", "PngStockSaxo"},
    {"X", "PngStockDowjones"},
    {"Y", "PngStockNyse"},
    {"Z", "PngExchangeBitcoin"},
    {"[", "PngExchangeBitget"},
    {"b", "PngExchangeNullmarch"},
    {"d", "PngExchangeBrightlane"},
    {"e", "PngExchangeSolvint"},
    {"f", "PngExchangeQentra"},
    {"h", "PngCorretoraTallowmere"},
    {"i", "PngExchangeRuvane"},
};

constexpr bool Contains(std::string_view exchanges, uint8_t exchange) {
  return exchanges.find(static_cast<char>(exchange)) != exchanges.npos;
}

std::string Translated(std::string_view key) { return TTranslator::Translate("ExchangeManagerU", key); }

}  // namespace

std::string GetExchangeName(uint8_t nExchange, bool bLongName) {
  using enum TExchangeGroup;
  static NoDestroy<TExchangeManager> none;
  const TExchangeManager* const manager = g_ExchangeManager;
  const TExchangeManager& exchanges = manager ? *manager : *none;
  const auto is = [&](TExchangeGroup group) { return exchanges.IsThisExchange(nExchange, group); };

  if (is(Bovespa)) return Translated("Bovespa");
  if (is(BMF) || is(BMFSynthetic)) return Translated(bLongName ? "BM2F" : "BMF");
  switch (nExchange) {
    case 'E':
      return Translated("Economic");
    case 'M':
      return Translated("CME");
    case 'X':
      return Translated("DowJones");
    case 'Y':
      return Translated("NYSE");
    default:
      break;
  }
  if (is(Saxo)) return Translated("SAXO");
  if (is(Bee4)) return Translated("Bee4");
  switch (nExchange) {
    case 'A':
      return Translated("BCB");
    case 'D':
      return Translated("Cambio");
    case 253:
      return Translated("Virtual");
    default:
      break;
  }
  if (is(TarnvelCrypto)) return "Tarnvel Crypto";
  if (is(Marrowick)) return "Marrowick";
  if (const auto replay = exchanges.GetReplayInfo(nExchange))
    return replay->strName.empty() ? "Replay" : replay->strName;
  if (const auto info = exchanges.GetExchangeInfo(nExchange)) return info->strName;
  if (is(Nullmarch)) return "Nullmarch Markets";
  if (is(Brightlane)) return "Brightlane";
  if (is(Qentra)) return "Qentra";
  if (is(Solvint)) return "Solvint";
  if (is(Ruvane)) return "Ruvane Markets";
  return Translated("Other");
}

std::string_view GetExchangeIconName(uint8_t nExchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (exchanges) nExchange = exchanges->GetReplayOrigExchange(nExchange);
  const auto icon =
      std::ranges::find_if(kIcons, [&](const TIcon& row) { return Contains(row.strExchanges, nExchange); });
  if (icon != std::end(kIcons)) return icon->strName;
  return exchanges && exchanges->IsThisExchange(nExchange, TExchangeGroup::BlockFills)
             ? "PngExchangeBlockFills"
             : "";
}

bool IsReferenceExchangeAllowed(uint8_t nExchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (!exchanges) return true;
  const uint8_t original = exchanges->GetReplayOrigExchange(nExchange);
  return !Contains("U3;\x0E\x0C", nExchange) && !Contains("U3;\x0E\x0C", original) &&
         !Contains("$45K", nExchange);
}

// The rest are questions to any exchange manager.

std::vector<uint8_t> TExchangeManager::GetlstExchangesPrior() const {
  std::vector<uint8_t> exchanges;
  for (const char exchange : std::string_view("Q[\xFFZ&JL$!")) {
    if (HasExchange(static_cast<uint8_t>(exchange))) exchanges.push_back(static_cast<uint8_t>(exchange));
  }
  return exchanges;
}

std::vector<uint8_t> TExchangeManager::AllPriorityReferenceLst() const {
  std::vector<uint8_t> exchanges = GetlstExchangesPrior();
  for (const char character : kCryptoExchanges) {
    const auto exchange = static_cast<uint8_t>(character);
    if (std::ranges::find(exchanges, exchange) == exchanges.end() && IsReferenceExchangeAllowed(exchange)) {
      exchanges.push_back(exchange);
    }
  }
  return exchanges;
}

double TExchangeManager::GetDefaultContractMultiplier(const TAssetIdentifier& AssetID) const {
  constexpr std::pair<std::string_view, double> multipliers[] = {
      {"DOLPRO", 10}, {"DOL", 50}, {"WDO", 10}, {"WIN", 0.2}, {"BIT", 0.1}};
  if (AssetID.strTicker.size() != 6 || !(IsBMF(AssetID.nBolsa) || BMFSynthetic(AssetID.nBolsa))) return 1;
  const auto multiplier = std::ranges::find_if(
      multipliers, [&](const auto& row) { return AssetID.strTicker.starts_with(row.first); });
  return multiplier != std::end(multipliers) ? multiplier->second : 1;
}

double TExchangeManager::GetDefaultQtdIncrement(const TAssetIdentifier& AssetID) const {
  return AssetID.IsCryptoOrForex() ? 1e-8 : 1;
}

}  // namespace kestro
