/*
 * Turns broker records into log text and answers which kinds of market an account may trade. The
 * two account questions share one lookup over the account's list of exchange codes, while the
 * records pass their codes through the name functions first, so that logs show names. Nothing here
 * changes a record.
 */
#include "records/BrokerRecords.h"

#include <fmt/format.h>

#include <algorithm>

#include "logging/FmtBlock.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// Each code is taken as one character and looked up in `wanted`, so a single hit is enough. An
// empty list gives false.
bool HoldsAny(const std::vector<uint8_t>& exchanges, std::string_view wanted) {
  return std::ranges::any_of(
      exchanges, [&](uint8_t exchange) { return wanted.find(static_cast<char>(exchange)) != wanted.npos; });
}

}  // namespace

std::string BrokerPermissionRec::ToString() const {
  // This text leaves out bEnabled, which ToFmtBlock does carry.
  return RecordText(" Bolsa=", BrokerPermissionGroupToString(PermissionGroup), " EditStop=", bEditStop,
                    " HasIceberg=", bHasIceberg, " HasFinancial=", bHasFinancial,
                    " HasCrossMatch=", bHasCrossMatch, " StrategyType= [", CodeListText(arStrategyType),
                    "] ValidateType= [", CodeListText(arValidateType), "] OrderType= [",
                    CodeListText(arOrderType), "]");
}

TFmtBlock BrokerPermissionRec::ToFmtBlock() const {
  return TFmtBlock(
      "Bolsa=%s Enabled=%d EditStop=%d HasIceberg=%d HasFinancial=%d HasCrossMatch=%d StrategyType=[%s] "
      "ValidateType=[%s] OrderType=[%s]",
      BrokerPermissionGroupToString(PermissionGroup), bEnabled, bEditStop, bHasIceberg, bHasFinancial,
      bHasCrossMatch, CodeListText(arStrategyType), CodeListText(arValidateType), CodeListText(arOrderType));
}

TFmtBlock BrokerDesc::ToFmtBlock() const {
  // Values match the placeholders by position alone, so a new field needs its place in both lists.
  // lstPermission is not part of the block; each permission has a ToFmtBlock of its own.
  return TFmtBlock(
      "Nome=%s NomeCompleto=%s AgentID=%d KrellAgentID=%d AccessType=%d HasOCOSupport=%d AssumeControl=%d "
      "OnlyPermiss=%d HasSwing=%d ScheduleEnabled=%d RiskThermometerEnabled=%d ServerDelvane=%d "
      "MarginAllowed=%s PositionAllowed=%s AuthenticatePassword=%d RealtimeBalance=%d RealtimeMargin=%d",
      strNome, strNomeCompleto, nAgenteID, nKrellAgentID, batAccessType, bHasOCOSupport, bAssumeControl,
      bOnlyPermiss, bHasSwing, bScheduleEnabled, bRiskThermometerEnabled, bServerDelvane,
      MarginTypeToString(mtMarginAllowed), PositionModeToString(pmPositionAllowed), bAuthenticatePasswd,
      bRealTimeBalance, bRealTimeMargin);
}

// The escape \x0c ends at '&' because that is no hexadecimal digit; a digit or a letter from a to
// f right after it would be read as part of the code. '$' also stands in the options list, so an
// account with that code alone allows both.
bool AccountDesc::AllowsFutures() const { return HoldsAny(lstAllowExchange, "U3S-$;\x0c&"); }
bool AccountDesc::AllowsOptions() const { return HoldsAny(lstAllowExchange, "5$"); }

std::string OperatorRec::ToString() const {
  return RecordText(" strGHP=", strGHP,
                    lstAccounts.empty() ? "" : fmt::format(" lstAcc=[{}]", fmt::join(lstAccounts, ",")));
}

}  // namespace kestro
