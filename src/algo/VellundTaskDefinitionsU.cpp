// What a task is to do, as the server tells it. Requests carry the same fields in another order.
#include "algo/VellundProtocolDecoderU.h"
#include "marketdata/LumeranManagerU.h"

namespace kestro {
namespace {

using krell::Ansi;

// Counterpart of TServerAsset: the exchange code first, then the ticker, and the pair is turned
// back with FromServerAsset. Assets reach the task records through here, apart from those of
// hedges.
TAssetIdentifier TakeAsset(TKrellFields& fields) {
  TAssetIdentifier asset;
  fields.Read(asset.nBolsa, Ansi{asset.strTicker});
  return FromServerAsset(asset);
}

// Here the order is the same as in the request, so this and TCross have to change together.
void ReadCross(TKrellFields& fields, TCrossAccounts& p) {
  fields.Read(p.nBuyBroker, Ansi{p.strBuyAccountID}, Ansi{p.strBuySubAccountID}, p.nBuyQtd, p.dBuyFin,
              p.dBuyLimitPrice, p.dBuyMaxPart, p.nSellBroker, Ansi{p.strSellAccountID},
              Ansi{p.strSellSubAccountID}, p.nSellQtd, p.dSellFin, p.dSellLimitPrice, p.dSellMaxPart);
}

// Only the first five of the eight fields that TInterventions writes. Each caller reads
// bRedistAfterPause, nQtdMaxMarket and bAutoRedist itself, since their place depends on the
// strategy.
void ReadInterventions(TKrellFields& fields, TWAPParameters& p) {
  fields.Read(p.nInterventions, p.dAggressiveness, p.bFollowTendency, p.bFinalAdjustment);
  p.nRandom = fields.Take<uint8_t>();
}

// One for each strategy.
struct TParameterReader {
  TKrellFields& fields;

