/*
 * Turns the alarm records into log text and tells whether a request carries the data that its type
 * calls for. A request holds its data as a variant, so its number and its text come from whichever
 * alternative is there. TAlarmRequest::ToString() puts the name of the type in front, lets the
 * record describe itself and adds the number. Nothing here changes a record.
 */
#include "community/AlarmDataTypesU.h"

#include "records/RecordText.h"

namespace kestro {
namespace {

std::string TargetText(double value) { return Format("%.4n", value); }
// The cast shows the colour as its 32 bits: -1 becomes 4294967295, which is ffffffff.
std::string ColorText(int32_t color) { return Format("%.8x", static_cast<uint32_t>(color)); }

}  // namespace

// Works without a case for each kind because every alternative has an nRequestID. A new
// alternative needs one too, or this doesn't compile.
int32_t TAlarmRequest::RequestID() const {
  return std::visit([](const auto& data) { return data.nRequestID; }, pData);
}

// To be asked before the data is taken out by type, as std::get throws on the wrong alternative. A
// Remove that holds an alarm record, for example, gives false.
bool TAlarmRequest::HasRightData() const {
  switch (alrtType) {
    case TAlarmRequestType::Create:
    case TAlarmRequestType::Update:
      return std::holds_alternative<TAssetAlarmDataRec>(pData);
    case TAlarmRequestType::CreateTimeAlarm:
    case TAlarmRequestType::UpdateTimeAlarm:
      return std::holds_alternative<TTimeAlarmDataRec>(pData);
    case TAlarmRequestType::Remove:
      return std::holds_alternative<TAlarmRemoveData>(pData);
    case TAlarmRequestType::GetUserAlarms:
      return std::holds_alternative<TAlarmGetUserAlarmsData>(pData);
    // Get, DeleteAllAlarms and Unknown have no data beyond the number of the request.
    default:
      return std::holds_alternative<TAlarmPlainData>(pData);
  }
}

std::string TAlarmRequest::ToString() const {
  constexpr TCodeName kNames[] = {{1, "[Get (Deprecated)]"}, {2, "[Create] | "},     {3, "[Remove] | "},
                                  {4, "[Update] | "},        {5, "[CreateTime] | "}, {6, "[UpdateTime] | "},
                                  {7, "[Get] | "},           {8, "[DeleteAll]"}};
  // One overload for each alternative of TData; std::visit doesn't compile when one is missing.
  struct TDataText {
    std::string operator()(const TAlarmPlainData&) const { return ""; }
    std::string operator()(const TAssetAlarmDataRec& alarm) const { return alarm.ToString(); }
    std::string operator()(const TTimeAlarmDataRec& alarm) const { return alarm.ToString(); }
    std::string operator()(const TAlarmRemoveData& data) const {
      return "ServerID=" + std::to_string(data.nServerAlarmID);
    }
    std::string operator()(const TAlarmGetUserAlarmsData& data) const {
      return "LastUpdate=" + DateTimeToStr(data.dtLastUpdate);
    }
  };
  return CodeToName(kNames, alrtType, "[Unknown]") + std::visit(TDataText{}, pData) +
         " | RequestID=" + std::to_string(RequestID());
}

// The number of the request is not in here, as TAlarmRequest::ToString() adds it. Of the further
// lines only the count is shown.
std::string TAssetAlarmDataRec::ToString() const {
  return RecordText("LocalID=", nLocalAlarmID, " ServerID=", nServerAlarmID,
                    " SvrAStatus=", CodeToName(AlarmStatus), " AssetID=", AssetID.ToString(),
                    " StartDate=", DateTimeToStr(dtStartDate), " EndDate=", DateTimeToStr(dtValidity),
                    " StartTarget=", TargetText(dStartTarget), " EndTarget=", TargetText(dTarget),
                    " Pt1Off=", nPt1Offset, " Pt2Off=", nPt2Offset, " Extended=", CodeToName(aeAlarmExtended),
                    " ServerType=", CodeToName(satServerAlarmType, "Unknown"), " Msg=\"", strMsg,
                    "\" Var=", dVariation, " Sound=\"", strSound, "\" Color=", ColorText(clColor),
                    " Notify=", bNotify, " KestroType=", AlarmTypeToString(atKestroAlarmType),
                    " AdLines=", lstLines.size(), " Level=", DataSerieLevelToDisplayString(Level),
                    " Offset=", nOffset, " Factor=", nFactor, " LogScale=", bLogScale);
}

std::string TTimeAlarmDataRec::ToString() const {
  return RecordText("RequestID=", nRequestID, " Time=", DateTimeToStr(dtTime), " Msg=\"", strMsg,
                    "\" Repeat=", bRepeat, " Sound=\"", strSound, "\" Color=", ColorText(clColor),
                    " Notify=", bNotify, " KestroAlarmType=", AlarmTypeToString(atKestroAlarmType),
                    " ServerAlarmID=", nServerAlarmID, " AlarmStatus=", CodeToName(AlarmStatus));
}

std::string TAlarmOpResultRec::ToString() const {
  // Fields that nobody filled show as -1. A result made for a lost service has just its code, so
  // it reads RequestID=-1 ServerID=-1 Limit=-1 Remaining=-1.
  return RecordText("RequestID=", nRequestID, " ServerID=", nServerAlarmID,
                    " Result=", CodeToName(crResult, "crUnknown"), " Limit=", nAlarmLimit,
                    " Remaining=", nAlarmRemain, " Msg=\"", strErrorMsg, "\"");
}

std::string TAlarmTriggeredRec::ToString() const {
  return RecordText("ServerAlarmID=", nServerAlarmID, " TargetPrice=", dTargetPrice,
                    " Variation=", dVariation, " TriggerPrice=", dTriggerPrice, " AlarmType=", AlarmType,
                    " AssetID=", AssetID.ToString(), " TriggerDate=", DateTimeToStr(dtTriggerDate));
}

std::string TTimeAlarmTriggeredRec::ToString() const {
  return RecordText("Time=", DateTimeToStr(dtTime), " Msg=\"", strMsg, "\" Repeat=", bRepeat,
                    " ServerAlarmID=", nServerAlarmID);
}

}  // namespace kestro
