/*
 * Sends treasury orders to the routing server and turns its frames into reports. SendOrder reports
 * at once whether an order left; results and live orders arrive through ProcessMessage and are
 * reported as they come. Markets, titles and past orders come one to a frame and are gathered by
 * broker in m_dctBrokers until ProcessListEnd passes the list on and empties it. Disconnect drops
 * what was gathered, so a half-received list does not mix with the next one.
 */
#include "routing/services/TesouroProtocolDecoderU.h"

#include <memory>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "records/RoutingRequestRecords.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {
namespace {

using krell::LongBytes;
using krell::LowBytesText;

TKrellFrame BuildNewTesouroOrderPacket(const TransactionTitleRec& Order) {
  constexpr uint8_t kOrder = 9;
  // The broker ID is narrowed to 16 bits, the width ProcessMessage also reads from incoming
  // frames.
  return TKrellFrame(kOrder, static_cast<uint16_t>(IdValue(Order.nBrokerID)), Order.nMessageID, Order.ttsSide,
                     LowBytesText{Order.strAccountID}, LowBytesText{Order.strSenha.Reveal()},
                     Order.nMercadoCode, Order.nTituloCode, Order.sTituloQnt, Now(), Order.nKestroID);
}

}  // namespace

void TTesouroProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  constexpr uint8_t kFrame = 11, kService = 4;
  processor.AddDecoder(std::make_unique<TTesouroProtocolDecoder>(processor), {kFrame}, {kService});
  // The handler holds a reference to the processor, which must outlive it. SendOrder is static, so
  // an order needs no decoder instance.
  processor.OnRequest<TransactionTitleRec>(
      WM_KRELL_NEW_TESOURO_ORDER, [&](const TransactionTitleRec& order) { SendOrder(processor, order); });
}

// Whether it has left is the first answer to the order.
void TTesouroProtocolDecoder::SendOrder(IKrellSession& session, const TransactionTitleRec& order) {
  // While the session can't send, the packet is not even built and strSenha is not revealed. A
  // failed Send is reported the same way as a missing connection.
  const bool isSent = session.CanSend() && session.Send(BuildNewTesouroOrderPacket(order));
  if (isSent) {
    LogRoteamento(
        RecordText("TTesouroProtocolDecoder.BuildNewTesouroOrderPacket : BrokerID=", order.nBrokerID,
                   " Conta=", order.strAccountID, " ClOrdID= MessageID=", order.nMessageID,
                   " KestroID=", order.nKestroID, " TimeStamp=", HighResNowNs()));
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText("TKrellClientProcessor.KrellNewTesouroOrder : BrokerID=", order.nBrokerID,
                                " Conta=", order.strAccountID, " ClOrdID= MessageID=", order.nMessageID,
                                " KestroID=", order.nKestroID, " AllSent=", session.HasSentAll()));
    }
  }
  const auto code = isSent ? TOrderEventStatus::SentToKrellProxy : TOrderEventStatus::NotConnectedServer;
  // Goes out in either case, with the order's own IDs to match it by. When nothing was sent, the
  // text is the session's reason.
  Report<WM_TESOURO_USERORDER>(
      order.nBrokerID,
      {.nBrokerID = order.nBrokerID,
       .strAccountID = order.strAccountID,
       .nTituloCode = order.nTituloCode,
       .sQtdOrdem = order.sTituloQnt,
       .nResultCode = static_cast<uint8_t>(code),
       .strResult = isSent ? TTranslator::Translate("KrellClientProcessorU", "OrderSentToKrellProxy")
                           : session.WhyNotReady(),
       .ttsSide = order.ttsSide,
       .nMsgID = order.nMessageID,
       .nKestroID = order.nKestroID,
       .dtCreation = Now()});
}

void TTesouroProtocolDecoder::ServiceStateChange(uint8_t, const KrellServiceStateRec& State) {
  Report<WM_TESOURO_CONNECTION_STATE>(State.nBrokerID, State);
}