  // The reserve times stand between nRandom and bRedistAfterPause, not at the end as in the
  // request.
  void operator()(VWAPParameters& p) const {
    ReadInterventions(fields, p);
    fields.Read(p.dtBeginReserves, p.dtEndReserves, p.bRedistAfterPause, p.nQtdMaxMarket, p.bAutoRedist);
  }
  void operator()(TWAPParameters& p) const {
    ReadInterventions(fields, p);
    fields.Read(p.bRedistAfterPause, p.nQtdMaxMarket, p.bAutoRedist);
  }
  void operator()(POVParameters& p) const { fields.Read(p.dAggressiveness, p.nMinQtd); }
  void operator()(SniperParameters& p) const { fields.Read(p.nMinQtd); }
  void operator()(BestExecParameters& p) const {
    fields.Read(p.dMiniPercentage, Ansi{p.strMiniTicker}, p.bDeepQty);
  }
  // The list gets its full size before the levels are filled in place, so a read that fails midway
  // does not shorten it.
  void operator()(ScaleInParameters& p) const {
    fields.Read(p.dAggressiveness, p.nMinQtd);
    p.lstScaleIn.resize(static_cast<size_t>(fields.ReadCount(24)));
    for (TScaleIn& level : p.lstScaleIn) fields.Read(level.dPriceMin, level.dPriceMax, level.dMShare);
  }
  void operator()(TWAPCrossParameters& p) const {
    ReadInterventions(fields, p);
    fields.Read(p.bRedistAfterPause);
    ReadCross(fields, p);
    fields.Read(p.mptPriceType, p.nMinQtd, p.bFillAtMarket, p.nQtdMaxMarket, p.bAutoRedist);
  }
  // Cannot build on the overload for TWAP crosses as the writer does: the reserve times stand in
  // the middle, between bFillAtMarket and nQtdMaxMarket.
  void operator()(VWAPCrossParameters& p) const {
    ReadInterventions(fields, p);
    fields.Read(p.bRedistAfterPause);
    ReadCross(fields, p);
    fields.Read(p.mptPriceType, p.nMinQtd, p.bFillAtMarket, p.dtBeginReserves, p.dtEndReserves,
                p.nQtdMaxMarket, p.bAutoRedist);
  }
  void operator()(POVCrossParameters& p) const {
    fields.Read(p.dAggressiveness, p.nMinQtd);
    ReadCross(fields, p);
    fields.Read(p.mptPriceType, p.bFillAtMarket);
  }
  void operator()(SniperCrossParameters& p) const {
    fields.Read(p.nMinQtd);
    ReadCross(fields, p);
  }
  void operator()(IcebergParameters& p) const { fields.Read(p.bIcebergB3); }
  void operator()(SwitchParameters& p) const {
    fields.Read(p.nStopLossQtd, p.dLimitStopLoss, p.dTriggerStopLoss, p.bQtdMaxVisivel, p.nPeggedConfig,
                p.dDiferential);
  }
  // Reads nothing. Bytes the server sent for such a strategy are logged and skipped by the block
  // around this call.
  template <class NotSent>
  void operator()(const NotSent&) const {}
};

// Each hedge has its own length, so longer entries do not disturb the next one: if 60 bytes are
// declared and 52 are read here, 8 are logged and reading goes on behind the 60.
THedgeParameters DecodeItemHedge(TKrellFields& fields) {
  THedgeParameters hedge;
  ReadVellundBlock(fields, "DecodeItemHedge", [&](auto&&) {
    fields.Read(hedge.nCorretoraID, Ansi{hedge.strAccountID}, Ansi{hedge.strSubAccountID},
                Ansi{hedge.HedgeID.strTicker}, hedge.HedgeID.nBolsa, hedge.bosSide, hedge.htHedgeType,
                hedge.nQuantity, hedge.dHedgeFactor, hedge.dRoundHedgePerc, hedge.hrtRatioType,
                hedge.dABRatio);
  });
  return hedge;
}

TParticipativaRec DecodeParticipativa(TKrellFields& fields) {
  TParticipativaRec p{.AssetID = TakeAsset(fields)};
  fields.Read(p.nTotalQuantity, p.dFinancial, p.nOrderQuantity, p.bosSide, p.dPrice, p.dWouldPrice,
              p.nWouldQuantity, p.nWouldQuantityAparente);
  // Keeps the five lowest bits: 0xE3 becomes 0x03. Flags of a newer server that are unknown here
  // do not get into the task.
  p.pcConfigs = fields.Take<uint8_t>() & 0x1F;
  fields.Read(p.dGapLimit, p.nForceSeconds, p.dMarketShare, p.nFilter, p.dFilterPrice, p.psStrategy,
              p.aesStyle);
  // Needs psStrategy, which was read just before: it decides which alternative Params gets, and
  // this in turn decides which overload reads the fields.
  ReadVellundBlock(fields, "DecodeTypeStg", [&](auto&&) {
    p.Params = NewStrategyParameters(p.psStrategy);
    std::visit(TParameterReader{fields}, p.Params);
  });
  // Validity stays Unknown unless the style is aesFixedPrice. What other styles put into this
  // block is skipped; dGhostPrice is read behind it for all of them.
  ReadVellundBlock(fields, "DecodeStyle", [&](auto&&) {
    p.btfValidity = TOrderValidity::Unknown;
    if (p.aesStyle == TAlgoExecutionStyle::aesFixedPrice) fields.Read(p.btfValidity);
  });
  fields.Read(p.dGhostPrice, p.dPriceOffset1);
  // Masked before it is compared below. A higher bit left in place would make that test fail, and
  // the bytes of the reference asset would be taken for nMaxSpread.
  p.lprRules = fields.Take<uint8_t>() & 0x07;
  fields.Read(p.nClosingAditional, p.bClosingRest);
  // Stops at the first failed read, so a damaged frame does not fill the list with empty hedges.
  for (int32_t count = fields.ReadCount(2); count > 0 && !fields.Failed(); --count)
    p.lstHedge.push_back(DecodeItemHedge(fields));
  if (p.lprRules == TParticipativaRec::kReferenceAsset) p.RefAssetID = TakeAsset(fields);
  fields.Read(p.nMaxSpread, p.dPriceOffset2, p.dStopPrice, p.dWouldFinancial);
  return p;
}

TSpreadAsset DecodeSpreadAsset(TKrellFields& fields) {
  TSpreadAsset leg;
  ReadVellundBlock(fields, "DecodeSpread", [&](auto&&) {
    leg.AssetID = TakeAsset(fields);
    fields.Read(leg.nTotalQuantity, leg.bosSide, leg.nMaxFishing, leg.nMinFishing);
    leg.nAssetConfig = fields.Take<uint8_t>() & 0x03;
    fields.Read(leg.frRule);
  });
  return leg;
}

// The strategy is read after the legs and before the groups that depend on it. dCasado comes for
// each strategy here, while a request sends it only for ssRatioCasadoDolar.
TSpreadRec DecodeSpread(TKrellFields& fields) {
  TSpreadRec s;
  for (auto count = fields.Take<uint8_t>(); count > 0 && !fields.Failed(); --count)
    s.lstAssets.push_back(DecodeSpreadAsset(fields));
  fields.Read(s.ssStrategy, s.sTarget);
  s.nConfig = fields.Take<uint8_t>() & 0x1F;
  fields.Read(s.nAttachedFishing, s.crRoutine, s.nAutomatic, s.dCasado);
  // Brokers are sent only for crosses; for the rest they are set to 0 so that they have a defined
  // value.
  s.nBuyBroker = s.nSellBroker = 0;
  if (s.IsCross()) {
    fields.Read(s.nBuyBroker, Ansi{s.strBuyAccountID}, Ansi{s.strBuySubAccountID}, s.nSellBroker,
                Ansi{s.strSellAccountID}, Ansi{s.strSellSubAccountID});
  }
  fields.Read(s.nCorrectionMargin);
  if (s.ssStrategy == TSpreadStrategy::ssCashCarry) {
    fields.Read(s.nQtdInterventions, s.ccrTaxRate, s.dFixedRate);
    s.cccConfigs = fields.Take<uint8_t>() & 0x03;
    s.lstDistribution.resize(static_cast<size_t>(fields.ReadCount(11)));
    for (TCashDistribution& cash : s.lstDistribution)
      fields.Read(Ansi{cash.strTicker}, cash.nNewQtd, cash.ccdDistType, cash.crType);
    fields.Read(s.dMaxFinAtContras);
  }
  fields.Read(s.bManualQty);
  return s;
}

// The type stays outside the block and is kept even when it is not known here. Such a task ends up
// with an empty Corvath, and its block is skipped by its length.
TCustomRec DecodeCustom(TKrellFields& fields) {
  const auto type = fields.Take<int32_t>();
  TCustomRec custom{.tptType = static_cast<TCustomType>(type), .Corvath = {}};
  ReadVellundBlock(fields, "DecodeCustom", [&](auto&&) {
    if (type != static_cast<int32_t>(TCustomType::tptCorvath)) return;
    TCustomCorvathRec& c = custom.Corvath.emplace();
    c.AssetID = TakeAsset(fields);
    fields.Read(c.nQtd, c.bAllowReentry, c.dTargetMin, c.dTargetMax, c.nBookMinQtd, c.dMarketSharePerc,
                c.nBreakeven, c.nStopLoss, c.nSpreadLoss, c.bZeroPosition);
    // The market makers come last, behind bZeroPosition; in a request they come before it.
    for (auto count = fields.Take<uint8_t>(); count > 0 && !fields.Failed(); --count)
      c.lstMarketMakers.push_back(fields.Take<int32_t>());
  });
  return custom;
}

}  // namespace

// ttType has to be set before this call, as it alone picks the decoder. With another type
// Definition stays as it was and the block is skipped. The inner blocks count within this one, and
// whatever they do, reading resumes at the end declared here.
void DecodeInfoByType(TTaskRec& Task, TKrellFields& fields) {
  ReadVellundBlock(fields, "DecodeInfoByType", [&](auto&&) {
    if (Task.ttType == TAlgoTaskType::ttParticipativa) Task.Definition = DecodeParticipativa(fields);
    if (Task.ttType == TAlgoTaskType::ttSpread) Task.Definition = DecodeSpread(fields);
    if (Task.ttType == TAlgoTaskType::ttCustom) Task.Definition = DecodeCustom(fields);
  });
}

}  // namespace kestro
