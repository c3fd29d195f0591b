/*
 * Sends the requests for algorithmic orders to the routing client and counts each new task, change
 * or cancellation in the usage statistics. Each function takes its record by value and moves it
 * into TellKrell, so the texts and numbers for the statistics are taken out of it first. New tasks
 * of the three kinds go through SendTask, which also tells a new task from a changed one.
 */
#include "algo/AlgoritmosRequests.h"

#include "algo/AlgoritmosDataTypesU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/TextUtilsU.h"
#include "routing/client/KrellHistoriesU.h"

namespace kestro {
namespace {

using enum TStatisticType;

// The strategy and style must not point into the task, because it is moved away at the end; the
// callers pass strings of their own.
void SendTask(IDataFeedRequests& feed, uint32_t message, TTaskRec task, std::string_view strategy,
              std::string_view style = {}) {
  ComponentSendStatistic(stAlgoTask, TaskTypeToStr(task.ttType), strategy, style);
  ComponentSendStatistic(stAlgoSource, TaskSourceToStr(task.tsSource));
  // An id of -1 marks a task without a number from the server, so any other id means a new version
  // of an existing task.
  if (task.nTaskID != -1) ComponentSendStatistic(stAlgoChangeState, "Modify");
  feed.TellKrell(message, std::move(task));
}

double AggressivenessOf(const TStrategyParameters& parameters) {
  return std::visit(
      []<class T>(const T& p) -> double {
        // A parameter type without this field, or one that derives from TCrossAccounts, counts as
        // 0, and the caller then sends no statistic.
        if constexpr (requires { p.dAggressiveness; } && !std::is_base_of_v<TCrossAccounts, T>) {
          return p.dAggressiveness;
        }
        return 0;
      },
      parameters);
}

}  // namespace

void SendVellundParticipativa(IDataFeedRequests& feed, TTaskRec Task) {
  const TParticipativaRec* const definition = Task.Participativa();
  if (!definition) return;
  // Taken now because definition points into Task, which is moved before the value is used.
  const double aggressiveness = AggressivenessOf(definition->Params);
  const std::string strategy = ParticipationStrategyToStr(definition->psStrategy);
  const std::string style = ExecutionStyleToStr(definition->aesStyle);
  SendTask(feed, WM_VELLUND_NEW_PARTICIPATIVA, std::move(Task), strategy, style);
  // Reported as a percentage: 0.25 becomes 25.
  if (aggressiveness > 0) {
    ComponentSendStatistic(stAlgoAggres, InvariantFloatToStrF(aggressiveness * 100, 2));
  }
}

void SendVellundSpread(IDataFeedRequests& feed, TTaskRec Task) {
  const TSpreadRec* const definition = Task.Spread();
  if (!definition) return;
  // Only -1 means off. A value of 0 still counts as automatic and is reported as True with 0.
  const bool isAutomatic = definition->nAutomatic != -1;
  ComponentSendStatistic(
      stAlgoAutoCorrection, isAutomatic ? "True" : "False",
      CorrectionRoutineToStr(isAutomatic ? definition->crRoutine : TCorrectionRoutine::crNone),
      std::to_string(isAutomatic ? definition->nAutomatic : 0));
  const std::string strategy = SpreadStrategyToStr(definition->ssStrategy);
  SendTask(feed, WM_VELLUND_NEW_SPREAD, std::move(Task), strategy);
}

void SendVellundCustom(IDataFeedRequests& feed, TTaskRec Task) {
  if (Task.Custom()) SendTask(feed, WM_VELLUND_NEW_CUSTOM, std::move(Task), "Strategy");
}

bool SendVellundTaskCancel(IDataFeedRequests& feed, TaskChangeState Task) {
  if (Task.nTaskID == -1) return false;
  // Both kinds of cancellation share one message and differ in this flag, so a value left over
  // from the caller must not widen the request to the whole account.
  Task.bAllTasks = false;
  feed.TellKrell(WM_VELLUND_CANCEL_TASK, std::move(Task));
  ComponentSendStatistic(stAlgoChangeState, "Cancel");
  return true;
}

void SendVellundTaskCancelAll(IDataFeedRequests& feed, TaskChangeState Account) {
  Account.bAllTasks = true;
  feed.TellKrell(WM_VELLUND_CANCEL_TASK, std::move(Account));
  ComponentSendStatistic(stAlgoChangeState, "Cancel");
}

void SendVellundTaskPlayPause(IDataFeedRequests& feed, TaskChangeState Task) {
  feed.TellKrell(WM_VELLUND_PAUSE_TASK, std::move(Task));
  ComponentSendStatistic(stAlgoChangeState, "Pause");
}

void SendCorrectionRoutine(IDataFeedRequests& feed, TFixAttachmentParams Correction) {
  // Read before the move. The False below marks a routine chosen by hand, as opposed to the
  // automatic one that SendVellundSpread reports.
  const std::string routine = CorrectionRoutineToStr(Correction.crRoutine);
  feed.TellKrell(WM_VELLUND_CORRECTION_ROUTINE, std::move(Correction));
  ComponentSendStatistic(stAlgoAutoCorrection, "False", routine);
}

void VellundRemoveHistoryRequest(IDataFeedRequests& feed, TBrokerID nCorretoraID) {
  // Only the broker is filled in; the other fields of the request keep their defaults.
  feed.TellKrell(WM_VELLUND_REMOVE_HISTORY_REQUEST, TTaskHistoryRequest{.nBrokerID = nCorretoraID});
}

void VellundRemoveCareHistoryRequest(IDataFeedRequests& feed, TBrokerID nCorretoraID) {
  feed.TellKrell(WM_VELLUND_REMOVE_CARE_HISTORY_REQUEST, TTaskHistoryRequest{.nBrokerID = nCorretoraID});
}

}  // namespace kestro
