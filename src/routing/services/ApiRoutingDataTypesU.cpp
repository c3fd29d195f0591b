/*
 * Converts the JSON of the web service into records, and codes and records into text for users and
 * logs. Small helpers read one member each and throw when a required one is missing or has the
 * wrong type, so a list is returned whole or not at all. Request rules are more lenient, because
 * they also come as text inside the routing server's broker list: invalid JSON there gives no
 * rules. Unknown codes are kept as 255 instead of being refused.
 */
#include "routing/services/ApiRoutingDataTypesU.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

using nlohmann::ordered_json;

// Null for a member that is missing or null.
const ordered_json* Find(const ordered_json& object, const char* name) {
  const auto found = object.find(name);
  return found == object.end() || found->is_null() ? nullptr : &*found;
}

int32_t IntegerOf(const ordered_json& value) {
  // Anything but an integer becomes INT64_MAX, which fails the range check below. So 1.5, "7" and
  // 3000000000 all end in the same exception.
  const auto number = value.is_number_integer() ? value.get<int64_t>() : INT64_MAX;
  if (!std::in_range<int32_t>(number)) throw EConvertError("No integer where one belongs");
  return static_cast<int32_t>(number);
}
// A missing member throws here, and so does null.
int32_t Integer(const ordered_json& object, const char* name) { return IntegerOf(object.at(name)); }
// The default stands in for a member that is missing or null; one of the wrong type still throws.
int32_t Integer(const ordered_json& object, const char* name, int32_t missing) {
  const ordered_json* const value = Find(object, name);
  return value ? IntegerOf(*value) : missing;
}

std::string String(const ordered_json& object, const char* name) {
  return object.at(name).get_ref<const std::string&>();
}
std::string String(const ordered_json& object, const char* name, const char* missing) {
  return Find(object, name) ? String(object, name) : missing;
}

// One that no byte can hold is none of the listed codes.
template <class Code>
Code CodeOf(int32_t number) {
  // 260 becomes 255, where a plain cast would make it 4 and so possibly a valid code. Negative
  // numbers become 255 too.
  return static_cast<Code>(std::in_range<uint8_t>(number) ? number : UINT8_MAX);
}

template <class Code>
std::string UserText(Code code) {
  // A code without a name gives an empty text, which is not sent to the translator.
  const std::string key = CodeToName(code, "");
  return key.empty() ? key : TTranslator::Translate("ApiRoutingDataTypesU", key);
}

TApiRerizeAlgorithm ApiRerizeAlgorithmFromJSON(const ordered_json& value) {
  return {Integer(value, "id"), String(value, "publicKey"), String(value, "algo")};
}

// Reads an object that lists words for each field, so ["required", "integer"] gives bRequired and
// type 0. Unknown fields and words are passed over, and of two type words the later one counts. A
// field whose value is not an array throws.
std::map<TApiRuleField, TApiRequestRules> RequestRulesOf(const ordered_json& json) {
  std::map<TApiRuleField, TApiRequestRules> rules;
  if (!json.is_object()) return rules;
  for (const auto& [name, words] : json.items()) {
    const std::optional<TApiRuleField> field = NameToCode<TApiRuleField>(name);
    if (!field) continue;
    TApiRequestRules rule;
    for (const auto& word : words.get_ref<const ordered_json::array_t&>()) {
      if (word == "required") rule.bRequired = true;
      if (word == "integer") rule.itIdentType = 0;
      if (word == "string") rule.itIdentType = 1;
    }
    rules.insert_or_assign(*field, rule);
  }
  return rules;
}

