#include "routing/rules/RoutingTexts.h"

#include <algorithm>

#include "core/Text.h"
#include "core/TranslateUtilsU.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

// A text without a key is the same in all languages.
struct TCodeText {
  int32_t nCode;
  std::string_view strText, strKey = {};
};

constexpr TCodeText kExecTypes[] = {
    {0, "New"},
    {1, "PartialFill"},
    {2, "Fill"},
    {3, "DoneForDay"},
    {4, "Canceled"},
    {5, "Replace"},
    {6, "PendingCancel"},
    {7, "Stopped"},
    {8, "Rejected"},
    {9, "Suspended"},
    {10, "PendingNew"},
    {11, "Calculated"},
    {12, "Expired"},
    {13, "Restated"},
    {14, "PendingReplace"},
    {15, "Trade"},
    {16, "TradeCorrect"},
    {17, "TradeCancel"},
    {18, "OrderStatus"},
    {19, "Triggered"},
    {20, "PendingTrigger"},
    {21, "PendingTriggerCancel"},
    {22, "ScheduleOrder"},
    {23, "ScheduleCancel"},
    {24, "ScheduleReplace"},
    {25, "ScheduledOrderTrigger"},
    {26, "ScheduledCancelTrigger"},
    {27, "ScheduledReplaceTrigger"},
    {28, "ScheduledOrderCancel"},
    {29, "SheduledCancelCancel"},
    {30, "ScheduledReplaceCancel"},
    {31, "ScheduledOrderReplace"},
    {33, {}, "Received"},
    {201, "CancelRequest"},
    {202, "ChangeRequest"},
    {203, "RequestRejected"},
    {204, "BrokerSent"},
    {205, {}, "CreatedByKrell"},
    {206, "CryptoPosition"},
    {207, "IncompleteTrade"},
    {208, "RequestRejectedRF"},
    {209, "CanceledWithoutTrades"},
    {210, "CounterpartLiquidation"},
};

constexpr TCodeName kValidityKeys[] = {
    {0, "Today"},
    {1, "UntilCancel"},
    {2, "Opening"},
    {3, "ImmediateOrCancel"},
    {4, "AllOrNothing"},
    {5, "GoodTillCrossing"},
    {6, "UntilDay"},
    {7, "Close"},
    {201, "GoodForAuction"},
};

constexpr TCodeName kAccessTypes[] = {
    {1, "Teste"}, {2, "DMA 1"},     {3, "DMA 2"}, {4, "DMA 1 - Brevanti"}, {5, "DMA 2 - Brevanti"},
    {6, "DMA 4"}, {7, "Simulador"},
};

// ---- Help articles

constexpr std::string_view kRejections = "4405992617883-O-que-são-e-como-evitar-rejeições-de-ordens";
constexpr std::string_view kHistoricalSeries = "360047164712-Séries-históricas-";
struct THelpLink {
  std::string_view strKey, strPopupKey, strArticle;
};
constexpr THelpLink kHelpLinks[] = {
    {"StopMustBeGreaterThanLast", "PopupStopMustBeGreaterThanLast", kRejections},
    {"StopMustBeLowerThanLast", "PopupStopMustBeLowerThanLast", kRejections},
    {"SymbolCannotBeHistoricalSeries", "PopupCannotBeHistoricalSeries", kHistoricalSeries},
    {"SymbolCannotBeHistoricalSeriesUseCurrent", "PopupCannotBeHistoricalSeries", kHistoricalSeries},
    {"SymbolCannotBeIndex", "PopupCannotBeIndex", kRejections},
    {"Flood", {}, "360047270492"},
    {"NotReplayInWallet", {}, "5177604671899-Criando-Carteiras-dentro-do-Kestro-"},
    {"InvalidAccountBroker", {}, "28304244518555"},
};

bool ContainsText(std::string_view text, std::string_view part) {
  return LowerCase(text).find(part) != std::string::npos;
}

// "Saldo disponível de BTC insuficiente"
bool IsBalanceRejection(std::string_view text) {
  constexpr std::string_view exact[] = {"Insufficient Balance", "Not enough funds to complete the action.",
                                        "Insufficient funds"};
  if (std::ranges::count(exact, text) > 0 || ContainsText(text, "balance is not enough")) return true;
  const size_t of = text.find(" de");
  return text.starts_with("Saldo") && of != text.npos && text.find(" insuficiente", of + 3) != text.npos &&
         text.find('\n') == text.npos;
}

}  // namespace

std::string RoutingText(std::string_view strKey) {
  return TTranslator::Translate("RoteamentoUtilsU", strKey);
}

std::string GetOrderSideDisplayText(TKrellOrderSide Side) {
  const bool isPlain = Side == TKrellOrderSide::Buy || Side == TKrellOrderSide::Sell;
  return isPlain ? RoutingText(KrellOrderSideToString(Side)) : KrellOrderSideToString(Side);
}

std::string GetValidityDisplayText(TOrderValidity Validity, TKrellOrderStatus Status) {
  if (Validity == TOrderValidity::Day && Status == TKrellOrderStatus::ScheduledOrder)
    return RoutingText("ScheduledDay");
  return RoutingText(CodeToName(kValidityKeys, Validity, "Unknown"));
}

std::string GetOrderStatusText(TKrellExecType Status) {
  const auto row = std::ranges::find(kExecTypes, static_cast<int32_t>(Status), &TCodeText::nCode);
  if (row == std::end(kExecTypes)) return "Unknown";
  return row->strKey.empty() ? std::string(row->strText) : RoutingText(row->strKey);
}

std::string GetPositionKindText(TKrellTradeStrategy Kind) {
  constexpr TCodeName names[] = {{0, "Normal"}, {1002, "DayTrade"}};
  return CodeToName(names, Kind);
}

std::string GetBrokerAccessTypeText(TBrokerAccessType AccessType) {
  return CodeToName(kAccessTypes, AccessType, "Unknown");
}

TRejectionText AdjustInsufficientBalanceMessage(std::string_view strText, TKrellOrderSide Side) {
  if (IsBalanceRejection(strText)) {
    return {RoutingText("InsufficientBalanceTitle"),
            RoutingText(Side == TKrellOrderSide::Buy ? "ConversorClick" : "InsufficientBalanceTextShort")};
  }
  if (ContainsText(strText, "leverage") || ContainsText(strText, "margin"))
    return {RoutingText("InsufficientMarginTitle"), RoutingText("TransferClick")};
  if (ContainsText(strText, "apenas leitura"))
    return {RoutingText("ApiKeyErrorTitle"), RoutingText("ApiKeyErrorText")};
  return {};
}

void GetRejectionHelpLink(std::string& strText, std::string& strLink) {
  strLink.clear();
  const auto link = std::ranges::find_if(
      kHelpLinks, [&](const THelpLink& row) { return RoutingText(row.strKey) == strText; });
  if (strText.empty() || link == std::end(kHelpLinks)) return;
  if (!link->strPopupKey.empty()) strText = RoutingText(link->strPopupKey);
  strLink = HelpArticlesBaseURL() + std::string(link->strArticle);
}

}  // namespace kestro
