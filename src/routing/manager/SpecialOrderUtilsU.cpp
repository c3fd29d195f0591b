/*
 * Turns special-order definitions into the bytes of their files and back. Both loaders run inside
 * Load(), which reads the whole file, hands a reader to the loader and drops all records if
 * anything throws. Each file starts with a version byte and a 16-bit count, and the version
 * decides how the records are read. The fields have no markers, so readers and writers must go
 * through them in exactly the same order. A file that cannot be used is marked with KeepOld(), so
 * that the next save does not overwrite it.
 */
#include "routing/manager/SpecialOrderUtilsU.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <utility>

#include "core/FileUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Guard.h"
#include "records/NoticeRecords.h"
#include "records/RecordText.h"
#include "routing/manager/UserFile.h"

namespace kestro {
namespace {

// Strategies are written as version 2, with ANSI texts, although 3 can be read as well: the
// version written is not the highest one accepted.
constexpr uint8_t kStrategyVersion = 2, kStrategyVersionUtf16 = 3;
// Stops are written as version 4. Earlier versions hold whole numbers of ticks, and 4 holds
// doubles and a unit.
constexpr uint8_t kStopVersionTicks = 2, kStopVersion = 4;

// The records of a file that is there; none when reading throws.
template <class Record, class Read>
std::vector<Record> Load(TUserFile& file, std::string_view strError, Read&& read) {
  std::vector<Record> records;
  const bool isSound = platform::Guard(
      [&] {
        const std::string bytes = file.Read();
        // An empty file counts as sound: it is logged and gives no records, but it is not kept and
        // the user is not told.
        if (bytes.empty()) return LogError(RecordText(strError, "Empty file: ", file.Path()));
        TBinaryReader reader(bytes, TTextEncoding::Utf16);
        read(reader, records);
      },
      [&] { LogError(std::string(strError) + CurrentExceptionText()); });
  if (!isSound) {
    // All or nothing: if the fifth record is damaged, the four before it are dropped too. The old
    // file still has them, which is why it must survive the next save.
    records.clear();
    file.KeepOld();
    ShowFileError("ErrorLoadStrategy");
  }
  return records;
}

// Version 3 of both files has texts in UTF-16.
std::string ReadText(TBinaryReader& reader, uint8_t version) {
  // Other versions, stops of version 4 among them, have a 16-bit count of bytes followed by ANSI
  // text.
  return version == 3 ? reader.ReadString() : TextFromAnsi(reader.ReadBytes(reader.ReadWord()));
}

// The count has 16 bits, so longer lists are cut: 70000 items give 65535. Callers must write
// exactly as many items as this returns, or a reader loses its place.
template <class List>
uint16_t WriteCount(TBinaryWriter& writer, const List& list) {
  const auto count = static_cast<uint16_t>(std::min<size_t>(list.size(), UINT16_MAX));
  writer.Write(count);
  return count;
}
void WriteText(TBinaryWriter& writer, std::string_view text) {
  // Converted first, because the count is of ANSI bytes and not of the bytes of the text passed
  // in.
  const std::string bytes = AnsiFromText(text);
  const uint16_t count = WriteCount(writer, bytes);
  writer.WriteBytes(std::string_view(bytes).substr(0, count));
}

// ---- Strategies

// True when it had to.
bool Repair(StrategyOrderRule& rule, bool isLoss) {
  // Deltas are relative to the entry: zero or more for a gain, zero or less for a loss.
  const double sign = isLoss ? -1 : 1;
  const TKrellOrderType type = isLoss ? TKrellOrderType::StopLimit : TKrellOrderType::Limit;
  const bool isValid = rule.OrderType == type && sign * rule.dPriceDelta >= 0 && rule.dStopOffset >= 0 &&
                       rule.dStopDelta == rule.dPriceDelta;
  if (isValid) return false;
  rule.OrderType = type;
  // A loss goes by its stop delta, a gain by its price delta, and both fields get the result. A
  // loss with price -12 and stop -10 ends with -10 in both; a gain with price -5 ends with 5 in
  // both.
  rule.dStopDelta = rule.dPriceDelta = sign * std::fabs(isLoss ? rule.dStopDelta : rule.dPriceDelta);
  rule.dStopOffset = std::fabs(rule.dStopOffset);
  return true;
}

std::vector<StrategyOrderRule> ReadRules(TBinaryReader& reader, uint8_t version, bool isLoss,
                                         bool& bRepaired) {
  constexpr size_t kMostRules = 300;
  const uint16_t count = reader.ReadWord();
  // The limit holds for version 3 only; files of other versions may have as many rules as the
  // count can express.
  const bool isTooMany = version == kStrategyVersionUtf16 && count > kMostRules;
  std::vector<StrategyOrderRule> rules;
  for (size_t i = 0; i < count; ++i) {
    StrategyOrderRule rule;
    rule.dQtdRatio = reader.ReadDouble();
    rule.OrderType = TKrellOrderType{reader.ReadByte()};
    rule.dPriceDelta = reader.ReadDouble();
    rule.dStopDelta = reader.ReadDouble();
    rule.dStopOffset = reader.ReadDouble();
    rule.PriceAdjust = PriceAdjustType{reader.ReadByte()};
    // Only loss rules carry the name of a stop, so a gain rule is shorter in the file.
    // WriteRules() makes the same distinction.
    if (isLoss) rule.strStopRule = ReadText(reader, version);
    // Rules past the limit are still read, since the next list begins right after them. Of 305
    // rules, the last 5 are read and dropped.
    if (isTooMany && i >= kMostRules) continue;
    // Collects over all rules and strategies: a valid rule after a repaired one must not reset the
    // flag.
    bRepaired |= Repair(rule, isLoss);
    rules.push_back(std::move(rule));
  }
  if (isTooMany) {
    TExceptionObject::SilentException(
        nullptr, "SpecialOrderUtils.LoadStrategyFromStreamV3 : nCount=" + std::to_string(count));
  }
  return rules;
}

void WriteRules(TBinaryWriter& writer, const std::vector<StrategyOrderRule>& rules, bool isLoss) {
  const uint16_t count = WriteCount(writer, rules);
  for (size_t i = 0; i < count; ++i) {
    const StrategyOrderRule& rule = rules[i];
    writer.Write(rule.dQtdRatio);
    writer.Write(static_cast<uint8_t>(rule.OrderType));
    writer.Write(rule.dPriceDelta);
    writer.Write(rule.dStopDelta);
    writer.Write(rule.dStopOffset);
    writer.Write(static_cast<uint8_t>(rule.PriceAdjust));
    if (isLoss) WriteText(writer, rule.strStopRule);
  }
}

}  // namespace

void ShowFileError(std::string_view strKey) {
  // Read once, so that the window tested is also the one posted to.
  const platform::WindowId window = g_MainWindowHandle;
  if (window == 0) return;
  SafePostMessage(window, WM_NEW_POPUP,
                  std::make_unique<GenericPopUp>(
                      GenericPopUp{.strMessage = TTranslator::Translate("SpecialOrderManagerU", strKey),
                                   .ntNotification = TNotificationType::ntRoteamento}));
}

std::vector<StrategyDefinitionRec> LoadStrategyDefinitionsFile(TUserFile& File, bool& bRepaired) {
  constexpr std::string_view error = "TSpecialOrderManager.LoadStrategyDefinitionsFromFile ERROR=";
  return Load<StrategyDefinitionRec>(File, error, [&](TBinaryReader& reader, auto& definitions) {
    const uint8_t version = reader.ReadByte();
    if (version > kStrategyVersionUtf16) {
      LogError(RecordText("TSpecialOrderUtils.LoadStrategyDefinitionsFile Version=", version,
                          " Path=", File.Path()));
      // This is a normal return, not a failure: the caller gets no strategies, the old file is
      // kept at the next save, and no message is shown.
      return File.KeepOld();
    }
    for (uint16_t count = reader.ReadWord(); count > 0; --count) {
      StrategyDefinitionRec definition;
      // The file holds no id for a strategy.
      definition.nStrategyID = -1;
      definition.strName = ReadText(reader, version);
      definition.lstProfitRules = ReadRules(reader, version, false, bRepaired);
      definition.lstLossRules = ReadRules(reader, version, true, bRepaired);
      definition.bEnabledGain = reader.ReadBoolean();
      definition.bEnabledLoss = reader.ReadBoolean();
      definition.bEnableHour = reader.ReadBoolean();
      definition.dtHourClose = reader.ReadDouble();
      // Checked only after all fields are read, so that skipping the strategy leaves the reader at
      // the start of the next one.
      if (definition.lstProfitRules.empty()) continue;
      // The first versions meant something else by the other units.
      const bool isTick = definition.lstProfitRules.front().PriceAdjust == PriceAdjustType::paTick;
      // The first gain rule decides for the whole strategy. In a version 1 file, one whose first
      // gain rule is not in ticks is dropped; from version 2 on it is kept.
      if (isTick || version >= kStrategyVersion) definitions.push_back(std::move(definition));
    }
  });
}

std::string WriteStrategyDefinitions(const std::vector<const StrategyDefinitionRec*>& lstDefinitions) {
  TBinaryWriter writer;
  writer.Write(kStrategyVersion);
  const uint16_t count = WriteCount(writer, lstDefinitions);
  for (size_t i = 0; i < count; ++i) {
    const StrategyDefinitionRec& definition = *lstDefinitions[i];
    WriteText(writer, definition.strName);
    WriteRules(writer, definition.lstProfitRules, false);
    WriteRules(writer, definition.lstLossRules, true);
    writer.Write(definition.bEnabledGain);
    writer.Write(definition.bEnabledLoss);
    writer.Write(definition.bEnableHour);
    writer.Write(definition.dtHourClose);
  }
  return writer.TakeBytes();
}

// ---- Stop definitions

namespace {

StopDefinitionRec ReadStop(TBinaryReader& reader, uint8_t version) {
  StopDefinitionRec definition{.strName = ReadText(reader, version)};
  StopOrderRule& rule = definition.StopRule;
  rule.bEnabledBreak = reader.ReadBoolean();
  rule.bEnabledTrail = reader.ReadBoolean();
  // The order of this list is the order in the file, and WriteStopDefinitions() has the same one.
  for (double* const value :
       {&rule.dBreakTrigger, &rule.dBreakOffset, &rule.dTrailTrigger, &rule.dTrailOffset, &rule.dTrailFreq}) {
    *value = version < kStopVersion ? reader.ReadInteger() : reader.ReadDouble();
  }
  // The byte for the unit exists only from version 4 on; reading it in an older file would take
  // the first byte of the next record.
  rule.PriceAdjust = version < kStopVersion ? PriceAdjustType::paTick : PriceAdjustType{reader.ReadByte()};
  return definition;
}

}  // namespace

std::vector<StopDefinitionRec> LoadStopDefinitionFile(TUserFile& File) {
  constexpr std::string_view error = "TSpecialOrderUtils.LoadStopDefinitionFile ERROR=";
  return Load<StopDefinitionRec>(File, error, [&](TBinaryReader& reader, auto& definitions) {
    // Not constant, since the records may show that another version applies.
    uint8_t version = reader.ReadByte();
    if (version > kStopVersion) return File.KeepOld();
    for (uint16_t count = reader.ReadWord(); count > 0; --count) {
      const size_t start = reader.Position();
      try {
        // The record is added only once it has been read in full, so a failed attempt leaves
        // nothing behind to undo.
        definitions.push_back(ReadStop(reader, version));
      } catch (const EStreamError&) {
        // Some files say 2 and go on as version 4.
        if (version != kStopVersionTicks) throw;
        // Stays in force for the remaining records. Should the record fail as version 4 too, the
        // exception goes on to Load(), which drops everything.
        version = kStopVersion;
        reader.Seek(start);
        definitions.push_back(ReadStop(reader, version));
      }
    }
  });
}

std::string WriteStopDefinitions(const std::vector<const StopDefinitionRec*>& lstDefinitions) {
  TBinaryWriter writer;
  writer.Write(kStopVersion);
  const uint16_t count = WriteCount(writer, lstDefinitions);
  for (size_t i = 0; i < count; ++i) {
    const StopOrderRule& rule = lstDefinitions[i]->StopRule;
    WriteText(writer, lstDefinitions[i]->strName);
    writer.Write(rule.bEnabledBreak);
    writer.Write(rule.bEnabledTrail);
    for (const double value :
         {rule.dBreakTrigger, rule.dBreakOffset, rule.dTrailTrigger, rule.dTrailOffset, rule.dTrailFreq}) {
      writer.Write(value);
    }
    writer.Write(static_cast<uint8_t>(rule.PriceAdjust));
  }
  return writer.TakeBytes();
}

}  // namespace kestro
