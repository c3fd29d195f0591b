#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "records/AccountDescription.h"
#include "records/AssetNotifiableU.h"
#include "records/SpecialOrderDataTypesU.h"
#include "routing/manager/UserFile.h"

namespace kestro {

class TBinaryReader;
class TSectionedBinaryReader;
class TSectionedBinaryWriter;

// An order that the user has prepared. What the file does not hold comes back as here.
struct BasketOrdersRec {
  int32_t nItemID = 0;  // its place in the basket
  std::string strAgent;
  TAssetIdentifier AssetID;
  TAccountDescription AccDesc;
  TAccountDescription AccBuyer, AccSeller;  // of a cross order
  int64_t Qtd = 0;
  int64_t MaxFloor = 0;  // visible quantity; not stored
  double Price = 0;
  TKrellOrderType TipoOrdem{};
  TKrellOrderSide Side{};
  TKrellOrderSide PreviousSide{};  // before the user changed it; not stored
  TOrderValidity Validade{};
  TDateTime dtValidityDate = 0;
  double dLossPrice = 0, dStopPrice = 0, dGainPrice = 0, dStopGainPrice = 0;
  TKrellStopType TipoStop{};
  double Total = 0;  // value as it is shown
  TKrellTradeStrategy Strategy{};
  TOrderEventStatus MessageResult{};  // of the last time that it was sent
  TKrellOrderStatus Status{};
  bool bNewOrder = false;  // not sent yet
  std::string ClOrdID;
  TMessageID MessageID{};
  bool bValidOrder = false;
  std::string strValidateMsg;                          // why it can't be sent now
  int32_t nHedgeID = 0;                                // not stored
  std::string strStrategy;                             // name of the special-order strategy that goes with it
  uint8_t sotBestOffer = 0;                            // how its price is chosen
  std::optional<StrategyDefinitionRec> OCODefinition;  // not stored
  std::string strOperatorID, strDeskID, strMemoID;
};

class IOrderBasketNotifiable {
 public:
  virtual void OrderBasketChange() = 0;  // an order has changed

 protected:
  ~IOrderBasketNotifiable() = default;
};

// Orders that the user keeps in order to send them together. They are checked again whenever an auction of
// one of their assets moves. On the connector thread, without the routing lock.
class TOrderBasket final : private IAssetCotationNotifiable {
 public:
  TOrderBasket(std::string strName, std::function<void()> evChange);
  ~TOrderBasket() override;
  TOrderBasket(const TOrderBasket&) = delete;
  TOrderBasket& operator=(const TOrderBasket&) = delete;

  const std::string& Name() const { return m_strName; }
  // Whoever edits them calls BasketChanged() then.
  std::vector<BasketOrdersRec>& Orders() { return m_lstOrders; }
  void AddOrder(BasketOrdersRec Order);
  void BasketChanged(bool bValidate);
  void ValidateOrders();
  bool GetNeedShowPassword() const;  // some broker asks for the trading password, or none is known

  void AddSubscriber(IOrderBasketNotifiable* subscriber) { m_lstSubscribers.Add(subscriber); }
  void RemoveSubscriber(IOrderBasketNotifiable* subscriber) { m_lstSubscribers.Remove(subscriber); }
  std::function<void(TOrderBasket&, IAssetSender&)> OnTinyBookChange;  // best offers of one of the assets

  // ---- As it is stored

  void ToStream(TSectionedBinaryWriter& writer) const;
  void FromStreamV2(TBinaryReader& reader);           // the first part: the orders
  void FromStreamV3(TSectionedBinaryReader& reader);  // the second one: what came later
  void FromStream(TBinaryReader& reader);             // the only part of the first programs

 private:
  void AssetTinyBookChange(IAssetSender& sender) override;
  void AssetCotationChange(IAssetSender&) override {}
  void AssetTheoreticalChange(IAssetSender&) override { ValidateOrders(); }
  void AddStored(BasketOrdersRec Order);

  const std::string m_strName;
  const std::function<void()> m_evChange;
  std::vector<BasketOrdersRec> m_lstOrders;
  std::vector<TAssetIdentifier> m_lstTickers;  // whose quotes it follows
  TListSubscriber<IOrderBasketNotifiable> m_lstSubscribers;
};

// All baskets of the logged-in user, and their file.
class TOrderBasketManager final {
 public:
  TOrderBasketManager();   // reads them
  ~TOrderBasketManager();  // stores them when something has changed
  TOrderBasketManager(const TOrderBasketManager&) = delete;
  TOrderBasketManager& operator=(const TOrderBasketManager&) = delete;

  const std::vector<std::unique_ptr<TOrderBasket>>& Baskets() const { return m_lstBaskets; }
  TOrderBasket& AddBasket(std::string strName);
  void SaveAllBasketsToFile();

 private:
  void LoadAllBasketsFromFileV2();
  void LoadAllBasketsFromFileV1();

  TUserFile m_File;
  std::vector<std::unique_ptr<TOrderBasket>> m_lstBaskets;
  bool m_bChanged = false;
};

}  // namespace kestro
