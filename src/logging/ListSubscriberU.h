#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "logging/LogU.h"
#include "platform/Guard.h"
#include "platform/Thread.h"

// Whom an owner tells about its changes. The lists never own a subscriber: it leaves, or is taken out, before
// it dies. Each list belongs to one thread. While subscribers are being told, they may join, leave, throw and
// cause further notifications.
namespace kestro {

enum class TNotifyOrder : uint8_t { LastToFirst, FirstToLast };

struct TFailedSubscriber {
  size_t nIndex = 0;
  std::string_view strName;
  std::string_view strError;
};

// How to tell the subscribers of a list, and what to log about it.
struct TNotification {
  std::string_view strWhere = {};  // begins the lines: "TTickerInfoManager.NotifyInfoTickerUpdate: "
  TNotifyOrder Order = TNotifyOrder::LastToFirst;
  int64_t nSlowCall = 0;  // ns; a call that takes as long gets a performance line. 0: none
  PerformanceLogType pltArea = PerformanceLogType::pltKestro;
  size_t nStatistic = 0;  // in a collection: which of its statistics the calls count for
  // Report a subscriber that threw or was slow, where the standard line does not fit.
  std::function<void(const TFailedSubscriber&)> evFailed = {};
  std::function<void(std::string_view subscriber, int64_t elapsed)> evSlow = {};
};

struct TStatisticRec {
  uint32_t nHitCount = 0;
  int64_t nTotal = 0;  // ns
};

// What both kinds of list share.
class TCustomSubscriberList {
 public:
  // Those who leave while subscribers are being told count until the end, so that an owner may free a list
  // that it finds empty.
  size_t Count() const { return m_lstValues.size(); }
  bool Empty() const { return m_lstValues.empty(); }
  size_t CountPresent() const;  // without those

 protected:
  struct TItem {
    void* pValue = nullptr;
    std::string strName = {};
    bool bSoftDelete = false;  // left while subscribers were being told
    std::vector<TStatisticRec> arStatistics = {};
  };

  TCustomSubscriberList() = default;
  TCustomSubscriberList(const TCustomSubscriberList&) = delete;
  TCustomSubscriberList& operator=(const TCustomSubscriberList&) = delete;
  virtual ~TCustomSubscriberList() = default;

  // Calls `call(void* subscriber)` for each subscriber. One that throws is reported and taken out. Answers
  // when the last call ended; 0 when nobody wants to know what they took.
  template <class Call>
  int64_t Tell(const TNotification& notification, TNotifyOrder order, Call&& call);
  void RemoveAtIndex(size_t index);
  virtual void Erase(size_t index) { m_lstValues.erase(m_lstValues.begin() + static_cast<ptrdiff_t>(index)); }

  std::vector<TItem> m_lstValues;
  const platform::ThreadCheck m_CheckThread;

 private:
  struct TEnumerator {
    explicit TEnumerator(TCustomSubscriberList& list) : List(list) { ++List.m_nEnumeratorCount; }
    ~TEnumerator();
    TCustomSubscriberList& List;
  };
  bool IsTimed(const TNotification& notification) const {
    return notification.nSlowCall > 0 ||
           (!Empty() && notification.nStatistic < m_lstValues.front().arStatistics.size());
  }
  void Fail(const TNotification& notification, size_t index);
  void AddDelay(const TNotification& notification, size_t index, int64_t delay);

  uint32_t m_nEnumeratorCount = 0;
};

template <class Call>
int64_t TCustomSubscriberList::Tell(const TNotification& notification, TNotifyOrder order, Call&& call) {
  m_CheckThread();
  const TEnumerator enumerator(*this);
  const bool forward = order == TNotifyOrder::FirstToLast;
  const bool isTimed = IsTimed(notification);
  int64_t start = isTimed ? HighResNowNs() : 0;  // of a call: the end of the one before
  // Nothing is erased meanwhile, so that an index stays what it is. Who joins is told too when going forward.
  for (size_t index = forward ? 0 : m_lstValues.size(); forward ? index < m_lstValues.size() : index-- > 0;
       index += forward) {
    if (m_lstValues[index].bSoftDelete) continue;
    const bool done =
        platform::Guard([&] { call(m_lstValues[index].pValue); }, [&] { Fail(notification, index); });
    if (!isTimed) continue;
    const int64_t end = HighResNowNs();
    if (done) AddDelay(notification, index, end - start);
    start = end;
  }
  return start;
}

// An ordered list of subscribers of one interface.
template <class Interface>
class TListSubscriber final : public TCustomSubscriberList {
 public:
  // Logs call the subscriber by its name, or else by its class. False when it was refused: it is null, or
  // listed already.
  bool Add(Interface* a_Subscriber, bool bCheckDuplicates = true, std::string strName = {}) {
    m_CheckThread();
    if (!a_Subscriber || (bCheckDuplicates && Contains(a_Subscriber))) return false;
    if (strName.empty()) strName = DescribeObject(a_Subscriber);
    m_lstValues.push_back({.pValue = a_Subscriber, .strName = std::move(strName)});
    return true;
  }
  bool Contains(const Interface* a_Subscriber) const { return Find(a_Subscriber) != Count(); }
  // Takes out its first entry. False when there is none.
  bool Remove(const Interface* a_Subscriber) {
    const size_t index = Find(a_Subscriber);
    if (index == Count()) return false;
    RemoveAtIndex(index);
    return true;
  }

