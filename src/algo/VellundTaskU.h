#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "algo/AlgoritmosDataTypesU.h"

namespace kestro {

class TTradedAsset;

// One algorithmic task of an account, as its store keeps it. What its kind works out (its quantities, how far
// it has come) stands in classes for each kind. Under the routing lock, as all of the trading model.
class TVellundTask {
 public:
  virtual ~TVellundTask() = default;
  TVellundTask(const TVellundTask&) = delete;
  TVellundTask& operator=(const TVellundTask&) = delete;

  virtual int64_t OpenQtd() const = 0;
  virtual int64_t RemainingQtd() const = 0;
  virtual double FilledQtd() const = 0;
  virtual int64_t Quantity() const = 0;
  virtual double FinancialTotal() const = 0;
  virtual uint8_t TaskStrategy() const = 0;
  virtual double AveragePrice() const = 0;
  virtual double Progress() const = 0;
  virtual void NewMessageResult(const KrellVellundResultRec& MessageResult) = 0;
  // Keeps in m_LastCopy how the task stands, before a change of it. False: it can't be changed.
  virtual bool Copy() = 0;

  // `Task` is about to be sent as a change of this task. Kinds that show it before it is accepted take it
  // here.
  virtual bool AddTaskChange(const TTaskRec& Task);
  void ClearCopy() { m_LastCopy.reset(); }  // the server has told the task whole again

  // All that a record says of the task. Care orders are added, never taken away.
  virtual void UpdateTaskFull(const TTaskRec& Task);
  virtual void UpdateTaskResp(const TTaskRec& Task);  // its status, and how far its assets have come
  void AddEvents(std::vector<AlgoTaskEventDesc> lstEvents) { m_lstEvents = std::move(lstEvents); }

  const TAccountDescription& AccountDesc() const { return m_AccDesc; }
  const TTaskRec& Info() const { return m_Info; }  // without definition, status and password
  TVellundTaskStatus Status() const { return m_ctsStatus; }
  const std::string& ServerMessage() const { return m_strMessage; }
  const std::vector<TResponseAsset>& AssetStatus() const { return m_lstAssetStatus; }
  const std::vector<AlgoTaskEventDesc>& Events() const { return m_lstEvents; }
  double PnL() const { return m_dPnL; }  // sales less purchases

  // Stocks first. Options of a strategy that was made in the options window lose the letters that all share.
  std::string GetTickersStr(bool bPretty, std::string_view strSymbol, bool bUseSource) const;
  std::string AsFilterableStr() const;  // what a user may look for
  std::string AsFilterableStrTickers() const;
  TTaskRec AsRecord() const { return m_Info; }
  std::string ToLog() const;
  void SendFinancialStatistics() const;

 protected:
  TVellundTask() = default;

  std::optional<TTaskRec> m_LastCopy;

 private:
  TTaskRec m_Info;
  TAccountDescription m_AccDesc = TAccountDescription::Empty();
  TVellundTaskStatus m_ctsStatus = TVellundTaskStatus::ctsNone;
  std::string m_strMessage;
  std::vector<TResponseAsset> m_lstAssetStatus;  // in the order of the task's definition
  std::vector<AlgoTaskEventDesc> m_lstEvents;
  double m_dPnL = 0;
};

// One care order of an account. Under the routing lock, too.
class TVellundCareOrder final {
 public:
  explicit TVellundCareOrder(TCareRec Care) : m_Info(std::move(Care)) {}

  const TCareRec& Info() const { return m_Info; }
  TTradedAsset* Asset() const;  // null as long as it isn't known
  void UpdateCareFull(TCareRec Care);
  void UpdateCareResp(const TCareRec& Care);  // its status, and what was executed

  // `Care` is about to be sent as a change of this order, or as its cancellation: shown as pending until the
  // server tells the order whole again, or refuses. False: the order has ended.
  bool AddCareChange(const TCareRec& Care);
  void NewMessageResult(const KrellVellundResultRec& MessageResult);
  bool UndoChange();  // false: nothing was to be changed
  void ClearCopy() { m_LastCopy.reset(); }

  std::string AsFilterableStr() const;  // what a user may look for
  TCareRec AsRecord() const;
  std::string ToLog() const;

 private:
  bool Copy();

  TCareRec m_Info;
  std::optional<TCareRec> m_LastCopy;  // without the change
};

}  // namespace kestro
