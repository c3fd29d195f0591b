/*
 * Checks the JSON texts that go into the assistant's values and writes its requests, answers and
 * actions out as readable text. The setters of TKestroAIValue parse their input first and throw
 * std::invalid_argument when its shape is wrong, so a bad text never replaces a stored one. The
 * ToString methods nest: a response prints its actions, an action its parameters, and a parameter
 * its value, while TKestroAIProtocol supplies the opening part that requests and the inference
 * response share.
 */
#include "community/KestroAIDataTypesU.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/TextUtilsU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using nlohmann::json;

json ParseArray(std::string_view text) {
  // With exceptions switched off, malformed text gives a discarded value, which is not an array
  // either, so both faults end in the same throw.
  json parsed = json::parse(text, nullptr, false);
  if (!parsed.is_array()) throw std::invalid_argument("No JSON array");
  return parsed;
}

// Keeps each operand as JSON text instead of taking it apart: a list of ["a",1] and ["b"] gives
// two strings, ["a",1] and ["b"]. An empty list gives no operands and is no error.
std::vector<std::string> Operands(const json& list) {
  if (!list.is_array()) throw std::invalid_argument("No operands");
  std::vector<std::string> operands;
  for (const json& operand : list) {
    if (!operand.is_array()) throw std::invalid_argument("Wrong operand");
    operands.push_back(operand.dump());
  }
  return operands;
}

template <class List, class ToText>
std::string ListText(const List& items, bool quoted, ToText&& toText) {
  std::vector<std::string> texts;
  for (const auto& item : items) texts.push_back(toText(item));
  return StringArrayToText(texts, quoted);
}

std::string Paragraph(std::string_view title, const std::vector<TAIActionParam>& params) {
  // Without parameters the title is left out too, so an action shows no empty section.
  if (params.empty()) return "";
  std::string text = RecordText("\r\n|     ----- ", title, " -----\r\n");
  for (const TAIActionParam& param : params) text += "|     " + param.ToString() + "\r\n";
  return text;
}

}  // namespace

void TKestroAIValue::SetOrderShare(std::string text) {
  // A discarded value is no object, so malformed text is refused here as well. The text is stored
  // as it came, not as the parser would write it.
  if (!json::parse(text, nullptr, false).is_object()) throw std::invalid_argument("No JSON object");
  OrderShare = std::move(text);
}

void TKestroAIValue::SetWordFilter(std::string text) {
  // Called only for its throw; the parsed array is not needed.
  ParseArray(text);
  WordFilter = std::move(text);
}

void TKestroAIValue::AddScreeningRules(std::string_view text) {
  // Rules are added to those already in ScreeningFilter, one at a time, so when one throws, the
  // ones before it stay.
  for (const json& rule : ParseArray(text)) {
    if (!rule.is_array()) throw std::invalid_argument("Wrong rule");
    if (rule.empty()) {
      // An empty array is a valid entry and keeps its place among the rules as a blank one.
      ScreeningFilter.emplace_back();
    } else if (rule.size() < 3 || !rule[1].is_string()) {
      throw std::invalid_argument("Incomplete rule");
    } else {
      // The string stands in the middle of the input but comes first in the record:
      // [[["a"]],">",[["b"]]] is stored as >, then ["a"], then ["b"]. Elements after the third are
      // ignored.
      ScreeningFilter.push_back({rule[1].get<std::string>(), Operands(rule[0]), Operands(rule[2])});
    }
  }
}

