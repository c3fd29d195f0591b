/*
 * Builds the callback that logs a subscriber's exception along with the asset and its reopening
 * date; it holds `this` and the bare `pass` pointer, so it must not outlive the quote.
 */
#include "assets/CustomAssetQuoteU.h"

#include "logging/ExceptionObjectU.h"
#include "logging/ListSubscriberU.h"
#include "records/RecordText.h"

namespace kestro {

std::function<void(const TFailedSubscriber&)> TCustomAssetQuote::FailureReport(const char* pass) const {
  return [this, pass](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, RecordText(pass, "nIndex=", failed.nIndex, " Class=", failed.strName,
                         " AssetID=", GetAssetID().ToString(), " ReopenDate=", DateToLogString(m_dtReinicio),
                         " Exception=\"", failed.strError, "\""));
  };
}

}  // namespace kestro
