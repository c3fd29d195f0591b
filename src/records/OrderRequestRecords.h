#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/SecurityUtilsU.h"
#include "platform/BootClock.h"
#include "records/AccountDescription.h"
#include "records/SpecialOrderDataTypesU.h"

// What users and hosts ask of the routing manager: new orders, changes, cancellations, positions to close or
// to turn around. strPassword and strSenha hold the digest of the trading password and belong in no text.
namespace kestro {

struct SendOrderRec {
  TAccountDescription AccDesc;
  int32_t nHedgeID = 0;
  TAssetIdentifier AssetID;
  std::string strOperatorID;
  TSecretText strPassword;
  double dPrice = 0, dStopPrice = 0;
  int64_t nQtd = 0;
  int64_t nMaxFloor = 0;  // visible quantity of an iceberg order, 0 for all
  TKrellOrderType TipoOrdem{};
  TKrellOrderSide Side{};
  uint8_t sotPrice = 0;
  TOrderValidity bifValidade{};
  TDateTime dtValidityDate = 0;
  TOrderSourceType ostOrderSource{};
  TKrellTradeStrategy Strategy{};
  TSender Sender = nullptr;
  // The strategy to attach to the order, or the name of one that the user has defined
  std::string strEntyExitStrategy;
  std::optional<StrategyDefinitionRec> ClientDefinition;
  bool bIsFinancial = false;  // the quantity is an amount of money
  TDateTime dtSchedule = 0;   // when to send it, 0 for at once
  std::string strDeskID, strMEMO;
  int64_t nCallID = 0;
};

// Negative values keep what the order has.
struct ChangeOrderRec {
  TAccountDescription AccDesc;
  std::string strOperatorID;
  TSecretText strPassword;
  std::string strClOrdID;
  double dNewPrice = 0, dNewStopPrice = 0;
  int64_t nNewQtd = 0, nNewMaxFloor = 0;
  TDateTime dtNewDate = 0;
  TOrderSourceType ostOrderSource{};
  TSender Sender = nullptr;
};

struct CancelOrderRec {
  TAccountDescription AccDesc;
  std::string strOperatorID, strClOrdID;
  TSecretText strPassword;
  TSender Sender = nullptr;
  TOrderSourceType ostOrderSource{};
};

struct CancelOrdersRec {
  TAccountDescription AccDesc;
  std::string strOperatorID;
  int32_t nHedgeID = 0;
  TAssetIdentifier AssetID;
  TSecretText strPassword;
  TSender Sender = nullptr;
  TOrderSourceType ostOrderSource{};
  TKrellOrderSide bosSide{};  // Unknown for both
  bool bOCOOnly = false;      // only orders of special-order strategies
  bool bConfirm = false;
};

// Attaches a strategy, given by name or definition, to an open position.
struct OCOToPositionRec {
  TAccountDescription AccDesc;
  std::string strOperatorID;
  int32_t nHedgeID = 0;
  TAssetIdentifier AssetID;
  TSecretText strPassword;
  TOrderSourceType ostOrderSource{};
  TSender Sender = nullptr;
  std::string strEntyExitStrategy;
  std::optional<StrategyDefinitionRec> ClientDefinition;
  TKrellTradeStrategy stStrategy{};
  TOrderSourceType ostOrigin{};
  TMessageID nMessageID{};
};

struct PendingOCORec {
  OCOToPositionRec OcoInfo;
  TDateTime dtCreation = 0;  // when the request was parked
};

struct ZeroOrderRec {
  TAccountDescription AccDesc;
  int32_t nHedgeID = 0;
  std::string strOperatorID;
  TAssetIdentifier AssetID;
  TSecretText strPassword;
  TOrderSourceType ostOrderSource{};
  TKrellTradeStrategy Strategy{};
  TSender Sender = nullptr;
  int64_t nParcQtd = 0;  // part of the position
  bool bConfirmOperation = false;
  double dPrice = 0;
  TOrderValidity btfValidity{};
  TDateTime dtValidityDate = 0;
  TKrellOrderSide bosSide{};
  bool bOCOOnly = false;
  TPositionType ptPositionType{};
  // The open orders of the asset were to be cancelled first: there were none, or it was done.
  bool bFromCancelThen = false, bHasCanceledOrders = false;
};

struct ReverseOrderRec {
  TAccountDescription AccDesc;
  TSecretText strSenha;
  TAssetIdentifier AssetID;
  int32_t nHedgeID = 0;
  TOrderSourceType ostOrderSource{};
  TKrellTradeStrategy Strategy{};
  TSender Sender = nullptr;
  std::string strEntyExitStrategy;
  std::optional<StrategyDefinitionRec> ClientDefinition;
  int64_t nParcQtd = 0;
  TPositionType ptPositionType{};
};

// The user's order-entry presets for one asset.
struct RotAssetConfigType {
  TAssetIdentifier AssetID;
  bool bUseDefaultQtd = false, bUseMaxQtd = false, bUseDefaultAcc = false, bUseDefaulStrategy = false,
       bUseDefStopOffset = false;
  TAccountDescription AccountDesc;
  std::string strStrategy;
  int64_t nQtd = 0, nQtd2 = 0, nQtd3 = 0, nQtd4 = 0, nQtd5 = 0, nQtd6 = 0;
  int64_t nMaxQtd = 0;
  double dStopOffset = 0;
  uint8_t cqsQtdConfig = 0;
  bool bIsModified = false;  // since it was loaded
};

struct AssetOperationSummaryRec {
  int64_t nQtd = 0;
  TOrderValidity Validade{};
};

// The state of a history request.
struct TOrderRequestRec {
  TDateTime dtStart = 0, dtEnd = 0;
  bool bReplay = false, bHistory = false;
  TOrderRequestStatus orsStatus{};
  bool bRestore = false;  // the answer replaces the orders of today
  TMessageID nMessageID = TMessageID::None;
  platform::BootTime ClockAsked;

  bool IsOnItsWay() const { return orsStatus == TOrderRequestStatus::orsRequested; }
  // Nobody has asked to see these days.
  bool IsForOpenOrders() const { return !bReplay && !bHistory; }

  std::string ToString() const;
};

struct TConsolidatedOrderRequestRec {
  TDateTime dtRef = 0;
  bool bReplay = false, bHistory = false;
  TAccountOrderRequestStatus aorsStatus{};
};

}  // namespace kestro
