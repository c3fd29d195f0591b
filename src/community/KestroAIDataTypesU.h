#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/Thread.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"

// The assistant: questions, answers, and what an answer asks the program to do.
namespace kestro {

// The window that talks with the user; 0 while there is none.
inline constinit std::atomic<platform::WindowId> g_KestroAIWindowHandle{0};

KESTRO_CODES(TKestroAIRequestType, Inference, Feedback);
KESTRO_CODES(TKestroAIStatus, Success, Error, Timeout = 254);
KESTRO_CODES(TKestroAIFeedbackType, Negative, Positive, Message);
KESTRO_CODES(TKestroAIResponseType, Action, FAQ, LLM, Error);
KESTRO_CODES(TKestroAIActionName, open, close, insert_indicator, remove_indicator, change_broker,
             change_exchange, change_interval, change_ticker, insert_ticker, remove_ticker, position,
             cotation, buy, sell, cancel_order, invert_position, close_position, insert_alert, enable,
             disable, change_custom_defs, maximize, minimize, send_message, open_properties, change_filter,
             remove_all_filters, change_list, change_account, change_layout, change_order_share, restore);
KESTRO_CODES(TKestroAIActionType, tool, motion_tracker, connect, trading_bracket, query, trade, settings,
             tutorials, alarm, platform = 254);
KESTRO_CODES(TKestroAIParamName, tool, ticker, ticker_from, exchange, exchange_from, interval, interval_from,
             indicator, broker, broker_from, account_number = 11, relative_period, time_period, country,
             impact, category, visibility, order_by, tt_tab, chart_type, date, date_start, date_end,
             visualization_period, coloring, quotetype, agency, orders_tab, relevance, sentiment, side,
             time_in_force, trade_type, tool_bar, data_type, data_visualization, group_by, marketdepth_tab,
             optionsstrategiestrader_tab, trades_filter, word_filter, message, alert_type, asset_alert_type,
             alert_component, sound_file, alert_strategy, alert_tab, color, notification_rule, time,
             percentage, goal_type, news_category, correlation, operation, ticker_long, ticker_short,
             goal_number, filter, frequency, number, price, sort, sort_too, order_share, chat_type, username,
             position_type, account_type, wallet_type, robot_type, indicator_period, indicator_average_type,
             indicator_period_type, indicator_long_average, indicator_short_average, indicator_signal,
             indicator_displacement_interval, day_trade, risk_limiter, indicator_IFR_Type = 86, ticket_tab);

enum class TKestroAIValueType : uint8_t {
  Int64,
  String,
  Boolean,
  Double,
  AssetID,
  Int64List,
  StringList,
  BooleanList,
  DoubleList,
  AssetIDList,
  OrderShare,
  ScreeningFilter,
  WordFilter,
  Interval,
  IntervalList,
  None = 255
};

// One rule of a screening. The operands are JSON arrays.
struct TAIRuleFilter {
  std::string strOperator;
  std::vector<std::string> arrJsonLHS, arrJsonRHS;
};

// A single value is the only item of its list.
struct TKestroAIValue {
  TKestroAIValueType ValueType = TKestroAIValueType::None;
  std::vector<int64_t> arInt64;
  std::vector<std::string> arString;
  std::vector<bool> arBoolean;
  std::vector<double> arDouble;
  std::vector<TAssetIdentifier> arAssetID;
  std::vector<TIntervalTicker> arInterval;
  std::string OrderShare;  // a JSON object
  std::string WordFilter;  // a JSON array
  std::vector<TAIRuleFilter> ScreeningFilter;

  // These throw std::invalid_argument when the text is no such document.
  void SetOrderShare(std::string json);
  void SetWordFilter(std::string json);
  void AddScreeningRules(std::string_view json);
  std::string ToString() const;
};

struct TAIActionParam {
  TKestroAIParamName pnName{};
  TKestroAIValue Value;

  std::string ToString() const;
};

// A window of the program that carries actions out.
class IKestroAIWindow {
 public:
  virtual ~IKestroAIWindow() = default;
};

struct TAIAction {
  TKestroAIActionName ActionName{};
  TKestroAIActionType ActionType{};
  TKestroAIValue ActionValue;
  int32_t nValue = -1;  // of the value, when it is a number
  std::vector<TAIActionParam> arParams;
  std::vector<TAIActionParam> arConfirm;  // for the user to confirm
  // What the program adds: texts for the log, and the window, which may close before.
  std::vector<std::string> arFormat;
  std::weak_ptr<IKestroAIWindow> Window;

  std::string ToString() const;
};

struct TKestroAILink {
  std::string Link, Origin, Playlist, Episode;
};

// What questions and answers have in common; the program numbers its sessions and messages.
struct TKestroAIProtocol {
  std::string SessionID;
  int32_t MessageID = -1;
  uint8_t AIVersion = 3;

  std::string ToString(TKestroAIRequestType type) const;
};

struct TKestroAIInferenceRequest : TKestroAIProtocol {
  static constexpr TKestroAIRequestType RequestType = TKestroAIRequestType::Inference;
  std::string Input;  // the user's question

  std::string ToString() const;
};

struct TKestroAIFeedbackRequest : TKestroAIProtocol {
  static constexpr TKestroAIRequestType RequestType = TKestroAIRequestType::Feedback;
  std::string Inference;  // which answer it is about
  TKestroAIFeedbackType FeedbackType{};
  std::string FeedbackMessage;  // with TKestroAIFeedbackType::Message

  std::string ToString() const;
};

struct TKestroAIInferenceResponse : TKestroAIProtocol {
  TKestroAIStatus Status{255};
  TKestroAIResponseType ResponseType{};
  std::string Output;
  std::vector<std::string> StrippedInput;
  std::vector<TKestroAILink> Links;
  std::vector<TAIAction> Actions;
  bool Timeout = false;         // came after the time limit
  std::shared_ptr<void> Trace;  // tells the log when the answer goes, wherever it went

  void BeginTrace();  // tells the log that it is there
  std::string ToString() const;
};

struct TKestroAIFeedbackResponse : TKestroAIProtocol {
  TKestroAIStatus Status{255};
  TKestroAIFeedbackType FeedbackType{255};

  std::string ToString() const;
};

}  // namespace kestro
