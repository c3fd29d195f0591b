/*
 * Turns the reference data of an asset into one text for the logs. The text grows in three steps:
 * the older fields as plain name and value pairs, the newer ones behind padded labels, and then a
 * pair for each underlying. The macros build a label from the member's own name, so renaming a
 * member changes the logged text too.
 */
#include "records/TickerInfoRecords.h"

#include <fmt/format.h>

#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

// Leaves out bIsInvalid, bFromServer, dIPOPrice, dtFirstTradingDay and strMarginAsset, so two
// records that compare unequal can still give the same text. A new member has to be added here by
// hand.
std::string TNewTickerInfo::ToString() const {
#define FIELD(name) " " #name ": ", name
#define DATE(name) " " #name ": ", DateToLogString(name)
  std::string text = RecordText(
      " AssetID: ", AssetID.ToString(), FIELD(bImport), DATE(dtChange), FIELD(AfterType), FIELD(nLote),
      FIELD(nMinTradeVolume), FIELD(nTickSizeDenominator), FIELD(sMinPriceIncrement), FIELD(nMinOrderQtd),
      FIELD(nMaxOrderQtd), FIELD(pcPriceCurrency), FIELD(pcSettlCurrency), FIELD(stSecurityType),
      FIELD(ssSecuritySubType), FIELD(ntBrevantiType), FIELD(strDescription), FIELD(strNiceName),
      FIELD(sContractMultiplier), FIELD(strCFICode), DATE(dtIssueDate), FIELD(strGroup), FIELD(strAsset),
      DATE(dtMaturity), DATE(dtValidity), FIELD(sStrikePrice), FIELD(pcStrikeCurrency),
      FIELD(spdtOrvessaPriceDisplay), FIELD(bBuyOption), FIELD(strSetor), FIELD(strSubSetor),
      FIELD(strSegmento), FIELD(atAtivoType), FIELD(nTimeZone), FIELD(dPriceBookInc),
      FIELD(dMinOrderIncrement), FIELD(nQtdDigits), FIELD(dQtdIncrement), FIELD(nDisplayPriceDigits),
      FIELD(ptPriceType), FIELD(strCurrentContract), FIELD(strISINCode), FIELD(nQtdDigitsSuperDOM),
      FIELD(nQtdDefault), FIELD(bHistoric), " arInfoUnderlyingCount: ", arInfoUnderlying.size());
#undef FIELD
#undef DATE

  // The newer fields stand in columns.
  const auto label = [](std::string_view name) { return fmt::format(" {:<23}", fmt::format("{}:", name)); };
  // A label is a space, the name with its colon, and padding to 23 characters: "nLeverage:" has 10
  // and gets 13 blanks. bDailyOnly is written as -1 for true and 0 for false.
  text += RecordText(label("esExerciseStyle"), esExerciseStyle, label("dMinNotional"), dMinNotional,
                     label("strCurrency"), strCurrency, label("strAlgoHash"), strAlgoHash,
                     label("strProofType"), strProofType, label("strBaseAsset"), strBaseAsset,
                     label("dDSPriceMult"), dDSPriceMult, label("csCryptoType"), ctCryptoType,
                     label("csCryptoSubType"), cstCryptoSubType, label("nDisplayQtyDigits"),
                     nDisplayQtyDigits, label("nLeverage"), nLeverage, label("bDailyOnly"),
                     bDailyOnly ? -1 : 0, label("dtFirstTrade"), DateToLogString(dtFirstTrade),
                     label("dtFirstDaily"), DateToLogString(dtFirstDaily), label("tFundType"), tFundType);

  // The index becomes part of the label, counting from 0: strTicker0, sPercent0, strTicker1 and so
  // on. With no underlyings nothing is added, and the count of 0 above is the only trace.
  for (size_t i = 0; i < arInfoUnderlying.size(); ++i) {
    text += RecordText(" strTicker", i, ": ", arInfoUnderlying[i].strTicker, " sPercent", i, ": ",
                       arInfoUnderlying[i].sPercent);
  }
  return text;
}

}  // namespace kestro
