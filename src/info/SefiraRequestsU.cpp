#include <cstdlib>

#include "core/Text.h"
#include "core/TranslatorU.h"
#include "info/SefiraDataTypesU.h"
#include "logging/LogU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {
namespace {

using enum TSefiraRequestType;

constexpr uint8_t kSefiraMessage = 25;
constexpr uint8_t kCryptoCalendarMessage = 31;

// Two letters for each country.
std::string CountryCodes(const std::vector<std::string>& countries) {
  std::string codes;
  for (const std::string& country : countries) {
    std::string code = BytesFromText(country);
    code.resize(2, ' ');
    codes += code;
  }
  if (!codes.empty()) return codes;
  LogError(
      "TSefiraProtocolDecoder.BuildRequestCalendarEventsMsg Country list empty sending dummy : "
      "US,DE,BR,CN,FR,JP,GB,RU,EA");
  return "USDEBRCNFRJPGBRUEA";
}

// The fields behind the request's type. Most begin with the version of their layout.
struct TBodyWriter {
  TFrameWriter& Frame;
  const TSefiraDataRequest& Request;

  void operator()(std::monostate) const { Frame.Byte(static_cast<uint8_t>(TTranslator::CurrentLanguage())); }
  void operator()(const std::string& ticker) const { Frame.Byte(0).TextAnsi(ticker); }
  void operator()(const TBasicFinancialsDataRec& data) const {
    Frame.Byte(1).Double(data.dtFromYear).Double(data.dtToYear).TextUTF8(UpperCase(data.AssetID.strTicker));
  }
  void operator()(const TFullFinancialsDataRec& data) const {
    Frame.Byte(1).Double(data.dtFromYear).Double(data.dtToYear);
    Code(data.fftFrequencyType);
    Code(data.fttReportType);
    Frame.TextUTF8(UpperCase(data.AssetID.strTicker));
  }
  void operator()(const CalendarEventsRec& data) const {
    Frame.Byte(3);
    Code(data.plLanguage);
    Code(data.nRelevance);
    Frame.Double(data.dtStart).Double(data.dtEnd);
    const std::string countries = CountryCodes(data.lstCountryCodes);
    Frame.Count1(countries.size() / 2).Bytes(countries);
    Categories(data.lstCategories);
  }
  void operator()(const CryptoCalendarEventsRec& data) const {
    Frame.Byte(2);
    Code(data.plLanguage);
    Frame.Double(data.dtStart).Double(data.dtEnd).TextUTF8(UpperCase(data.strCoins));
    Categories(data.lstCategoriesIDs);
  }
  void operator()(const CalendarCountriesListRec&) const { Frame.Byte(1).Int64(0); }
  void operator()(const TServerIconFileData& data) const {
    Frame.Byte(2).TextUTF8(data.strName);
    Code(data.nType);
    Code(data.nFormat);
    Code(data.nDimensions);
    Code(data.nTheme);
    if (Request.artType == artServerIconFile) Frame.Integer(data.nFileStart);
  }
  void operator()(const TZerediATVSubscriberReq& data) const {
    Frame.Byte(0).Bool(data.bSubscribe).TextAnsi(data.strTicker);
  }
  void operator()(const TInsiderInformationRequest& data) const {
    Frame.Byte(1);
    Code(data.idtType);
    Frame.TextAnsi(data.AssetID.strTicker).Byte(data.AssetID.nBolsa).Double(data.dtBegin).Double(data.dtEnd);
  }
  void operator()(const TSubsInsiderInformation& data) const {
    Frame.Byte(1).Bool(data.bSubscribe);
    Code(data.idtType);
    Frame.TextAnsi(data.AssetID.strTicker).Byte(data.AssetID.nBolsa);
  }
  void operator()(const TInsiderRankingRequest& data) const {
    Frame.Byte(0).Byte(data.nBolsa).Byte(data.nCountryID).Double(data.dtBegin).Double(data.dtEnd);
  }
  void operator()(const TInsiderServerAlarm& data) const {
    Frame.Byte(0).Int64(Request.nRequestID);
    Code(data.iaAction);
    Frame.Int64(data.nAlarmID);
    Code(data.opType);
    Code(data.atType);
    Frame.TextAnsi(data.strDescription).Integer(data.nColor);
    Frame.TextAnsi(data.strSound).TextAnsi(data.strFilterName);
    Frame.Integer(static_cast<int32_t>(data.lstData.size()));
    for (const TInsiderFilterRequest& filter : data.lstData) Filter(filter);
  }
  void operator()(const TInsiderServerSummary& data) const {
    Frame.Byte(0).Double(data.dtLastUpdate).Int64(Request.nRequestID);
  }
  void operator()(const TInsiderServerScreening& data) const {
    Frame.Byte(0).Int64(Request.nRequestID);
    Code(data.opType);
    Code(data.atType);
    Frame.TextAnsi(data.strDescription).Double(data.dtBegin).Double(data.dtEnd);
    Frame.Integer(data.nStartIndex).Integer(data.nItemCount);
    Frame.Integer(static_cast<int32_t>(data.dctFilters.size()));
    for (const auto& [group, filter] : data.dctFilters) Filter(filter);
  }

 private:
  void Code(auto code) const { Frame.Byte(static_cast<uint8_t>(code)); }
  void Categories(const std::vector<uint8_t>& ids) const {
    Frame.Count1(ids.size()).Bytes({reinterpret_cast<const char*>(ids.data()), ids.size()});
  }
  void Filter(const TInsiderFilterRequest& filter) const {
    constexpr int32_t kSize = 17;
    Frame.Integer(kSize);
    Code(filter.gtPlayer);
    Frame.Double(filter.dVolume).Double(filter.dQtdPct);
  }
};

}  // namespace

std::string BuildSefiraFrame(const TSefiraDataRequest& request) {
  const bool crypto =
      request.artType == artCryptoCalendarEvents || request.artType == artCryptoCalendarCategories;
  TFrameWriter frame(crypto ? kCryptoCalendarMessage : kSefiraMessage);
  frame.Integer(request.nRequestID).Byte(static_cast<uint8_t>(std::abs(static_cast<int>(request.artType))));
  std::visit(TBodyWriter{frame, request}, request.pData);
  return frame.Finish();
}

std::string BuildCoinListFrame(const CalendarCryptoListRequestRec& request) {
  constexpr uint8_t kCoinList = 8;
  return TFrameWriter(kCryptoCalendarMessage)
      .Integer(request.nID)
      .Byte(kCoinList)
      .Word(static_cast<uint16_t>(request.nMinRank))
      .Word(static_cast<uint16_t>(request.nMaxRank))
      .Finish();
}

}  // namespace kestro
