/*
 * Declares the callbacks through which the manager of algorithmic orders tells its subscribers
 * that a task, a care order, the events of a task or a whole list has changed for an account.
 */
#pragma once

namespace kestro {

class TCorretora;
class TRoteamentoAccount;
class TVellundCareOrder;
class TVellundTask;

// Who shows algorithmic orders. Told on the connector thread, with the routing lock held.
class IAlgoritmosNotifiable {
 public:
  virtual void NotifyTaskChange(TCorretora& Corretora, TRoteamentoAccount& Account, TVellundTask& Task) = 0;
  virtual void NotifyTaskListChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;
  virtual void NotifyTaskEventListChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                                         TVellundTask& Task) = 0;

 protected:
  // Protected, so that nobody can delete a subscriber through this interface: its lifetime stays
  // with its owner.
  ~IAlgoritmosNotifiable() = default;
};

class ICareOrderNotifiable {
 public:
  virtual void NotifyCareChange(TCorretora& Corretora, TRoteamentoAccount& Account,
                                TVellundCareOrder& Care) = 0;
  virtual void NotifyCareListChange(TCorretora& Corretora, TRoteamentoAccount& Account) = 0;

 protected:
  ~ICareOrderNotifiable() = default;
};

}  // namespace kestro
