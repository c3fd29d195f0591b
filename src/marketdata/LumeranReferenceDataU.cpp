// Ticker information and searches on a market-data connection.
#include <algorithm>
#include <cmath>
#include <utility>

#include "api/ConnectorSenderU.h"
#include "assets/ITickerInfoManager.h"
#include "calc/IDataManager.h"
#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/Text.h"
#include "datafeed/ITickerInfoRepoManager.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/IRequestLine.h"
#include "marketdata/LumeranClientProcessorU.h"
#include "marketdata/LumeranManagerU.h"
#include "marketdata/LumeranMessagesU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

// The fields of ticker information. Each travels behind its tag, and texts alone without the length in front.
using TInfo = TNewTickerInfo;
using TRead = void (*)(TProtocolFieldDecoder& decoder, TInfo& info);

template <auto Field>
using TFieldType = std::remove_cvref_t<decltype(std::declval<TInfo>().*Field)>;

template <auto Field>
void Byte(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = static_cast<TFieldType<Field>>(decoder.GetByteFromBuffer());
}
template <auto Field>
void Int(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = static_cast<TFieldType<Field>>(decoder.GetIntegerFromBuffer());
}
template <auto Field>
void Int64(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = decoder.GetInt64FromBuffer();
}
template <auto Field>
void Double(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = decoder.GetDoubleFromBuffer();
}
template <auto Field>
void Date(TProtocolFieldDecoder& decoder, TInfo& info) {
  int64_t number = 0;
  info.*Field = decoder.GetDateFromBuffer(0, number);
}
template <auto Field>
void Text(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = decoder.GetStringFromBufferUTF8();
}
// With the decimals of the prices, and at least so many.
template <auto Field, int32_t Least = 0>
void Float(TProtocolFieldDecoder& decoder, TInfo& info) {
  info.*Field = decoder.GetFloatFromBuffer(std::max(info.nTickSizeDenominator, Least));
}

struct TTag {
  uint16_t nTag;
  TRead Read;
  bool bText = false;
};
constexpr TTag kTags[] = {
    {2, Date<&TInfo::dtChange>},
    {6, Text<&TInfo::strAsset>, true},
    {9, Int<&TInfo::nLote>},
    {10, Int<&TInfo::nMinTradeVolume>},
    {11, Byte<&TInfo::nTickSizeDenominator>},
    {12, Float<&TInfo::sMinPriceIncrement, 4>},
    {13, Int64<&TInfo::nMinOrderQtd>},
    {14, Int64<&TInfo::nMaxOrderQtd>},
    {15, Byte<&TInfo::pcPriceCurrency>},
    {16, Byte<&TInfo::pcSettlCurrency>},
    {17, Byte<&TInfo::stSecurityType>},
    {18, Text<&TInfo::strDescription>, true},
    {19, Text<&TInfo::strNiceName>, true},
    {20, Float<&TInfo::sContractMultiplier, 4>},
    {21, Text<&TInfo::strCFICode>, true},
    {22, Date<&TInfo::dtIssueDate>},
    {23, Text<&TInfo::strGroup>, true},
    {27, Byte<&TInfo::ssSecuritySubType>},
    {28, Date<&TInfo::dtMaturity>},
    {29, Date<&TInfo::dtValidity>},
    {30, Float<&TInfo::sStrikePrice>},
    {31, Byte<&TInfo::pcStrikeCurrency>},
    {33, Byte<&TInfo::bBuyOption>},
    {34, Text<&TInfo::strSetor>, true},
    {35, Text<&TInfo::strSubSetor>, true},
    {36, Text<&TInfo::strSegmento>, true},
    {44, Byte<&TInfo::AfterType>},
    {45, Int<&TInfo::nTimeZone>},
    {46, Float<&TInfo::dPriceBookInc, 4>},
    {47, Float<&TInfo::dMinOrderIncrement, 4>},
    {48, Int<&TInfo::nQtdDigits>},
    {49, Double<&TInfo::dQtdIncrement>},
    {50, Int<&TInfo::nDisplayPriceDigits>},
    {51, Byte<&TInfo::ptPriceType>},
    {52, Text<&TInfo::strCurrentContract>, true},
    {53, Text<&TInfo::strISINCode>, true},
    {54, Int<&TInfo::nQtdDigitsSuperDOM>},
    {55, Int64<&TInfo::nQtdDefault>},
    {56, Byte<&TInfo::spdtOrvessaPriceDisplay>},
    {57, Byte<&TInfo::esExerciseStyle>},
    {58, Float<&TInfo::dMinNotional, 4>},
    {59, Text<&TInfo::strCurrency>, true},
    {60, Text<&TInfo::strAlgoHash>, true},
    {61, Text<&TInfo::strProofType>, true},
    {62, Text<&TInfo::strBaseAsset>, true},
    {63, Double<&TInfo::dIPOPrice>},
    {64, Date<&TInfo::dtFirstTradingDay>},
    {66, Byte<&TInfo::ctCryptoType>},
    {67, Byte<&TInfo::cstCryptoSubType>},
    {68, Int<&TInfo::nDisplayQtyDigits>},
    {69, Int<&TInfo::nLeverage>},
    {71, Text<&TInfo::strMarginAsset>, true},
    {75, Byte<&TInfo::bDailyOnly>},
    {81, Byte<&TInfo::ntBrevantiType>},
    {82, Date<&TInfo::dtFirstTrade>},
    {83, Date<&TInfo::dtFirstDaily>},
    {88, Byte<&TInfo::tFundType>},
    {90, Float<&TInfo::sContractMultiplier, 8>},
};
constexpr uint16_t kStatus = 1, kUnderlyings = 26, kFirstReported = 111;
constexpr uint8_t kStatusInvalid = 1;
constexpr int32_t kUntold = -1;  // in place of defaults that orders would go by

