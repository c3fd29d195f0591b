/*
 * Keeps the unanswered history questions and assigns each answer packet to one of them by its
 * series and first item. Ask appends an entry, and Receive removes it with the last packet; a
 * question asked again has several entries with one id.
 */
#include "marketdata/HistoryQuestionsU.h"

#include <utility>

namespace kestro {

int64_t THistoryQuestions::Ask(const TDataSerieIdentifier& serie, const TQuoteIdentifier& last,
                               int64_t nAgain) {
  const int64_t id = nAgain ? nAgain : ++m_nLastID;
  m_lstQuestions.push_back({id, serie, last});
  return id;
}

THistoryQuestions::TAnswered THistoryQuestions::Receive(const TDataSerieIdentifier& serie,
                                                        const std::optional<TQuoteIdentifier>& first,
                                                        bool bLastPacket) {
  auto found = m_lstQuestions.end();
  bool fits = false;
  // An answer that has begun takes the packet ahead of all others. With ends 50 and 100 asked for
  // in that order, a first item at 70 passes over the first question and starts the second.
  for (auto question = m_lstQuestions.begin(); question != m_lstQuestions.end(); ++question) {
    if (question->DataSerieID != serie || (fits && !question->bReceiving)) continue;
    found = question;
    if (question->bReceiving) break;
    // What was answered before is answered again with the same items or, as time goes by, with later ones.
    fits = first ? question->qidFirst <= *first && *first <= question->qidLast
                 : question->qidFirst == TQuoteIdentifier{};
  }
  if (found == m_lstQuestions.end()) return {};
  const bool begins = !std::exchange(found->bReceiving, true);
  if (begins && first) found->qidFirst = *first;
  const TQuestion answered = *found;
  if (bLastPacket) {
    m_lstQuestions.erase(found);
    // A repeated answer begins no earlier than this one did, so the remaining entries learn that
    // beginning.
    for (TQuestion& again : m_lstQuestions) {
      if (again.nID == answered.nID) again.qidFirst = answered.qidFirst;
    }
  }
  return {answered.nID, begins};
}

}  // namespace kestro