std::string TKestroAIValue::ToString() const {
  using enum TKestroAIValueType;
  const auto number = [](int64_t value) { return std::to_string(value); };
  const auto same = [](const std::string& value) { return value; };
  const auto flag = [](bool value) { return RecordText(value); };
  const auto real = [](double value) { return FloatToStr(value); };
  const auto asset = [](const TAssetIdentifier& value) { return value.ToString(); };
  const auto one = [](const auto& items, auto&& toText) {
    // Single values and lists share the same vectors, so a single type shows the first item only:
    // with 5 and 7 in arInt64, Int64 prints {int64}=5. An empty vector leaves nothing after the
    // equals sign.
    return items.empty() ? "" : toText(items.front());
  };
  switch (ValueType) {
    case Int64:
      return "{int64}=" + one(arInt64, number);
    case String:
      return "{string}=\"" + one(arString, same) + "\"";
    case Boolean:
      return "{boolean}=" + one(arBoolean, flag);
    case Double:
      return "{double}=" + one(arDouble, real);
    case AssetID:
      return "{asset_id}=" + one(arAssetID, asset);
    case Int64List:
      return "{int64_list}=" + ListText(arInt64, false, number);
    case StringList:
      return "{string_list}=" + ListText(arString, true, same);
    case BooleanList:
      return "{boolean_list}=" + ListText(arBoolean, false, flag);
    case DoubleList:
      return "{double_list}=" + ListText(arDouble, false, real);
    case AssetIDList:
      return "{asset_id_list}=" + ListText(arAssetID, false, asset);
    case TKestroAIValueType::OrderShare:
      // Without this->, the name would mean the enumerator that using enum brings into the
      // function, not the member.
      return "{order_share}=" + this->OrderShare;
    case TKestroAIValueType::WordFilter:
      return "{word_filter}=" + this->WordFilter;
    default:
      return "";
  }
}

std::string TAIActionParam::ToString() const {
  // Two codes stand for the same parameter name, so sort_too is printed as sort; pnName itself
  // stays as it is.
  const TKestroAIParamName name = pnName == TKestroAIParamName::sort_too ? TKestroAIParamName::sort : pnName;
  return RecordText("Name=", CodeToName(name), " Value=", Value.ToString());
}

std::string TAIAction::ToString() const {
  return RecordText("|   ActionName=", CodeToName(ActionName), " | ActionType=", CodeToName(ActionType),
                    " | ActionValue=", ActionValue.ToString(), " | nValue=", nValue,
                    Paragraph("Params", arParams), Paragraph("Confirm", arConfirm),
                    arFormat.empty() ? "" : "\r\n|   Format=" + StringArrayToText(arFormat, true));
}

// The type comes from the caller: the requests pass their own RequestType, the inference response
// a fixed one.
std::string TKestroAIProtocol::ToString(TKestroAIRequestType type) const {
  return RecordText("MessageID=", MessageID, " | SessionID=", SessionID, " | AIVersion=", AIVersion,
                    " | Type=", CodeToName(type));
}

std::string TKestroAIInferenceRequest::ToString() const {
  return RecordText(TKestroAIProtocol::ToString(RequestType), " | Input=", Input);
}

std::string TKestroAIFeedbackRequest::ToString() const {
  return RecordText(TKestroAIProtocol::ToString(RequestType), " | Inference=", Inference,
                    " | FeedbackType=", CodeToName(FeedbackType), " | FeedbackMessage=", FeedbackMessage);
}

void TKestroAIInferenceResponse::BeginTrace() {
  LogKestro("TKestroAIInferenceResponse.Create");
  // Trace owns no object: its pointer is null, and the deleter ignores its argument and just
  // writes the closing log line.
  Trace = {nullptr, [](void*) { LogKestro("TKestroAIInferenceResponse.Destroy"); }};
}

std::string TKestroAIInferenceResponse::ToString() const {
  const auto linkText = [](const TKestroAILink& link) {
    return StringArrayToText(std::vector{link.Link, link.Origin, link.Playlist, link.Episode}, true);
  };
  std::string text = RecordText(TKestroAIProtocol::ToString(TKestroAIRequestType::Inference),
                                "| Status=", CodeToName(Status), "| Timeout=", Timeout,
                                "\r\n| ResponseType=", CodeToName(ResponseType), "\r\n| Output=\"", Output,
                                "\"\r\n| StrippedInput=", StringArrayToText(StrippedInput, true),
                                "\r\n| Links=", ListText(Links, true, linkText));
  for (const TAIAction& action : Actions) {
    // Comparing addresses finds the first action, which gets the heading; each later one gets a
    // separating line instead. Without actions neither appears.
    text +=
        (&action == &Actions.front() ? "\r\n|   ----- Actions -----\r\n" : "\r\n|\r\n") + action.ToString();
  }
  return text;
}

// Prints no ids, unlike the inference response, which opens with those of the protocol.
std::string TKestroAIFeedbackResponse::ToString() const {
  return RecordText("Status=", CodeToName(Status), " | FeedbackType=", CodeToName(FeedbackType));
}

}  // namespace kestro
