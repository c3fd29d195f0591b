#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "assets/AssetSubscribers.h"
#include "records/AssetNotifiableU.h"
#include "records/RoutingCodes.h"
#include "records/TickerInfoRecords.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {

class TCustomAfterDateManager;
class TCustomAssetQuote;
class TOfferBook;
class TPriceBook;

// One instrument: what it is, how its prices and quantities count, when it trades, and its books. An asset
// belongs to one thread; the calculation thread has assets of its own.
class TCustomAsset : public IAssetSender {
 public:
  virtual ~TCustomAsset();
  TCustomAsset(const TCustomAsset&) = delete;
  TCustomAsset& operator=(const TCustomAsset&) = delete;

  const TAssetIdentifier& GetAssetID() const override { return m_Info.AssetID; }
  const std::string& Ticker() const { return m_Info.AssetID.strTicker; }
  uint8_t Bolsa() const { return m_Info.AssetID.nBolsa; }
  void SetBolsaFeed(uint8_t nBolsa, uint8_t ftFeed);
  bool IsInCalc() const { return m_bIsInCalc; }
  virtual TCustomAssetQuote& GetQuote() = 0;

  // ---- Description

  // The ticker information as the asset uses it: what was missing or cannot be is replaced by defaults. The
  // steps of prices and quantities, and all that depends on the kind of asset, have functions below.
  const TNewTickerInfo& Info() const { return m_Info; }
  virtual void AddDescription(const TNewTickerInfo& Info);
  void RequestInfoTicker();  // asks the server, once
  const TCustomAfterDateManager& AfterDateManager() const { return m_AfterDateManager; }
  TDataStatus StatusData() const { return m_dsStatusData; }
  bool IsFromServer() const { return m_dsStatusData == TDataStatus::dsFromServer; }
  bool IsValid() const { return !m_Info.bIsInvalid; }
  bool IsValidFromServer() const { return IsFromServer() && IsValid(); }
  // What the server says of it can be relied on, and it trades. By the state of its quote.
  bool HasValidData(TTickerState State) const {
    const bool isInformation = IsReference() && m_Info.cstCryptoSubType == TCryptoSubType::csInfo;
    return IsValidFromServer() && State != TTickerState::tsClosed && !IsSynthetic() && !isInformation;
  }
  void SetIsValid(bool bIsValid);

  void AddInfoSubscriber(IAssetInfoNotifiable* a_Notifiable);
  void RemoveInfoSubscriber(IAssetInfoNotifiable* a_Notifiable);

  // ---- Kind. Replay exchanges count as what they replay, unless noted.

  bool IsReplay() const { return m_ExchangeManager.IsReplay(Bolsa()); }
  bool IsFuture() const;
  bool IsOption() const;
  bool IsForex() const { return m_Info.ntBrevantiType == TBrevantiType::ntForex; }
  bool IsBMF() const { return Bolsa() == 'F' && !IsOption(); }      // not replays
  bool IsBovespa() const { return Bolsa() == 'B' && !IsOption(); }  // not replays
  bool IsMiniContract() const;
  // Crypto currencies
  bool IsRerize() const { return m_ExchangeManager.IsRerize(Bolsa()); }
  bool IsRerizeFuture() const;
  bool IsRerizeOption() const { return IsRerize() && m_Info.ctCryptoType == TCryptoType::ctOptions; }
  bool IsRerizeSpot() const { return IsRerize() && !IsRerizeFuture() && !IsRerizeOption(); }
  bool IsRerizePerpetualFuture() const;
  bool IsSynthetic() const { return m_Info.ctCryptoType == TCryptoType::ctSyntetic; }
  bool IsReference() const { return m_Info.ctCryptoType == TCryptoType::ctReference; }
  bool IsFiat() const;  // a national currency on a crypto exchange
  bool HasDecoratedCurrencyIcon() const;
  // Venues
  bool IsTallowmere() const { return m_ExchangeManager.IsTallowmere(Bolsa()); }
  bool IsInternational() const { return IsRerize() || IsTallowmere(); }
  bool IsBinance() const { return IsRerize() && IsThisExchange(TExchangeGroup::Binance); }
  bool IsBlockfills() const { return IsRerize() && IsThisExchange(TExchangeGroup::BlockFills); }
  bool IsDeribit() const { return IsRerize() && Bolsa() == '$'; }
  bool IsOXR() const { return Bolsa() == 'O'; }
  bool IsMarrowick() const;                                                       // not replays
  bool MustNotify() const { return IsThisExchange(TExchangeGroup::MustNotify); }  // also of old quotes