  // Calls `call(Interface& subscriber)` for each. One that throws is reported and taken out, and the others
  // are still told.
  template <class Call>
  void Notify(const TNotification& notification, Call&& call) {
    Tell(notification, notification.Order,
         [&](void* subscriber) { call(*static_cast<Interface*>(subscriber)); });
  }

 private:
  size_t Find(const Interface* subscriber) const {
    size_t index = 0;
    while (index < Count() && (m_lstValues[index].bSoftDelete || m_lstValues[index].pValue != subscriber))
      ++index;
    return index;
  }
};

class TSubscriberCollectionLogger;
TSubscriberCollectionLogger& MainSubscriberCollectionLogger();

// What a collection does whatever its interface: it finds and removes subscribers in constant time, and logs
// what their calls took.
class TCustomSubscriberCollection : public TCustomSubscriberList {
 public:
  // Every 10 s writes a line when the calls took a noticeable share of the time, and hands the figures to the
  // logger. Notify does this after each round.
  void LogStatistics(int64_t now = HighResNowNs());

 protected:
  TCustomSubscriberCollection(std::string a_strName, TSubscriberCollectionLogger& a_sclLogger,
                              std::vector<std::string> arStatisticTypeNames);
  bool AddItem(void* subscriber, std::string name);
  bool RemoveItem(const void* subscriber);
  bool HasItem(const void* subscriber) const;

 private:
  void Erase(size_t index) override;

  std::unordered_map<const void*, size_t> m_dctIndexes;
  const std::string m_strName;
  const std::vector<std::string> m_arStatisticTypeNames;
  TSubscriberCollectionLogger& m_sclLogger;
  int64_t m_nLastPerfLog = HighResNowNs();
};

// For lists that are long or told often. In no fixed order.
template <class Interface>
class TSubscriberCollection final : public TCustomSubscriberCollection {
 public:
  // One statistic for each kind of notification, by name.
  TSubscriberCollection(std::string a_strName, std::vector<std::string> arStatisticTypeNames,
                        TSubscriberCollectionLogger& a_sclLogger = MainSubscriberCollectionLogger())
      : TCustomSubscriberCollection(std::move(a_strName), a_sclLogger, std::move(arStatisticTypeNames)) {}

  // Logs call the subscriber by its class, followed by the name in brackets. False when it is null or was
  // there already.
  bool Add(Interface* a_Subscriber, std::string_view a_strName = {}) {
    if (!a_Subscriber) return false;
    std::string name = DescribeObject(a_Subscriber);
    if (!a_strName.empty()) name.append(" (").append(a_strName).append(")");
    return AddItem(a_Subscriber, std::move(name));
  }
  bool Remove(const Interface* a_Subscriber) { return RemoveItem(a_Subscriber); }
  bool Contains(const Interface* a_Subscriber) const { return HasItem(a_Subscriber); }

  // As TListSubscriber::Notify, always from the first to the last.
  template <class Call>
  void Notify(const TNotification& notification, Call&& call) {
    LogStatistics(Tell(notification, TNotifyOrder::FirstToLast,
                       [&](void* subscriber) { call(*static_cast<Interface*>(subscriber)); }));
  }
};

// Adds up what the calls of many collections took, by subscriber, and logs it every 60 s when it is a
// noticeable share of the time. Collections of several threads may report to one logger.
class TSubscriberCollectionLogger final {
 public:
  TSubscriberCollectionLogger(std::string a_strName, PerformanceLogType a_pltPerformanceType)
      : m_strName(std::move(a_strName)), m_pltPerformanceType(a_pltPerformanceType) {}
  PerformanceLogType Area() const { return m_pltPerformanceType; }
  void Add(const void* subscriber, const std::string& name, const std::string& collection,
           TStatisticRec calls);
  void LogStatistics(int64_t now);

 private:
  struct TItem {
    std::string strName = {};
    std::map<std::string, TStatisticRec> dctStatistics;  // by collection
  };

  const std::string m_strName;
  const PerformanceLogType m_pltPerformanceType;
  std::mutex m_Lock;
  std::unordered_map<const void*, TItem> m_dctSubscribers;
  int64_t m_nLastPerfLog = HighResNowNs();
};

}  // namespace kestro