void TTesouroProtocolDecoder::ProcessMessage(std::string_view frame) {
  // The last byte of the frame is kept out of the fields. On an empty frame size() - 1 wraps
  // round, and substr still gives an empty view.
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  // The broker's two bytes stand at offset 4, the kind of message at offset 6.
  fields.ResetPos(4);
  const TBrokerID broker{fields.Take<uint16_t>()};
  switch (fields.Take<uint8_t>()) {
    case 0: {
      const auto state = fields.Take<uint8_t>();
      if (!fields.Failed()) Report<WM_TESOURO_LOGIN_RETURN>(broker, state);
      break;
    }
    case 1: {
      TesouroResultMessage result;
      if (fields.Read(result.nMessageID, result.ResultCode, LongBytes{result.strMessage}))
        Report<WM_TESOURO_RESULT_RETURN>(broker, std::move(result));
      break;
    }
    case 3:
      ProcessMarket(broker, fields);
      break;
    case 4:
      ProcessTitle(broker, fields);
      break;
    case 5:
      ProcessListEnd(broker, fields);
      break;
    case 7: {
      TesouroInfoRec info;
      // Reported under the broker named in the record, not the one at the head of the frame.
      if (fields.Read(LongBytes{info.strBrokerName}, LongBytes{info.strBrokerFullName}, info.nBrokerId))
        Report<WM_TESOURO_INFO>(info.nBrokerId, std::move(info));
      break;
    }
    case 8:
      ProcessUserOrder(broker, fields);
      break;
    default:
      // An unknown kind is passed over and does not reach ReportBadFrame.
      return;
  }
  // The handlers just return when a read fails; the failure stays in fields and is passed on here
  // for all of them.
  ReportBadFrame(frame, fields);
}

void TTesouroProtocolDecoder::ProcessMarket(TBrokerID nBrokerID, TKrellFields& fields) {
  TesouroMarketRec market;
  if (fields.Read(market.nCode, market.dtStart, market.dtEnd, market.dtExtension, market.nExtension,
                  market.nSuspended)) {
    m_dctBrokers[nBrokerID].lstMarkets.push_back(market);
  }
}

void TTesouroProtocolDecoder::ProcessTitle(TBrokerID nBrokerID, TKrellFields& fields) {
  TesouroTitleRec t;
  if (fields.Read(t.nMarket, t.nCode, LongBytes{t.strName}, t.nTypeCode, LongBytes{t.strTypeName}, t.nSELIC,
                  LongBytes{t.strISIN}, t.dtEmission, t.dtExpiration, t.nBusiness, t.sQntAvailableBuy,
                  t.sQntAvailableSell, t.sBaseValue, t.sBuyValue, t.sTaxBuyValue, t.sSellValue,
                  t.sTaxSellValue, t.nIndexerCode, LongBytes{t.strIndexerName})) {
    m_dctBrokers[nBrokerID].lstTitles.push_back(std::move(t));
  }
}

void TTesouroProtocolDecoder::ProcessUserOrder(TBrokerID nBrokerID, TKrellFields& fields) {
  TesouroUserOrderRec order{.nBrokerID = nBrokerID};
  if (!fields.Read(LongBytes{order.strAccountID}, order.nTituloCode, order.sQtdOrdem, order.nResultCode,
                   LongBytes{order.strResult}, LongBytes{order.strClrOrdID}, order.ttsSide, order.nMsgID,
                   order.nKestroID, order.dtCreation, order.bHistory)) {
    return;
  }
  // A live order is reported now; one from the history waits for the end of its account's list.
  if (!order.bHistory) return Report<WM_TESOURO_USERORDER>(nBrokerID, std::move(order));
  // The key is looked up before push_back moves the order, so strAccountID is still intact.
  m_dctBrokers[nBrokerID].dctOrders[order.strAccountID].push_back(std::move(order));
}

void TTesouroProtocolDecoder::ProcessListEnd(TBrokerID nBrokerID, TKrellFields& fields) {
  enum class TList : uint8_t { Markets, TitlesOnOffer, UserTitles, UserOrders };
  BrokerDecodingRec& broker = m_dctBrokers[nBrokerID];
  const auto list = fields.Take<TList>();
  std::string account;
  if (list == TList::UserTitles || list == TList::UserOrders) fields.Read(LongBytes{account});
  if (fields.Failed()) return;
  // A value outside the four lists matches no case and is ignored.
  switch (list) {
    case TList::Markets:
      // Empty markets and titles are not reported, while an account without orders still gets its
      // empty list.
      if (broker.lstMarkets.empty()) return;
      return Report<WM_TESOURO_MARKET_RETURN>(nBrokerID, std::exchange(broker.lstMarkets, {}));
    case TList::TitlesOnOffer:
      if (broker.lstTitles.empty()) return;
      return Report<WM_TESOURO_AVAILABLE_TITLES_RETURN>(nBrokerID, std::exchange(broker.lstTitles, {}));
    case TList::UserTitles:
      return HandOver(&IRoteamentoManager::SafeAddTesouroUserTitles, {nBrokerID, account, {}});
    case TList::UserOrders: {
      // The exchange leaves an empty vector under the account, so the next history starts from
      // nothing.
      auto orders = std::exchange(broker.dctOrders[account], {});
      return Report<WM_TESOURO_USERORDER_LIST>(nBrokerID, {nBrokerID, account, std::move(orders)});
    }
  }
}

}  // namespace kestro