  // ---- Prices

  double MinPriceIncrement() const { return m_dMinPriceIncrement; }
  double MinOrderIncrement() const { return m_Info.dMinOrderIncrement; }
  bool EqualsMinAndPriceBook() const { return m_Info.dPriceBookInc == m_dMinPriceIncrement; }
  int32_t FloatDigits() const { return m_Info.nTickSizeDenominator; }
  int32_t PriceBookDigits() const { return m_nRealBookDigits; }
  int32_t DisplayDigits() const;
  int32_t TotalDigits() const;  // of amounts of money
  std::string DisplayFormat() const;
  double ContractMultiplier() const;
  double PipDefinition() const { return m_Info.strCurrency == "JPY" ? 0.01 : 0.0001; }
  double PipValue() const;
  // How far from a reference price a market order may go.
  double GetRejectTunnel(double dPrice) const;

  // ---- Quantities. They are whole numbers of the asset's own step (QtdIncrement); orders on their way to
  // the broker count in another one (QtdRotIncrement), and those functions have "Rot" in their names.

  double QtdIncrement() const;
  double QtdRotIncrement() const { return m_Info.dQtdIncrement; }
  int64_t Lote() const { return IsLoteVol() ? 1 : m_Info.nLote; }
  double LoteDouble() const { return static_cast<double>(Lote()) * QtdIncrement(); }
  bool IsLoteVol() const { return Bolsa() == '$' && IsRerizeFuture(); }  // quantities are volumes
  double LoteVol() const;
  int64_t MinOrderQtd() const { return m_Info.nMinOrderQtd; }
  int64_t MaxOrderQtd() const;
  int64_t RotLote() const { return ToRotQtd(Lote()); }
  int64_t MinRotOrderQtd() const { return ToRotQtd(MinOrderQtd()); }
  int64_t MaxRotOrderQtd() const { return ToRotQtd(MaxOrderQtd()); }
  int32_t QtdDigits() const { return m_Info.nQtdDigits; }
  int32_t RealQtdDigits() const { return m_nRealQtdDigits; }  // those that the lot needs
  int32_t Precision() const;                                  // of the order ladder
  std::string QtdRegex() const;
  std::string DisplayQtdRegex() const;

  struct TQtdDisplay {
    bool bPretty = false;  // "1,50k"
    int32_t nPrecision = -1;
    bool bForceDefaults = false;  // the plain number
    bool bTruncPrecision = false;
    bool bUseDisplayQtdRegex = false;
    double dQtdIncrement = -1;  // -1: QtdIncrement
  };
  std::string GetQtdDisplay(int64_t nQtd, const TQtdDisplay& display) const;
  std::string GetQtdRotDisplay(int64_t nQtd, TQtdDisplay display) const;

  // ---- Trading

