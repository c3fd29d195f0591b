/*
 * Looks up display names and date patterns in a fixed table by an exact, case-sensitive key and
 * returns the text as a string of its own.
 */
#include "records/DataFormatTexts.h"

#include <algorithm>
#include <utility>

namespace kestro {
namespace {

// The keys are spelled as callers pass them, "Lotes" and "Invertion" included; the level table in
// DataSerieRecords.cpp uses the same spellings. Correcting a key here alone would break its
// look-up, while the text beside it can change freely.
constexpr std::pair<std::string_view, std::string_view> kTexts[] = {
    {"CrossTrade", "Cross Trade"},
    {"Buyer", "Buyer"},
    {"Seller", "Seller"},
    {"Auction", "Auction"},
    {"Surveillance", "Surveillance"},
    {"Expit", "Expit"},
    {"OptionExercise", "Option Exercise"},
    {"OverTheCounter", "Over The Counter"},
    {"DerivativeTerm", "Derivative Term"},
    {"IndexType", "Index"},
    {"BTC", "BTC"},
    {"OnBehalf", "On Behalf"},
    {"RLP", "RLP"},
    {"Trades", "Trade(s)"},
    {"Minutes", "Minute(s)"},
    {"Days", "Day(s)"},
    {"Weeks", "Week(s)"},
    {"Months", "Month(s)"},
    {"Years", "Year(s)"},
    {"Aggression", "Aggression (Balance)"},
    {"Lotes", "Lots (Volume)"},
    {"Variation", "Tick(s) (Price Variation)"},
    {"Invertion", "Tick(s) Invertion"},
    {"Qtd", "Qty (Volume)"},
    {"Renko", "Tick(s) Renko"},
    {"Range", "Tick(s) Range"},
    {"PointFigure", "Tick(s) Point & Figure"},
    {"Kagi", "Tick(s) Kagi"},
    {"PriceAction", "Price Action"},
    {"VarInv", "Tick(s) (Inversion)"},
    {"Second", "Second(s)"},
    {"BookMap", "BookMap"},
    {"None", "None"},
    {"DateFormat", "mm/dd/yyyy"},
    {"DateTimeFormat", "mm/dd/yyyy hh:mm:ss"},
    {"DateTimeFormat2", "mm/dd/yyyy hh:mm:ss.zzz"},
};

}  // namespace

std::string DataFormatText(std::string_view key) {
  // The search compares only the first half of each pair. "Lotes" gives "Lots (Volume)", but
  // "lotes" matches nothing and gives "DUMMY".
  const auto text = std::ranges::find(kTexts, key, &std::pair<std::string_view, std::string_view>::first);
  return std::string(text != std::end(kTexts) ? text->second : "DUMMY");
}

}  // namespace kestro