// Without an algorithm id the broker gets -1. The algorithm itself is added by
// ApiBrokerListFromJSON, which has the table for it.
TApiBrokerInfo ApiBrokerInfoFromJSON(const ordered_json& value) {
  TApiBrokerInfo broker{.strValue = String(value, "value"),
                        .strRegExp = String(value, "regexp"),
                        .strInstructionMsg = String(value, "instructionMsg"),
                        .nKey = Integer(value, "key"),
                        .nRerizeAlgorithmID = Integer(value, "algorithmId", -1)};
  if (const ordered_json* const rules = Find(value, "request_rules"))
    broker.dctRequestRules = RequestRulesOf(*rules);
  return broker;
}

// The service writes it as a number or as a text.
int32_t BackOfficeStatusOf(const ordered_json& account) {
  const ordered_json* const status = Find(account, "backOfficeStatus");
  if (!status) return -1;
  // Both 3 and "3" give 3; a text that is no number gives -1, like a missing status.
  if (status->is_string()) return TextToInt32(status->get_ref<const std::string&>()).value_or(-1);
  return IntegerOf(*status);
}

// Members read without a default must be there. "simulator" has to be a real boolean, as get_ref
// does not convert 0 or "true". A missing request number becomes -1, which
// TApiRoutingClient::Follow passes over.
TApiAcountInfo ApiAccountInfoFromJSON(const ordered_json& value) {
  return {.strBroker = String(value, "broker"),
          .nBrokerID = Integer(value, "brokerId"),
          .strAccount = String(value, "account"),
          .strName = String(value, "name"),
          .asStatus = CodeOf<TApiAccountStatus>(Integer(value, "status")),
          .dtLastUpdate = ApiDateTimeFromText(String(value, "lastUpdate")),
          .bSimulator = value.at("simulator").get_ref<const bool&>(),
          .strApiID = String(value, "apiId", "-"),
          .nEnvironmentID = Integer(value, "environmentId", -1),
          .nInstanciaID = Integer(value, "instanciaSoftwareId"),
          .nRequestId = Integer(value, "requestId", -1),
          .strDescription = String(value, "description", ""),
          .nBackOffStatus = BackOfficeStatusOf(value),
          .strBackOffDescription = String(value, "backOfficeDescription", "")};
}

}  // namespace

std::string ApiAccountStatusReqToString(TApiAccountStatusReq Status) { return UserText(Status); }
std::string ApiBackOfficeStatusToString(TApiBackOfficeStatus Status) { return UserText(Status); }

std::vector<TApiBrokerInfo> ApiBrokerListFromJSON(std::string_view Text) {
  const auto catalogue = ordered_json::parse(Text);
  // The algorithms are read first because the brokers refer to them by id. If an id comes twice,
  // the later algorithm stands.
  std::map<int32_t, TApiRerizeAlgorithm> algorithms;
  for (const ordered_json& value : catalogue.at("algorithms")) {
    TApiRerizeAlgorithm algorithm = ApiRerizeAlgorithmFromJSON(value);
    algorithms.insert_or_assign(algorithm.nId, std::move(algorithm));
  }
  std::vector<TApiBrokerInfo> brokers;
  for (const ordered_json& value : catalogue.at("brokers")) {
    TApiBrokerInfo& broker = brokers.emplace_back(ApiBrokerInfoFromJSON(value));
    // A negative id means no algorithm. An id that is not in the table throws and so refuses the
    // whole list.
    if (broker.nRerizeAlgorithmID >= 0) broker.pRerizeAlgorithm = algorithms.at(broker.nRerizeAlgorithmID);
  }
  return brokers;
}

std::map<TApiRuleField, TApiRequestRules> ApiRequestRulesFromJSON(std::string_view Text) {
  // With exceptions turned off, a broken text parses to a discarded value, which is no object and
  // so yields an empty map.
  return RequestRulesOf(ordered_json::parse(Text, nullptr, false));
}

std::vector<TApiAcountInfo> ApiAccountListFromJSON(std::string_view Text) {
  const auto json = ordered_json::parse(Text);
  std::vector<TApiAcountInfo> accounts;
  // A root that is not an array throws, and so does a single account that cannot be read.
  for (const ordered_json& value : json.get_ref<const ordered_json::array_t&>())
    accounts.push_back(ApiAccountInfoFromJSON(value));
  return accounts;
}

