#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <vector>

#include "assets/KnownAssets.h"
#include "calc/CalcAdjustAssetU.h"
#include "net/ClientDataTypesU.h"
#include "records/DataSerieRecords.h"

namespace kestro {

// The corporate events of the assets on the calculation thread. They are kept for the next run in
// NewAdjust.aju.
class TCalcAdjustManager final {
 public:
  TCalcAdjustManager();   // reads the file
  ~TCalcAdjustManager();  // writes it
  TCalcAdjustManager(const TCalcAdjustManager&) = delete;
  TCalcAdjustManager& operator=(const TCalcAdjustManager&) = delete;

  // Null for crypto currencies, which have no such events.
  TCalcAdjustAsset* FindAsset(const TAssetIdentifier& AssetID, bool bCreate);
  // For the series of an asset: also asks the server for its events.
  TCalcAdjustAsset* GetAdjustAsset(const TAssetIdentifier& AssetID);
  void RemoveAsset(const TAssetIdentifier& AssetID) { m_dicAssets.Remove(AssetID); }

  // The servers of these exchanges are there: what series are adjusted by may have changed meanwhile.
  void StartDataRequest(bool bReplay, const TServerExchanges& a_arExchanges, const TServerExchanges& all);
  void RequestAdjusts(const TAssetIdentifier& AssetID);  // for the connector thread
  void AdjustHistory(AdjustMessageResultRec Adjusts);    // as the server sends it

  // Sets the view that the assets are to change to, and answers those that have another one. The caller
  // changes them one by one, since each can take long.
  std::vector<TAssetIdentifier> ChangeAdjustView(const TAdjustView& view);
  const TAdjustView& View() const { return m_View; }
  size_t AssetCount() const {
    return static_cast<size_t>(std::distance(m_dicAssets.begin(), m_dicAssets.end()));
  }
  // The factor of the series that an indicator over this one reads under the present view.
  int32_t GetAdjustFactor(const TDataSerieIdentifier& a_DataSerieID) const;

 private:
  void SaveToFile() const;
  void LoadFromFile();

  TKnownAssets<TCalcAdjustAsset> m_dicAssets;
  TAdjustView m_View;
};

}  // namespace kestro
