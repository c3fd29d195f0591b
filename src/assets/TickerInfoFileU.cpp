/*
 * Keeps ticker records in a binary file of framed, versioned payloads and reads back what earlier
 * versions left. Loading takes the file in blocks, cuts frames out of the bytes, decodes each
 * payload and hands the repaired record to the caller's function. Saving runs the same field list
 * through a writer instead of a reader, so both directions share one order of fields. Damage is
 * contained at two levels: bytes that form no frame are skipped, and a payload that cannot be
 * decoded costs only its own record.
 */
#include "assets/TickerInfoFileU.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <type_traits>

#include "assets/LumeranDataTypesU.h"
#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// The first one there is read; the first of all is written.
constexpr std::string_view kFileNames[] = {"newInfoReg5.dat", "newInfoReg4.dat", "newInfoReg3.dat"};

// A frame: start byte, length of the whole frame, payload, end byte.
constexpr char kStart = 2, kEnd = 3;
// The head is the start byte and four bytes of length; the overhead adds the end byte. A payload
// of 100 bytes thus makes a frame of length 106.
constexpr size_t kHeadSize = 5, kFrameOverhead = 6, kMaxFrame = 6144;
constexpr size_t kBlock = 256 * 1024;

constexpr uint8_t kVersion = 16;
constexpr uint8_t kVersionOfUnknown = 4;  // newer ones are read as this one

// ---- Payload

class TInfoReader final {
 public:
  // Takes the version byte first, so the fields follow directly. m_nVersion keeps the number as
  // written, for messages, while m_nLayout decides which fields are read: 16 gives 16, but 17
  // gives 4, and the fields added after 4 keep their defaults.
  TInfoReader(std::string_view payload, const TTickerInfoFileRules& rules)
      : m_Reader(payload), m_Rules(rules) {
    m_nVersion = m_Reader.ReadByte();
    m_nLayout = m_nVersion <= kVersion ? m_nVersion : kVersionOfUnknown;
  }

  uint8_t Version() const { return m_nVersion; }
  bool Has(uint8_t version) const { return m_nLayout >= version; }

  // Booleans and enums are read on their own paths, and other plain fields in the width of their
  // C++ type, so changing the type of a record field also changes the file format.
  template <class Field>
  void Value(Field& field) {
    if constexpr (std::is_same_v<Field, bool>) {
      field = m_Reader.ReadBoolean();
    } else if constexpr (std::is_enum_v<Field>) {
      field = static_cast<Field>(m_Reader.ReadByte());
    } else {
      field = m_Reader.Read<Field>();
    }
  }
  void Value(std::string& text) {
    const std::string_view bytes = m_Reader.ReadBytes(m_Reader.ReadWord());
    // Only layout 1 can hold text in the other encoding, and the rules say whether it does; all
    // other layouts are ANSI.
    text = m_nLayout == 1 && !m_Rules.bAnsiInVersion1 ? TextFromBytes(bytes) : TextFromAnsi(bytes);
  }
  // Layout 0 has the exchange as a raw byte, later ones as text.
  void Exchange(uint8_t& exchange) {
    if (!Has(1)) return Value(exchange);
    std::string text;
    Value(text);
    exchange = StrToExchange(text);
  }
  // For fields that are 64 bits wide in memory but 32 in the file.
  void Narrow(int64_t& field) { field = m_Reader.ReadInteger(); }
  void Value(std::vector<InfoUnderlying>& items) {
    for (size_t left = m_Reader.ReadWord(); left > 0; --left) {
      InfoUnderlying& item = items.emplace_back();
      Value(item.strTicker);
      Value(item.sPercent);
    }
  }

 private:
  TBinaryReader m_Reader;
  const TTickerInfoFileRules& m_Rules;
  uint8_t m_nVersion = 0;
  uint8_t m_nLayout = 0;
};

class TInfoWriter final {
 public:
  TInfoWriter() { m_Writer.Write(kVersion); }

