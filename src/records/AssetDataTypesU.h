#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "records/CodeTable.h"
#include "records/ItemTime.h"

// The identity of an asset: what every subscription, series, book, order and position names it by.
namespace kestro {

inline constexpr uint8_t kNoFeed = 255;

// Exchanges by what is traded there, one character a code.
inline constexpr std::string_view kCryptoExchanges = "\x0C\x0D\x0E\x10!$&'+-13456789;=JKLQSTUZ[\xFF";
inline constexpr std::string_view kForexExchanges = "OR\\`bdefhi";

struct TAssetIdentifier {
  std::string strTicker;  // as given: neither case nor blanks are changed
  uint8_t nBolsa = 0;     // exchange: as a rule the code of one printable character; 0 is none
  uint8_t ftFeed = 0;     // 0 is the ordinary feed

  static TAssetIdentifier Empty() { return {"", ' ', 0}; }  // not the same as a fresh record
  void SetEmpty() { *this = Empty(); }

  bool operator==(const TAssetIdentifier&) const = default;
  uint32_t GetHashCode() const;

  // The key text "PETR4_B_0", by which files, settings and logs name the asset. The ticker alone when there
  // is no exchange or no feed. Not every identifier comes back from its key: keep the identifier where you
  // can.
  std::string ToString() const;
  std::string ToTickerAndExchange() const;  // "PETR4 B"

  bool IsCryptoExchange() const;
  bool IsCrypto() const { return IsCryptoExchange(); }
  bool IsCryptoOrForex() const;
  char GetOptionType() const;  // 'C' call, 'V' put, 'I' no option
  uint8_t GetBrokerageExchange() const;
};

TAssetIdentifier DefaultAssetIdentifier();  // IBOV on "B"

inline std::string AssetIdentifierToString(const TAssetIdentifier& asset) { return asset.ToString(); }
// Reads a key text. A text without "_" gives the default identifier, whatever it says, and no text the empty
// one.
TAssetIdentifier StrToAssetIdentifier(std::string_view text);
// Splits a key text at its last two underscores. Without any, the whole text is the ticker.
TAssetIdentifier ParseAssetIdentifierKey(std::string_view text);
// The key text with every character replaced that could name another file or folder.
std::string AssetIdentifierToFileName(const TAssetIdentifier& asset);

// "B" for 66; a decimal number for codes that are no plain character; nothing for 0.
std::string ExchangeToStr(uint8_t exchange);
uint8_t StrToExchange(std::string_view text);  // 48, the character "0", when it names no exchange
uint8_t BrokerageExchangeCode(uint8_t exchange);
char OptionTypeToLetter(uint8_t kind);

// Orders by ticker in UTF-16 units, then by exchange and feed: 0 only for equal identifiers.
int CompareAssetIdentifiers(const TAssetIdentifier& a, const TAssetIdentifier& b);
struct TAssetIdentifierComparer {
  bool operator()(const TAssetIdentifier& a, const TAssetIdentifier& b) const {
    return CompareAssetIdentifiers(a, b) < 0;
  }
};

struct TAssetIDList : std::vector<TAssetIdentifier> {
  using vector::vector;

  int IndexOf(const TAssetIdentifier& asset, int startIndex = 0) const;  // -1 when absent
  // For a list kept in the order of TAssetIdentifierComparer: whether it holds the asset; the position is
  // where it stands or belongs.
  bool BinarySearch(const TAssetIdentifier& asset, size_t& position) const;
  void Insert(size_t position, TAssetIdentifier asset) { insert(begin() + position, std::move(asset)); }
  void Delete(size_t position) { erase(begin() + position); }
};

struct TAssetHedgeIdentifier {
  TAssetIdentifier AssetID;
  int32_t nHedgeID = 0;

  static TAssetHedgeIdentifier FromAssetID(const TAssetIdentifier& asset) { return {asset, 0}; }
  bool operator==(const TAssetHedgeIdentifier&) const = default;
};

// An asset on one day.
struct TAssetDate {
  TAssetIdentifier AssetID;
  TItemTime dtDate;

  bool operator==(const TAssetDate&) const = default;
};

struct TAssetIDWeight {
  TAssetIdentifier AssetID;
  double dWeight = 0;
};

struct ReplayList {
  bool bDefault = false;
  std::vector<TAssetIdentifier> lstList;
};

enum class TDataStatus : uint8_t { dsUnloaded, dsLocal, dsRequestServer, dsFromServer };

KESTRO_CODES(TTipoAtivo, Ativo, Opcao, Indice, Fracionario, SerieHistorica, AtivoBMF, Economic,
             InternationalIndex, International, FII, ETF, TradeableUnknown, Futuros, BDR, ETFIndex,
             Unknown = 255);
inline std::string AssetTypeToString(TTipoAtivo kind) { return CodeToName(kind); }

}  // namespace kestro

template <>
struct std::hash<kestro::TAssetIdentifier> {
  size_t operator()(const kestro::TAssetIdentifier& asset) const { return asset.GetHashCode(); }
};
template <>
struct std::hash<kestro::TAssetHedgeIdentifier> {
  size_t operator()(const kestro::TAssetHedgeIdentifier& key) const;
};
template <>
struct std::hash<kestro::TAssetDate> {
  size_t operator()(const kestro::TAssetDate& key) const;
};
