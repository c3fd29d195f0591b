/*
 * Declares free functions that build a market-data client's outgoing frames, with no object behind
 * them: the caller passes the asset, dates and ids and gets back a string that owns its bytes.
 * Where requests share a shape, an enumeration picks one, as in Book and Short. Elsewhere a
 * subscribe flag does, or a pair of functions whose arguments differ. An empty result means there
 * is nothing to send, so callers have to test for it.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"
#include "records/DataSerieRecords.h"
#include "records/LoginRecords.h"
#include "records/MarketDataRecords.h"
#include "records/MarketRequestRecords.h"
#include "records/ReplayRecords.h"

// What a market-data client sends: whole frames. A text that is too long for its message gives none, an empty
// string.
namespace kestro::lumeran {

std::string ImAlive(TDateTime value);
std::string AckRequest(TDateTime serverTime);
std::string CloseReason(uint8_t reason, std::string_view text);

struct TLoginMessage {
  std::array<uint8_t, 4> arVersion{};
  std::string strComputer, strAdapter;
  uint8_t nLanguage = 0;
  bool bHardLogin = false;
  bool bUseToken = false;
  uint8_t nService = 0;
};
bool TakesToken(TLoginType type);  // some kinds of login have secrets of their own
std::string Login(const TLoginMessage& message, const LoginRec& login);  // of any size

std::string TickerList(const TReqTickerMsgRec& request);
std::string TickerInfo(int64_t requestID, const TAssetIdentifier& asset);

// The values are character codes, so Subscribe is 48 and not 0; a cast from a plain 0 or 1 gives
// none of these.
enum class TBookRequest : uint8_t {
  Subscribe = '0',
  Unsubscribe = '1',
  SubscribeMini = '4',
  UnsubscribeMini = '5'
};
std::string Book(TBookRequest request, const TAssetIdentifier& asset);
std::string SubscribeTinyBook(int64_t requestID, const TAssetIdentifier& asset);
std::string UnsubscribeTinyBook(const TAssetIdentifier& asset);

// The asset is named as the server knows it, whatever the series says.
std::string DataSerie(bool subscribe, int64_t requestID, const TDataSerieIdentifier& serie,
                      const TAssetIdentifier& asset);
std::string SerieHistory(const DataSerieRequest& request, const TAssetIdentifier& asset);
std::string SerieChecksum(const DataSerieChecksumRequest& request, const TAssetIdentifier& asset);
std::string IVRank(const TIVRankRequest& request);
std::string IVRankHistory(int64_t requestID, const TIVRankRequest& request);
std::string Tunnel(bool subscribe, const TAssetIdentifier& asset);
std::string Adjusts(const TAssetIdentifier& asset, TDateTime start, bool checksumReload);

// Requests that name no more than an exchange, or nothing.
enum class TShortRequest : uint8_t {
  // The one plain number here; the others are character codes, such as 33 for IndexList.
  UnsubscribeAgentSummary = 27,
  IndexList = '!',
  AssetRankingsB3 = '$',
  AssetRankings = 'Y',
  SubscribeVintrelRanking = '@',
  UnsubscribeVintrelRanking = 'A',
};
// The value has no default, so a request that names nothing still has to be given one.
std::string Short(TShortRequest request, uint8_t value);
std::string SubscribeAgentSummary(uint8_t exchange, TDateTime start, TDateTime end);
std::string SubscribePlayer(uint8_t exchange, int32_t agent, TDateTime start, TDateTime end);
// Takes no dates, so it can't tell apart two subscriptions that differ only in their period.
std::string UnsubscribePlayer(uint8_t exchange, int32_t agent);
std::string VintrelRanking(bool subscribe, const TAssetIdentifier& asset);

std::string IndexComposition(std::string_view index);
std::string AssetRanking(bool subscribe, uint8_t exchange, int32_t ranking);
// The type is qualified because, once this function is declared, the plain name means the function
// inside this namespace.
std::string SecurityList(int32_t requestID, const kestro::SecurityList& list);
std::string ExchangeRankingTypes();
std::string ExchangeRanking(bool subscribe, uint16_t ranking);

std::string ReplayDays(const TAssetIdentifier& asset, TDateTime date, TDaysRequestInterval interval);
std::string MomentPrice(const TReqAssetPrice& request);

}  // namespace kestro::lumeran
