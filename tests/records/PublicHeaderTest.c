/* A host written in plain C sees these records with exactly these layouts. Compiling this file is the test.
 */
#include "KestroDLL.h"
#include "records/Layout.h"

KESTRO_LAYOUT(SYSTEMTIME, 16, 16);
KESTRO_OFFSET(SYSTEMTIME, wYear, 0, 0);
KESTRO_OFFSET(SYSTEMTIME, wMonth, 2, 2);
KESTRO_OFFSET(SYSTEMTIME, wDayOfWeek, 4, 4);
KESTRO_OFFSET(SYSTEMTIME, wDay, 6, 6);
KESTRO_OFFSET(SYSTEMTIME, wHour, 8, 8);
KESTRO_OFFSET(SYSTEMTIME, wMinute, 10, 10);
KESTRO_OFFSET(SYSTEMTIME, wSecond, 12, 12);
KESTRO_OFFSET(SYSTEMTIME, wMilliseconds, 14, 14);

KESTRO_LAYOUT(TAssetIDRec, 20, 12);
KESTRO_OFFSET(TAssetIDRec, pchTicker, 0, 0);
KESTRO_OFFSET(TAssetIDRec, pchBolsa, 8, 4);
KESTRO_OFFSET(TAssetIDRec, nFeed, 16, 8);

KESTRO_LAYOUT(TConnectorAssetIdentifier, 32, 16);
KESTRO_OFFSET(TConnectorAssetIdentifier, Ticker, 8, 4);
KESTRO_OFFSET(TConnectorAssetIdentifier, Exchange, 16, 8);
KESTRO_OFFSET(TConnectorAssetIdentifier, FeedType, 24, 12);

KESTRO_LAYOUT(TConnectorAccountIdentifier, 32, 24);
KESTRO_OFFSET(TConnectorAccountIdentifier, BrokerID, 4, 4);
KESTRO_OFFSET(TConnectorAccountIdentifier, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorAccountIdentifier, SubAccountID, 16, 12);
KESTRO_OFFSET(TConnectorAccountIdentifier, Reserved, 24, 16);

KESTRO_LAYOUT(TConnectorOrderIdentifier, 24, 24);
KESTRO_OFFSET(TConnectorOrderIdentifier, LocalOrderID, 8, 8);
KESTRO_OFFSET(TConnectorOrderIdentifier, ClOrderID, 16, 16);

KESTRO_LAYOUT(TKrellResult, 24, 16);
KESTRO_OFFSET(TKrellResult, BrokerID, 4, 4);
KESTRO_OFFSET(TKrellResult, MessageType, 8, 8);
KESTRO_OFFSET(TKrellResult, Severity, 9, 9);
KESTRO_OFFSET(TKrellResult, Message, 16, 12);

KESTRO_LAYOUT(TConnectorTrade, 64, 64);
KESTRO_OFFSET(TConnectorTrade, TradeDate, 2, 2);
KESTRO_OFFSET(TConnectorTrade, TradeNumber, 20, 20);
KESTRO_OFFSET(TConnectorTrade, Price, 24, 24);
KESTRO_OFFSET(TConnectorTrade, Quantity, 32, 32);
KESTRO_OFFSET(TConnectorTrade, Volume, 40, 40);
KESTRO_OFFSET(TConnectorTrade, BuyAgent, 48, 48);
KESTRO_OFFSET(TConnectorTrade, SellAgent, 52, 52);
KESTRO_OFFSET(TConnectorTrade, TradeType, 56, 56);

