#pragma once

#include <cstdint>

#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingIds.h"

namespace kestro {

class TVellundCareOrder;
class TVellundTask;
struct KrellTaskHistoryListRec;
struct KrellVellundResultRec;
struct TCareRec;
struct TTaskRec;

// Keeps the tasks and care orders of one account. Programs that have algorithmic orders bring one for each
// account (TAlgoritmosManager::SetAccountManager); this library alone has none. Null and false: nothing was
// applied, and nobody needs to be told.
class IAlgoritmosAccountManager {
 public:
  virtual TVellundTask* ApplyTaskFull(const TTaskRec& Task) = 0;
  virtual TVellundTask* ApplyTaskStatus(const TTaskRec& Task) = 0;
  virtual bool ApplyTaskHistory(const KrellTaskHistoryListRec& History) = 0;
  virtual TVellundCareOrder* ApplyCareFull(const TCareRec& Care) = 0;
  virtual TVellundCareOrder* ApplyCareStatus(const TCareRec& Care) = 0;
  virtual bool ApplyCareHistory(const KrellTaskHistoryListRec& History) = 0;
  struct TResultOwner {
    TVellundTask* Task = nullptr;
    TVellundCareOrder* Care = nullptr;
  };
  virtual TResultOwner NewMessageResult(const KrellVellundResultRec& Result) = 0;
  virtual bool HasMessage(TMessageID nMessageID) const = 0;  // it has made that request
  virtual void DateChanged() = 0;
  // The account and the service of its broker are there: see algo/AlgoritmosRequests.h.
  virtual void RequestTaskHistory(TDateTime dtStart) = 0;
  virtual void RequestCareHistory(TDateTime dtStart) = 0;
  virtual void ClearRequests() = 0;  // their answers won't come
  virtual TVellundTask* GetTaskByID(int64_t nTaskID, int64_t nKestroID) = 0;  // -1: not known
  virtual TVellundCareOrder* GetCareByID(int64_t nCareID) = 0;

 protected:
  ~IAlgoritmosAccountManager() = default;
};

}  // namespace kestro
