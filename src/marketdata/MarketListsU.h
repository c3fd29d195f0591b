#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "marketdata/IRequestLine.h"
#include "platform/Thread.h"
#include "records/MarketDataRecords.h"
#include "records/MarketRequestRecords.h"

namespace kestro {

class TProtocolFieldDecoder;

// The assets of an index.
struct TIndexComposition : TFatorReducaoIndice {
  std::vector<TAtivoDeUmIndice> lstAssets;
};

struct TExchangeRankingEntry {
  uint8_t nBolsa = 0;  // 0: not told
  std::vector<TExchangeRankingValue> lstValues;
};
struct TExchangeRankingChange {
  uint16_t nRankID = 0;
  int32_t nFirst = 0, nSecond = 0;
  TExchangeRankingEntry Entry;
};

// The lists that a market-data server keeps: indexes, rankings of assets and of exchanges, securities. What
// was asked for and did not come is asked for again after a login. A complete list goes to the main window, a
// ranking of assets to the window that asked; where there is none, it is dropped.
class TMarketLists final {
 public:
  explicit TMarketLists(IRequestLine& line) : m_Line(line) {}

  void Disconnect();
  void StartDataRequest();

  void RequestIndexList();
  void RequestIndexComposition(const std::string& a_strIndice);
  void RequestAssetRankingList(platform::WindowId a_hHandle, uint8_t nBolsa);
  void SubscribeAssetRanking(const std::string& strRanking, uint8_t nBolsa, bool bSubscribe);
  void RequestSecurityList(const SecurityList& a_Security);
  void RequestExchangeRankingList();
  void SubsUnsSubscribeExchangeRanking(uint16_t nRankID, bool bSubscribe);

  // ---- Messages
  void ProcessIndexList(TProtocolFieldDecoder& decoder);
  void ProcessIndexComposition(TProtocolFieldDecoder& decoder);
  void ProcessAssetRankingList(TProtocolFieldDecoder& decoder);
  void ProcessAssetRankingFull(TProtocolFieldDecoder& decoder);
  template <uint32_t Message>  // WM_ASSETS_RANKING_NEW, _UPDATE or _DELETE
  void ProcessAssetRankingChange(TProtocolFieldDecoder& decoder);
  void ProcessSecurityList(TProtocolFieldDecoder& decoder);
  void ProcessExchangeRankingTypes(TProtocolFieldDecoder& decoder);
  void ProcessExchangeRankingFull(TProtocolFieldDecoder& decoder);
  template <uint32_t Message>  // WM_EXCHANGE_RANKING_NEW or _UPDATE
  void ProcessExchangeRankingChange(TProtocolFieldDecoder& decoder);

 private:
  struct TDataAssetRanking {
    int32_t nID = 0;
    TAssetRankingType artCriterionType{};
    std::string strLabel;
    bool bSolicitouAtivos = false;  // its tickers are subscribed
    TAssetIDList lstBufferAssets;   // received so far
  };
  struct TAssetRankings {
    bool bComplete = false;
    std::vector<TDataAssetRanking> lstRankings;
  };
  struct TExchangeRanking {
    bool bComplete = false;  // the next message begins anew
    std::vector<TExchangeRankingEntry> lstEntries;
  };

  TDataAssetRanking* FindRanking(uint8_t nBolsa, int32_t nID);
  void PostRankings(uint8_t nBolsa, const TAssetRankings& rankings) const;
  void SendSecurityList(int32_t id, const SecurityList& security);

  IRequestLine& m_Line;

  bool m_bWasRequestedIndexList = false;
  std::vector<std::string> m_lstListOfIndexes;
  std::map<std::string, std::vector<TAtivoDeUmIndice>> m_lstListOfIndexComposition;  // those asked for

  platform::WindowId m_hHandleAssetRanking = 0;
  std::map<uint8_t, TAssetRankings> m_lstRankingsDasBolsas;  // of the exchanges asked for

  std::map<int32_t, TResultSecurityList> m_dctPendingSecurityList;  // by the id of the request

  bool m_bPendingExchangeRankTypes = false;
  std::vector<TExchangeRankingType> m_lstTypesExchangesRanking;
  std::map<uint16_t, TExchangeRanking> m_dctSubsExchangeRanking;
};

}  // namespace kestro
