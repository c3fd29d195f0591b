#pragma once

#include <string>
#include <string_view>

#include "records/CodeTable.h"
#include "records/RoutingCodes.h"

// The texts of order routing, and names of its codes that are not those of records/RoutingCodes.h.
namespace kestro {

// In the user's language; the keys are those of resources/texts/RoteamentoUtilsU.txt.
std::string RoutingText(std::string_view strKey);

// For users
std::string GetOrderSideDisplayText(TKrellOrderSide Side);
std::string GetValidityDisplayText(TOrderValidity Validity, TKrellOrderStatus Status = {});

// For logs
std::string GetOrderStatusText(TKrellExecType Status);  // what has happened to an order
inline std::string GetValidityText(TOrderValidity Validity) { return CodeToName(Validity); }
inline std::string GetStopTypeText(TKrellStopType StopType) { return CodeToName(StopType); }
inline std::string GetUserTypeText(TUserType UserType) { return CodeToName(UserType, "Unknown"); }
std::string GetPositionKindText(TKrellTradeStrategy Kind);
std::string GetBrokerAccessTypeText(TBrokerAccessType AccessType);

// ---- Rejections

// What a user is told of an order that was refused, in place of the server's text.
struct TRejectionText {
  std::string strCustomErrorTitle, strCustomMessage;  // both empty: the server's text says it
};
// `strText` is the server's.
TRejectionText AdjustInsufficientBalanceMessage(std::string_view strText, TKrellOrderSide Side);

// Some texts have a friendlier form and an article that explains them; `strLink` is empty for all others.
void GetRejectionHelpLink(std::string& strText, std::string& strLink);

}  // namespace kestro
