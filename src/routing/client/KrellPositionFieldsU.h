#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "records/PositionRecords.h"
#include "routing/client/KrellFrameU.h"

// How positions and the operations of performance reports travel: those of accounts and those of wallets
// begin with the same fields. All answer false or nothing when something was missing.
namespace kestro {

// `bInList`: part of a list, whose end is still to come.
bool ReadOpenPosition(TKrellFields& fields, AccountOpenPositionRec& Position, bool& bInList);
bool ReadDailyPosition(TKrellFields& fields, AccountTotalPositionRec& Position, bool& bInList);
TDateTime DateOfOldPosition(TDateTime dtServerNow);  // stands for a date of 0

struct TOperationForm {
  bool bSubAccount = false;
  bool bReserved = false;  // four bytes before it
};

// An operation with many trades comes in parts.
struct TOperationPart {
  OperationPerformance Operation;  // with the trades of the parts before
  size_t nNewTrades = 0;
  bool bIsLast = false;
};

// `begun` is what came of an operation before. It becomes part of the answer when it is the same one, and is
// forgotten when it is another; a damaged part leaves it alone.
std::optional<TOperationPart> ReadOperation(TKrellFields& fields, std::optional<OperationPerformance>& begun,
                                            TOperationForm form);
void LogOperation(std::string_view strClass, const TOperationPart& part, const std::string& strAmounts = {});

// A page of a report: many operations, packed together. Reads the message to its end.
class TOperationPage final {
 public:
  TOperationPage(TKrellFields& fields, bool bReserved);

  int32_t Count() const { return m_nCount; }
  bool IsLastPart() const { return m_bLastPart; }  // of the last operation that was read
  uint8_t Exchange() const;                        // of the first operation; a blank when there is none

  // Adds the operations to the report; the last one may go on with the next page. False when the page is
  // damaged: what came before stays.
  template <class Each>
  bool AddTo(KrellReportPerformance& report, Each&& each) {
    TKrellFields operations(m_Operations);
    for (int32_t left = m_nCount; left > 0; --left) {
      auto part = ReadOperation(operations, report.FullOperation, m_Form);
      if (!part) return false;
      each(*part);
      m_bLastPart = part->bIsLast;
      if (!part->bIsLast) {
        report.FullOperation = std::move(part->Operation);
      } else if (part->Operation.AssetID.nBolsa != 0) {
        part->Operation.bFull = true;
        report.lstOperation.push_back(std::move(part->Operation));
      }
    }
    return true;
  }

 private:
  TOperationForm m_Form;
  int32_t m_nCount = 0;
  bool m_bLastPart = false;
  std::string m_Operations;
};

}  // namespace kestro