  // The writer always produces the newest layout, so no field is left out.
  static constexpr bool Has(uint8_t) { return true; }
  template <class Field>
  void Value(const Field& field) {
    if constexpr (std::is_same_v<Field, bool> || std::is_enum_v<Field>) {
      m_Writer.Write(static_cast<uint8_t>(field));
    } else {
      m_Writer.Write(field);
    }
  }
  void Value(const std::string& text) {
    const std::string bytes = AnsiFromText(text);
    // The length counts the converted bytes, not the text before conversion, because the reader
    // takes exactly that many bytes.
    m_Writer.Write(static_cast<uint16_t>(bytes.size()));
    m_Writer.WriteBytes(bytes);
  }
  void Exchange(uint8_t exchange) { Value(ExchangeToStr(exchange)); }
  void Narrow(int64_t field) { m_Writer.Write(static_cast<int32_t>(field)); }
  void Value(const std::vector<InfoUnderlying>& items) {
    m_Writer.Write(static_cast<uint16_t>(items.size()));
    for (const InfoUnderlying& item : items) {
      Value(item.strTicker);
      Value(item.sPercent);
    }
  }

  const std::string& Bytes() const { return m_Writer.Bytes(); }

 private:
  TBinaryWriter m_Writer;
};

// The fields of a record in the order of the file. Each version added some at the end.
template <class Stream, class Info>
void TransferInfo(Stream& stream, Info& info) {
  // The comma fold runs from left to right, so the order of the arguments is the order in the
  // file. A new field goes after the last line with the next version number, and kVersion rises
  // with it; moving an existing one makes stored files unreadable.
  const auto since = [&](uint8_t version, auto&... fields) {
    if (stream.Has(version)) (stream.Value(fields), ...);
  };
  stream.Exchange(info.AssetID.nBolsa);
  stream.Value(info.AssetID.strTicker);
  since(1, info.AssetID.ftFeed);
  since(0, info.bImport, info.dtChange, info.AfterType);
  stream.Narrow(info.nLote);
  since(0, info.nMinTradeVolume, info.nTickSizeDenominator, info.sMinPriceIncrement);
  // These two grew in place: layouts 0 and 1 hold them in 32 bits, later ones in their full width.
  if (stream.Has(2)) {
    since(2, info.nMinOrderQtd, info.nMaxOrderQtd);
  } else {
    stream.Narrow(info.nMinOrderQtd);
    stream.Narrow(info.nMaxOrderQtd);
  }
  since(0, info.pcPriceCurrency, info.pcSettlCurrency, info.stSecurityType, info.ssSecuritySubType,
        info.strDescription, info.sContractMultiplier, info.strCFICode, info.dtIssueDate, info.strGroup,
        info.strAsset, info.dtMaturity, info.dtValidity, info.sStrikePrice, info.pcStrikeCurrency,
        info.bBuyOption, info.arInfoUnderlying, info.strSetor, info.strSubSetor, info.strSegmento);
  since(2, info.nTimeZone, info.dPriceBookInc, info.dMinOrderIncrement, info.nQtdDigits, info.dQtdIncrement,
        info.nDisplayPriceDigits, info.ptPriceType, info.strCurrentContract, info.strISINCode,
        info.strNiceName, info.nQtdDigitsSuperDOM, info.nQtdDefault);
  since(3, info.spdtOrvessaPriceDisplay);
  since(4, info.esExerciseStyle);
  since(5, info.dMinNotional);
  since(6, info.strCurrency);
  since(7, info.bIsInvalid);
  since(8, info.bFromServer);
  since(9, info.strAlgoHash, info.strProofType, info.strBaseAsset);
  since(10, info.dIPOPrice, info.dtFirstTradingDay);
  since(11, info.dDSPriceMult, info.ctCryptoType, info.cstCryptoSubType, info.nDisplayQtyDigits,
        info.nLeverage);
  since(12, info.bDailyOnly);
  since(13, info.dtFirstTrade, info.dtFirstDaily);
  since(14, info.strMarginAsset);
  since(15, info.ntBrevantiType);
  since(16, info.tFundType);
}

