/*
 * Recognises test tickers by an exact, case-sensitive search of a fixed table, then reads the
 * exchange code off the spelling of the ticker.
 */
#include "records/TestTickersU.h"

#include <algorithm>
#include <iterator>

namespace kestro {
namespace {

constexpr std::string_view kTestTickers[] = {
    "TF473",  "TF483",  "TF493",  "TF503",  "TF513",  "TF523",  "TF533",  "TF543",  "TF553",  "TF563",
    "TF573",  "TF583",  "TF593",  "TF603",  "TF623",  "TT013",  "TT023",  "TT033",  "TT043",  "TF0Z99",
    "TF1Z99", "TF2Z99", "TF3Z99", "TF4Z99", "TF5Z99", "TF6Z99", "TF7Z99", "TF8Z99", "TF9Z99", "TF515",
    "TF525",  "TF535",  "TF545",  "TF575",  "TF585",  "TF595",  "TF475",  "TF485",  "TF495",  "TF505",
    "TF605",  "TF625",  "TF555",  "TF565",  "TF0Z97", "TF1Z97", "TF2Z97", "TF3Z97", "TF4Z97", "TF5Z97",
    "TF6Z97", "TF7Z97", "TF8Z97", "TF9Z97", "TF644",  "TF643",  "TF645",  "TF655",  "TF665",  "TF675",
    "TF685",  "TF0Z98", "TF1Z98", "TF2Z98", "TF3Z98"};
// Adding or dropping an entry stops the build until this count is changed with it.
static_assert(std::size(kTestTickers) == 65);

}  // namespace

std::optional<uint8_t> GetTestTickerExchange(std::string_view strTicker) {
  // The table is searched before the letter is looked at, or real tickers with a Z would pass as
  // test futures. TF0Z99 gives 'F', TF473 gives 'B'.
  if (std::ranges::find(kTestTickers, strTicker) == std::end(kTestTickers)) return std::nullopt;
  return strTicker.find('Z') != strTicker.npos ? 'F' : 'B';  // futures have a month in their names
}

}  // namespace kestro
