#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

// The user's single settings of algorithmic orders, as the settings store, the logs and the programs around
// the library know them.
namespace kestro {

enum class TAlgoSettingKind : uint8_t { Bool, Integer, Double, Time, Color };
enum class TAlgoSettingChange : uint8_t { Store, Log, Notify };  // each does what those before it do

struct TAlgoSettingRow {
  std::string_view strProperty;
  std::string_view strName;  // in the store
  TAlgoSettingKind Kind;
  double dDefault;
  TAlgoSettingChange Change = TAlgoSettingChange::Store;
  std::string_view strLabel = {};   // in the log, where it is not that of the property
  std::string_view strSetter = {};  // the same for the line of a change
};

namespace detail {

using enum TAlgoSettingKind;
using enum TAlgoSettingChange;

// Colours come last. This one has windows use their own.
inline constexpr double kOwnColor = 0x20000000;
// clang-format off
inline constexpr TAlgoSettingRow kAlgoSettings[] = {
    {"ConfirmNewTask", "Confirm_NewTask", Bool, true},
    {"ConfirmCancelTask", "Confirm_CancelTask", Bool, true},
    {"ConfirmFracOrder", "Confirm_FracOrder", Bool, true},
    {"ConfirmNegativeSpread", "Confirm_NegSpread", Bool, true},
    {"ConfirmDelayedTime", "Confirm_DelayedTWAP", Bool, true},
    {"ConfirmCareWithPrice", "Confirm_CareWithPrice", Bool, true},
    {"ConfirmAggressiveSpread", "Confirm_AggressiveSpread", Bool, true},
    {"DecimalDigits", "DecimalDigits", Integer, 4, Notify},
    {"KeepOpen", "KeepOpen", Bool, false, Notify},
    {"KeepBasketOpen", "KeepBasketOpen", Bool, false, Notify},
    {"TicksIWouldPrice", "TicksIWouldPrice", Integer, 0, Notify},
    {"StartPaused", "StartPaused", Bool, false, Notify},
    {"ResendTime", "ResendTime", Bool, false, Notify},
    {"SaveCrossMode", "SaveCrossMode", Bool, true, Notify},
    {"UseOnlyTabPriceQtd", "UseOnlyTabPriceQtd", Bool, false, Notify, "OnlyTabPriceQtd"},
    {"CancelEncilhadoOnPause", "CancelEncilhadoOnPause", Bool, false, Notify, {}, "CancelEncilhadoOnPause"},
    {"AccountEmptyOnCreate", "AccountEmptyOnCreate", Bool, false, Notify, {}, "AccountEmptyOnCreate"},
    {"SendFractionalOrder", "SendFractionalOrder", Bool, false, Log},
    {"UseFastBestExecution", "UseFastBestExecution", Bool, false, Log, "UseFastBE"},
    {"DefaultFastBEMiniPerc", "FastBEMiniPerc", Double, 0, Log, "FastBEMiniPerc"},
    {"DefaultIceberg", "DefaultIceberg", Integer, 0, Log},
    {"DefaultFastBEDeepQty", "FastBEDeepQty", Bool, true, Log, "FastBEDeepQty"},
    {"DefaultFastBEUseEndTime", "FastBEUseEndTime", Bool, false, Log, "FastBEUseEndtime"},
    {"DefaultFastBEEndTime", "FastBEEndTime", Time, (17 * 3600 + 58 * 60 + 59) / 86400.0, Log, "FastBEEndTime"},
    {"ParticipativaLeft", "Participativa_Left", Integer, 15},
    {"ParticipativaTop", "Participativa_Top", Integer, 25},
    {"OportunistaLeft", "Oportunista_Left", Integer, 15},
    {"OportunistaTop", "Oportunista_Top", Integer, 25},
    {"SpreadLeft", "Spread_Left", Integer, 15},
    {"SpreadTop", "Spread_Top", Integer, 25},
    {"BoletaDiretaLeft", "BoletaDireta_Left", Integer, 15},
    {"BoletaDiretaTop", "BoletaDireta_Top", Integer, 25},
    {"FastBEQtd", "FastBEQtdOrder", Integer, 0},

    {"SentTaskColor", "SentTask_Color", Color, kOwnColor},
    {"WaitingTaskColor", "WaitingTask_Color", Color, kOwnColor},
    {"WorkingTaskColor", "WorkingTask_Color", Color, kOwnColor},
    {"DoneTaskColor", "DoneTask_Color", Color, kOwnColor},
    {"ParcDoneTaskColor", "ParcDoneTask_Color", Color, kOwnColor},
    {"InactiveTaskColor", "InactiveTask_Color", Color, kOwnColor},
    {"RejectedTaskColor", "RejectedTask_Color", Color, kOwnColor},
    {"CanceledTaskColor", "CanceledTask_Color", Color, kOwnColor},
    {"ParcCanceledTaskColor", "ParcCanceledTask_Color", Color, kOwnColor},
    {"PausedTaskColor", "PausedTask_Color", Color, kOwnColor},
    {"CreatedTaskColor", "CreatedTask_Color", Color, kOwnColor},
    {"NotSentTaskColor", "NotSentTask_Color", Color, kOwnColor},
    {"RejectingTaskColor", "RejectingTask_Color", Color, kOwnColor},
    {"EncilhadoTaskColor", "EncilhadoTask_Color", Color, kOwnColor},
    {"WaitingAuctionTaskColor", "WaitingAuctionTask_Color", Color, kOwnColor},
    {"WaitingQuitTaskColor", "WaitingQuitTask_Color", Color, kOwnColor},
    {"UnknownTaskColor", "UnknownTask_Color", Color, kOwnColor},
    {"AccSeparationLineWidth", "AccSeparationLine_Width", Color, 1},
    {"AccSeparationLineColor", "AccSeparationLine_Color", Color, kOwnColor},
};
// clang-format on

}  // namespace detail

// One of them, by the name of its property. A name that there is none of does not compile.
class TAlgoSetting {
 public:
  consteval TAlgoSetting(const char* property) {  // NOLINT(google-explicit-constructor)
    while (m_nIndex < Count() && Row().strProperty != property) ++m_nIndex;
    if (m_nIndex == Count()) throw "there is no such setting";
  }
  constexpr explicit TAlgoSetting(size_t index) : m_nIndex(index) {}

  static constexpr size_t Count() { return std::size(detail::kAlgoSettings); }
  constexpr size_t Index() const { return m_nIndex; }
  constexpr const TAlgoSettingRow& Row() const { return detail::kAlgoSettings[m_nIndex]; }

 private:
  size_t m_nIndex = 0;
};

}  // namespace kestro