struct TUnderlyings {
  uint16_t nTotal = 0;  // over all parts of the answer
};
TUnderlyings ReadUnderlyings(TProtocolFieldDecoder& decoder, TInfo& info) {
  const uint16_t total = decoder.GetSimpleWordFromBuffer();
  const uint16_t count = decoder.GetSimpleWordFromBuffer();
  for (uint16_t i = 0; i < count && !decoder.Failed(); ++i) {
    InfoUnderlying underlying{decoder.GetStringFromBufferUTF8()};
    underlying.sPercent = decoder.GetFloatFromBuffer(std::max(info.nTickSizeDenominator, 4));
    if (!decoder.Failed()) info.arInfoUnderlying.push_back(std::move(underlying));
  }
  return {total};
}

constexpr std::string_view kWhere = "TLumeranClientProcessor.ProcessNewInfoTickerDynamic";

// What is worth a line about the futures that everybody trades.
void LogContract(uint16_t tag, const TInfo& info) {
  constexpr uint16_t kValidity = 29, kCurrentContract = 52;
  const std::string& ticker = info.AssetID.strTicker;
  const auto isOneOf = [](std::string_view text, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, text) != names.end();
  };
  if (tag == kValidity && isOneOf(std::string_view(ticker).substr(0, 3), {"WDO", "DOL", "WIN", "IND"}))
    LogKestro(std::string(kWhere) + " : Ticker=" + ticker + " Validity=" + DateTimeToStr(info.dtValidity));
  if (tag == kCurrentContract && info.strCurrentContract.empty() &&
      isOneOf(ticker, {"DOLFUT", "WDOFUT", "INDFUT", "WINFUT", "DOLPRO"}))
    LogError(std::string(kWhere) + " : CurrentContract vazio");
}

}  // namespace

// Ticker information

void TLumeranClientProcessor::RequestNewInfoTickerDynamic(const TAssetIdentifier& AssetID) {
  m_ssrInfoTicker->Send(AssetID, AssetID);
}

TSendAnswer TLumeranClientProcessor::OnSendInfoTickerRequest(int64_t requestID,
                                                             const TAssetIdentifier& AssetID) {
  const TAssetIdentifier serverID = ToServerAsset(AssetID);
  if (!CanSendMessage() || IsNameless(AssetID, serverID)) return TSendAnswer::NotSent;
  Log("TLumeranClientProcessor.OnSendInfoTickerRequest: AssetID=" + AssetID.ToString() +
      " RequestID=" + std::to_string(requestID));
  const std::string frame = lumeran::TickerInfo(requestID, serverID);
  if (frame.empty()) return TSendAnswer::Cancel;
  if (!SendWhole(frame)) return TSendAnswer::NotSent;
  m_dctPendingRequests.insert_or_assign(requestID, std::nullopt);
  if (TTickerRegister* const asset = FindRegister(serverID)) asset->m_bRequested = true;
  return TSendAnswer::Sent;
}

