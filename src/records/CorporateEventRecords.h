#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"

// Dividends, splits and the like, and how they change prices.
namespace kestro {

KESTRO_CODES(AdjustType, ajtNone, ajtUnknown,
             ajtJurosRF,          // interest of a fixed-income security
             ajtDividendo,        // dividend
             ajtRendimento,       // income distribution
             ajtSubscricao,       // subscription right
             ajtDesdobramento,    // split
             ajtResgateTotalRF,   // full redemption, fixed income
             ajtResgateTotalRV,   // full redemption, equity
             ajtAmortizacaoRF,    // amortisation, fixed income
             ajtJurosCapProprio,  // interest on own capital
             ajtSubsComRenuncia,  // subscription with waiver
             ajtBonificacao,      // bonus stock
             ajtGrupamento,       // reverse split
             ajtJuncaoSerie,      // merger of series
             ajtCisao);           // spin-off
inline std::string AdjustTypeToString(AdjustType type) { return CodeToShortName(type, "ajt"); }

// Which of these events the prices of a series are adjusted for.
enum class TDataserieAdjustType : uint8_t { datBoth, datNone, datAdjust, datSplit };

struct TAdjustmentRec {
  TAssetIdentifier AssetID;
  AdjustType atTipo{};
  std::string strObserv;  // remark
  double dValue = 0;
  std::string strValue;       // as given
  TDateTime dtAjuste = 0;     // prices before it change
  TDateTime dtDeliber = 0;    // decided
  TDateTime dtPagamento = 0;  // paid
  bool bSoma = false;         // an amount to add, not a factor
  bool bAfetaPreco = false;   // changes prices

  // Whether it counts among the splits, and not among the dividends.
  bool IsSplitAdjust() const;
};

// The factors of all events up to a day.
struct TAdjustMultiplier {
  double dSplitMult = 1;
  double dDividendMult = 1;
  double dQtdMult = 1;

  static TAdjustMultiplier CreateSplit(double value) { return {value, 1, 1}; }
  static TAdjustMultiplier CreateDividend(double value) { return {1, value, 1}; }
  static TAdjustMultiplier CreateQuantity(double value) { return {1, 1, value}; }
  static TAdjustMultiplier Multiply(const TAdjustMultiplier& a, const TAdjustMultiplier& b);

  double AdjustPrice(double price, bool split, bool dividend) const;
  double AdjustWithQuantity(double price, bool split, bool dividend) const;

  bool operator==(const TAdjustMultiplier& other) const;  // bit by bit
};
using TAdjustMultiplierChecksum = TAdjustMultiplier;

// What applies to a value of that date: the multiplier that belongs to the first event after it. The events
// are in the order of their dates; unless each has its multiplier, nothing is adjusted.
TAdjustMultiplier FindAdjustMultiplierForDate(const std::vector<TAdjustmentRec>& lstAdjusts,
                                              const std::vector<TAdjustMultiplier>& lstAdjustMultipliers,
                                              TDateTime dtDate);

// The events of an asset as the server lists them, with its checksum of the list.
struct AdjustMessageResultRec {
  std::vector<TAdjustmentRec> lstAdjusts;
  TAssetIdentifier AssetID;
  uint32_t nChecksum = 0;
};

struct AdjustMessageRequest {
  TAssetIdentifier AssetID;
  TDateTime dtRequest = 0;
  bool bReload = false;
};

}  // namespace kestro
