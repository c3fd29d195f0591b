/*
 * Turns connection, socket and login codes into text, and handles lists of exchange triples and
 * the version line of data files. The code-to-text functions pass their code to CodeToName along
 * with a fallback text. Lookups by exchange code share FindExchange, and both list texts are built
 * by Join. An empty list means everything to ContainsServerExchangeRec, and through it to
 * AddServerExchanges, but nothing to the other lookups, so a caller must pick the function that
 * fits its list. No state is kept between calls.
 */
#include "net/ClientDataTypesU.h"

#include <algorithm>
#include <cctype>
#include <stdexcept>

#include "core/KestroDateUtils.h"
#include "core/Text.h"

namespace kestro {

// The numbers are those of TCloseReasonType, but a text may differ from its enumerator: 19,
// crFWSocketClosed, reads "SocketClosed". A new reason needs a row here as well as in the enum.
std::string CloseReasonToStr(TCloseReasonType reason) {
  static constexpr TCodeName kNames[] = {{0, "Unknown"},
                                         {1, "BuildSocket"},
                                         {2, "Execute"},
                                         {3, "HandleLumeranConnect"},
                                         {4, "ReconnectPing"},
                                         {5, "ReconnectConnection"},
                                         {6, "ReconnectHistoricTimer"},
                                         {7, "FWSocketDataAvaiable"},
                                         {8, "ProcessNewTrade"},
                                         {9, "ProcessNewDailySignal"},
                                         {10, "ProcessNewAgentTrade"},
                                         {11, "OrderTimeout"},
                                         {12, "ProcessFullTinyBook"},
                                         {13, "ProcessFullOfferBook"},
                                         {14, "ProcessFullPriceBook"},
                                         {15, "ProcessBookOffer"},
                                         {16, "ProcessBookPrice"},
                                         {17, "BufferCorrupted"},
                                         {18, "BufferException"},
                                         {19, "SocketClosed"},
                                         {20, "DisconnectImAlive"}};
  return CodeToName(kNames, reason, "");
}

std::string ConnectionModeToStr(TConnectionMode mode) {
  static constexpr TCodeName kNames[] = {{0, "Default"}, {1, "ForceProduction"}, {2, "ForceStaging"}};
  // Kept in a named variable because CodeToName receives only a pointer to the characters, which
  // must stay valid during the call. Mode 7 would give "Invalid(7)".
  const std::string invalid = "Invalid(" + std::to_string(static_cast<int>(mode)) + ")";
  return CodeToName(kNames, mode, invalid.c_str());
}

std::string ConnectionStateToStr(TConnectionState state) { return CodeToName(state, "ConnectionStateError"); }

std::string SocketStateToStr(platform::SocketState state) {
  // Only these three states have a row; the others read "wsNone".
  static constexpr TCodeName kNames[] = {{3, "wsConnecting"}, {5, "wsConnected"}, {8, "wsClosed"}};
  return CodeToName(kNames, state, "wsNone");
}

std::string ConnectionStatusToStr(TServiceConnectionStatus status) {
  static constexpr TCodeName kNames[] = {{0, "Disconnected"},      {1, "Connecting"},
                                         {2, "Connected"},         {3, "ServiceDisconnected"},
                                         {4, "ServiceConnecting"}, {5, "ServiceConnected"}};
  return CodeToName(kNames, status, "Unknown");
}

// The codes have gaps, so each row carries its number. None (255) has no row and reads "Unknown".
std::string LoginResultToStr(TLoginResultType result) {
  static constexpr TCodeName kNames[] = {{0, "OK"},
                                         {4, "Error"},
                                         {6, "Relogin"},
                                         {7, "MultipleAcc"},
                                         {8, "BlockedPass"},
                                         {9, "InvalidPass"},
                                         {10, "ValidationOK"},
                                         {11, "WrongService"},
                                         {12, "ExpiredPass"},
                                         {14, "WrongPass"},
                                         {16, "ConnError"},
                                         {17, "BlockedVersion"},
                                         {18, "ImproperAuth"},
                                         {19, "InvalidToken"},
                                         {20, "ExpiredToken"},
                                         {22, "2FA"},
                                         {23, "WrongPIN"},
                                         {24, "WrongToken"},
                                         {28, "UnsafeConnection"}};
  return CodeToName(kNames, result, "Unknown");
}

bool NeedsNewLogin(TLoginResultType result) {
  using enum TLoginResultType;
  switch (result) {
    case BlockedPass:
    case InvalidPass:
    case ExpiredPass:
    case WrongPass:
    case ExpiredToken:
    case TwoFactor:
    case WrongPIN:
    case UnsafeConnection:
      return true;
    // InvalidToken and WrongToken end here although ExpiredToken does not; so do OK and None.
    default:
      return false;
  }
}

std::string LoginAnswerToStr(uint8_t answer) {
  static constexpr TCodeName kNames[] = {{0, "Success"}, {4, "Error"}};
  return CodeToName(kNames, answer, "Unknown");
}

// Exchanges

std::string TServerExchangeRec::ToString() const {
  // The exchange is written through ExchangeToStr, as in "B,1,0", while FromString expects its
  // number, as in "66,1,0". This text is therefore not meant to be read back by FromString.
  return ExchangeToStr(nExchange) + "," + std::to_string(nFeedType) + "," + std::to_string(nAssetType);
}

void TServerExchangeRec::FromString(std::string_view text) {
  uint8_t* const fields[] = {&nExchange, &nFeedType, &nAssetType};
  const std::vector<std::string> parts = SplitText(text, ',');
  // Empty text leaves all three fields as they are; without this line its single empty part would
  // go on to the number check below.
  if (parts.size() == 1 && parts[0].empty()) return;
  // Parts after the third are ignored. Fields are stored as they are read, so "5,x" has already
  // set nExchange to 5 when the second part throws.
  for (size_t part = 0; part < std::min(parts.size(), std::size(fields)); ++part) {
    const auto number = TextToInt32(parts[part]);
    if (!number) throw std::invalid_argument("'" + parts[part] + "' is not a valid integer value");
    *fields[part] = static_cast<uint8_t>(*number);
  }
}

namespace {

// Gives the first entry with that code, whatever its feed and asset type, or the end. The iterator
// points into the caller's list and lasts only as long as that list is unchanged.
auto FindExchange(std::span<const TServerExchangeRec> exchanges, uint8_t exchange) {
  return std::ranges::find(exchanges, exchange, &TServerExchangeRec::nExchange);
}

template <class ToText>
std::string Join(std::span<const TServerExchangeRec> exchanges, std::string_view separator, ToText toText) {
  std::string text;
  for (const TServerExchangeRec& exchange : exchanges) {
    // The test looks at the text so far, not at the position, so no separator follows leading
    // pieces that are empty.
    if (!text.empty()) text += separator;
    text += toText(exchange);
  }
  return text;
}

}  // namespace

bool HasServerExchange(std::span<const TServerExchangeRec> exchanges, uint8_t exchange) {
  return FindExchange(exchanges, exchange) != exchanges.end();
}

TServerExchangeRec FindServerExchange(std::span<const TServerExchangeRec> exchanges, uint8_t exchange) {
  const auto found = FindExchange(exchanges, exchange);
  return found != exchanges.end() ? *found : TServerExchangeRec{exchange, 1, 0};
}

bool IsServerExchangeFeedType2(std::span<const TServerExchangeRec> exchanges, uint8_t exchange) {
  const auto found = FindExchange(exchanges, exchange);
  // Only the first entry of the exchange decides: with {66,1,0} before {66,2,0} the answer for 66
  // is false.
  return found != exchanges.end() && found->IsDelayed();
}

bool ContainsServerExchangeRec(std::span<const TServerExchangeRec> exchanges,
                               const TServerExchangeRec& item) {
  // All three fields must match, so {66,1,0} is not found in a list that holds only {66,2,0}.
  return exchanges.empty() || std::ranges::find(exchanges, item) != exchanges.end();
}

bool IntersectsServerExchanges(std::span<const TServerExchangeRec> a, std::span<const TServerExchangeRec> b) {
  return std::ranges::find_first_of(a, b) != a.end();
}

void AddServerExchanges(TServerExchanges& exchanges, std::span<const TServerExchangeRec> added) {
  for (const TServerExchangeRec& exchange : added) {
    // The check sees the list as it grows, so a triple that occurs twice in the added ones enters
    // once.
    if (!ContainsServerExchangeRec(exchanges, exchange)) exchanges.push_back(exchange);
  }
}

std::string ServerExchangeCodesToStr(std::span<const TServerExchangeRec> exchanges) {
  return Join(exchanges, ", ",
              [](const TServerExchangeRec& exchange) { return ExchangeToStr(exchange.nExchange); });
}

std::string ServerExchangesToStr(std::span<const TServerExchangeRec> exchanges) {
  return Join(exchanges, ";", [](const TServerExchangeRec& exchange) { return exchange.ToString(); });
}

// Versions

bool TServerVersion::TryParse(std::string_view a_strLine, TServerVersion& a_svVersion) {
  // Cleared first, so that every return of false below leaves an empty version behind.
  a_svVersion = {};
  // A 0 stands for any digit; every other character must appear exactly as it is.
  constexpr std::string_view kPattern = "//00/00/0000 00:00:00.000";
  std::string_view line = Trim(a_strLine);
  const size_t start = line.find("//");
  // Text before the slashes is skipped, and at least the 25 characters of the pattern must follow
  // from there.
  if (start == line.npos || line.size() - start < kPattern.size()) return false;
  line.remove_prefix(start);

  const std::string_view region = line.substr(kPattern.size());
  // After the time comes either nothing or a comma with at least one character; a lone comma is
  // refused.
  if (!region.empty() && (region[0] != ',' || region.size() == 1)) return false;
  for (size_t index = 0; index < kPattern.size(); ++index) {
    const bool digit = std::isdigit(static_cast<unsigned char>(line[index])) != 0;
    if (kPattern[index] == '0' ? !digit : line[index] != kPattern[index]) return false;
  }
  // Valid only after the loop above: it has proved these positions to be digits, so there is a
  // number to dereference, and four digits at most fit 16 bits.
  const auto number = [&](size_t position, size_t length) {
    return static_cast<uint16_t>(*TextToInt32(line.substr(position, length)));
  };
  // Positions count from the slashes, and the line has the day first: "//05/03/2024 14:07:09.250"
  // passes 2024, 3, 5, 14, 7, 9 and 250.
  const auto version = TryMakeDateTime(number(8, 4), number(5, 2), number(2, 2), number(13, 2), number(16, 2),
                                       number(19, 2), number(22, 3));
  if (!version) return false;
  a_svVersion = {*version, std::string(region.substr(region.empty() ? 0 : 1))};
  return true;
}

}  // namespace kestro
