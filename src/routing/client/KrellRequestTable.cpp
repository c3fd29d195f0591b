// Everything that is asked of the routing server by one record and one frame: the message by which it is
// posted, the record, the server's code for it, and the fields.
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/RecordText.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

using krell::ExchangeOrBlank;
using krell::LongText;
using krell::Low32;
using krell::LowBytesText;
using krell::NameText;

// Typed as bytes, since a bare 0 or 1 would be passed to the frame as an int.
constexpr uint8_t kReserved = 0, kAll = 1;

void LogKrell(std::string_view text) { LogConnection(text, BrevantiServiceType::Krell, -1); }

// What the server is asked for an account as a whole.
template <class Request>
TKrellFrame AccountRequest(const Request& request, uint8_t nCode) {
  // The account id is the whole content, so whatever else the record holds is not sent. Used for
  // the codes 7, 10 and 13.
  return BrokerRequest(request, nCode, request.strAccountID);
}

// Lets an asset stand in a request's argument list like a plain field. It only refers to the
// asset, so it must not outlive the record it was made from; here each one ends with the call that
// builds the frame.
struct TServerAsset {
  const TAssetIdentifier& AssetID;

  void AddTo(TKrellFrame& frame) const {
    // Ticker and exchange are both taken from the converted asset; mixing one of them with the
    // original could name an asset that does not exist.
    const TAssetIdentifier asset = ToServerAsset(AssetID);
    frame.Add(asset.strTicker, ExchangeOrBlank(asset.nBolsa));
  }
};

// A list in the frame is its count followed by its items. Two assets give 2, then ticker, exchange
// and flag of the first, then those of the second; an empty list gives just 0.
struct TAllowedAssets {
  const std::vector<AssetAllowedRequest>& lstAssets;

  void AddTo(TKrellFrame& frame) const {
    // The cast fixes the width of the count, which as size_t would depend on the platform.
    frame.Add(static_cast<int32_t>(lstAssets.size()));
    for (const AssetAllowedRequest& asset : lstAssets)
      frame.Add(asset.strTicker, asset.nBolsa, asset.bEnabled);
  }
};

// The common end of the codes 20, 21 and 57. A change of its fields or their order changes all
// three requests.
struct TBrokerage {
  const SubAccountBrokerageDesc& Desc;
  void AddTo(TKrellFrame& frame) const {
    frame.Add(Desc.curBrokerage, Desc.sISSTax, Desc.sEmoluments, Desc.dtStart);
  }
};