KESTRO_LAYOUT(TConnectorOrder, 224, 192);
KESTRO_OFFSET(TConnectorOrder, OrderID, 8, 8);
KESTRO_OFFSET(TConnectorOrder, AccountID, 32, 32);
KESTRO_OFFSET(TConnectorOrder, AssetID, 64, 56);
KESTRO_OFFSET(TConnectorOrder, Quantity, 96, 72);
KESTRO_OFFSET(TConnectorOrder, TradedQuantity, 104, 80);
KESTRO_OFFSET(TConnectorOrder, LeavesQuantity, 112, 88);
KESTRO_OFFSET(TConnectorOrder, Price, 120, 96);
KESTRO_OFFSET(TConnectorOrder, StopPrice, 128, 104);
KESTRO_OFFSET(TConnectorOrder, AveragePrice, 136, 112);
KESTRO_OFFSET(TConnectorOrder, OrderSide, 144, 120);
KESTRO_OFFSET(TConnectorOrder, OrderType, 145, 121);
KESTRO_OFFSET(TConnectorOrder, OrderStatus, 146, 122);
KESTRO_OFFSET(TConnectorOrder, ValidityType, 147, 123);
KESTRO_OFFSET(TConnectorOrder, Date, 148, 124);
KESTRO_OFFSET(TConnectorOrder, LastUpdate, 164, 140);
KESTRO_OFFSET(TConnectorOrder, CloseDate, 180, 156);
KESTRO_OFFSET(TConnectorOrder, ValidityDate, 196, 172);
KESTRO_OFFSET(TConnectorOrder, TextMessage, 216, 188);

KESTRO_LAYOUT(TConnectorSendOrder, 112, 80);
KESTRO_OFFSET(TConnectorSendOrder, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorSendOrder, AssetID, 40, 32);
KESTRO_OFFSET(TConnectorSendOrder, Password, 72, 48);
KESTRO_OFFSET(TConnectorSendOrder, OrderType, 80, 52);
KESTRO_OFFSET(TConnectorSendOrder, OrderSide, 81, 53);
KESTRO_OFFSET(TConnectorSendOrder, Price, 88, 56);
KESTRO_OFFSET(TConnectorSendOrder, StopPrice, 96, 64);
KESTRO_OFFSET(TConnectorSendOrder, Quantity, 104, 72);

KESTRO_LAYOUT(TConnectorChangeOrder, 96, 88);
KESTRO_OFFSET(TConnectorChangeOrder, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorChangeOrder, OrderID, 40, 32);
KESTRO_OFFSET(TConnectorChangeOrder, Password, 64, 56);
KESTRO_OFFSET(TConnectorChangeOrder, Price, 72, 64);
KESTRO_OFFSET(TConnectorChangeOrder, StopPrice, 80, 72);
KESTRO_OFFSET(TConnectorChangeOrder, Quantity, 88, 80);

KESTRO_LAYOUT(TConnectorCancelOrder, 72, 64);
KESTRO_OFFSET(TConnectorCancelOrder, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorCancelOrder, OrderID, 40, 32);
KESTRO_OFFSET(TConnectorCancelOrder, Password, 64, 56);

KESTRO_LAYOUT(TConnectorCancelOrders, 80, 56);
KESTRO_OFFSET(TConnectorCancelOrders, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorCancelOrders, AssetID, 40, 32);
KESTRO_OFFSET(TConnectorCancelOrders, Password, 72, 48);

KESTRO_LAYOUT(TConnectorCancelAllOrders, 48, 40);
KESTRO_OFFSET(TConnectorCancelAllOrders, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorCancelAllOrders, Password, 40, 32);

KESTRO_LAYOUT(TConnectorZeroPosition, 96, 72);
KESTRO_OFFSET(TConnectorZeroPosition, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorZeroPosition, AssetID, 40, 32);
KESTRO_OFFSET(TConnectorZeroPosition, Password, 72, 48);
KESTRO_OFFSET(TConnectorZeroPosition, Price, 80, 56);
KESTRO_OFFSET(TConnectorZeroPosition, PositionType, 88, 64);

KESTRO_LAYOUT(TConnectorAccountIdentifierOut, 424, 424);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, BrokerID, 4, 4);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, AccountIDLength, 208, 208);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, SubAccountID, 212, 212);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, SubAccountIDLength, 412, 412);
KESTRO_OFFSET(TConnectorAccountIdentifierOut, Reserved, 416, 416);

KESTRO_LAYOUT(TConnectorAccountDetails, 88, 64);
KESTRO_OFFSET(TConnectorAccountDetails, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorAccountDetails, BrokerName, 40, 32);
KESTRO_OFFSET(TConnectorAccountDetails, BrokerNameLength, 48, 36);
KESTRO_OFFSET(TConnectorAccountDetails, OwnerName, 56, 40);
KESTRO_OFFSET(TConnectorAccountDetails, OwnerNameLength, 64, 44);
KESTRO_OFFSET(TConnectorAccountDetails, SubOwnerName, 72, 48);
KESTRO_OFFSET(TConnectorAccountDetails, SubOwnerNameLength, 80, 52);
KESTRO_OFFSET(TConnectorAccountDetails, AccountFlags, 84, 56);

