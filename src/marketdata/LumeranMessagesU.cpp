#include "marketdata/LumeranMessagesU.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro::lumeran {
namespace {

// Where a message has its whole length, and how it is written.
enum class TLength { None, Byte, BigEndian, LittleEndian };

class TWriter final {
 public:
  TWriter(uint8_t id, TLength length) : m_Frame{kFrameStart, static_cast<char>(id)}, m_Length(length) {
    if (length == TLength::Byte) m_Frame.push_back(0);
    if (length == TLength::BigEndian || length == TLength::LittleEndian) m_Frame.append(2, '\0');
  }
  template <class T>
  TWriter& Put(T value) {
    static_assert(std::is_arithmetic_v<T>);
    m_Frame.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  template <class Count>
  TWriter& Text(std::string_view bytes) {  // behind its length
    m_Overflow |= bytes.size() > std::numeric_limits<Count>::max();
    Put(static_cast<Count>(bytes.size()));
    return Bytes(bytes);
  }
  TWriter& Bytes(std::string_view bytes) {
    m_Frame += bytes;
    return *this;
  }

  std::string Finish(size_t limit = kMaxFrameSize) {
    m_Frame.push_back(kFrameEnd);
    const size_t size = m_Frame.size();
    if (m_Overflow || size > (m_Length == TLength::Byte ? 255 : limit)) {
      LogError("TLumeranClientProcessor: Message " + std::to_string(static_cast<uint8_t>(m_Frame[1])) +
               " is too long | Length=" + std::to_string(size));
      return {};
    }
    const auto low = static_cast<char>(size), high = static_cast<char>(size >> 8);
    if (m_Length == TLength::Byte) m_Frame[2] = low;
    if (m_Length == TLength::BigEndian) m_Frame.replace(2, 2, {high, low});
    if (m_Length == TLength::LittleEndian) m_Frame.replace(2, 2, {low, high});
    return std::move(m_Frame);
  }

 private:
  std::string m_Frame;
  const TLength m_Length;
  bool m_Overflow = false;
};

std::string Capitals(std::string_view ticker) {
  std::string bytes = BytesFromText(ticker);
  std::ranges::transform(bytes, bytes.begin(),
                         [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
  return bytes;
}
TDateTime DateOrNone(TDateTime date) { return date == 0 || IsValidDateValue(date) ? date : kNoQuoteDate; }
uint8_t ExchangeOrBlank(const TAssetIdentifier& asset) { return asset.nBolsa ? asset.nBolsa : uint8_t{' '}; }

}  // namespace

std::string ImAlive(TDateTime value) { return TWriter(0x1F, TLength::None).Put(value).Finish(); }
std::string AckRequest(TDateTime serverTime) { return TWriter(':', TLength::Byte).Put(serverTime).Finish(); }

std::string CloseReason(uint8_t reason, std::string_view text) {
  const std::string bytes = BytesFromText(text);
  return TWriter(';', TLength::BigEndian)
      .Put(reason)
      .Put(static_cast<uint8_t>(bytes.size() >> 8))
      .Put(static_cast<uint8_t>(bytes.size()))
      .Bytes(bytes)
      .Finish();
}

bool TakesToken(TLoginType type) { return type < TLoginType::Apple || type > TLoginType::SSOToken; }

std::string Login(const TLoginMessage& message, const LoginRec& login) {
  constexpr uint8_t kProtocol = 18, kPlatform = 0, kReserved = 255;
  constexpr size_t kMostOfComputer = 254;
  constexpr int32_t kNoWindow = 0;
  const bool named = !login.strLogin.empty() || !login.strTokenSSO.empty();
  TWriter writer('B', named ? TLength::LittleEndian : TLength::BigEndian);
  for (const uint8_t part : message.arVersion) writer.Put(part);
  writer.Text<uint8_t>(BytesFromText(message.strComputer).substr(0, kMostOfComputer))
      .Put(message.nLanguage)
      .Put(kProtocol)
      .Put(static_cast<uint8_t>(message.bHardLogin));
  const auto type = static_cast<uint8_t>(login.bxtLoginType);
  if (login.bxtLoginType == TLoginType::SSOToken) {
    writer.Put(type).Text<uint16_t>(BytesFromText(login.strTokenSSO.Reveal()));
  } else if (!login.strLogin.empty()) {
    writer.Put(type).Text<uint16_t>(BytesFromText(login.strLogin));
    writer.Text<uint16_t>(message.bUseToken ? std::string() : BytesFromText(login.GetPassword().Reveal()));
  }
  writer.Text<uint8_t>(BytesFromText(message.strAdapter))
      .Put(kPlatform)
      .Put(kReserved)
      .Put(kNoWindow)
      .Put(message.nService);
  if (message.bUseToken) writer.Text<uint16_t>(BytesFromText(login.strToken.Reveal()));
  return writer.Finish(std::numeric_limits<uint16_t>::max());
}

// Reference data

std::string TickerList(const TReqTickerMsgRec& request) {
  constexpr size_t kMostBytes = 43, kFixedBytes = 14, kMostExchanges = 7;
  std::vector<std::string> entries = SplitText(request.strBolsa, ',');
  if (request.strBolsa.empty()) entries.clear();
  std::string word = AnsiFromText(request.strWord);
  if (word.size() + entries.size() + kFixedBytes > kMostBytes && entries.size() > kMostExchanges)
    entries.resize(kMostExchanges);
  word.resize(std::min(word.size(), kMostBytes - kFixedBytes - entries.size()));

  std::string exchanges;
  for (const std::string& entry : entries) {
    int code = 0;
    const std::string_view digits = Trim(entry);
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code);
    if (error == std::errc() && end == digits.data() + digits.size() && static_cast<uint8_t>(code) != 0)
      exchanges.push_back(static_cast<char>(code));
  }
  const std::string country = BytesFromText(request.strCountry);
  return TWriter(18, TLength::Byte)
      .Text<uint8_t>(word)
      .Put(uint8_t{1})
      .Put(static_cast<uint8_t>(request.SearchType))
      .Put(static_cast<uint8_t>(request.SecurityType))
      .Put(static_cast<uint8_t>(request.SecuritySubType))
      .Put(uint8_t{0})
      .Put(country.empty() ? '\0' : country.front())
      .Put(static_cast<uint8_t>(request.ResultType))
      .Text<uint8_t>(exchanges)
      .Put(uint8_t{1})
      .Finish();
}

std::string TickerInfo(int64_t requestID, const TAssetIdentifier& asset) {
  return TWriter('T', TLength::Byte)
      .Put(requestID)
      .Put(ExchangeOrBlank(asset))
      .Text<uint8_t>(AnsiFromText(asset.strTicker))
      .Finish();
}

// Subscriptions

std::string Book(TBookRequest request, const TAssetIdentifier& asset) {
  return TWriter(static_cast<uint8_t>(request), TLength::Byte)
      .Put(ExchangeOrBlank(asset))
      .Text<uint8_t>(Capitals(asset.strTicker))
      .Finish();
}

std::string SubscribeTinyBook(int64_t requestID, const TAssetIdentifier& asset) {
  return TWriter('O', TLength::BigEndian)
      .Put(asset.nBolsa)
      .Text<uint16_t>(AnsiFromText(asset.strTicker))
      .Put(requestID)
      .Finish();
}
std::string UnsubscribeTinyBook(const TAssetIdentifier& asset) {
  return TWriter('P', TLength::BigEndian)
      .Put(ExchangeOrBlank(asset))
      .Text<uint16_t>(Capitals(asset.strTicker))
      .Finish();
}

std::string DataSerie(bool subscribe, int64_t requestID, const TDataSerieIdentifier& serie,
                      const TAssetIdentifier& asset) {
  constexpr uint8_t kRealTime = 0;
  return TWriter('M', TLength::BigEndian)
      .Put(static_cast<uint8_t>(subscribe))
      .Put(asset.nBolsa)
      .Text<uint16_t>(AnsiFromText(asset.strTicker))
      .Put(static_cast<uint8_t>(serie.Level))
      .Put(serie.Offset)
      .Put(serie.Factor)
      .Put(kRealTime)
      .Put(requestID)
      .Put(uint8_t{1})
      .Finish();
}

std::string SerieHistory(const DataSerieRequest& request, const TAssetIdentifier& asset) {
  return TWriter('L', TLength::BigEndian)
      .Put(ExchangeOrBlank(asset))
      .Text<uint16_t>(Capitals(asset.strTicker))
      .Put(static_cast<uint8_t>(request.DataSerieID.Level))
      .Put(request.DataSerieID.Offset)
      .Put(request.DataSerieID.Factor)
      .Put(DateOrNone(request.qidBegin.dtDate))
      .Put(request.qidBegin.nQuoteNumber)
      .Put(DateOrNone(request.qidEnd.dtDate))
      .Put(request.qidEnd.nQuoteNumber)
      .Put(int64_t{request.nCandles})
      .Put(static_cast<uint8_t>(request.ThreadID != 0))
      .Finish();
}

std::string SerieChecksum(const DataSerieChecksumRequest& request, const TAssetIdentifier& asset) {
  return TWriter('J', TLength::BigEndian)
      .Put(asset.nBolsa)
      .Text<uint16_t>(BytesFromText(asset.strTicker))
      .Put(DateOrNone(request.dtStart))
      .Put(static_cast<uint8_t>(request.DataSerieID.Level))
      .Put(request.DataSerieID.Offset)
      .Put(request.DataSerieID.Factor)
      .Finish();
}

std::string IVRankHistory(int64_t requestID, const TIVRankRequest& request) {
  return TWriter(0x5C, TLength::BigEndian)
      .Put(requestID)
      .Text<uint16_t>(Capitals(request.AssetID.strTicker))
      .Put(ExchangeOrBlank(request.AssetID))
      .Put(uint8_t{1})
      .Put(uint8_t{0})
      .Put(request.dtStart)
      .Put(request.dtEnd)
      .Finish();
}

std::string IVRank(const TIVRankRequest& request) {
  TWriter writer('[', TLength::BigEndian);
  writer.Put(static_cast<uint8_t>(request.stType))
      .Put(static_cast<uint8_t>(request.bSubscribe))
      .Text<uint16_t>(AnsiFromText(request.AssetID.strTicker))
      .Put(request.AssetID.nBolsa);
  if (request.stType == TIVRankSubscribeType::stMaturity) writer.Put(request.dtMaturity);
  return writer.Finish();
}

std::string Tunnel(bool subscribe, const TAssetIdentifier& asset) {
  return TWriter('d', TLength::BigEndian)
      .Text<uint16_t>(AnsiFromText(asset.strTicker))
      .Put(asset.nBolsa)
      .Put(static_cast<uint8_t>(subscribe))
      .Finish();
}

std::string Adjusts(const TAssetIdentifier& asset, TDateTime start, bool checksumReload) {
  return TWriter('(', TLength::Byte)
      .Text<uint8_t>(BytesFromText(asset.strTicker))
      .Put(ExchangeOrBlank(asset))
      .Put(start)
      .Put(static_cast<uint8_t>(checksumReload))
      .Finish();
}

// Agents

std::string Short(TShortRequest request, uint8_t value) {
  return TWriter(static_cast<uint8_t>(request), TLength::None).Put(value).Finish();
}
std::string SubscribeAgentSummary(uint8_t exchange, TDateTime start, TDateTime end) {
  return TWriter(26, TLength::None).Put(exchange).Put(start).Put(end).Finish();
}
std::string SubscribePlayer(uint8_t exchange, int32_t agent, TDateTime start, TDateTime end) {
  return TWriter(24, TLength::None)
      .Put(exchange)
      .Put(static_cast<uint8_t>(agent >> 8))
      .Put(static_cast<uint8_t>(agent))
      .Put(start)
      .Put(end)
      .Finish();
}
std::string UnsubscribePlayer(uint8_t exchange, int32_t agent) {
  return TWriter(25, TLength::None).Put(exchange).Put(static_cast<uint16_t>(agent)).Finish();
}
std::string VintrelRanking(bool subscribe, const TAssetIdentifier& asset) {
  TWriter writer(subscribe ? 'a' : 'b', TLength::BigEndian);
  if (subscribe) writer.Put(uint8_t{0});
  return writer.Put(asset.nBolsa).Text<uint16_t>(BytesFromText(asset.strTicker)).Finish();
}

// Lists

std::string IndexComposition(std::string_view index) {
  return TWriter('"', TLength::Byte).Put('B').Bytes(BytesFromText(index)).Finish();
}
std::string AssetRanking(bool subscribe, uint8_t exchange, int32_t ranking) {
  return TWriter(subscribe ? '%' : '&', TLength::None)
      .Put(exchange)
      .Put(static_cast<uint8_t>(ranking >> 8))
      .Put(static_cast<uint8_t>(ranking))
      .Finish();
}
std::string SecurityList(int32_t requestID, const kestro::SecurityList& list) {
  constexpr int32_t kReserved = 4;
  return TWriter('S', TLength::BigEndian)
      .Put(requestID)
      .Put(static_cast<uint16_t>(list.slType))
      .Put(list.nBolsa)
      .Text<uint16_t>(AnsiFromText(list.strTicker))
      .Put(kReserved)
      .Put(static_cast<uint8_t>(list.ntType))
      .Finish();
}
std::string ExchangeRankingTypes() { return TWriter('^', TLength::LittleEndian).Finish(); }
std::string ExchangeRanking(bool subscribe, uint16_t ranking) {
  return TWriter(subscribe ? '_' : '`', TLength::LittleEndian).Put(ranking).Finish();
}

// Moments

std::string ReplayDays(const TAssetIdentifier& asset, TDateTime date, TDaysRequestInterval interval) {
  return TWriter('N', TLength::BigEndian)
      .Put(asset.nBolsa)
      .Text<uint16_t>(BytesFromText(asset.strTicker))
      .Put(date)
      .Put(static_cast<uint8_t>(interval))
      .Finish();
}
std::string MomentPrice(const TReqAssetPrice& request) {
  return TWriter('X', TLength::BigEndian)
      .Text<uint16_t>(BytesFromText(request.strTicker))
      .Put(request.nBolsa)
      .Put(request.dtDate)
      .Finish();
}

}  // namespace kestro::lumeran
