#pragma once

#include "datafeed/IDataFeedRequests.h"
#include "records/RoutingIds.h"

// What the service of algorithmic orders is asked for. Its answers come to the manager of algorithmic orders.
// Without a routing client nothing is sent. Whoever calls one of these includes AlgoritmosDataTypesU.h.
namespace kestro {

struct TaskChangeState;
struct TFixAttachmentParams;
struct TTaskRec;

// ---- Tasks. Who sends a new one, or another version of one that has an id, hears whether it has left.
void SendVellundParticipativa(IDataFeedRequests& feed, TTaskRec Task);
void SendVellundSpread(IDataFeedRequests& feed, TTaskRec Task);
void SendVellundCustom(IDataFeedRequests& feed, TTaskRec Task);
// False for a task that the server has not numbered yet: it can't be cancelled by itself.
bool SendVellundTaskCancel(IDataFeedRequests& feed, TaskChangeState Task);
void SendVellundTaskCancelAll(IDataFeedRequests& feed, TaskChangeState Account);  // every task of the account
void SendVellundTaskPlayPause(IDataFeedRequests& feed, TaskChangeState Task);
void SendCorrectionRoutine(IDataFeedRequests& feed, TFixAttachmentParams Correction);
KESTRO_TO_KRELL(SendEventRequest, AlgoTaskEventRequestDesc, WM_VELLUND_TASK_EVENT_REQUEST)
KESTRO_TO_KRELL(RequestTaskHistory, TTaskHistoryRequest, WM_VELLUND_REQUEST_HISTORY)
void VellundRemoveHistoryRequest(IDataFeedRequests& feed, TBrokerID nCorretoraID);

// ---- Care orders
KESTRO_TO_KRELL(SendVellundCareOrder, TCareRec, WM_VELLUND_NEW_CARE)
KESTRO_TO_KRELL(SendVellundCareAction, TCareActionRec, WM_VELLUND_CARE_ACTION)
KESTRO_TO_KRELL(SendVellundCareManualFill, TCareManualFillRec, WM_VELLUND_CARE_MANUALFILL)
KESTRO_TO_KRELL(RequestCareHistory, TTaskHistoryRequest, WM_VELLUND_REQUEST_CARE_HISTORY)
void VellundRemoveCareHistoryRequest(IDataFeedRequests& feed, TBrokerID nCorretoraID);

}  // namespace kestro