void TLumeranClientProcessor::ProcessNewInfoTickerDynamic(TProtocolFieldDecoder& decoder) {
  constexpr int64_t kUnasked = -1;
  const size_t packetSize = MarketDataHeaderSize(90) + static_cast<size_t>(decoder.RemainingSize()) + 1;
  const int64_t requestID = decoder.GetInt64FromBuffer();
  const bool complete = decoder.GetByteFromBuffer();
  const std::string ticker = decoder.GetStringFromBufferUTF8();
  const uint8_t exchange = decoder.GetByteFromBuffer();
  const uint16_t tagCount = decoder.GetSimpleWordFromBuffer();
  const auto pending = m_dctPendingRequests.find(requestID);
  if (decoder.Failed() || (requestID != kUnasked && pending == m_dctPendingRequests.end())) return;

  TLumeranManager* const lumeran = g_LumeranManager;
  TInfoHolderRec holder{.Info{.sMinPriceIncrement = kUntold, .dMinOrderIncrement = 0, .nQtdDigits = kUntold}};
  if (pending != m_dctPendingRequests.end() && pending->second)
    holder = *std::exchange(pending->second, std::nullopt);
  TNewTickerInfo& info = holder.Info;
  info.bFromServer = true;
  info.bHistoric = false;
  const TAssetIdentifier serverID{ticker, exchange, 0};
  info.AssetID = FromServerAsset(serverID);

  size_t tagsRead = 0;
  std::string tags;  // for the report of an answer with too few
  const auto readTag = [&] {
    const uint16_t tag = decoder.GetSimpleWordFromBuffer();
    const auto known = std::ranges::find(kTags, tag, &TTag::nTag);
    const bool isText = known != std::end(kTags) && known->bText;
    const uint16_t length = isText ? 0 : decoder.GetSimpleWordFromBuffer();
    tags += std::to_string(tag) + ", ";
    ++tagsRead;
    if (known != std::end(kTags)) {
      known->Read(decoder, info);
      LogContract(tag, info);
    } else if (tag == kStatus) {
      holder.nAction = decoder.GetByteFromBuffer();
      if (holder.nAction == kStatusInvalid) return false;
      if (lumeran) lumeran->SetValidAsset(info.AssetID, &m_Client);
      info.bImport = false;
    } else if (tag == kUnderlyings) {
      const TUnderlyings underlyings = ReadUnderlyings(decoder, info);
      if (complete && underlyings.nTotal != info.arInfoUnderlying.size()) {
        TExceptionObject::SilentException(
            this,
            Format("%s: CurrentSize = %d Expected Size = %d AssetID=%s", kWhere, info.arInfoUnderlying.size(),
                   underlyings.nTotal, info.AssetID.ToString()),
            TExceptionReportKind::rkInformation);
      }
    } else {
      decoder.NextN(length);
      if (tag >= kFirstReported)
        TExceptionObject::SilentException(this, std::string(kWhere) + " Unknown tag = " + std::to_string(tag),
                                          TExceptionReportKind::rkInformation);
    }
    return !decoder.Failed();
  };
  try {
    for (uint16_t i = 0; i < tagCount && readTag(); ++i) {
    }
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(
        this, std::string(kWhere) + " Info = " + info.ToString() + " Error = " + error.what());
  }
  if (!complete) {
    if (pending != m_dctPendingRequests.end()) pending->second = std::move(holder);
    return;
  }
  IConnectorSender* const host = g_ConnectorSender;
  if (host && holder.nAction == kStatusInvalid) host->AddInvalidTicker({info.AssetID, true});
  CompleteInfo(holder, tagsRead, tags, packetSize);
  if (lumeran) lumeran->AddTickerInfo(info);
  if (IDataManager* const dataManager = g_DataManager) dataManager->AddTickerInfoListSafe({holder});
  if (IDataLoader* const loader = g_DataLoader) {
    loader->GetTickerInfoManager()->AddTickerInfoList({std::move(holder)});
  } else {
    LogError("TLumeranClientProcessor.MergeNewInfo : g_DataLoader=nil");
  }
  m_dctPendingRequests.erase(requestID);
  m_ssrInfoTicker->Done(requestID);
  const TTickerRegister* const asset = FindRegister(serverID);
  if (asset && asset->m_bRefused && !IsRefused(info.AssetID)) Subscribe(asset->OpenWishes());
}

