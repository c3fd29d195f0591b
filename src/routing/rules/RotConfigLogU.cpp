// What the log says of the settings.
#include "core/Text.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "routing/rules/RotConfigManagerU.h"

namespace kestro {
namespace {

// Pairs the label that the log prints with the setting whose value follows it. The two often
// differ ("Zerar" prints ConfirmZerar), and changing a label alters the log text only.
struct TNamedSetting {
  std::string_view strName;
  TRotSetting Setting;
};
// GetConfirmConfigText prints the rows in this order and reads each of them with GetBool, so a row
// added here needs a setting that makes sense as a yes or no.
constexpr TNamedSetting kConfirmations[] = {
    {"DOMOrder", "ConfirmDOMOrder"},
    {"DOMCancel", "ConfirmDOMCancel"},
    {"DOMChange", "ConfirmDOMChange"},
    {"Order", "ConfirmOrder"},
    {"Cancel", "ConfirmCancel"},
    {"Change", "ConfirmChange"},
    {"Basket", "ConfirmBasket"},
    {"MoveToBreakeven", "ConfirmMoveBreakeven"},
    {"Zerar", "ConfirmZerar"},
    {"Inverter", "ConfirmInverter"},
    {"CancelAll", "ConfirmCancelAll"},
    {"CancelThenZero", "ConfirmCancelThenZero"},
    {"ConfirmButtonIsOK", "DefaultConfirmationButton"},
    {"CancelRerizeOrders", "ConfirmCancelRerizeOrders"},
    {"PopupFollowCopy", "ConfirmFollowCopy"},
    {"PopupPlayCopy", "ConfirmPlayCopy"},
    {"TransferWallet", "ConfirmTransferWallet"},
    {"GraphOrder", "ConfirmGraphOrder"},
    {"GraphCancel", "ConfirmGraphCancel"},
    {"GraphChange", "ConfirmGraphChange"},
    {"FxOrder", "ConfirmFXOrder"},
    {"AddOCOPosition", "ConfirmAddOCOPosition"},
    {"StopTurnOff", "ConfirmStopTurnOff"},
};
// These labels bring their own separator, "=" or " : ", because LogChange puts the value straight
// after them.
constexpr TNamedSetting kLoggedChanges[] = {
    {"SetUseBrokerageValues=", "UseBrokerageValues"},
    {"SetShowOnlyPercResult=", "ShowOnlyPercResult"},
    {"SetUseUseResultPtsAvg=", "UseResultPtsAvg"},
    {"SetShowOnlyPositonAsset=", "ShowOnlyPositonAsset"},
    {"SetLastMarket : ", "LastMarket"},
};

}  // namespace

std::string TRotConfigManager::GetConfirmConfigText() const {
  std::string text = "Confirm Config : ";
  for (const auto& [name, setting] : kConfirmations) {
    // Only the prefix ends in a space, so the first item gets no comma. From then on the text ends
    // in a value and a comma goes before the next label.
    if (!text.ends_with(' ')) text += ", ";
    text += RecordText(name, "=", GetBool(setting));
  }
  return text;
}

// Builds the line from pieces that each start with ", ". Options that depend on a switch are added
// only while that switch is on, so a missing label means that its switch is off.
std::string TRotConfigManager::GetGraphicConfigText() const {
  const auto values = [this](std::initializer_list<TNamedSetting> settings) {
    std::string text;
    for (const auto& [name, setting] : settings) text += RecordText(", ", name, "=", GetBool(setting));
    return text;
  };
  // The cut applies to the result of `values` alone: it takes the leading ", " off the first item
  // and leaves the prefix whole.
  std::string text = "Graphic Config : " + values({{"cbGraphicOrders", "GraphicOrders"},
                                                   {"cbChartPosition", "GraphicPosition"},
                                                   {"cbCoverPoint", "GraphicCoverPoint"},
                                                   {"cbObjectives", "GraphicObjectives"},
                                                   {"cbGraphicTrades", "GraphicTrades"}})
                                               .substr(2);
  if (GetBool("GraphicOrders")) {
    text += RecordText(", cbbAlignment=", GetInteger("GraphicOrdersAlign")) +
            values({{"cbbResult", "UseBrokerageValues"}});
  }
  if (GetBool("GraphicPosition")) {
    text += values({{"cbGraphicClosePosition", "GraphicClosePosition"},
                    {"cbGraphicDragPosition", "GraphicDragPosition"}});
  }
  text += values({{"cbSendGraphicOrders", "SendGraphicOrders"}, {"cbAutoStop", "UseGraphicAutoStop"}});
  if (GetBool("UseGraphicAutoStop")) {
    // The two choices share one stored switch, so exactly one of the labels appears. The same goes
    // for the account choice at the end.
    text += GetBool("GraphicAutoStopByBook") ? ", rbUseBook=True" : ", rbUsePrice=True";
    text += RecordText(", udStopLevels=", GetInteger("GraphicAutoStopLevels"));
  }
  return text + (GetBool("GraphicAccountOnly") ? ", rbSelectedAccount=True" : ", rbAllAccounts=True");
}

// Prints the value now in memory, so Set has to assign before it calls this. A setting that is
// neither in the table nor "Currency" leaves no line.
void TRotConfigManager::LogChange(TRotSetting Setting) const {
  for (const auto& [name, logged] : kLoggedChanges) {
    if (Setting == logged) LogRoteamento(RecordText("TRotConfigManager.", name, GetBool(logged)));
  }
  if (Setting == TRotSetting("Currency")) {
    LogRoteamento("TRotConfigManager.SetCurrency : CurrencyView= " +
                  std::string(CurrencyIdToCode(static_cast<uint8_t>(GetInteger(Setting)))));
  }
}

}  // namespace kestro
