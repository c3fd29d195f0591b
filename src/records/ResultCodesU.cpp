/*
 * Gives a result code its symbolic name for logs. A table pairs each known code with its own
 * spelling, and the lookup takes a 64-bit number, so that plain results and widened ones go
 * through the same function.
 */
#include "records/ResultCodesU.h"

#include "records/CodeTable.h"

namespace kestro {
namespace {

// The code is spelled once and used both as value and as text, so the two can't drift apart. A new
// result code needs a row below to be shown by name.
#define ROW(code) \
  { code, #code }
constexpr TCodeName kNames[] = {ROW(BX_OK),
                                ROW(BX_INTERNAL_ERROR),
                                ROW(BX_NOT_INITIALIZED),
                                ROW(BX_INVALID_ARGS),
                                ROW(BX_WAITING_SERVER),
                                ROW(BX_NO_LOGIN),
                                ROW(BX_PASSWORD_HASH_SHA1),
                                ROW(BX_PASSWORD_HASH_MD5),
                                ROW(BX_OUT_OF_RANGE),
                                ROW(BX_MARKET_ONLY),
                                ROW(BX_NO_POSITION),
                                ROW(BX_NOT_FOUND),
                                ROW(BX_VERSION_NOT_SUPPORTED),
                                ROW(BX_OCO_NO_RULES),
                                ROW(BX_EXCHANGE_UNKNOWN),
                                ROW(BX_NO_OCO_DEFINED),
                                ROW(BX_INVALID_SERIE),
                                ROW(BX_NOT_HARD_LOGOUT),
                                ROW(BX_SERIE_NO_HISTORY),
                                ROW(BX_ASSET_NO_DATA),
                                ROW(BX_SERIE_NO_DATA),
                                ROW(BX_HAS_STRATEGY_RUNNING),
                                ROW(BX_SERIE_NO_MORE_HISTORY),
                                ROW(BX_SERIE_MAX_COUNT),
                                ROW(BX_DUPLICATE_RESOURCE),
                                ROW(BX_NO_PASSWORD),
                                ROW(BX_NO_USER),
                                ROW(BX_FILE_ALREADY_EXISTS),
                                ROW(BX_INVALID_TICKER),
                                ROW(BX_NOT_MASTER_ACCOUNT)};
#undef ROW

}  // namespace

std::string GetResultCodeName(int64_t code) {
  // Only numbers that survive the trip to 32 bits are looked up. 4294967297 would narrow to 1 and
  // pass for another code; as 1 differs from it, it is written out in full instead.
  const auto result = static_cast<int32_t>(code);
  return result == code ? CodeToName(kNames, result) : std::to_string(code);
}

}  // namespace kestro