// Each entry ties a message to a record type and to a function that makes the frame, with a log
// function where one is wanted. Entries made with OnPlainRequest only build the frame. Those made
// with OnRequest check and send for themselves, and so capture the processor; the reference is to
// the processor itself, not to this function's parameter, and stays good after the return as long
// as the processor lives.
void AddPositions(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellPositionRequest>(WM_KRELL_POSITION_SUBSCRIBE, [](const auto& r) {
    return BrokerRequest(r, 27, r.bSubscribed, r.aptPrice);
  });
  to.OnPlainRequest<KrellPositionCurrencyRequest>(
      WM_KRELL_POSITION_CURRENCY, [](const auto& r) { return BrokerRequest(r, 52, LongText{r.strCurrency}); },
      [](const auto& r) {
        // The name in the text is a label for searching the logs: TKrellProtocolDecoder declares
        // no such method, and the packet is built here.
        LogRotOptional(RecordText("TKrellProtocolDecoder.BuildClientCurrencyPacket :  BrokerID=", r.nBrokerID,
                                  " MessageID=", r.nMessageID, " Currency=", r.strCurrency));
      });
  to.OnRequest<KrellPairPositionRequest>(
      WM_KRELL_POSITION_PAIR_SUBSCRIBE, [&to](const KrellPairPositionRequest& r) {
        // The reason is logged with both states, the connection as -1 or 0, since either can be
        // what prevents sending.
        if (!to.CanSend()) {
          return LogError(RecordText("TKrellClientProcessor.SubscribePairPosition: Error | Connected=",
                                     to.IsConnected() ? -1 : 0, " | Logged=", to.Logged()));
        }
        // Only a frame that Send accepted is logged below. The asset comes before the account
        // here, while most other requests start with the account.
        if (!to.Send(BrokerRequest(r, 53, r.bSubscribed, LongText{r.strTicker}, r.nBolsa,
                                   LongText{r.strAccountID}, LongText{r.strSubAccountID}))) {
          return;
        }
        LogRotOptional(RecordText("TKrellProtocolDecoder.BuildPairPositionPacket : BrokerID=", r.nBrokerID,
                                  " MessageID=", r.nMessageID, " AccountID=", r.strAccountID,
                                  " SubAccountID=", r.strSubAccountID, " Ticker=", r.strTicker,
                                  " Bolsa=", r.nBolsa));
      });
  // The record type does not identify a request: KrellOrderHistoryRec is also used to ask for
  // sub-accounts, with code 10. The message decides.
  to.OnPlainRequest<KrellOrderHistoryRec>(WM_KRELL_ORDER_CHECKSUM,
                                          [](const auto& r) { return AccountRequest(r, 7); });
  to.OnPlainRequest<KrellTradeHistoryRec>(WM_KRELL_TRADE_CHECKSUM,
                                          [](const auto& r) { return AccountRequest(r, 13); });
  to.OnPlainRequest<KrellOrderEventHistoryRec>(WM_KRELL_EVENT_HISTORY, [](const auto& r) {
    return BrokerRequest(r, 5, r.strAccountID, r.strClOrdID);
  });
  to.OnRequest<KrellReplayRequest>(WM_REPLAY_REQUEST, [&to](const KrellReplayRequest& r) {
    // CanSend is asked first, so Send is not tried without it. If either fails the request ends
    // without a log line.
    if (!to.CanSend() || !to.Send(BrokerRequest(r, 45, r.AssetID.nBolsa, LowBytesText{r.AssetID.strTicker})))
      return;
    // HasSentAll is asked after Send, so that the answer takes this frame into account.
    LogKrell(RecordText("TKrellClientProcessor.ReplayRequest: ", r.AssetID.ToString(), " | ", r.nBrokerID,
                        " ", r.nMessageID, " AllSent: ", to.HasSentAll()));
  });
}

void AddAccounts(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellPasswordChangeRequestRec>(
      WM_KRELL_PASSWORD_CHANGE,
      [](const auto& r) { return BrokerRequest(r, 6, r.strOldPassword, r.strNewPassword); },
      [](const auto&) {
        // A fixed text: both passwords are in the record, and neither may get into the log.
        LogPerformance("TKrellProtocolDecoder.BuildPasswordChangePacket Request password change negociação",
                       0, PerformanceLogType::pltKrell);
      });
  to.OnPlainRequest<KrellPasswordValidateRec>(
      WM_KRELL_PASSWORD_VALIDATE, [](const auto& r) { return BrokerRequest(r, 29, r.strPassword); },
      [](const auto&) { LogRoteamento("TKrellClientProcessor.KrellPasswordValidate"); }, true);
  to.OnPlainRequest<ResetPassword>(WM_KRELL_RESET_PASSWORD,
                                   [](const auto& r) { return BrokerRequest(r, 26, r.strCPF); });
  // Answers a confirmation that came as the same record type; strResultID tells the server which
  // one is meant.
  to.OnPlainRequest<ConfirmationRec>(WM_KRELL_CONFIRMATION_RESPONSE, [](const auto& r) {
    return BrokerRequest(r, 28, r.strAccount, r.strResultID, r.bConfirm);
  });
  to.OnPlainRequest<AccountInfo>(
      WM_KRELL_CHANGE_ACCOUNT_NAME,
      [](const auto& r) {
        return BrokerRequest(r, 68, LongText{r.strAccountID}, LongText{r.strSubAccountID},
                             LongText{r.strNewAccountName});
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TKrellProtocolDecoder.BuildChangeAccountNamePacket : BrokerID=", r.nBrokerID,
            " Account=", r.strAccountID, " SubAccount=", r.strSubAccountID, " MessageID=", r.nMessageID));
      });
  // This record calls its id nRequestID, so broker and id are passed one by one instead of by the
  // record, the id wrapped as TMessageID. The same holds for the account list below.
  to.OnPlainRequest<TSubscribeAccountRequest>(WM_KRELL_SUBSCRIBE_ACCOUNT_REQUEST, [](const auto& r) {
    return BrokerRequest(r.nBrokerID, TMessageID{r.nRequestID}, 61, kReserved, LongText{r.strAcountID},
                         r.bSubscribe, r.AvgPriceType);
  });
  to.OnPlainRequest<TAccountListRequest>(WM_KRELL_REQUEST_ACCOUNT_LIST, [](const auto& r) {
    return BrokerRequest(r.nBrokerID, TMessageID{r.nRequestID}, 14, kReserved, r.dtLastUpdate);
  });
  to.OnPlainRequest<TSimBalanceVariation>(
      WM_SIMBALANCEVARIATION,
      [](const auto& r) {
        // The exchange comes before the ticker here and in code 45, but after it in code 53. Each
        // code has its own order, so none can be copied from a neighbour.
        return BrokerRequest(r, 48, r.strAccount, r.strSubAccount, ExchangeOrBlank(r.nBolsa), r.strTicker,
                             r.bvOpType, r.nQtd);
      },
      [](const auto& r) {
        LogKrell(RecordText("TKrellClientProcessor.SimBalanceVariation: ", r.strAccount, " | ", r.nBrokerID,
                            " ", r.nMessageID, " | Bolsa = ", r.nBolsa, " | Ticker = ", r.strTicker,
                            " | Tipo = ", r.bvOpType));
      });
  to.OnPlainRequest<TSimResetAccount>(
      WM_SIMRESETACCOUNT, [](const auto& r) { return BrokerRequest(r, 51, r.strAccount, r.strSubAccount); },
      [](const auto& r) {
        LogKrell(RecordText("TKrellClientProcessor.BuildSimResetAccount: ", r.strAccount, " | ", r.nBrokerID,
                            " subAccount = ", r.strSubAccount));
      });
}

