#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "logging/ExceptionObjectU.h"

namespace kestro {

// One error report: what failed, where, and the state of the program and its machine.
class TExceptionObjectInternal final {
 public:
  // Also counts the failure in the usage statistics. The lines of an overflow log take the place of the
  // stacks.
  TExceptionObjectInternal(TExceptionParams params, int32_t nErrorNumber, bool bSilent,
                           std::vector<std::string> lstStack = {});

  // Describes, saves and sends the report.
  void HandleRaiseException();
  // Completes the text and keeps it in Erro.log, in the place of the previous report.
  void CreateErrorDescription();
  // Posts the report to the host of the setting "ErrorReportHost", in the background; while that is empty
  // nothing is sent.
  void SendError() const;
  std::string GetText() const;

 private:
  void AddStacks(const std::vector<std::string>& lstStack);
  void AddMemory();
  void AddRunTime();
  void AddConnections();
  void AddMachine();
  void SendUsageStatistic() const;
  bool IsUserText() const;  // feedback or a bug report: no failure of the program
  void Add(std::string line) { m_lstError.push_back(std::move(line)); }

  TExceptionParams m_Params;
  int32_t m_nErrorNumber;
  const bool m_bCreatedSilent;
  bool m_bSilentMode;
  bool m_bLowVirtualMem = false;
  std::vector<std::string> m_lstError;
  std::vector<std::string> m_lstStackList;
};

// The text without the addresses in it, so that alike failures are counted together.
std::string StripAddressTokens(std::string_view text);

}  // namespace kestro
