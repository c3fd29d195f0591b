/*
 * Turns the identifier of a series into an object that is ready for use. The parameters are
 * checked first, then the level picks a maker, a plain function that constructs one class, and
 * Init() runs on the finished object before the caller owns it. A refused identifier ends in a
 * statistic and null, so callers have to test the result.
 */
#include "series/DataSerieFactoryU.h"

#include "logging/StatisticWriterU.h"
#include "series/BookMapDataSerieU.h"
#include "series/BrickDataSerieU.h"
#include "series/DataSerieUtilsU.h"
#include "series/PeriodDataSerieU.h"
#include "series/SessionBarDataSerieU.h"
#include "series/TradeDataSerieU.h"
#include "series/VolumeProfileDataSerieU.h"

namespace kestro {
namespace {

using TMake = std::unique_ptr<TCustomDataSerie> (*)(ISerieOwner&, const TDataSerieIdentifier&,
                                                    TCustomDataSerie*);

// Each class used with this needs the same constructor, in which the base comes before the level.
// The lambda captures nothing and so converts to TMake, which lets FindKind() return different
// classes as pointers of one type.
template <class Serie>
constexpr TMake kMake = [](ISerieOwner& data, const TDataSerieIdentifier& id,
                           TCustomDataSerie* base) -> std::unique_ptr<TCustomDataSerie> {
  return std::make_unique<Serie>(data, base, id.Level, id.Offset, id.Factor);
};

TMake FindKind(const TDataSerieIdentifier& id) {
  using enum TDataSerieLevel;
  switch (id.Level) {
    case Trade:
      return kMake<TTradeQuoteDataSerie>;
    case Minute:
    case Second:
      return kMake<TMinuteDataSerie>;
    case Day:
    case Week:
    case Month:
    case Year:
      return kMake<TDailyDataSerie>;
    case Aggressor:
      return kMake<TAgressorDataSerie>;
    case Lot:
      return kMake<TLoteDataSerie>;
    case Tick:
      return kMake<TVariationDataSerie>;
    case Inversion:
      return kMake<TInversionDataSerie>;
    case Qtd:
      return kMake<TQtdDataSerie>;
    case Renko:
      return kMake<TRenkoDataSerie>;
    case Range:
      return kMake<TRangeDataSerie>;
    case PointFigure:
      return kMake<TPointFigureDataSerie>;
    case Kagi:
      return kMake<TKagiChartDataSerie>;
    case PriceAction:
      return kMake<TPriceActionDataSerie>;
    case VarInv:
      return kMake<TVariationInversionDataSerie>;
    case Volume:
      return kMake<TVolumeProfileDataSerie>;
    case BookMap:
      return kMake<TBookMapDataSerie>;
    default:
      return nullptr;
  }
}

}  // namespace

std::unique_ptr<TCustomDataSerie> CreateDataSerieOfKind(ISerieOwner& a_Data, const TDataSerieIdentifier& id,
                                                        TCustomDataSerie* a_BaseDataSerie) {
  // A known level alone is not enough: Minute with an offset of 721 gives null, as its range ends
  // at 720.
  const TMake make = IsValidSerieParams(id.Level, id.Offset, id.Factor) ? FindKind(id) : nullptr;
  if (!make) {
    SendStatistic(TStatisticType::stWrongSerie, id.ToString());
    return nullptr;
  }
  // A trade series takes only its owner: the maker found for its level goes unused, and so does a
  // base.
  std::unique_ptr<TCustomDataSerie> serie =
      id.IsTradeSerie() ? std::make_unique<TTradeDataSerie>(a_Data) : make(a_Data, id, a_BaseDataSerie);
  serie->Init();
  return serie;
}

}  // namespace kestro