// Builds the frame directly instead of by BrokerRequest, and the broker is one of the later
// fields. Only the low 32 bits of the message id are sent: 0x100000005 goes out as 5, so two ids
// that differ only above that look alike to the server.
TKrellFrame BuildCopyTradeSearchQuery(const SearchQueryRequestRec& r) {
  // Here 20 is the first byte of the frame. It has nothing to do with the code 20 that
  // BrokerRequest gets for brokerages.
  constexpr uint8_t kCopyTrade = 20, kVersion = 1, kSearch = 3;
  return TKrellFrame(kCopyTrade, kVersion, kSearch, Low32(IdValue(r.nMessageID)), r.nColumnSort, r.bAscending,
                     r.nIndexStart, r.nCount, LongText{r.strSearchQuery}, r.nPaid, r.nBrokerID,
                     r.AssetID.strTicker, r.AssetID.nBolsa, r.nCopyInstance, r.rtRequestType);
}

void AddOperations(TKrellClientProcessor& to) {
  // One record type serves two requests that use different parts of it: the subscription sends
  // nIDLast and ignores the dates, while code 33 sends the dates and ignores nIDLast and
  // bSubscribe.
  to.OnPlainRequest<RequestPerformance>(WM_PERFORMANCE_SUBSCRIBE_REQUEST, [](const auto& r) {
    return BrokerRequest(r, 32, r.strAccount, r.strSubAccount, r.bSubscribe, r.nIDLast, kAll, kAll, kAll);
  });
  to.OnPlainRequest<RequestPerformance>(WM_PERFORMANCE_REQUEST, [](const auto& r) {
    return BrokerRequest(r, 33, r.strAccount, r.strSubAccount, r.dtStart, r.dtEnd, kAll);
  });
  to.OnPlainRequest<ChangeTradePrice>(WM_PERFORMANCE_SET_TRADE_PRICE, [](const auto& r) {
    return BrokerRequest(r, 34, r.strAccount, r.strSubAccount, TServerAsset{r.AssetID}, r.bHistory,
                         r.nOperationID, r.nTradeID, r.dPrice, r.nHedgeID);
  });
  to.OnPlainRequest<SimulatedTradeToKrell>(WM_SUBACCOUNT_CLOSE_SIMULATED, [](const auto& r) {
    return BrokerRequest(r, 37, r.strAccount, r.strSubAccount, TServerAsset{r.AssetID}, r.dPrice, r.nQtd,
                         r.nHedgeID);
  });
  to.OnRequest<SearchQueryRequestRec>(WM_WALLET_SEARCH_QUERY, [&to](const SearchQueryRequestRec& r) {
    if (to.CanSend() && to.Send(BuildCopyTradeSearchQuery(r))) {
      LogRoteamento(RecordText("TKrellProtocolDecoder.BuildCopyTradeSearchQuery : nRequestID=", r.nMessageID,
                               " rtRequestType=", CodeToName(r.rtRequestType), " AssetID=",
                               r.AssetID.ToString(), " bAscen=", r.bAscending, " strQuery=", r.strSearchQuery,
                               " nIndexStart=", r.nIndexStart, " nCount=", r.nCount));
    }
    // Written whether or not the query went out. Without the line above it, these two states help
    // to tell why nothing was sent.
    LogRoteamento(RecordText("TKrellClientProcessor.WalletSearchQuery Logged=", to.Logged(),
                             " Connected=", to.IsConnected()));
  });
}

