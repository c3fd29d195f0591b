#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "calc/SerieRequestsU.h"
#include "core/KestroTimerU.h"
#include "logging/ListSubscriberU.h"
#include "records/StudyRecords.h"

namespace kestro {

class TIndicatorData;

// Shows an indicator. The index is that of the first item that changed.
class IIndicatorSubscriber {
 public:
  virtual void OnIndicatorData(TIndicatorData& Sender, int32_t nIndex) = 0;
  virtual void OnIndicatorColor(TIndicatorData& Sender, int32_t nIndex) = 0;
  virtual void OnIndicatorWidth(TIndicatorData& Sender, int32_t nIndex) = 0;
  virtual void OnIndicatorProgress(TIndicatorData& Sender) = 0;

 protected:
  ~IIndicatorSubscriber() = default;
};

// What the calculation thread has found out about an indicator of an asset, for those who show it on the
// connector thread. Its lines end together, at the last item; a shorter one begins later.
class TIndicatorData {
 public:
  explicit TIndicatorData(RequestSerieRec a_Request);
  virtual ~TIndicatorData();  // it is no longer wanted of the calculation thread
  TIndicatorData(const TIndicatorData&) = delete;
  TIndicatorData& operator=(const TIndicatorData&) = delete;

  int32_t ID() const { return m_Request.nID; }
  IndicatorType Type() const { return m_Request.itpIndicator; }
  const TDataSerieIdentifier& DataSerieID() const { return m_Request.DataSerieID; }
  const TAssetIdentifier& AssetID() const { return m_Request.DataSerieID.AssetID; }
  // Whether it is what somebody asks for. Where it is shown may differ when tolerant.
  bool Equals(const RequestSerieRec& Request, bool bTolerant) const;

  // Who came twice leaves twice. Who failed is told nothing more, and holds the indicator until he leaves.
  void AddSubscriber(IIndicatorSubscriber* Subscriber);
  void RemoveSubscriber(IIndicatorSubscriber* Subscriber);
  size_t SubscriberCount() const { return m_lstHolders.size(); }
  // Subscribers are being told right now, and one of them has left.
  bool IsLeftWhileTelling() const { return m_lstSubscribers.Count() > m_lstSubscribers.CountPresent(); }

  const TDoubleListArray& Data() const { return m_arData; }
  const TColorListArray& Colors() const { return m_arColor; }
  const TIntegerListArray& Width() const { return m_arWidth; }
  const TTextListArray& Texts() const { return m_arText; }
  const TIntegerArray& Types() const { return m_arType; }  // how each line is drawn
  const TIntegerArray& Styles() const { return m_arStyle; }
  const TIntegerArray& IndicatorOffset() const { return m_lstIndicatorOffset; }  // where each line begins
  int32_t Count() const { return m_arData.empty() ? 0 : static_cast<int32_t>(m_arData.front().size()); }
  // Of all lines at that place, for indicators that users have written; 0 for others.
  void GetMaxMin(int32_t nIndexCandle, double& dMaxPrice, double& dMinPrice) const;
  // Percent. The calculation begins at 10; up to there it rises by itself, so that whoever waits sees it
  // move.
  int32_t LoadingProgress() const { return m_nLoadingProgress; }
  void SetLoadingProgress(int32_t value);  // tells nobody

  // ---- Results, oldest first

  void AddSerie(std::vector<IndicatorResultRec> lstIndicator);
  void AddColor(std::vector<IndicatorColorResultRec> lstIndicator);
  void AddWidth(std::vector<IndicatorWidthResultRec> lstIndicator);
  void AddText(std::vector<IndicatorTextResultRec> lstIndicator);  // tells nobody
  void AddType(std::vector<IndicatorTypeResultRec> lstIndicator);
  void AddStyle(std::vector<IndicatorStyleResultRec> lstIndicator);
  void AddProgress(int32_t nProgress);  // of the calculation

 protected:
  // `strWhere` begins the log lines. They leave out the index when it says nothing.
  void NotifyNewData(int32_t nIndex,
                     std::string_view strWhere = "TIndicatorData.NotifyNewData: ", bool bLogIndex = true);

 private:
  void Animate();
  void NotifyLoadingProgress();
  void Notify(std::string_view strWhere, const std::function<void(IIndicatorSubscriber&)>& call,
              const std::function<std::string()>& describe = {});

  const RequestSerieRec m_Request;
  TDoubleListArray m_arData;
  TColorListArray m_arColor;
  TIntegerListArray m_arWidth;
  TTextListArray m_arText;
  TIntegerArray m_arType;
  TIntegerArray m_arStyle;
  TIntegerArray m_lstIndicatorOffset;
  int32_t m_nLoadingProgress = 0;
  TKestroTimer m_tmrAnimation{"TIndicatorData.m_tmrAnimation", 100, [this] { Animate(); }};
  std::vector<IIndicatorSubscriber*> m_lstHolders;
  TListSubscriber<IIndicatorSubscriber> m_lstSubscribers;  // those of them who can be told
};

}  // namespace kestro
