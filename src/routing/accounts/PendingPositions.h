#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "records/PositionRecords.h"

namespace kestro {

// Positions that came before their account, sub-account or wallet: the newest in each asset.
class TPendingPositions final {
 public:
  void Keep(const AccountOpenPositionRec& Position);
  void Keep(const AccountTotalPositionRec& Position);
  // What waits for the same asset, of the same login.
  std::optional<AccountOpenPositionRec> Extract(const AccountOpenPositionRec& Position);
  std::optional<AccountTotalPositionRec> Extract(const AccountTotalPositionRec& Position);
  // Those that are older than a list of all and not in it are gone.
  void EndPositionList(const TPositionListEnd& End);
  const std::vector<TPositionListEnd>& Ends() const { return m_Ends; }

  // Hands them to a callable that takes both kinds.
  template <class Take>
  void ForEach(Take&& take) const {
    for (const auto& [key, pending] : m_Positions) {
      if (pending.Daily) take(*pending.Daily);
      if (pending.Open) take(*pending.Open);
    }
  }

 private:
  struct TPending {
    std::optional<AccountOpenPositionRec> Open;
    std::optional<AccountTotalPositionRec> Daily;
  };
  template <class Record>
  std::optional<Record> ExtractFrom(std::optional<Record> TPending::*Kind, const Record& Position);

  std::map<std::string, TPending> m_Positions;  // by sub-account, asset and hedge id
  std::vector<TPositionListEnd> m_Ends;         // the last one of each kind
};

}  // namespace kestro
