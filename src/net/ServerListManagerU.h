#pragma once

#include <cstdint>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "net/ClientDataTypesU.h"

namespace kestro {

// One server of a list.
struct TServerEntry {
  int32_t nPriority = 0;  // the lowest are tried first
  std::string strIP;
  std::string strAddress;  // host name
  int32_t nPort = 0;
  TDateTime dtStartTime = 0;  // daily window, in the server's zone
  TDateTime dtEndTime = 0;
  int32_t nTimeZoneOffset = 0;  // minutes ahead of universal time
  uint8_t nUptimeType = 1;      // 2: closed at weekends
  int32_t nWeight = 1;
  int64_t nCumWeight = 0;        // of this entry and all before it
  TServerExchanges arExchanges;  // empty: every exchange
};

struct TServerList {
  std::vector<TServerEntry> lstServers;
  TServerVersion svVersion;
  TServerExchanges arExchanges;  // what all entries serve together; empty: every exchange
};

// The servers that one client may use, and the choice among them. The parsed lists are shared: one a service,
// from the file that the Info server sent last or, without one, from the list built into the library.
//
// Servers are numbered by address index: entry k has the indexes 2k (its host name) and 2k + 1 (its IP).
class TServerListManager {
 public:
  static std::shared_ptr<const TServerList> GetServerList(BrevantiServiceType service, TConnectionMode mode);
  // Takes a new list from the Info server; its first line is the version. One without servers is refused.
  static bool SetServerList(BrevantiServiceType service, std::span<const std::string> lines);
  // Forgets all lists, since other servers are to be used.
  static void ChangeConnectionType();
  // The file in which a list from the Info server is kept, every byte inverted.
  static std::string GetServerFilePath(BrevantiServiceType service, TConnectionMode mode);

  TServerListManager(BrevantiServiceType service, TConnectionMode mode, int32_t clientIndex = -1,
                     TServerExchangeRec filterExchange = {});

  void LoadFromFile();    // takes the shared list anew
  void ResetToDefault();  // takes the built-in list, unless it is empty
  void SetMode(TConnectionMode mode) { m_cmMode = mode; }
  const TServerVersion& Version() const { return m_svVersion; }
  const TServerExchangeRec& FilterExchange() const { return m_seFilterExchange; }
  bool HostNameOnly() const { return m_bHostnameOnlyParam; }

  // Of the priorities that are open now.
  int32_t Count() const;      // entries
  int64_t SumWeight() const;  // 0 without entries
  int32_t CurrentPriority() const { return m_nCurrentPriority; }
  bool IncreasePriority();  // opens the next one; false when all are open

  std::string GetItemByIndex(int32_t addressIndex) const;  // address of either kind; empty without an entry
  std::string GetItemPortByIndex(int32_t addressIndex) const;  // "0" without an entry
  std::string GetServerPortByIndex(int32_t entryIndex) const { return GetItemPortByIndex(2 * entryIndex); }
  TServerExchanges GetItemExchangesByIndex(int32_t addressIndex) const;
  std::string GetServerAddressByIndex(int32_t entryIndex) const;
  std::string GetServerIPByIndex(int32_t entryIndex) const;

  // Whether the server is in its daily window at that time of its zone; 0 means now.
  bool IsServerOnline(int32_t addressIndex, TDateTime time = 0) const;
  // The address index that a draw from 1 to SumWeight() selects; which of its two addresses is left to
  // chance. Negative without entries.
  int32_t FindIndexByWeight(int64_t value, std::mt19937_64& random) const;

 private:
  void SetEntries(const TServerList& list);
  const TServerEntry* Entry(int32_t entryIndex) const;

  BrevantiServiceType m_nstServiceType;
  TConnectionMode m_cmMode;
  int32_t m_nClientIndex;
  TServerExchangeRec m_seFilterExchange;
  bool m_bHostnameOnlyParam;
  TServerVersion m_svVersion;
  std::vector<TServerEntry> m_lstEntries;  // by priority, then by weight
  int32_t m_nCurrentPriority = 0;
};

}  // namespace kestro