// Changes the given request in place and leaves its number, broker and account alone. Missing
// dates become 0 and a missing description becomes empty, but a missing back office status keeps
// its old value. If something throws halfway, the members set before it stay changed.
void ApiAccountRequestUpdateFromJSON(TApiAccountRequest& Request, std::string_view Text) {
  const auto json = ordered_json::parse(Text);
  const auto date = [&](const char* name) {
    return Find(json, name) ? ApiDateTimeFromText(String(json, name)) : 0;
  };
  Request.asrStatus = CodeOf<TApiAccountStatusReq>(Integer(json, "status"));
  Request.dtRequestedAt = date("requestedAt");
  Request.dtUpdatedAt = date("updatedAt");
  Request.dtValidatedAt = date("validatedAt");
  if (const ordered_json* const status = Find(json, "backOfficeStatus"))
    Request.bsBackOfficeStatus = CodeOf<TApiBackOfficeStatus>(IntegerOf(*status));
  Request.strBackOfficeDescription = String(json, "backOfficeDescription", "");
}

TDateTime ApiDateTimeFromText(std::string_view Text) {
  constexpr size_t kWithSeconds = 19;
  // The fixed positions below need 19 characters, as in 2024-05-06T07:08:09. The separators
  // between the numbers are not checked.
  if (Text.size() < kWithSeconds) throw EConvertError("No date: " + std::string(Text));
  const auto part = [&](size_t position, size_t size) {
    const std::optional<int32_t> number = TextToInt32(Text.substr(position, size));
    return number ? *number : throw EConvertError("No date: " + std::string(Text));
  };
  // The zone may follow the seconds at once.
  const std::string_view fraction = Text.substr(std::min(Text.size(), kWithSeconds + 1), 3);
  // At most three digits count: .123456 gives 123. With "Z" right after the seconds nothing is
  // left to read and the fraction is 0. The minimum above keeps substr within a text of exactly 19
  // characters.
  const size_t digits = std::min(fraction.find_first_not_of("0123456789"), fraction.size());
  return MakeDateTime(part(0, 4), part(5, 2), part(8, 2), part(11, 2), part(14, 2), part(17, 2),
                      digits == 0 ? 0 : part(kWithSeconds + 1, digits));
}

std::string ApiKeyRSARequestToString(const TApiKeyRSARequest& Request) {
  return RecordText("Broker= ", Request.nBroker);
}
std::string ApiKeyRSAPendingToString(const TApiKeyRSAPending& Pending) {
  return RecordText("RequestID= ", Pending.nRequestID,
                    " Request= ", ApiKeyRSARequestToString(Pending.akrRequest), " Sent= ", Pending.bSent);
}
std::string ApiKeyRSAResultToString(const TApiKeyRSAResult& Result) {
  return RecordText("Status= ", Result.bStatus, " PublicKey= ", Result.strPublicKey,
                    " Request= ", ApiKeyRSARequestToString(Result.akrRequest));
}

std::string TriggerLearningTypeToString(const TTriggerLearningRequest& Request) {
  // None gives an empty text without a look at the names.
  return Request.tttTrigger == TTriggerLearningType::None ? "" : CodeToName(Request.tttTrigger, "");
}

std::string MaskDocument(std::string_view strDocument) {
  constexpr size_t kShown = 3;
  // Six characters or fewer come back unchanged, since the first three and last three would show
  // them all anyway. From seven on the middle is replaced, so 1234567 gives 123***567; there are
  // three stars however much is hidden.
  if (strDocument.size() < 2 * kShown + 1) return std::string(strDocument);
  return std::string(strDocument.substr(0, kShown)) + "***" +
         std::string(strDocument.substr(strDocument.size() - kShown));
}

}  // namespace kestro