// Puts right what the server left out or got wrong.
void TLumeranClientProcessor::CompleteInfo(TInfoHolderRec& holder, size_t tagCount, const std::string& tags,
                                           size_t packetSize) {
  constexpr double kLeastIncrement = 0.01;
  constexpr int32_t kMostDigits = 16, kUsualDigits = 2;
  constexpr size_t kUsualTags = 30;
  TNewTickerInfo& info = holder.Info;
  const auto report = [&](const std::string& text) {
    TExceptionObject::SilentException(this, std::string(kWhere) + text, TExceptionReportKind::rkInformation);
  };
  const uint8_t exchange = info.AssetID.nBolsa;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // Coins can have a step of their own for orders. Otherwise it is that of prices; 0 when neither was told.
  if (!(info.dMinOrderIncrement > 0) || (exchanges && !exchanges->IsRerize(exchange)))
    info.dMinOrderIncrement = std::max(info.sMinPriceIncrement, 0.0);
  if (info.sMinPriceIncrement == kUntold) info.sMinPriceIncrement = kLeastIncrement;
  // Without digits the least quantity would be a whole coin, and less could not be closed.
  if (info.nQtdDigits == kUntold) {
    const double step = info.dQtdIncrement > 0 ? info.dQtdIncrement : 1e-8;
    info.nQtdDigits = std::max(static_cast<int32_t>(Round(-std::log10(step))), 0);
  }
  if (info.dPriceBookInc == 0) {
    info.dPriceBookInc = info.sMinPriceIncrement == 0 ? kLeastIncrement : info.sMinPriceIncrement;
    report(" dPriceBookInc error = " + info.ToString());
  }
  if (exchanges && !exchanges->IsThisExchange(exchange, TExchangeGroup::HasNewInfoData)) {
    if (exchange != 'N') info.dPriceBookInc = info.sMinPriceIncrement;
    info.nQtdDefault = info.nLote;
    info.nQtdDigits = 0;
    info.dQtdIncrement = 1;
    info.nDisplayPriceDigits = kUsualDigits;
    info.nQtdDigitsSuperDOM = 0;
    info.dMinNotional = 0;
  }
  const bool isUsualExchange = exchange == 'F' || exchange == 'B';
  if (tagCount < kUsualTags && holder.nAction != kStatusInvalid && isUsualExchange) {
    report(Format(" - Values not received error = %s Size: %d Count Tags %d Lista tags: %s", info.ToString(),
                  packetSize, tagCount, tags));
  }
  if (std::abs(info.nTickSizeDenominator) > kMostDigits) {
    report(" nTickSizeDenominator error = " + info.ToString());
    info.nTickSizeDenominator = kUsualDigits;
  }
}

// Searches

void TLumeranClientProcessor::RequestTickerList(const TReqTickerMsgRec& Request) {
  m_LastRquestTickerList = Request;
  m_strLastSearchWord = Request.strWord;
  if (!CanSendMessage()) return;
  SendMessageToServer(lumeran::TickerList(Request));
  m_bSearching = true;
  m_nRequestTickerList = HighResNowNs();
  Log("TLumeranClientProcessor.RequestTickerList: Word=\"" + Request.strWord +
      "\" SearchType=" + TickerSearchTypeToString(Request.SearchType) +
      " SecurityType=" + MarketTypeToString(Request.SecurityType) + " SecuritySubType=" +
      SecuritySubTypeToString(Request.SecuritySubType) + " Exchanges=" + Request.strBolsa + " Country=\"" +
      Request.strCountry + "\" ResultType=" + SearchResultTypeToString(Request.ResultType));
}

void TLumeranClientProcessor::ProcessTickerListSignal(TProtocolFieldDecoder& decoder) {
  constexpr size_t kMostTickers = 100'000;
  if (!m_bSearching) return;
  const bool last = decoder.GetByteFromBuffer();
  const std::string_view packed = decoder.GetBytes(static_cast<size_t>(decoder.RemainingSize()));
  if (!packed.empty() && m_lstTickerList.size() < kMostTickers) {
    const std::optional<std::string> data = Inflate(packed, kMostUnpacked);
    if (!data) {
      m_lstTickerList.clear();
      throw std::runtime_error("TLumeranClientProcessor.ProcessTickerListSignal: BufSize=0 LastPacket=" +
                               BoolToText(last));
    }
    // Each item has its length in front, which may count more than the fields known here.
    for (TProtocolFieldDecoder item(*data); item.RemainingSize() > 1;) {
      const int32_t length = item.GetByteFromBuffer();
      const int32_t next = item.RemainingSize() - length;  // what remains from there on
      TAssetIdentifier asset{.nBolsa = item.GetByteFromBuffer()};
      asset.strTicker = TextFromAnsi(item.GetBytes(item.GetByteFromBuffer()));
      TickerListItem found{.AssetID = FromServerAsset(asset)};
      found.strName = TextFromAnsi(item.GetBytes(item.GetByteFromBuffer()));
      found.dClose = item.GetDoubleFromBuffer();
      found.dVariation = item.GetDoubleFromBuffer();
      found.csContract = static_cast<TContractStatus>(item.GetByteFromBuffer());
      if (item.Failed()) break;
      m_lstTickerList.push_back(std::move(found));
      if (item.RemainingSize() > next) item.NextN(static_cast<uint16_t>(item.RemainingSize() - next));
    }
  }
  if (!last) return;
  LogServerDownload("TLumeranClientProcessor.ProcessTickerListSignal : Word=\"" + m_strLastSearchWord +
                        "\" Results=" + std::to_string(m_lstTickerList.size()),
                    HighResNowNs() - m_nRequestTickerList);
  if (ITickerInfoRepoManager* const repo = g_TickerInfoRepo) repo->ServerTickerList(m_lstTickerList);
  m_lstTickerList.clear();
  m_strLastSearchWord.clear();
  m_bSearching = false;
}

}  // namespace kestro