TNewTickerInfo ReadInfo(TInfoReader& reader, const TTickerInfoFileRules& rules,
                        const TExchangeManager& exchanges) {
  TNewTickerInfo info;
  TransferInfo(reader, info);
  // Unless the rules accept it, the flag stored since version 12 is dropped.
  if (reader.Has(12) && !rules.bFromServerSince12) info.bFromServer = false;
  // Not in the file, so it is derived once the other fields are there.
  info.atAtivoType = GetTipoAtivo(exchanges, info);

  constexpr int32_t kMaxDigits = 16;
  // Widened before abs, because the lowest int has no positive counterpart. Values from -16 to 16
  // pass; 17 is reported and becomes 2, and the record is kept.
  if (std::abs(static_cast<int64_t>(info.nTickSizeDenominator)) > kMaxDigits) {
    SilentExceptionText(RecordText(rules.strDigitsText, info.nTickSizeDenominator,
                                   " Asset: ", info.AssetID.ToString(), " Version: ", reader.Version()));
    info.nTickSizeDenominator = 2;
  }
  if (info.AssetID.nBolsa == 'B' && TextLength(info.AssetID.strTicker) > 4) {
    const char type = info.AssetID.GetOptionType();
    // The option type from the ticker overrides the stored flag: 'C' gives true, others false.
    // Only 'I' under bOnlyPutsAreNoCalls leaves the flag as it was read.
    if (type != 'I' || !rules.bOnlyPutsAreNoCalls) info.bBuyOption = type == 'C';
  }
  return info;
}

std::optional<TNewTickerInfo> FromStream(std::string_view payload, const TTickerInfoFileRules& rules,
                                         const TExchangeManager& exchanges) {
  try {
    TInfoReader reader(payload, rules);
    return ReadInfo(reader, rules, exchanges);
  } catch (const std::exception& error) {
    // An empty payload has no version byte to quote, and reading it may be the very failure
    // reported here.
    const std::string version = payload.empty() ? "" : std::to_string(static_cast<uint8_t>(payload[0]));
    const std::string text =
        std::string(rules.strClass) + ".FromStream Failed Versão: " + version + " Erro: " + error.what();
    LogError(text);
    SilentExceptionText(text);
    return std::nullopt;
  }
}

// ---- What older versions wrote

// They kept a record also for refused tickers of which they knew nothing else.
bool IsMarkAlone(const TNewTickerInfo& info) {
  // Copies into a blank record what a mark may hold, including what ReadInfo derives by itself.
  // Any other field that differs from its default makes the two unequal, and the record counts as
  // real.
  TNewTickerInfo mark;
  mark.AssetID = info.AssetID;
  mark.bImport = info.bImport;
  mark.dtChange = info.dtChange;
  mark.dtMaturity = info.dtMaturity;
  mark.dtValidity = info.dtValidity;
  mark.bBuyOption = info.bBuyOption;
  mark.atAtivoType = info.atAtivoType;
  mark.bIsInvalid = info.bIsInvalid;
  mark.bFromServer = info.bFromServer;
  return info == mark;
}

// They also wrote that orders for coins move in steps of 0.01 where the server had told none: until it tells
// one, nobody knows.
bool IsStepAssumed(const TNewTickerInfo& info, const TExchangeManager& exchanges) {
  // With 2 digits a step of 0.01 is plausible and stays; with 5 it is taken as assumed. ReadInfo
  // has already turned impossible digit counts into 2, so those never match.
  return exchanges.IsRerize(info.AssetID.nBolsa) && info.dMinOrderIncrement == 0.01 &&
         info.nTickSizeDenominator > 2;
}

// ---- Frames

// The frame at the beginning of the bytes: its length, 0 when there is none, nothing while its end is
// missing.
std::optional<size_t> FrameLength(std::string_view bytes) {
  // The caller guarantees at least kFrameOverhead bytes, enough for the start byte and the length.
  if (bytes[0] != kStart) return 0;
  uint32_t length = 0;
  std::memcpy(&length, &bytes[1], sizeof length);
  // Checked before the test for missing bytes; otherwise a stray start byte with a huge length
  // would hold up the scan waiting for an end that never comes.
  if (length < kFrameOverhead || length > kMaxFrame) return 0;
  if (length > bytes.size()) return std::nullopt;
  return bytes[length - 1] == kEnd ? length : 0;
}

