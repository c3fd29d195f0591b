#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "records/DataSerieRecords.h"

namespace kestro {

// What a market-data server was asked of histories and has not answered yet. Nothing in an answer says which
// question it is for, and a slow server answers late, also what was asked twice: it is for the first question
// of its series that it can answer, else for the last one.
class THistoryQuestions final {
 public:
  // Items up to `last` are asked for. Answers the id of the question: a new one, or that of the question that
  // is asked again.
  int64_t Ask(const TDataSerieIdentifier& serie, const TQuoteIdentifier& last, int64_t nAgain = 0);
  bool Empty() const { return m_lstQuestions.empty(); }
  void Clear() { m_lstQuestions.clear(); }

  struct TAnswered {
    int64_t nID = 0;  // 0: no question
    bool bBegins = false;
  };
  // For each packet of an answer. `first` is its first item, where it has any.
  TAnswered Receive(const TDataSerieIdentifier& serie, const std::optional<TQuoteIdentifier>& first,
                    bool bLastPacket);

 private:
  struct TQuestion {
    int64_t nID;
    TDataSerieIdentifier DataSerieID;
    TQuoteIdentifier qidLast;
    TQuoteIdentifier qidFirst = {};  // where its answer begins, once that is known
    bool bReceiving = false;
  };

  std::vector<TQuestion> m_lstQuestions;  // the oldest first
  int64_t m_nLastID = 0;
};

}  // namespace kestro
