#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/KestroTimerU.h"
#include "marketdata/HistoryMergeU.h"
#include "marketdata/HistoryQuestionsU.h"
#include "marketdata/IRequestLine.h"
#include "pages/PageDataSerieU.h"
#include "records/LumeranProtocolDataTypesU.h"

namespace kestro {

class TBinaryReader;

// The histories of series that are asked for on one connection. The server answers one request at a time, in
// several packets; the others wait here. A long history is asked for batch by batch, from its end towards its
// beginning, and survives lost connections and answers that do not come: what is missing is asked for again,
// behind the other requests and ever more seldom, until it comes. Everything runs on the client thread.
//
// What is asked for within a few seconds comes one after the other, the newest first, but whoever has had a
// whole turn goes behind all others that wait. Newer requests pass older ones, also between two batches, but
// leave them half of the time, whoever has waited longest for a batch first.
//
// An answer may be for a request that waits to be asked again, or for one that nobody waits for any more (see
// THistoryQuestions).
//
// What is complete goes to the host (without one to the data manager), and what the calculation's comparison
// of series asked for to the thread that asked.
class THistoryRequests final {
 public:
  // How long the server may be silent. One that needs longer gets it.
  static inline constinit std::atomic<std::chrono::milliseconds> AnswerTime{std::chrono::seconds(25)};
  // How much of the server's time a history has before it is the turn of the others.
  static inline constinit std::atomic<std::chrono::milliseconds> Turn{std::chrono::seconds(4)};

  explicit THistoryRequests(IRequestLine& line);
  ~THistoryRequests();
  THistoryRequests(const THistoryRequests&) = delete;
  THistoryRequests& operator=(const THistoryRequests&) = delete;

  void RequestDataSerie(DataSerieRequest request);
  void RemoveRequestsFromQueue(const TDataSerieIdentifier& serie);
  void SendRequestDataSerie();  // the next one, unless an answer is still to come

  void SessionBegins();
  void SessionEnded();
  void AnswerLiesUnread() { NoteSign(); }                      // it is not the server that is late
  void StopTimer() { m_tmrDataSerieTimer.SetEnabled(false); }  // for the end of the thread

  // An answer: whole packets as they lie in the frame. Throws for one that is damaged, which ends the
  // connection; what was received before is kept.
  void ProcessResult(std::string_view packed, bool bLastPacket);
  // How far the server is with preparing the answer. False when nothing was asked for.
  bool ProcessServerProgress(const TDataSerieIdentifier& serie, int32_t permille);

  size_t CountWaiting() const { return m_lstHistoryDataSeries.size() + m_lstHistoryCheckSum.size(); }

 private:
  struct THistory {
    DataSerieRequest Request;
    int64_t nQuestion = 0;   // that waits for its answer; 0: none
    int32_t nReported = -1;  // percent
    int32_t nFailures = 0;   // answers that did not come, in a row
    int32_t nDamages = 0;    // damaged answers since the last whole one
    int64_t nNotBefore = 0;  // ns; when it may be asked for again
    int64_t nAsked = 0;      // ns; when somebody wanted it, or the last time that no answer came
    int64_t nTurnEnded = 0;  // ns; 0: it has had none yet
    int64_t nHad = 0;        // ns of the server's time, in this turn
    // The answer, as far as it has come.
    std::unique_ptr<TPageDataSerie> Answer = nullptr;
    int64_t nStart = 0;             // ns; once it has come: since when the next one waits
    int64_t nEmptyPackages = 0;     // without items, though there are some
    int64_t nDeletedCotations = 0;  // items that went backwards

    // The highest goes first: the newest, then those that have had a turn, whoever waits longest. One that
    // has begun is not passed by those that were asked for at nearly the same time.
    int64_t Place() const { return nTurnEnded > 0 ? -nTurnEnded : nAsked + (nHad > 0 ? FewSeconds() : 0); }
    int64_t WaitsSince() const { return std::max(nAsked, nStart); }
    void EndTurn(int64_t now) {
      nTurnEnded = now;
      nHad = 0;
    }
  };
  struct TPacket {
    TDataSerieIdentifier DataSerieID;
    int32_t nExpected = 0;  // items of the whole answer
    TDataSerieDataType DataType{};
    TQuoteIdentifier qidLastTrade;             // of the series
    std::optional<TQuoteIdentifier> qidFirst;  // of its items
  };
  using THistories = std::vector<THistory>;

  static int64_t FewSeconds() { return std::chrono::nanoseconds(AnswerTime.load()).count() / 8; }

  // Waiting
  void AddRequestToQueue(THistory history, bool bLast = false);
  void AskAgain(THistory history);  // later, when it has failed often
  // Where it has to wait now; nothing when another request covers it.
  std::optional<size_t> MergeAndInsert(THistory& history, bool bLast, std::string& log);
  std::optional<THistory> TakeNextHistoryRequest();
  void CountTurn(int64_t now);  // that ends now: who has half of the time goes by these
  void SendHistory(THistory history);

  // Time-outs
  void OnDataSerieTimerProc();
  void OnTimeout(THistory history);
  THistories::iterator FindTimeouted(const TDataSerieIdentifier& serie);

  // Answers
  void NoteSign();                    // the server is at work
  void SetPatience(int64_t nNeeded);  // with a server that needed so many ns
  static TPacket ReadPacket(TBinaryReader& reader);
  THistory* FindHistory(int64_t nQuestion);  // null when nobody waits for the answer
  THistory TakeHistory(THistory* history);
  void BeginAnswer(THistory* history);
  void StoreItems(THistory& history, const TPacket& packet, TBinaryReader& reader);
  void FinishAnswer(THistory history, const TPacket& packet);
  static void FreeMemory(const DataSerieRequest& request, size_t kept);  // of all but its newest batches
  static int32_t PercentOf(const THistory& history, int32_t nExpected);
  void LogDownload(const THistory& history) const;
  void HandOver(THistory history, bool bPartial);
  void ReportProgress(THistory& history, int32_t percent) const;

  IRequestLine& m_Line;
  THistories m_lstHistoryDataSeries;
  THistories m_lstHistoryCheckSum;                    // for other threads; they come after all the others
  std::optional<THistory> m_RequestDataSerieHistory;  // under way
  THistories m_lstTimeoutedRequests;                  // given up, but their answers are still welcome
  THistoryQuestions m_Questions;
  TKestroTimer m_tmrDataSerieTimer;
  int64_t m_nLastSign = 0;         // of the server's work, ns
  int64_t m_nTurnBegan = 0;        // ns
  bool m_bPatientHasTurn = false;  // before newer ones
  int64_t m_nPatientAhead = 0;     // ns that such turns have had more than the others
};

}  // namespace kestro