// Calls `take` for each payload, skips what is no frame, and answers how many bytes are done with.
template <class Take>
size_t ScanFrames(std::string_view bytes, bool isEnd, Take&& take) {
  size_t position = 0;
  while (position + kFrameOverhead <= bytes.size()) {
    const std::optional<size_t> length = FrameLength(bytes.substr(position));
    // An incomplete frame waits for the next block. At the end of the file it counts as no frame,
    // and the scan goes on behind its start byte, where a whole frame may still follow.
    if (!length && !isEnd) break;
    if (const size_t known = length.value_or(0); known > 0) {
      // A frame of 20 bytes yields the 14 from offset 5. The view points into the caller's buffer
      // and is valid only during the call.
      take(bytes.substr(position + kHeadSize, known - kFrameOverhead));
      position += known;
    } else {
      ++position;
    }
  }
  return position;
}

std::string FilePath(std::string_view name) { return GetModuleFolder() + std::string(name); }

}  // namespace

TTickerInfoLoad LoadTickerInfo(const TTickerInfoFileRules& rules, const TExchangeManager& a_ExchangeManager,
                               const std::function<void(TNewTickerInfo)>& add) {
  const auto* const name = std::ranges::find_if(
      kFileNames, [](std::string_view candidate) { return platform::FileExists(FilePath(candidate)); });
  if (name == std::end(kFileNames)) return TTickerInfoLoad::NoFile;
  try {
    platform::File file(FilePath(*name), platform::File::Access::Read);
    std::string waiting;
    for (bool isEnd = false; !isEnd;) {
      const std::string block = file.Read(kBlock);
      // A short block marks the end. If the size is an exact multiple of kBlock, one more, empty
      // read does so.
      isEnd = block.size() < kBlock;
      waiting += block;
      // What the scan is not done with stays in front of the next block, so frames may cross block
      // borders. The erase comes after the scan, when no payload view is in use any more.
      waiting.erase(0, ScanFrames(waiting, isEnd, [&](std::string_view payload) {
                      std::optional<TNewTickerInfo> info = FromStream(payload, rules, a_ExchangeManager);
                      if (!info || (info->bIsInvalid && IsMarkAlone(*info))) return;
                      // An invalid record that holds more than a mark is kept as a valid one.
                      info->bIsInvalid = false;
                      if (IsStepAssumed(*info, a_ExchangeManager)) info->dMinOrderIncrement = 0;
                      add(std::move(*info));
                    }));
    }
    // Also the answer when single records could not be decoded.
    return TTickerInfoLoad::Loaded;
  } catch (...) {
    // Records handed to add before the failure are not taken back.
    const std::string text = std::string(rules.strClass) + ".LoadFromFile Failed ";
    LogError(text);
    SilentExceptionText(text + CurrentExceptionText());
    return TTickerInfoLoad::Failed;
  }
}

std::string TickerInfoToFrame(const TNewTickerInfo& Info) {
  TInfoWriter payload;
  TransferInfo(payload, Info);
  const size_t length = payload.Bytes().size() + kFrameOverhead;
  // FrameLength would reject a longer frame, so none is made: a payload of 6138 bytes still fits,
  // 6139 gives an empty string, and saving then leaves that record out.
  if (length > kMaxFrame) return {};
  TBinaryWriter frame;
  frame.Write(kStart);
  frame.Write(static_cast<uint32_t>(length));
  frame.WriteBytes(payload.Bytes());
  frame.Write(kEnd);
  return frame.TakeBytes();
}

void SaveTickerInfo(const TExchangeManager& a_ExchangeManager, const std::vector<TTickerInfoRef>& infos) {
  const std::string path = FilePath(kFileNames[0]);
  if (infos.empty()) return DeleteFileIfExists(path);
  std::string frames;
  for (const TTickerInfoRef& info : infos) {
    // Replayed assets are not stored. If there are no others, an empty file is written, which
    // loads as Loaded without records.
    if (!a_ExchangeManager.IsReplay(info->AssetID.nBolsa)) frames += TickerInfoToFrame(*info);
  }
  platform::WriteWholeFile(path, frames);
}

}  // namespace kestro
