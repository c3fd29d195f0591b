/*
 * Passes an order to the host's callbacks in the forms they take. A THostOrderCallbacks copies the
 * callback pointers when it is made; TellOrderChange and TellHistory then turn the order's texts
 * into UTF-16 once, in a TOrderTexts on the stack, and hand pointers into it to CallHost through
 * Tell and TellV2. Those pointers end with the method that made the texts, so they are good for
 * the length of the callback. What one callback throws ends in CallHost, and the next is still
 * called.
 */
#include "api/HostOrderU.h"

#include "api/ConnectorCallbackManagerU.h"
#include "api/HostCallU.h"
#include "api/HostTextsU.h"
#include "core/Text.h"

namespace kestro {
namespace {

// Keeps the lower 32 bits, which is the width these callbacks have for quantities: 4'294'967'301,
// that is 2^32 + 5, arrives as 5.
int32_t Low32(int64_t value) { return static_cast<int32_t>(value); }

// The texts of an order, made once for all callbacks that are told of it.
struct TOrderTexts {
  explicit TOrderTexts(const TOrderValues& order)
      : Asset(order.AssetID),
        strTipoOrdem(Utf16FromText(KrellOrderTypeToString(order.TipoOrdem))),
        strConta(Utf16FromText(order.strConta)),
        strTitular(Utf16FromText(order.strTitular)),
        strClOrdID(Utf16FromText(order.strClOrdID)),
        strStatus(Utf16FromText(KrellOrderStatusToString(order.Status))),
        strTextMessage(Utf16FromText(order.strTextMessage)),
        strDate(Date.Of(order.dtCreationDate)),
        strLastUpdate(LastUpdate.Of(order.dtLastUpdate)),
        strCloseDate(CloseDate.Of(order.dtCloseDate)),
        strValidityDate(ValidityDate.Of(order.dtValidityDate)) {}

  THostAssetID Asset;
  std::u16string strTipoOrdem, strConta, strTitular, strClOrdID, strStatus, strTextMessage;
  THostDateText Date, LastUpdate, CloseDate, ValidityDate;
  // These point into the four date objects above and must be declared after them: members are
  // initialised in the order of declaration, and Of needs a finished object. A copy of the struct
  // would still point into the original, so it is passed by reference.
  const char16_t *strDate, *strLastUpdate, *strCloseDate, *strValidityDate;
};

// The history callbacks take what those of order changes take, but for the text message at the end.
template <class Callback, class... Message>
void Tell(std::string_view where, Callback callback, const TOrderValues& o, const TOrderTexts& t,
          Message... message) {
  // The arguments go by position. The three quantities share one type, so swapping them would
  // still compile.
  CallHost(where, callback, TAssetIDRec(t.Asset), IdValue(o.nCorretora), Low32(o.nQtd), Low32(o.nTradedQtd),
           Low32(o.nLeavesQtd), static_cast<int32_t>(o.Side), o.dPrice, o.dStopPrice, o.dAvgPrice,
           IdValue(o.nKestroID), t.strTipoOrdem.c_str(), t.strConta.c_str(), t.strTitular.c_str(),
           t.strClOrdID.c_str(), t.strStatus.c_str(), t.strDate, message...);
}
template <class Callback, class... Message>
void TellV2(std::string_view where, Callback callback, const TOrderValues& o, const TOrderTexts& t,
            Message... message) {
  CallHost(where, callback, TAssetIDRec(t.Asset), IdValue(o.nCorretora), Low32(o.nQtd), Low32(o.nTradedQtd),
           Low32(o.nLeavesQtd), static_cast<int32_t>(o.Side), static_cast<int32_t>(o.Validade), o.dPrice,
           o.dStopPrice, o.dAvgPrice, IdValue(o.nKestroID), t.strTipoOrdem.c_str(), t.strConta.c_str(),
           t.strTitular.c_str(), t.strClOrdID.c_str(), t.strStatus.c_str(), t.strDate, t.strLastUpdate,
           t.strCloseDate, t.strValidityDate, message...);
}

}  // namespace

THostOrderID::THostOrderID(const TOrderValues& order)
    : m_nKestroID(IdValue(order.nKestroID)), m_strClOrdID(Utf16FromText(order.strClOrdID)) {}

// Each pointer is read once here, so the null tests below and the calls after them see the same
// value.
THostOrderCallbacks::THostOrderCallbacks(const TConnectorCallbackManager& callbacks)
    : m_OrderChange(callbacks.m_OrderChangeCallback),
      m_OrderChangeV2(callbacks.m_OrderChangeCallbackV2),
      m_History(callbacks.m_HistoryCallback),
      m_HistoryV2(callbacks.m_HistoryCallbackV2),
      m_Order(callbacks.m_OrderCallback) {}

void THostOrderCallbacks::TellOrderChange(const TOrderValues& order) const {
  // Spares the conversion of all the texts when nobody listens. With just one callback set,
  // CallHost skips the null one.
  if (!m_OrderChange && !m_OrderChangeV2) return;
  const TOrderTexts texts(order);
  Tell("TConnectorCallbackManager.InvokeOrderChangeCallback", m_OrderChange, order, texts,
       texts.strTextMessage.c_str());
  TellV2("TConnectorCallbackManager.InvokeOrderChangeCallbackV2", m_OrderChangeV2, order, texts,
         texts.strTextMessage.c_str());
}

void THostOrderCallbacks::TellHistory(const TOrderValues& order) const {
  if (m_History || m_HistoryV2) {
    const TOrderTexts texts(order);
    Tell("TConnectorCallbackManager.InvokeHistoryCallback", m_History, order, texts);
    TellV2("TConnectorCallbackManager.InvokeHistoryCallbackV2", m_HistoryV2, order, texts);
  }
  // The THostOrderID goes through CallHost by value and becomes the host's record in the call
  // itself, so the text that record points to lives until the callback returns.
  if (m_Order) CallHost("TConnectorCallbackManager.InvokeOrderCallback", m_Order, THostOrderID(order));
}

}  // namespace kestro
