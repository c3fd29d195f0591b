// What codes of algorithmic orders are called. The tables name the texts of resources/texts.
#include <iterator>

#include "algo/AlgoritmosDataTypesU.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

// Looks up a key in the texts filed under AlgoritmosDataTypesU. What comes back is meant for
// reading, so callers should not compare it with a key or parse it.
std::string Translated(std::string_view key) {
  return TTranslator::Translate("AlgoritmosDataTypesU", key, false);
}

// Goes from code to key to text. A code without a row takes the fallback, and a fallback given as
// a string is itself a key that is translated, so it needs an entry in the texts too.
template <class Code>
std::string TextOf(std::span<const TCodeName> keys, Code code, TCodeFallback fallback = "Unknown") {
  return Translated(CodeToName(keys, code, fallback));
}

}  // namespace

// The numbers are the values of the enumeration, so a row must follow its enumerator if that is
// renumbered. For example, 3 gives the text of tr_POV and 10 that of POVCross, while 15 has no row
// and gives that of Unknown. SendVellundParticipativa reports this text as a statistic, so a
// changed translation changes the statistic as well.
std::string ParticipationStrategyToStr(TParticipativaStrategy strategy) {
  static constexpr TCodeName kKeys[] = {
      {0, "tr_Basket"},   {1, "tr_VWAP"},       {2, "tr_TWAP"},    {3, "tr_POV"},    {4, "Auction"},
      {5, "tr_psSniper"}, {6, "tr_psBestExec"}, {7, "tr_ScaleIn"}, {8, "TWAPCross"}, {9, "VWAPCross"},
      {10, "POVCross"},   {11, "SniperCross"},  {12, "Iceberg"},   {13, "Pegged"},   {14, "psSwitch"}};
  return TextOf(kKeys, strategy);
}

// A code outside 0 to 12 is resolved through kLastCodeName, not through the key Unknown as for the
// strategies.
std::string ExecutionStyleToStr(TAlgoExecutionStyle style) {
  static constexpr TCodeName kKeys[] = {
      {0, "BestOffer"}, {1, "aesSniper"},      {2, "FixedPrice"}, {3, "BestOfferSniper"}, {4, "SameSide"},
      {5, "Last"},      {6, "OpeningAuction"}, {7, "Auction"},    {8, "ClosingAuction"},  {9, "MarketPrice"},
      {10, "Pegged"},   {11, "Iceberg"},       {12, "StopLoss"}};
  return TextOf(kKeys, style, kLastCodeName);
}

// Cross variants reuse the key of the plain strategy and get the word Cross appended, so they need
// no texts of their own.
std::string SpreadStrategyToStr(TSpreadStrategy strategy) {
  struct TText {
    std::string_view strKey;
    bool bCross = false;
  };
  // The position is the code, so new rows belong at the end and none may be removed from the
  // middle. Code 1 and code 18 share the key ToString.FinancialDiff, but 18 adds the suffix.
  static constexpr TText kTexts[] = {{"tr_Diff"},
                                     {"ToString.FinancialDiff"},
                                     {"ToString.Financial"},
                                     {"ToString.Ratio"},
                                     {"tr_Volatility"},
                                     {"tr_Skew"},
                                     {"tr_FRA-FRC"},
                                     {"tr_FRA"},
                                     {"tr_Duration"},
                                     {"tr_FlyFRA"},
                                     {"tr_Fly"},
                                     {"tr_CondorFRA"},
                                     {"tr_CondorPontos"},
                                     {"Inclination"},
                                     {"InclinationDuration"},
                                     {"tr_Strike"},
                                     {"RatioCasadoDolar"},
                                     {"ToString.PriceDiff", true},
                                     {"ToString.FinancialDiff", true},
                                     {"CashCarry"},
                                     {"RollArbitrageShort"},
                                     {"tr_Duration", true},
                                     {"tr_FlyFRA", true},
                                     {"tr_Fly", true},
                                     {"tr_CondorFRA", true},
                                     {"tr_CondorPontos", true},
                                     {"tr_FRA-FRC", true},
                                     {"tr_FRA", true},
                                     {"ToString.Financial", true},
                                     {"Inclination", true}};
  const auto code = static_cast<size_t>(strategy);
  // Guards the index below: the last row is 29, so 30 already gives the text of Unknown.
  if (code >= std::size(kTexts)) return Translated("Unknown");
  return Translated(kTexts[code].strKey) + (kTexts[code].bCross ? " Cross" : "");
}