void AddSubAccounts(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellOrderHistoryRec>(WM_KRELL_REQUEST_ACCOUNT_SUBACCOUNTS,
                                          [](const auto& r) { return AccountRequest(r, 10); });
  // Shares its record with the limit reset below, which sends nothing but the two ids and
  // ResetType; the other fields need not be filled for that.
  to.OnPlainRequest<SubAccountEditRequest>(WM_KRELL_SUBACCOUNT_DESC_EDIT, [](const auto& r) {
    return BrokerRequest(r, 8, r.strAccountID, r.strSubAccountID, NameText{r.strNomeTitular}, r.bValid,
                         r.bHabilitado, r.nSubAccountPlanoID);
  });
  to.OnPlainRequest<SubAccountEditRequest>(WM_KRELL_SUBACCOUNT_LIMIT_RESET, [](const auto& r) {
    return BrokerRequest(r, 11, r.strAccountID, r.strSubAccountID, r.ResetType);
  });
  to.OnPlainRequest<SubAccountPlanEditRequest>(WM_KRELL_SUBACCOUNT_PLAN_DESC_EDIT, [](const auto& r) {
    // The order is that of the frame and does not follow the meaning: the drawdown limits, for
    // instance, stand apart from the loss limits. Many neighbours have the same type, so a swapped
    // pair would still compile and set the wrong limit. dOperationalLimit is a double in the
    // record and has to be converted, or it would go out in another form than a Currency.
    return BrokerRequest(
        r, 9, r.strAccountID, NameText{r.strNome}, r.nProfileID, r.nPosicaoMaximaMiniBMF,
        r.curLimitePerdaDiaria, r.curLimitePerdaMes, r.bHabilitadoBovespa, r.bHabilitadoBMF,
        r.bVendaDescoberto, r.bHabilitadoFracionario, r.bHabilitadoOpcoes, r.bVendaDescobertoOpcoes,
        r.nLongCapitalPosition, r.nShortCapitalPosition, r.nLongCapitalPositionOpcoes,
        r.nShortCapitalPositionOpcoes, r.curLimiteDrawdownDiario, r.curLimiteDrawdownMensal, r.bValid,
        r.nPosicaoMaximaDIBMF, r.bZeragemEnabled, r.bZeragemBMF, r.bZeragemBovespa, r.nZeragemMinutos,
        r.bBloqueiaPrecoMedio, r.curLimitePerdaTotal, r.curLimiteGanhoTotal, r.nLimitePerdasConsecutivas,
        r.nLimiteNumeroOperacoes, r.dtHorarioBloqueio, r.RiskCurrency,
        Currency::FromDouble(r.dOperationalLimit), r.bAllowedAllAssets);
  });
  to.OnPlainRequest<AssetPrefix>(WM_KRELL_SUBACCOUNT_PLAN_PREFIX, [](const auto& r) {
    // The broker's id is repeated within the content, cut to 16 bits: 65537 would arrive as 1. The
    // plan comes before the account here.
    return BrokerRequest(r, 38, r.nPlanoID, static_cast<uint16_t>(IdValue(r.nBrokerID)), r.strAccountID,
                         r.nBolsa, r.strPrefix, r.bHabilitado, r.nQtd, r.bValid, kReserved);
  });
  to.OnPlainRequest<SubAccountGroupEditRequest>(WM_KRELL_SUBACCOUNT_GROUP_DESC_EDIT, [](const auto& r) {
    return BrokerRequest(r, 22, r.strAccountID, r.strSubAccountID, NameText{r.strName}, r.nSubAccountGroupID,
                         r.bValid);
  });
  // Puts a sub-account and a group together by their ids; the name is left to code 22, which uses
  // the same record.
  to.OnPlainRequest<SubAccountGroupEditRequest>(WM_KRELL_SUBACCOUNT_GROUP_INSERTION, [](const auto& r) {
    return BrokerRequest(r, 23, r.strAccountID, r.strSubAccountID, r.nSubAccountGroupID, r.bValid);
  });
  to.OnPlainRequest<SubAccountPropEditRequest>(WM_KRELL_SUBACCOUNT_PROP_EDIT, [](const auto& r) {
    return BrokerRequest(r, 24, r.strAccountID, r.bBlocked);
  });
  to.OnPlainRequest<SubAccountAsset>(
      WM_KRELL_SUBACCOUNT_ASSETCLASS,
      [](const auto& r) {
        return BrokerRequest(r, 54, kReserved, r.strAccountID, NameText{r.strNome}, r.nProfileID,
                             r.curMarginBuy, r.curMarginSell, r.bDelete, r.acAssetClass, r.rcRiskCurrency,
                             r.bAllow, r.bAllowShortSelling, r.rpPermission);
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TKrellProtocolDecoder.BuildSubAccountAssetClassPacket : BrokerID=", r.nBrokerID,
            " AccountID=", r.strAccountID, " Profile=", r.nProfileID, " nome=", r.strNome,
            " curMarginBuy=", r.curMarginBuy, " curMarginSell=", r.curMarginSell, " bDelete=", r.bDelete,
            " acAssetClass=", r.acAssetClass, " rcRiskCurrency=", r.rcRiskCurrency, " bAllow=", r.bAllow,
            " bAllowShortSelling=", r.bAllowShortSelling, " rpPermission=", r.rpPermission,
            " bZeroAtBlock=", r.bZeroAtBlock));
      });
  to.OnPlainRequest<SubAccountPlanEditRequest>(
      WM_KRELL_SUBACCOUNT_PNLBLOCK,
      [](const auto& r) {
        // Takes the same record as code 9 but sends only part of it, in another order:
        // RiskCurrency stands between name and profile here, and near the end there.
        return BrokerRequest(r, 55, kReserved, r.strAccountID, NameText{r.strNome}, r.RiskCurrency,
                             r.nProfileID, r.nLimiteNumeroOperacoes, r.nLimitePerdasConsecutivas,
                             r.curLimitePerdaDiaria, r.curLimiteDrawdownDiario, r.curLimitePerdaMes,
                             r.curLimiteDrawdownMensal, r.curLimitePerdaTotal, r.curLimiteGanhoTotal,
                             r.bBloqueiaPrecoMedio);
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TKrellProtocolDecoder.BuildSubAccountPnlBlockPacket : BrokerID=", r.nBrokerID,
            " AccountID=", r.strAccountID, " Profile=", r.nProfileID, " strNome=", r.strNome,
            " RiskCurrency=", r.RiskCurrency, " nLimiteNumeroOperacoes=", r.nLimiteNumeroOperacoes,
            " nLimitePerdasConsecutivas=", r.nLimitePerdasConsecutivas, " curLimitePerdaDiaria=",
            r.curLimitePerdaDiaria, " curLimiteDrawdownDiario=", r.curLimiteDrawdownDiario,
            " curLimitePerdaMes=", r.curLimitePerdaMes, " curLimiteDrawdownMensal=",
            r.curLimiteDrawdownMensal, " curLimitePerdaTotal=", r.curLimitePerdaTotal,
            " curLimiteGanhoTotal=", r.curLimiteGanhoTotal, " bBloqueiaPrecoMedio=", r.bBloqueiaPrecoMedio));
      });
  to.OnPlainRequest<SubAssetRisk>(
      WM_KRELL_SUBACCOUNT_ASSETRISK,
      [](const auto& r) {
        return BrokerRequest(r, 56, kReserved, r.strAccountID, r.nProfileID, r.acAssetClass, r.strAssetName,
                             r.bEnabled, r.bDelete, r.rpRiskPermission);
      },
      [](const auto& r) {
        LogRoteamento(RecordText(
            "TKrellProtocolDecoder.BuildSubAccountAssetRiskPacket : BrokerID=", r.nBrokerID,
            " AccountID=", r.strAccountID, " Profile=", r.nProfileID, " acAssetClass=", r.acAssetClass,
            " strAssetName=", r.strAssetName, " bEnabled=", r.bEnabled, " bDelete=", r.bDelete,
            " rpRiskPermission=", r.rpRiskPermission));
      });
  to.OnPlainRequest<SubAccountPlanListRequest>(
      WM_KRELL_SUBACCOUNT_ASSETLIST,
      [](const auto& r) {
        // A named int32_t, since the width counts: the codes 54 to 56 start with the single byte
        // kReserved instead.
        const int32_t version = 1;
        return BrokerRequest(r, 65, version, r.strAccountID, r.nProfileID,
                             TAllowedAssets{r.lstAssetsAllowed});
      },
      [](const auto& r) {
        // Logs the number of assets and not the assets themselves, which keeps the line short for
        // long lists.
        LogRoteamento(RecordText("TKrellProtocolDecoder.BuildSubAccountPlanAssetListPacket : BrokerID=",
                                 r.nBrokerID, " AccountID=", r.strAccountID, " ProfileID=", r.nProfileID,
                                 " MsgID=", r.nMessageID, " ItemsCount=", r.lstAssetsAllowed.size()));
      });
}