KESTRO_LAYOUT(TConnectorTradingAccountPosition, 208, 184);
KESTRO_OFFSET(TConnectorTradingAccountPosition, AccountID, 8, 8);
KESTRO_OFFSET(TConnectorTradingAccountPosition, AssetID, 40, 32);
KESTRO_OFFSET(TConnectorTradingAccountPosition, OpenQuantity, 72, 48);
KESTRO_OFFSET(TConnectorTradingAccountPosition, OpenAveragePrice, 80, 56);
KESTRO_OFFSET(TConnectorTradingAccountPosition, OpenSide, 88, 64);
KESTRO_OFFSET(TConnectorTradingAccountPosition, DailyAverageSellPrice, 96, 72);
KESTRO_OFFSET(TConnectorTradingAccountPosition, DailySellQuantity, 104, 80);
KESTRO_OFFSET(TConnectorTradingAccountPosition, DailyAverageBuyPrice, 112, 88);
KESTRO_OFFSET(TConnectorTradingAccountPosition, DailyBuyQuantity, 120, 96);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityD1, 128, 104);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityD2, 136, 112);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityD3, 144, 120);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityBlocked, 152, 128);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityPending, 160, 136);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityAlloc, 168, 144);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityProvision, 176, 152);
KESTRO_OFFSET(TConnectorTradingAccountPosition, Quantity, 184, 160);
KESTRO_OFFSET(TConnectorTradingAccountPosition, QuantityDisp, 192, 168);
KESTRO_OFFSET(TConnectorTradingAccountPosition, PositionType, 200, 176);

KESTRO_LAYOUT(TConnectorOrderOut, 632, 608);
KESTRO_OFFSET(TConnectorOrderOut, OrderID, 8, 8);
KESTRO_OFFSET(TConnectorOrderOut, OrderID.Version, 8, 8);
KESTRO_OFFSET(TConnectorOrderOut, OrderID.LocalOrderID, 16, 16);
KESTRO_OFFSET(TConnectorOrderOut, OrderID.ClOrderID, 24, 24);
KESTRO_OFFSET(TConnectorOrderOut, AccountID, 32, 32);
KESTRO_OFFSET(TConnectorOrderOut, AssetID, 456, 456);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.Version, 456, 456);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.Ticker, 464, 460);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.TickerLength, 472, 464);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.Exchange, 480, 468);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.ExchangeLength, 488, 472);
KESTRO_OFFSET(TConnectorOrderOut, AssetID.FeedType, 492, 476);
KESTRO_OFFSET(TConnectorOrderOut, Quantity, 496, 480);
KESTRO_OFFSET(TConnectorOrderOut, TradedQuantity, 504, 488);
KESTRO_OFFSET(TConnectorOrderOut, LeavesQuantity, 512, 496);
KESTRO_OFFSET(TConnectorOrderOut, Price, 520, 504);
KESTRO_OFFSET(TConnectorOrderOut, StopPrice, 528, 512);
KESTRO_OFFSET(TConnectorOrderOut, AveragePrice, 536, 520);
KESTRO_OFFSET(TConnectorOrderOut, OrderSide, 544, 528);
KESTRO_OFFSET(TConnectorOrderOut, OrderType, 545, 529);
KESTRO_OFFSET(TConnectorOrderOut, OrderStatus, 546, 530);
KESTRO_OFFSET(TConnectorOrderOut, ValidityType, 547, 531);
KESTRO_OFFSET(TConnectorOrderOut, Date, 548, 532);
KESTRO_OFFSET(TConnectorOrderOut, LastUpdate, 564, 548);
KESTRO_OFFSET(TConnectorOrderOut, CloseDate, 580, 564);
KESTRO_OFFSET(TConnectorOrderOut, ValidityDate, 596, 580);
KESTRO_OFFSET(TConnectorOrderOut, TextMessage, 616, 596);
KESTRO_OFFSET(TConnectorOrderOut, TextMessageLength, 624, 600);
