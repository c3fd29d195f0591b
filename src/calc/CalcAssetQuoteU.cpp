#include "calc/CalcAssetQuoteU.h"

#include "calc/CalcAssetU.h"

namespace kestro {

TCalcAssetQuote::TCalcAssetQuote(TCalcAsset& a_Parent) : m_Parent(a_Parent) {}

const TAssetIdentifier& TCalcAssetQuote::GetAssetID() const { return m_Parent.GetAssetID(); }

void TCalcAssetQuote::AddQuotes(const TSerieSignals&) {}
void TCalcAssetQuote::AddLastClose(const AssetCloseRec&) {}
void TCalcAssetQuote::AddTinyBook(const TinyBookAggregatedData&) {}
void TCalcAssetQuote::AddIVRank(const TIVRankSignal&) {}
void TCalcAssetQuote::AddTunnelSignal(const TTunnelSignal&) {}
void TCalcAssetQuote::AddAssetState(const TickState&) {}
void TCalcAssetQuote::AddTheoreticalInfo(const TheoreticalPrice&) {}
void TCalcAssetQuote::ConnectionChanged() {}
void TCalcAssetQuote::UpdateHistory() {}
void TCalcAssetQuote::RefreshLastQuote() {}

}  // namespace kestro