// The three requests differ in what the costs apply to: code 20 names just the account, 21 adds
// exchange and prefix, 57 asset class and currency. TBrokerage ends each of them, so new fields
// for one request alone belong before it.
void AddBrokerages(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellSubAccountBrokerageRec>(WM_KRELL_SUBACCOUNT_BROKERAGE_EDIT, [](const auto& r) {
    return BrokerRequest(r, 20, r.strAccountID, TBrokerage{r});
  });
  to.OnPlainRequest<KrellSubAccountBrokeragePrefixRec>(
      WM_KRELL_SUBACCOUNT_BROKERAGE_PFX_EDIT, [](const auto& r) {
        return BrokerRequest(r, 21, r.strAccountID, r.nBolsa, r.strPrefix, r.bValid, r.bPerOrder,
                             TBrokerage{r});
      });
  to.OnPlainRequest<KrellSubAccountRerizeBrokerageRec>(
      WM_KRELL_SUBACCOUNT_RERIZE_BROKERAGE, [](const auto& r) {
        return BrokerRequest(r, 57, r.strAccountID, r.nAssetClass, r.CostCurrency, TBrokerage{r});
      });
}

void AddRisk(TKrellClientProcessor& to) {
  to.OnPlainRequest<KrellRiskSubscribeRec>(WM_KRELL_RISK_SUBSCRIBE, [](const auto& r) {
    // The frame is put together by hand and ends with the code: there is no content, not even an
    // account. The broker's id is cut to 16 bits.
    constexpr uint8_t kBrokerRequest = 4, kRiskSubscribe = 15;
    return TKrellFrame(kBrokerRequest, static_cast<uint16_t>(IdValue(r.nBrokerID)), r.nMessageID,
                       kRiskSubscribe);
  });
  to.OnPlainRequest<KrellRiskAccountRec>(WM_KRELL_RISK_ACCOUNT_EDIT, [](const auto& r) {
    // This and the next two edits start with a password and have no log function; one added here
    // must leave it out. The braces around the ratios widen them to 64 bits and, unlike a cast,
    // stop compiling if a field's type no longer fits without loss.
    return BrokerRequest(r, 16, r.strPassword, r.strAccount, r.nGroupID, r.bEnabled,
                         r.bHabilitadoOperarNegativo, r.curBovCapitalPerOrder, r.curBovLongCapitalMargin,
                         r.curBovShortCapitalMargin, r.curBovOptionsCapitalPerOrder,
                         r.curBovOptionsLongCapitalMargin, r.curBovOptionsShortCapitalMargin,
                         int64_t{r.nBalanceLimitRatio}, int64_t{r.nPositionLimitRatio}, r.curMarginBMF,
                         r.nBondsRatio, r.bRendaFixa);
  });
  to.OnPlainRequest<KrellRiskPrefixRec>(WM_KRELL_RISK_PREFIX_EDIT, [](const auto& r) {
    return BrokerRequest(r, 17, r.strPassword, r.strAccount, r.strPrefix, r.nBolsa, r.bValid, r.bEnabled,
                         r.nQtdPerOrder, r.nQtdLongLimit, r.nQtdShortLimit, r.curMargin, r.bRendaFixa);
  });
  to.OnPlainRequest<KrellRiskGroupRec>(WM_KRELL_RISK_GROUPS_EDIT, [](const auto& r) {
    // Groups belong to the broker, so no account is sent. The name goes as LongText, whereas
    // sub-account groups use NameText.
    return BrokerRequest(r, 18, r.strPassword, r.nGroupID, LongText{r.strName}, r.bValid, r.bEnabled,
                         r.bHabilitadoBov, r.bHabilitadoBMF, r.bVendaDescoberto, r.bHabilitadoOpc,
                         r.bHabilitadoFrac, r.bHabilitadoTermo, r.bHabilitadoIndices, r.bVendaDescobertoOpc,
                         r.bHabilitadoETF, r.bHabilitadoOpcBMF, r.bZeragemEnabled, r.bZeragemBMF,
                         r.bZeragemBovespa, r.nZeragemMinutos, r.bRendaFixa);
  });
  // Of the message id the server gets the low half, back in its full width.
  to.OnPlainRequest<KrellRiskLimitsSubscribeRec>(
      WM_KRELL_RISK_LIMITS_SUBSCRIBE,
      [](const auto& r) {
        // An id of 0x100000005 becomes 5 here, so whatever is matched against the id that was sent
        // has to be compared with the low half.
        return BrokerRequest(r.nBrokerID, TMessageID{Low32(IdValue(r.nMessageID))}, 53, r.strAccount,
                             r.bSubscribe);
      },
      [](const auto& r) {
        LogKrell(RecordText("TKrellClientProcessor.KrellSendRiskLimitsSubscribe : strAccount:", r.strAccount,
                            " bSubscribe:", r.bSubscribe));
      },
      true);
  to.OnPlainRequest<TKestroRiskInnerAction>(
      WM_KRELL_RISK_ACTION,
      [](const auto& r) {
        return BrokerRequest(r, 64, kReserved, LongText{r.strAccount}, LongText{r.strSubAccount}, r.nWalletID,
                             r.Action);
      },
      [](const auto& r) {
        // Only deletions are logged; other actions are sent without a line.
        if (r.Action != TKestroRiskActionType::praDelete) return;
        LogRoteamento("TKrellClientProcessor.KrellKestroRiskInnerAction : " + r.ToString());
      },
      true);
  to.OnPlainRequest<TKestroRiskInner>(WM_KRELL_RISK_CREATE, [](const auto& r) {
    // Most limits are a pair of flag and value, as bEnableMaxLoss and dMaxLoss. The value is sent
    // even when its flag is off, so the fields after it keep their places; leaving it out would
    // shift all that follows.
    return BrokerRequest(r, 63, kReserved, LongText{r.strAccount}, LongText{r.strSubAccount}, r.nWalletID,
                         r.bMarketPriceBaseline, r.bEnableMaxLoss, r.dMaxLoss, r.bEnableMaxGain, r.dMaxGain,
                         r.bEnableMaxDrawDown, r.dMaxDrawDown, r.bEnableMaxConsecutiveLosses,
                         r.nMaxConsecutiveLosses, r.bEnableMaxClosedOperations, r.nMaxClosedOperations,
                         r.bEnableRejectOrders, r.dtRejectOrders, r.bEnableRejectChanges, r.dtRejectChanges,
                         r.bNotifyNear, r.bPlotRisk, r.pcCurrency, r.bEnableBatchQty, r.dBatchQty,
                         r.bEnableBatchPos, r.dBatchPos, r.RiskType, r.bBlockDay);
  });
}

}  // namespace

// The only function here that other files can call; the rest is in the unnamed namespace. No
// message occurs in two of the groups, so a new request needs just an entry in the one it fits.
void AddKrellRequests(TKrellClientProcessor& processor) {
  AddPositions(processor);
  AddAccounts(processor);
  AddOperations(processor);
  AddSubAccounts(processor);
  AddBrokerages(processor);
  AddRisk(processor);
}

}  // namespace kestro
