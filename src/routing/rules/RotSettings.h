/*
 * Turns a table of setting names into an array of rows while compiling, and lets callers name a
 * setting by its property without a search at run time. The names in kRotSettingGroups are counted
 * first, because the array needs its size, and then cut up into kRotSettings. TRotSetting looks a
 * property up in those rows and keeps just the index, by which TRotConfigManager finds the value
 * in its arrays. The order of the table therefore decides the index: a name put in the middle
 * moves those behind it, so an index is nothing to store.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

// The user's settings of order entry, as the settings store and the programs around the library know them.
namespace kestro {

// TRotConfigManager has both a number and a text for every setting, at the same index. GetNumber,
// GetBool and GetText don't look at the kind, so a caller has to ask in the way that suits it.
enum class TRotSettingKind : uint8_t { Bool, Integer, Byte, Double, Text };
// Where they lie, from the routing key on.
enum class TRotSettingSection : uint8_t { Main, ChartTrading, TickerConfig, Default };

// Settings that have everything in common but their names.
struct TRotSettingGroup {
  TRotSettingKind Kind;
  TRotSettingSection Section;
  // Held as double whatever the kind: false and true become 0 and 1, and a 32-bit integer fits
  // exactly. Groups of texts have 0 here, which says nothing about their text.
  double dDefault;            // before the settings were loaded
  // Can differ from dDefault: ConfirmOrder is false before loading but true when the store has no
  // value for it, and BoletaTop goes from 0 to 270 in the same way. Names that differ in either
  // default need a group of their own.
  double dLoadDefault;        // when the store lacks them
  // Exactly one blank between names and none at the ends, because the rows are counted by the
  // blanks. A blank too many at the end would leave a row without a group.
  std::string_view strNames;  // "Stored_Name" is the property StoredName, "Stored=Name" is Name
};

// clang-format off
inline constexpr double kDefaultColor = 0x20000000;
// Adjacent literals are joined as they stand, so a line that others follow must end with a blank;
// otherwise its last name and the next one become a single name, and neither is found any more. A
// property should occur once in the whole table, underscores aside: the lookup stops at the first
// match, so a second one could be reached by index alone.
inline constexpr TRotSettingGroup kRotSettingGroups[] = {
    {TRotSettingKind::Bool, TRotSettingSection::Main, false, true,
     "Confirm_DOMOrder Confirm_DOMCancel Confirm_DOMChange Confirm_Order Confirm_Cancel Confirm_Change "
     "Confirm_Basket Confirm_Move_Breakeven Confirm_Zerar Confirm_Inverter Confirm_CancelAll "
     "Confirm_CancelRerizeOrders ConfirmFollowCopy ConfirmPlayCopy ConfirmTransferWallet ConfirmGraphOrder "
     "ConfirmGraphCancel ConfirmGraphChange ConfirmFxOrder=ConfirmFXOrder Confirm_CancelThenZero "
     "EnableRotPopupsDelvane ShowDeleteWallet ShowDeleteLastWallet"},
    {TRotSettingKind::Bool, TRotSettingSection::Main, true, true,
     "Confirm_PositionOCO=ConfirmAddOCOPosition ConfirmStopTurnOff ShowCloseWithOpenOrders "
     "ShowCloseWithStrategyRunning ShowCanStartStrategyWarning ShowSendOrderDiffAccount ShowValidateZeroWallet "
     "ShowAccounOrWallet=ShowAccountOrWallet HasManualOCO Show_Boleta_Tabs Show_Boleta_Book Show_Boleta_Header "
     "ShowAdvancedSettings ShowAccount Show_Order_ToolBar ShowOrderListTabs Graphic_Orders Graphic_Position "
     "Graphic_Drag_Position Graphic_Close_Position Graphic_Objectives Preview_OCO_Orders Preview_OCO_DOM "
     "Full_Line_Color ShareOrderDaytrade=ShareOrderDayTrade Color_Times_Trades Color_Book_Offers "
     "UseLocalRiskValidation=UseRiskLocalValidation ShowVirtualAverageChart ShowVirtualAverageSuperDOM "
     "ShowOrderStopPreviewChart ShowPositionChart GraphicOperatorOnly Invert_Boleta_Side FirstTimeCopilot "
     "SendGraphicOrders UseGraphicAutoStop GraphicAutoStopByBook BlockOrders UseBrokerageValues "
     "UseResultPtsAvg Exec_Alarm FirstZeroSwing CheckMarketFrac SavePassword"},
    {TRotSettingKind::Bool, TRotSettingSection::Main, false, false,
     "DefaultConfirmationButton LanguageStrategyAdvancedOptions BoletasOnTop Send_And_Close "
     "Show_Order_ShortCut_ToolBar VisibilityModify Boleta_Form_Free BoletaDT_Form_Free Use_Buy_Sell_Boleta "
     "Graphic_Account_Only Graphic_Enable_Trades_Days=EnableTradesDays Graphic_Trades LastMarket "
     "ShowDeleteServerRiskConfig ShowChartTradingOrderPreview MaxDefaultQtdEnabled DefaultQtdEnabled "
     "OpenWithMemoDeskEmpty SaveTabInfo Custom_Boleta_Qtd Custom_Boleta_Fast_Edit Iceberg_Expanded "
     "HideAccountNumber HideAccountTitular HideTotalResult UseOppositeValues UpdateAvgPositionPrice "
     "StopAtMarket=UseStopAtMarket ShowOnlyPositonAsset ShowOnlyPercResult AuctionWarn Boleta_Expanded "
     "Exec_Alarm_Graphic=ExecEventGraphic ShowZeroingWarning"},
    {TRotSettingKind::Bool, TRotSettingSection::Main, true, false, "Graphic_CoverPoint"},
    {TRotSettingKind::Bool, TRotSettingSection::Main, false, true, "PreventAccWheelChange"},

    {TRotSettingKind::Integer, TRotSettingSection::Main, 0, 0,
     "Actual_Boleta_Tab GraphicAutoStopLevels Mini_Boleta=BoletaType BoletaBuyPrice BoletaSellPrice "
     "ResultDisplayMode PopulateAccountType=LastPopulateAccountType"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, 0, 270, "Boleta_Top BoletaDT_Top BoletaEdit_Top"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, 0, 600, "Boleta_Left BoletaDT_Left BoletaEdit_Left"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, 0, 1,
     "Graphic_Trades_Arrow_Size=TradesArrowSize Graphic_Trades_Days=TradesDays"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, 1, 1,
     "Graphic_Orders_Align Boleta_Qtd_Option Custom_Boleta_Qtd_Option Currency"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, 2, 2,
     "DecimalDigits One_Click_Trading=OneClickType Boleta_Focus=BoletaFocusType KestroPositionType=PositionType"},
    {TRotSettingKind::Integer, TRotSettingSection::Main, kDefaultColor, kDefaultColor,
     "Boleta_Sell_Color Boleta_Buy_Color Book_Offer_Color TimesTrades_Color OpenOrder_Color ExecOrder_Color "
     "ParcOrder_Color CancOrder_Color RejecOrder_Color RecvOrder_Color WaitOrder_Color SuspOrder_Color "
     "ProcOrder_Color OtherOrder_Color ExpOrder_Color"},
    {TRotSettingKind::Byte, TRotSettingSection::Main, 2, 2, "CopilotType"},
    {TRotSettingKind::Byte, TRotSettingSection::Main, 0, 0, "CopilotConfirm"},
    {TRotSettingKind::Double, TRotSettingSection::Main, 10'000, 10'000, "MaxQtd"},
    {TRotSettingKind::Double, TRotSettingSection::Main, 100, 100, "QtdDefault"},
    {TRotSettingKind::Text, TRotSettingSection::Main, 0, 0, "AccountDesc LastStrategy LastValidityDate"},

    {TRotSettingKind::Bool, TRotSettingSection::ChartTrading, true, true,
     "ViewAvgPosition ViewPosition OpenResViewPosition DayResPosition TotalResPosition ViewMargin BuySellButton "
     "BuySellMarketButton CancelInvertButton CancelZeroButton Strategy PreDefValues PriceStopOffset "
     "CancelInvertRerizeButton"},
    {TRotSettingKind::Bool, TRotSettingSection::ChartTrading, false, false,
     "BidAskViewPosition BuyAskSellBidButton BuyBidSellAskButton MorePreDefValues Validity PreDefValuesTotal "
     "PreDefStrategies PreDefValuesDOM PreDefValuesTotalDOM IsChartTradingOnLeft ValidityDefaultEnable"},
    {TRotSettingKind::Integer, TRotSettingSection::ChartTrading, 0, 0,
     "PreDefValuesTotalOp PreDefValuesQtdOp=PreDefValuesOp PreDefStrategiesQtd "
     "PreDefValuesQtdOpDOM=PreDefValuesOpDOM PreDefValuesTotalOpDOM"},
    {TRotSettingKind::Integer, TRotSettingSection::ChartTrading, kDefaultColor, kDefaultColor,
     "ChartTradingColor"},
    {TRotSettingKind::Integer, TRotSettingSection::ChartTrading, 200, 200, "ValidityDefault"},
    {TRotSettingKind::Text, TRotSettingSection::ChartTrading, 0, 0,
     "PreDefStrat1 PreDefStrat2 PreDefStrat3 PreDefStrat4 ValidityDefaultDate"},

    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 20, 20, "Total1=nTot"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 50, 50, "Total2=nTot2"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 100, 100, "Total3=nTot3"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 250, 250, "Total4=nTot4"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 500, 500, "Total5=nTot5"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 1000, 1000, "Total6=nTot6"},
    {TRotSettingKind::Integer, TRotSettingSection::TickerConfig, 1, 1, "PreDefCurrencyTotal"},

    {TRotSettingKind::Bool, TRotSettingSection::Default, false, false,
     "DefaultAccountEnabled HasSetQuellisDayTrade"},
    {TRotSettingKind::Text, TRotSettingSection::Default, 0, 0, "DefaultAccDesc"},
};
// clang-format on

struct TRotSettingRow {
  // Points into kRotSettingGroups, which lives as long as the program. Group() follows it without
  // a check, so it relies on every row having been filled.
  const TRotSettingGroup* Group = nullptr;
  // Both are views into the literals of the table; nothing is copied. They are equal unless the
  // item has an equals sign.
  std::string_view strName, strProperty;  // where underscores don't count
};

namespace detail {

// One name per group plus one for each blank: "Boleta_Top BoletaDT_Top BoletaEdit_Top" has two
// blanks and gives 3. It has to agree with the splitting below, as the array can't grow.
constexpr size_t CountRotSettings() {
  size_t count = 0;
  for (const TRotSettingGroup& group : kRotSettingGroups) {
    ++count;
    for (const char character : group.strNames) count += character == ' ';
  }
  return count;
}

// Evaluated by the compiler, so writing past the counted rows would be an error in the build and
// not at run time.
constexpr auto kRotSettings = [] {
  std::array<TRotSettingRow, CountRotSettings()> rows{};
  size_t next = 0;
  for (const TRotSettingGroup& group : kRotSettingGroups) {
    for (std::string_view names = group.strNames; !names.empty();) {
      const std::string_view item = names.substr(0, names.find(' '));
      // Drops the name and the blank behind it. The last name has no blank, and removing one
      // character more than the view holds is not allowed, so there the whole rest goes and the
      // loop ends.
      names.remove_prefix(item.size() < names.size() ? item.size() + 1 : names.size());
      const size_t equals = item.find('=');
      // "Total1=nTot" has its sign at 6 and gives the name Total1 and the property nTot. Without a
      // sign equals is npos, so substr takes the whole item and both fields get it.
      rows[next++] = {&group, item.substr(0, equals), equals != item.npos ? item.substr(equals + 1) : item};
    }
  }
  return rows;
}();

// Skips underscores in the stored form but not in the property asked for: "Confirm_DOMOrder"
// matches "ConfirmDOMOrder", while asking for "Confirm_DOMOrder" matches nothing. Case counts.
constexpr bool IsProperty(std::string_view stored, std::string_view property) {
  for (const char character : stored) {
    if (character == '_') continue;
    if (property.empty() || property.front() != character) return false;
    property.remove_prefix(1);
  }
  // What is left over means that the property is longer: "nTot2" against the stored "nTot" leaves
  // "2" and fails. The opposite case has failed in the loop, where the property ran out first.
  return property.empty();
}

}  // namespace detail

// One of the settings, by the name of its property: "ConfirmOrder". A name that there is none of does not
// compile.
class TRotSetting {
 public:
  // Starts at index 0 and goes up to the first match. Past the last row at() would throw, which a
  // consteval constructor can't do, and that is what stops the build on a misspelt name. It isn't
  // explicit, so that GetText("AccountDesc") can be written with the bare name.
  consteval TRotSetting(const char* property) {  // NOLINT(google-explicit-constructor)
    while (!detail::IsProperty(detail::kRotSettings.at(m_nIndex).strProperty, property)) ++m_nIndex;
  }
  // For going through all settings by number. The index isn't checked here or in Row(), so it must
  // be below Count().
  constexpr explicit TRotSetting(size_t index) : m_nIndex(index) {}

  // A constant expression, so it can also be the size of arrays that have one element per setting.
  static constexpr size_t Count() { return detail::kRotSettings.size(); }
  constexpr size_t Index() const { return m_nIndex; }
  constexpr const TRotSettingRow& Row() const { return detail::kRotSettings[m_nIndex]; }
  constexpr const TRotSettingGroup& Group() const { return *Row().Group; }
  constexpr bool operator==(const TRotSetting&) const = default;

 private:
  size_t m_nIndex = 0;
};

}  // namespace kestro