  bool IsTradable() const;
  bool HasFracionary() const;  // has an odd-lot market
  bool IsFundCash() const { return m_Info.tFundType == TTradeFundType::tftCash; }
  bool IsContractBased() const;
  bool IsInverseContract() const;
  double MaxLeverage() const;
  static constexpr int32_t MaxForexLote() { return 100'000; }

  // ---- Texts

  std::string CurrencyCode() const;                                        // as shown: "R$", "USDT"
  const std::string& CurrencyAsset() const { return m_Info.strCurrency; }  // "BRL"
  std::string MarginAsset() const;
  std::string_view TickerObj() const;  // of the first underlying; may be empty
  std::string StrCryptoType() const;
  std::string GroupName() const { return m_Info.strSetor + " - " + m_Info.strSubSetor; }
  uint32_t Color() const;

  // ---- Time. The sessions stay valid until the next call.

  const TMarketSession& GetMarketSession(TDateTime dtDate);
  TDateTime TodayStartDate() { return TodaySession().dtStart; }  // these are at most a minute old
  TDateTime TodayEndDate() { return TodaySession().dtEnd; }
  TDateTime TodayEndAfter() { return TodaySession().dtEndAfter; }
  void UpdateAssetHours(TDateTime dtDate);  // after a change of the exchange's hours
  int32_t WorkingDays() const;              // until maturity; 0 after it
  int32_t CalendarDays() const;

  // ---- Books. They are made when somebody asks for them or data comes.

  TPriceBook& PriceBook();
  TOfferBook& OfferBook();
  const TPriceBook* FindPriceBook() const { return m_PriceBook.get(); }
  void AddOfferUpdateList(const std::vector<std::unique_ptr<BookOfferUpdateSignal>>& a_lstUpdate);
  virtual void AddPriceUpdateList(
      const std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>& a_lstUpdate);
  void SetTheoricPrice(double a_sPrice);

  // Whether the tiny book is subscribed by whoever needs it, and not with the asset.
  bool ManualTinyBookSubs() const { return m_bManualTinyBookSubs; }
  void SetManualTinyBookSubs(bool value);

 protected:
  // Both managers must outlive the asset.
  TCustomAsset(TAssetIdentifier AssetID, const TExchangeManager& a_ExchangeManager,
               const TCustomAfterDateManager& a_AfterDateManager, bool a_bIsInCalc);

  // The price from which the limit of a market order is measured, 0 when there is none, and that limit.
  double GetRefPriceForMarketOrder(const TCustomAssetQuote& quote, double dBuyOffer, double dSellOffer,
                                   TKrellOrderSide side) const;
  double GetLimitForMarketOrder(double dReference, TKrellOrderSide side) const;

  virtual std::unique_ptr<TPriceBook> CreatePriceBook();
  virtual std::unique_ptr<TOfferBook> CreateOfferBook();

  const TExchangeManager& m_ExchangeManager;
  const TCustomAfterDateManager& m_AfterDateManager;

 private:
  std::string Key() const { return GetAssetID().ToString(); }
  bool IsThisExchange(TExchangeGroup group) const { return m_ExchangeManager.IsThisExchange(Bolsa(), group); }
  bool IsFutureOf(std::initializer_list<std::string_view> roots) const;  // on a futures exchange
  // The server tells how the exchange's quantities count.
  bool HasNewInfoData() const { return IsThisExchange(TExchangeGroup::HasNewInfoData); }
  bool IsNews(const TNewTickerInfo& Info) const;
  void ReplaceUnusable(const TNewTickerInfo& Info);
  double CalcMinPriceIncrement() const;
  double CalcMinOrderIncrement() const;
  void UpdateRealFloatDigits();
  void UpdateCurrencyInfo();
  bool ContractMultiplierChanged(bool bFromServer);
  void NotifyInfoSubscribers();
  const TMarketSession& TodaySession();
  int64_t ToRotQtd(int64_t nQtd) const;
  template <class Book>
  Book& MakeBook(std::unique_ptr<Book>& book, std::unique_ptr<Book> (TCustomAsset::*create)());

  TNewTickerInfo m_Info;
  TDataStatus m_dsStatusData = TDataStatus::dsUnloaded;
  double m_dMinPriceIncrement = 0;
  int64_t m_nLoteVol = 0;
  int32_t m_nRealFloatDigits = 2;  // the digits that the steps need
  int32_t m_nRealQtdDigits = 0;
  int32_t m_nRealBookDigits = 2;
  TMarketSession m_MarketSession;
  TMarketSession m_TodaySession;
  int64_t m_nTodayRead = 0;  // HighResNowNs(); 0: never
  std::unique_ptr<TPriceBook> m_PriceBook;
  std::unique_ptr<TOfferBook> m_OfferBook;
  double m_dTheoricPrice = kInvalidPrice;  // for books that are made later
  TAssetSubscribers<IAssetInfoNotifiable> m_lstInfoSubscribers;
  const bool m_bIsInCalc;
  bool m_bManualTinyBookSubs = false;
};

}  // namespace kestro
