#include "routing/client/KrellReporter.h"

#include "logging/LogU.h"
#include "records/AccountRecords.h"
#include "records/RecordText.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {

using krell::Ansi;
using krell::Unused;

void TKrellReporter::ReportPositionMode(std::string_view strDecoder, TBrokerID nBrokerID,
                                        TKrellFields& fields) {
  TPositionModeRequest result{.nBrokerID = nBrokerID};
  if (!fields.Read(Unused{4}, Ansi{result.strAccountID}, result.nMessageID, result.ResultCode,
                   Ansi{result.strMessage}, result.nBolsa, Ansi{result.strTicker}, result.pmPositionMode)) {
    return;
  }
  LogRoteamento(RecordText(strDecoder, ".ProcessPositionModeChange : BrokerID=", result.nBrokerID,
                           " MessageID=", result.nMessageID, " Account=", result.strAccountID,
                           " Ticker=", result.strTicker, "_", result.nBolsa,
                           " Position=", PositionModeToString(result.pmPositionMode),
                           " Result=", OrderEventStatusToString(result.ResultCode)));
  HandOver(nBrokerID, &IRoteamentoManager::SafeAddPositionMode, std::move(result));
}

void TKrellReporter::ReportAccountConfig(std::string_view strDecoder, TBrokerID nBrokerID,
                                         TKrellFields& fields) {
  TPositionAccoutConfig config{.nBrokerID = nBrokerID};
  if (!fields.Read(Unused{4}, Ansi{config.strAccountID}, config.nRequestID, config.ResultCode,
                   Ansi{config.strMessage}, config.nBolsa, Ansi{config.strTicker}, config.mtMarginAllowed,
                   config.pmPositionAllowed, config.pmPositionMode, config.mtMargin, config.dLeverBuy,
                   config.dLeverSell)) {
    return;
  }
  LogRoteamento(RecordText(
      strDecoder, ".ProcessAccountConfig : BrokerID=", config.nBrokerID, " Account=", config.strAccountID,
      " MessageID=", config.nRequestID, " Ticker=", config.strTicker, "_", config.nBolsa,
      " Position=", PositionModeToString(config.pmPositionMode),
      " Margem=", MarginTypeToString(config.mtMargin), " LeverBuy=", config.dLeverBuy,
      " LeverSell=", config.dLeverSell, " MarginAllow=", MarginTypeToString(config.mtMarginAllowed),
      " PosAllow=", PositionModeToString(config.pmPositionAllowed),
      " Result=", OrderEventStatusToString(config.ResultCode)));
  HandOver(nBrokerID, &IRoteamentoManager::SafeAddAccountConfig, std::move(config));
}

}  // namespace kestro
