// The exports through which a host sets its callbacks.
#include <string>

#include "api/ApiErrorU.h"
#include "api/ConnectorCallbackManagerU.h"
#include "api/ExportFrameU.h"
#include "logging/LogU.h"
#include "records/ResultCodesU.h"

namespace kestro {
namespace {

// Stores a callback in the field that the member pointer names. The lease comes before
// g_ConnectorCallback is read, because that global is null when there is no manager. A null
// callback is stored like any other.
template <class Callback>
int32_t SetCallback(std::string_view name, std::atomic<Callback> TConnectorCallbackManager::*field,
                    Callback callback) {
  const std::string label = "ConnectorCallbackSetter." + std::string(name);
  const int32_t result = Export(label, [&] {
    const TSessionLease session(TSessionState::Started);
    g_ConnectorCallback.load()->*field = callback;
    return BX_OK;
  });
  // Logged after Export() has returned, so failures are logged too.
  LogDLL(label + ": Result=" + GetResultCodeName(result));
  return result;
}

}  // namespace
}  // namespace kestro

using namespace kestro;

// The parameter type is taken from the atomic field, so an export cannot drift from what it
// stores. The name also becomes the log label: SetTradeCallback is logged as
// ConnectorCallbackSetter.SetTradeCallback.
#define KESTRO_SETTER(Name, Field)                                                      \
  int32_t KCALL Name(decltype(TConnectorCallbackManager::Field)::value_type Callback) { \
    return SetCallback(#Name, &TConnectorCallbackManager::Field, Callback);             \
  }

// These need nothing but the store, since each delivery loads its field anew. A callback that has
// to hear of something past needs a function of its own, like the one after this list.
KESTRO_SETTER(SetStateCallback, m_StateCallback)

KESTRO_SETTER(SetAssetListCallback, m_AssetListCallback)
KESTRO_SETTER(SetAssetListInfoCallback, m_AssetListInfoCallback)
KESTRO_SETTER(SetAssetListInfoCallbackV2, m_AssetListInfoCallbackV2)
KESTRO_SETTER(SetInvalidTickerCallback, m_InvalidTickerCallback)

KESTRO_SETTER(SetTradeCallback, m_TradeCallback)
KESTRO_SETTER(SetTradeCallbackV2, m_TradeCallbackV2)
KESTRO_SETTER(SetHistoryTradeCallback, m_HistoryTradeCallback)
KESTRO_SETTER(SetHistoryTradeCallbackV2, m_HistoryTradeCallbackV2)
KESTRO_SETTER(SetDailyCallback, m_DailyCallback)
KESTRO_SETTER(SetTheoreticalPriceCallback, m_TheoreticalPriceCallback)
KESTRO_SETTER(SetChangeCotationCallback, m_ChangeCotation)
KESTRO_SETTER(SetChangeStateTickerCallback, m_ChangeStateTicker)
KESTRO_SETTER(SetSerieProgressCallback, m_SerieProgressCallback)
KESTRO_SETTER(SetAdjustHistoryCallback, m_AdjustHistoryCallback)
KESTRO_SETTER(SetAdjustHistoryCallbackV2, m_AdjustHistoryCallbackV2)

KESTRO_SETTER(SetTinyBookCallback, m_TinyBookCallback)
KESTRO_SETTER(SetOfferBookCallback, m_OfferBookCallback)
KESTRO_SETTER(SetOfferBookCallbackV2, m_OfferBookCallbackV2)
KESTRO_SETTER(SetPriceBookCallback, m_PriceBookCallback)
KESTRO_SETTER(SetPriceBookCallbackV2, m_PriceBookCallbackV2)

KESTRO_SETTER(SetAccountCallback, m_AccountCallback)
KESTRO_SETTER(SetHistoryCallback, m_HistoryCallback)
KESTRO_SETTER(SetHistoryCallbackV2, m_HistoryCallbackV2)
KESTRO_SETTER(SetOrderChangeCallback, m_OrderChangeCallback)
KESTRO_SETTER(SetOrderChangeCallbackV2, m_OrderChangeCallbackV2)
KESTRO_SETTER(SetOrderCallback, m_OrderCallback)
KESTRO_SETTER(SetOrderHistoryCallback, m_OrderHistoryCallback)
KESTRO_SETTER(SetKrellResultCallback, m_KrellResultCallback)

int32_t KCALL SetInitializedAfterLoginCallback(TCallback Callback) {
  // The store comes first: the request sent below reads the field on the connector thread and
  // could otherwise still find the old callback.
  const int32_t result =
      SetCallback("SetInitializedAfterLogin", &TConnectorCallbackManager::m_InitializedAfterLogin, Callback);
  // The result is dropped on purpose: without a login there is nothing to tell, and the host
  // should learn only whether its callback was stored.
  Export("ConnectorCallbackSetter.SetInitializedAfterLogin", [] {
    const TSessionLease session;  // before that nobody has logged in
    g_ConnectorCallback.load()->InitializedAfterLoginSet();
    return BX_OK;
  });
  return result;
}

int32_t KCALL SetInitializedCallback(TInitializedCallback Callback) {
  // Kept in a global and without a lease, so it can be set while there is no session.
  g_InitializedCallback = Callback;
  return BX_OK;
}

int32_t KCALL SetErrorCallback(TErrorCallback Callback) {
  // Needs no session either, and so has no failing result.
  g_ErrorCallback = Callback;
  return BX_OK;
}
