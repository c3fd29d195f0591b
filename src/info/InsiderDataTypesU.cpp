#include "info/InsiderDataTypesU.h"

#include "core/TranslatorU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

std::string InsiderDataTypeToStr(TInsiderInformationDataType type) {
  return CodeToShortName(type, "idt", "");
}

bool SamePeriod(const auto& a, const auto& b) {
  return CompareDateTimeMs(a.dtBegin, b.dtBegin) == 0 && CompareDateTimeMs(a.dtEnd, b.dtEnd) == 0;
}

}  // namespace

TInsiderInformationGroupType IntToInsiderGroupType(uint8_t value) {
  return value <= 7 ? static_cast<TInsiderInformationGroupType>(value)
                    : TInsiderInformationGroupType::igtOutros;
}

std::string InsiderGroupTypeToStr(TInsiderInformationGroupType group) {
  constexpr TCodeName kKeys[] = {{0, "Controlador"}, {1, "ConselhoAdmin"}, {2, "Diretoria"},
                                 {3, "Tesouraria"},  {4, "OrgaosTec"},     {5, "Others"},
                                 {6, "All"},         {7, "ConselhoFiscal"}};
  const std::string key = CodeToName(kKeys, group, "");
  return key.empty() ? key : TTranslator::Translate("TranslateUtilsU", key);
}

std::string InsiderOpTypeToStr(TInsiderInformationOpType type) {
  using enum TInsiderInformationOpType;
  switch (type) {
    case iotBuy:
      return TTranslator::Translate("RoteamentoUtilsU", "Buy");
    case iotSell:
      return TTranslator::Translate("RoteamentoUtilsU", "Sell");
    case iotOthers:
      return TTranslator::Translate("TranslateUtilsU", "Others");
    case iotAll:
      return TTranslator::Translate("TranslateUtilsU", "All");
  }
  return "";
}

std::string TSubsInsiderInformation::ToString() const {
  return RecordText("InsiderID=", nInsiderID, " Subscribe=", bSubscribe, " ChangeDate=", bChangeDate,
                    " AssetID=", AssetID.ToString(), " Type=", InsiderDataTypeToStr(idtType));
}

std::string TInsiderInformationRequest::ToString() const {
  return RecordText("InsiderID=", nInsiderID, " AssetID=", AssetID.ToString(),
                    " Type=", InsiderDataTypeToStr(idtType), " Begin=", DateTimeToStr(dtBegin),
                    " End=", DateTimeToStr(dtEnd));
}

std::string TInsiderRankingRequest::ToString() const {
  return RecordText("InsiderID=", nInsiderID, " Bolsa=", nBolsa, " CountryID=", nCountryID,
                    " Begin=", DateTimeToStr(dtBegin), " End=", DateTimeToStr(dtEnd));
}

bool SameInsiderSubscription(const TSubsInsiderInformation& a, const TSubsInsiderInformation& b) {
  return a.bSubscribe == b.bSubscribe && a.bChangeDate == b.bChangeDate && a.AssetID == b.AssetID &&
         a.idtType == b.idtType;
}

bool SameInsiderInformationRequest(const TInsiderInformationRequest& a, const TInsiderInformationRequest& b) {
  return a.AssetID == b.AssetID && a.idtType == b.idtType && SamePeriod(a, b);
}

bool SameInsiderRankingRequest(const TInsiderRankingRequest& a, const TInsiderRankingRequest& b) {
  return a.nBolsa == b.nBolsa && a.nCountryID == b.nCountryID && SamePeriod(a, b);
}

std::string InsiderScreeningRequestToStr(const TInsiderServerScreening& screening) {
  std::string text = RecordText(
      "Side=", InsiderOpTypeToStr(screening.opType), " alarmType=", CodeToShortName(screening.atType, "at"),
      " Desc=", screening.strDescription, " StartIdx=", screening.nStartIndex,
      " ItemCount=", screening.nItemCount, " TotalCount=", screening.nTotalCount,
      " dtBegin=", DateToLogString(screening.dtBegin), " dtEnd=", DateToLogString(screening.dtEnd));
  if (!screening.dctFilters.empty()) text += RecordText(" nFilters=", screening.dctFilters.size());
  if (!screening.lstData.empty()) text += RecordText(" nData=", screening.lstData.size());
  return text;
}

std::string InsiderAlarmRequestToStr(const TInsiderServerAlarm& alarm) {
  std::string text =
      RecordText(CodeToShortName(alarm.iaAction, "ia"), " ID=", alarm.nAlarmID,
                 " OpType=", InsiderOpTypeToStr(alarm.opType), " Type=", CodeToShortName(alarm.atType, "at"),
                 " Desc=", alarm.strDescription, " Color=", alarm.nColor, " strFilter=", alarm.strFilterName);
  if (!alarm.lstData.empty()) text += RecordText(" dataCount=", alarm.lstData.size());
  return text;
}

}  // namespace kestro