// Codes 3 and 4 have no row and give the text of crUnknown, like those above 5.
std::string CorrectionRoutineToStr(TCorrectionRoutine routine) {
  static constexpr TCodeName kKeys[] = {
      {0, "crAsMarket"}, {1, "crBestOffer"}, {2, "crSameSide"}, {5, "crConsiderMargin"}};
  return TextOf(kKeys, routine, "crUnknown");
}

std::string FishingRuleToStr(TFishingRule rule) {
  static constexpr TCodeName kKeys[] = {{0, "Escondido"}, {1, "First"}, {2, "Second"}, {3, "Third"},
                                        {4, "Fourth"},    {5, "Fifth"}, {6, "Freely"}, {7, "DontFish"}};
  return TextOf(kKeys, rule, kLastCodeName);
}

// The decoder also writes this text into its log of status frames, so those log lines contain
// translated words.
std::string TaskStatusToStr(TVellundTaskStatus status) {
  static constexpr TCodeName kKeys[] = {{0, "Sent"},           {1, "Waiting"},       {2, "Working"},
                                        {3, "Done"},           {4, "PartiallyDone"}, {5, "Inactive"},
                                        {6, "Rejected"},       {7, "Canceled"},      {8, "PartiallyCanceled"},
                                        {9, "Paused"},         {10, "Created"},      {11, "NotSent"},
                                        {12, "Rejecting"},     {13, "Encilhado"},    {14, "WaitingAuction"},
                                        {15, "tr_AntiGaming"}, {16, "ReplayDone"},   {17, "WaitingQuit"}};
  return TextOf(kKeys, status, kLastCodeName);
}

// Several types share a name: 1 and 3 are both Spread, while 0 and 2 use the same key. Spread and
// Basket are fixed words that skip the translation; the others go through the texts. Basket is
// tested by its enumerator, so it needs no row in the table.
std::string TaskTypeToStr(TAlgoTaskType type) {
  const auto code = static_cast<uint8_t>(type);
  if (code == 1 || code == 3) return "Spread";
  if (type == TAlgoTaskType::ttBasket) return "Basket";
  static constexpr TCodeName kKeys[] = {{0, "tr_Participativa"},
                                        {2, "tr_Participativa"},
                                        {4, "tr_Custom"},
                                        {5, "tr_Direct"},
                                        {6, "tr_Condicional"}};
  return TextOf(kKeys, type);
}

// The translated form. TaskSourceToStr below gives an untranslated one, which SendTask uses for
// the statistics.
std::string TaskSourceToText(TTaskSource source) {
  static constexpr TCodeName kKeys[] = {
      {0, "tsUnknown"},         {1, "tsParticipativaForm"},    {2, "tsSpreadForm"},
      {3, "tsLongShortForm"},   {4, "tsOptionsExecutionForm"}, {5, "tsCSVImportForm"},
      {6, "CashCarry"},         {7, "tsOportunistaForm"},      {8, "tsBloombergForm"},
      {9, "tsInterceptedOrder"}};
  return TextOf(kKeys, source, kLastCodeName);
}

std::string TaskSourceToStr(TTaskSource source) {
  // Handled apart because its reported name differs from that of its enumerator.
  if (source == TTaskSource::atsBasketForm) return "CSVImportForm";
  return CodeToShortName(source, "ats", kLastCodeName);
}

// Returns the name of the code itself, without a translation.
std::string AssetStatusToStr(TTaskAssetStatus status) { return CodeToName(status, kLastCodeName); }

std::string CareStatusToStr(TCareOrderStatus status) {
  // An empty fallback makes a code without a name recognisable, so that tr_ is not put before
  // nothing and looked up as a key.
  const std::string name = CodeToName(status, "");
  return Translated(name.empty() ? "Unknown" : "tr_" + name);
}

// Lists the flags that are set, each followed by a comma: send quantity and end date together give
// [acSendQty,acEndDate,], and none gives [].
std::string AutomaticCheckboxesToStr(uint8_t checkboxes) {
  std::string text = "[";
  if (checkboxes & acSendQty) text += "acSendQty,";
  if (checkboxes & acInterventions) text += "acInterventions,";
  if (checkboxes & acEndDate) text += "acEndDate,";
  if (checkboxes & acWouldQty) text += "acWouldQty,";
  return text + "]";
}

}  // namespace kestro
