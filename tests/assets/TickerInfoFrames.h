/*
 * Builds the bytes of a ticker file independently of the program's own writer, so that tests can
 * compare the two and make files of older layouts. Frame puts the fields of one ticker in order
 * through TFrameWriter, leaving out what its version did not yet have, and Framed puts the marks
 * and the length around them. FrameInfo is the same record as a TNewTickerInfo. The two must be
 * changed together, as nothing but the tests links them.
 */
#pragma once

#include <string>
#include <string_view>

#include "core/FileUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "records/TickerInfoRecords.h"

// The file of ticker information, written byte by byte as older and newer programs did.
namespace kestro::test {

inline std::string TickerFile(std::string_view name = "newInfoReg5.dat") {
  return GetModuleFolder() + std::string(name);
}

// What is in the frames below.
inline TNewTickerInfo FrameInfo(std::string_view ticker) {
  // Numbers and texts differ from field to field wherever they can, so that two fields in the
  // wrong order show up. The description is UTF-8 here but Windows-1252 in the frame.
  return {.AssetID = {std::string(ticker), 'B', 7},
          .bImport = true,
          .dtChange = 45000.5,
          .AfterType = TAfterType::After_D1,
          .nLote = 100,
          .nMinTradeVolume = 2,
          .nTickSizeDenominator = 3,
          .sMinPriceIncrement = 0.005,
          .nMinOrderQtd = 4,
          .nMaxOrderQtd = 5000,
          .pcPriceCurrency = 2,
          .pcSettlCurrency = 1,
          .stSecurityType = TSecurityType::Stock,
          .ssSecuritySubType = TSecuritySubType::Stock,
          .ntBrevantiType = TBrevantiType::ntForex,
          .strDescription = "Ação",
          .strNiceName = "Nice",
          .sContractMultiplier = 0.5,
          .strCFICode = "ES",
          .dtIssueDate = 40000,
          .strGroup = "G",
          .strAsset = "A",
          .dtMaturity = 46000,
          .dtValidity = 46001,
          .sStrikePrice = 12.5,
          .pcStrikeCurrency = 3,
          .spdtOrvessaPriceDisplay = 9,
          .bBuyOption = true,
          .arInfoUnderlying = {{"U1", 60}, {"U2", 40}},
          .strSetor = "S1",
          .strSubSetor = "S2",
          .strSegmento = "S3",
          .nTimeZone = -3,
          .dPriceBookInc = 0.02,
          .dMinOrderIncrement = 0.03,
          .nQtdDigits = 6,
          .dQtdIncrement = 0.001,
          .nDisplayPriceDigits = 5,
          .ptPriceType = TPriceType::ptInterest,
          .strCurrentContract = "C",
          .strISINCode = "BR",
          .nQtdDigitsSuperDOM = 8,
          .nQtdDefault = 9,
          .esExerciseStyle = 1,
          .dMinNotional = 10,
          .strCurrency = "EUR",
          .bFromServer = true,
          .strAlgoHash = "H",
          .strProofType = "P",
          .strBaseAsset = "BTC",
          .dIPOPrice = 11,
          .dtFirstTradingDay = 41000,
          .dDSPriceMult = 12,
          .ctCryptoType = TCryptoType::ctOptions,
          .cstCryptoSubType = TCryptoSubType::csNone,
          .nDisplayQtyDigits = 13,
          .nLeverage = 14,
          .strMarginAsset = "M",
          .bDailyOnly = true,
          .dtFirstTrade = 42000,
          .dtFirstDaily = 43000,
          .tFundType = TTradeFundType::tftMargin};
}

inline std::string Framed(const std::string& payload) {
  TBinaryWriter frame;
  frame.Write<uint8_t>(2);
  // The length covers the whole frame: the opening mark, its own four bytes, the payload and the
  // closing mark. A payload of 10 bytes gives 16.
  frame.Write(static_cast<uint32_t>(payload.size() + 6));
  frame.WriteBytes(payload);
  frame.Write<uint8_t>(3);
  return frame.TakeBytes();
}

class TFrameWriter final {
 public:
  // The values are written from left to right, and the type of each decides its width: 4 takes
  // four bytes, int64_t{4} eight and byte(4) one. Taking them by value turns literals into const
  // char*, which Put accepts.
  template <class... Values>
  void Add(Values... values) {
    (Put(values), ...);
  }
  const std::string& Bytes() const { return m_Writer.Bytes(); }

 private:
  // Texts have a 16-bit length in front and no zero at the end.
  void Put(const char* text) {
    const std::string_view bytes(text);
    m_Writer.Write(static_cast<uint16_t>(bytes.size()));
    m_Writer.WriteBytes(bytes);
  }
  void Put(int32_t value) { m_Writer.Write(value); }
  void Put(int64_t value) { m_Writer.Write(value); }
  void Put(uint8_t value) { m_Writer.Write(value); }
  void Put(double value) { m_Writer.Write(value); }
  TBinaryWriter m_Writer;
};

// `description` in Windows-1252.
inline std::string Frame(uint8_t version, std::string_view ticker,
                         const std::string& description = "A\xE7\xE3o") {
  const auto byte = [](int value) { return static_cast<uint8_t>(value); };
  const std::string name(ticker);
  // A version above 16 keeps its own number in the first field but has the fields of version 4.
  // Version 200 therefore has the exercise style, added in 4, but not the minimum notional, added
  // in 5.
  const uint8_t layout = version > 16 ? 4 : version;
  const auto has = [&](int first) { return layout >= first; };
  TFrameWriter fields;
  fields.Add(version);
  // Version 0 has the exchange as a single byte and no feed, so such a ticker is read back with
  // feed 0 instead of 7.
  has(1) ? fields.Add("B", name.c_str(), byte(7)) : fields.Add(byte('B'), name.c_str());
  fields.Add(byte(1), 45000.5, byte(1), 100, 2, 3, 0.005);
  // These quantities grew from four to eight bytes with version 2, which moves everything behind
  // them.
  has(2) ? fields.Add(int64_t{4}, int64_t{5000}) : fields.Add(4, 5000);
  fields.Add(byte(2), byte(1), byte(5), byte(19), description.c_str(), 0.5, "ES", 40000.0, "G", "A", 46000.0,
             46001.0, 12.5, byte(3), byte(1), byte(2), byte(0), "U1", 60.0, "U2", 40.0, "S1", "S2", "S3");
  if (has(2)) {
    // The nice name first appears here, behind the ISIN code, far from the description it belongs
    // with in FrameInfo.
    fields.Add(-3, 0.02, 0.03, 6, 0.001, 5, byte(1), "C", "BR", "Nice", 8, int64_t{9});
  }
  // From here on a version adds to the end of the one before, so version 9 has everything down to
  // "BTC".
  if (has(3)) fields.Add(byte(9));
  if (has(4)) fields.Add(byte(1));
  if (has(5)) fields.Add(10.0);
  if (has(6)) fields.Add("EUR");
  if (has(7)) fields.Add(byte(0));
  if (has(8)) fields.Add(byte(1));
  if (has(9)) fields.Add("H", "P", "BTC");
  if (has(10)) fields.Add(11.0, 41000.0);
  if (has(11)) fields.Add(12.0, byte(2), byte(8), 13, 14);
  if (has(12)) fields.Add(byte(1));
  if (has(13)) fields.Add(42000.0, 43000.0);
  if (has(14)) fields.Add("M");
  if (has(15)) fields.Add(byte(254));
  if (has(16)) fields.Add(byte(1));
  return Framed(fields.Bytes());
}

}  // namespace kestro::test
