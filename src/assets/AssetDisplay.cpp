/*
 * Chooses the icon name and the colour under which an asset is shown. The icon follows from the
 * kind of asset, then its exchange, then the first four characters of its ticker, and the first
 * rule that fits decides. The colour comes from a table of symbols, searched for the one that
 * stands furthest in front in the text. Everything works on the arguments and constant tables,
 * with no state kept between calls.
 */
#include "assets/AssetDisplay.h"

#include <algorithm>

#include "core/Text.h"

namespace kestro {
namespace {

constexpr std::string_view kFiatCurrencies[] = {
    "ARS", "BRL", "USD", "EUR", "GBP", "JPY", "ZAR", "CAD", "CLP", "CNY", "MXN", "NOK", "RUB", "SEK",
    "CHF", "TRY", "AUD", "CNH", "SGD", "PNL", "HUF", "UAH", "INR", "NZD", "CZK", "HKD", "DKK", "HRK"};
// Each character is one exchange code, and the doubled backslash stands for a single one. 'O' is
// listed for its fiat currencies only; GetAssetIconName treats its other assets by ticker.
constexpr std::string_view kFiatIconExchanges = "OMR\\`bdefghi";
constexpr std::string_view kLeverageSuffixes[] = {"UP", "DOWN", "BULL"};

struct ColorRow {
  std::string_view symbol;
  uint32_t color;  // 0x00BBGGRR
};

// Where several symbols begin at one place the first row counts: longer ones stand before those they contain.
constexpr ColorRow kColors[] = {
    {"BTC", 0x0093F9},   {"USDT", 0x78A400},  {"ETH", 0x8C8C8C},  {"ADA", 0xB73B07},   {"UNI", 0x7A00FE},
    {"LTC", 0x926243},   {"BCH", 0x50C28C},   {"CRO", 0x7E300B},  {"LINK", 0xD25D33},  {"BNB", 0x00BBFF},
    {"TRX", 0x1300FF},   {"EOS", 0xB5B5B5},   {"ZRX", 0x666666},  {"1INCH", 0xDFC9BC}, {"AAVE", 0xA55BB4},
    {"ALPHA", 0xF9B155}, {"ANT", 0xF9B155},   {"REP", 0x59681A},  {"BAL", 0x484848},   {"BAT", 0x0050FF},
    {"BUSD", 0x069CDB},  {"BTG", 0x81DBF7},   {"BSV", 0x1A809F},  {"CVC", 0x2AB03C},   {"COMP", 0x98D800},
    {"CRV", 0x3BE6C0},   {"DAI", 0x5DCCFC},   {"DASH", 0xC17604}, {"MANA", 0x636DFF},  {"DCR", 0xBABF36},
    {"DGB", 0xA55503},   {"DGX", 0x75B3D5},   {"DOGE", 0x34A6C3}, {"DRGN", 0x244CAB},  {"ENG", 0x9D2EEB},
    {"ETC", 0x328332},   {"FTT", 0xE5D162},   {"FUN", 0x5400D6},  {"GAS", 0xBBF052},   {"GUSD", 0x4E3D2C},
    {"GNO", 0x4E3D2C},   {"GRIN", 0x50F5FB},  {"HUSD", 0x2CED64}, {"HEDG", 0x2CED64},  {"HT", 0x69302A},
    {"KNC", 0x8DB52B},   {"LSK", 0x88410A},   {"LOOM", 0x7E671B}, {"PAXG", 0x22C2DF},  {"MCO", 0xA99276},
    {"MAID", 0x834E1E},  {"MKR", 0x83903E},   {"XMR", 0x0093FF},  {"NEM", 0xE8B267},   {"NEO", 0x99E500},
    {"OMG", 0x718181},   {"PAX", 0x446D27},   {"DOT", 0xCEA5F4},  {"POLY", 0x7C3E3E},  {"PPT", 0x5F4029},
    {"POWR", 0xEBE78B},  {"QASH", 0xDB3614},  {"REN", 0x9B899D},  {"SRM", 0xD5C76A},   {"SNT", 0xDD6251},
    {"XLM", 0x615859},   {"SUSHI", 0xC88EA8}, {"SWRV", 0x432B32}, {"SNX", 0x6C051B},   {"PAY", 0xC5C5CB},
    {"XAUT", 0x98CAE4},  {"XTZ", 0xCC7A50},   {"UMA", 0x494BFE},  {"USDC", 0xD19714},  {"USDK", 0xA06433},
    {"XVG", 0xA68C4B},   {"VTG", 0x598707},   {"WTC", 0xFF0082},  {"WAVES", 0xFF0082}, {"WNXM", 0x373752},
    {"XRP", 0x2A4037},   {"ZEC", 0x5DCDE2},   {"YFI", 0x712C13},  {"WBX", 0x853E62},   {"BIDR", 0x00EBDA},
    {"BRL", 0x008100},   {"USD", 0x3F17C1},   {"EUR", 0xB93102},  {"ZAR", 0x44A56D},   {"AUD", 0xBA3D38},
    {"CAD", 0x2C0BB7},   {"CLP", 0x7253FF},   {"CNH", 0x3230E5},  {"SGD", 0x5C37AF},   {"ITL", 0x416A10},
    {"JPY", 0x40249A},   {"MXN", 0x203D8E},   {"NGN", 0x599500},  {"NOK", 0x2D00A8},   {"PLN", 0x333376},
    {"GBP", 0x7A57B1},   {"RUB", 0x141D8E},   {"SEK", 0x9F7836},  {"CHF", 0x5639D9},   {"UAK", 0x01D2FC},
    {"CZK", 0x8B7EC7},   {"HRK", 0xDD9300},   {"SAR", 0x326C00},  {"HKD", 0xEAE9FD},   {"DKK", 0x4DA8BE},
    {"NZD", 0x691B00},   {"HUF", 0x4C7041},   {"TRY", 0x170AE3},  {"INR", 0x309AFF}};

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

bool ContainsAny(std::string_view text, std::initializer_list<std::string_view> parts) {
  return std::ranges::any_of(parts, [&](std::string_view part) { return Contains(text, part); });
}

}  // namespace

std::string_view RemoveTrailingText(std::string_view text, std::string_view suffix) {
  // The search finds the first occurrence, and only if that one ends the text do the two lengths
  // add up. For "BTCUP" and "UP" it is 3 + 2 = 5, giving "BTC"; for "JUPUP" it is 1 + 2, not 5, so
  // the text stays whole. The result points into the caller's text and must not outlive it.
  const std::string_view rest = text.substr(0, text.find(suffix));
  return rest.size() + suffix.size() == text.size() ? rest : text;
}

std::string GetAssetIconName(std::string_view baseAsset, const TAssetIdentifier& asset,
                             std::string_view underlyingTicker, bool withPrefix, bool isCrypto,
                             bool isOption) {
  const auto named = [&](std::string_view prefix, std::string_view name) {
    return (withPrefix ? std::string(prefix) : std::string()).append(name);
  };
  const auto isFiat = [](std::string_view name) {
    return std::ranges::find(kFiatCurrencies, name) != std::end(kFiatCurrencies);
  };

  if (isCrypto) {
    const auto suffix = std::ranges::find_if(
        kLeverageSuffixes, [&](std::string_view text) { return Contains(baseAsset, text); });
    // The length test keeps short names such as "JUP" whole. "SUPER" passes it and contains "UP",
    // but stays whole too because RemoveTrailingText cuts only at the end.
    if (TextLength(baseAsset) > 4 && suffix != std::end(kLeverageSuffixes)) {
      baseAsset = RemoveTrailingText(baseAsset, *suffix);
    }
    // The currency test must follow the cut, since the table holds the bare names: "EURUP" counts
    // as "EUR".
    return named(isFiat(baseAsset) ? "PngFiduIcon" : "PngRerizeIcon", baseAsset);
  }
  if (kFiatIconExchanges.find(static_cast<char>(asset.nBolsa)) != std::string_view::npos) {
    if (isFiat(baseAsset)) return named("PngFiduIcon", baseAsset);
    // On 'O' a base that is no fiat currency falls through to the rules for tickers below.
    if (asset.nBolsa != 'O') return named("PngRerizeIcon", baseAsset);
  }

  const std::string root = TextLeft(asset.strTicker, 4);
  // Without the prefix the caller gets a bare name, so the choice of an icon set below is skipped.
  // An option takes the ticker of its underlying asset, or its own root if that is empty.
  if (!withPrefix) return isOption && !underlyingTicker.empty() ? std::string(underlyingTicker) : root;
  // The exchange is tested before the ticker, so a root such as "WIND" on one of these exchanges
  // does not get the icon meant for "WIN".
  if (asset.nBolsa == 'N' || asset.nBolsa == 'Y' || asset.nBolsa == '2') return "PngNasdaqIcons" + root;
  if (ContainsAny(root, {"WIN", "IND", "IBOV", "BOVA"})) return "PngIbovIconBR";
  if (ContainsAny(root, {"WDO", "DOL", "DJI"})) return "PngIbovIconUS";
  return "PngIbovIcon" + root;
}

uint32_t GetCryptoCurrencyColor(std::string_view baseAsset) {
  // A symbol that does not occur yields npos, the largest value, and so loses to any that does. In
  // "BTCUSDT" BTC stands at 0 and USDT at 3, so BTC gives the colour. In "USDT" both USDT and USD
  // stand at 0, and the earlier row, USDT, wins.
  const auto place = [&](const ColorRow& row) { return baseAsset.find(row.symbol); };
  const ColorRow& first = *std::ranges::min_element(kColors, {}, place);
  // If no symbol occurs, all places are npos and the minimum is simply the first row, so its
  // presence has to be checked before its colour is used.
  return Contains(baseAsset, first.symbol) ? first.color : 0xC4C0BC;
}

}  // namespace kestro
