#include "logging/AllocationTrackingU.h"

#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

constexpr size_t kMostObjects = 16'384;
constexpr int64_t kSlow = 1'000'000;            // ns
constexpr int64_t kQuietTime = 10'000'000'000;  // ns without a violation before the next one is reported

class TAllocationTable final {
 public:
  void Push(const void* object, const TIndAllocInfo& info) {
    std::lock_guard lock(m_Lock);
    if (m_ByAddress.size() > kMostObjects) m_ByAddress.clear();
    m_ByAddress.insert_or_assign(object, info);
  }

  // What is known of the object after its release; nothing for one that is not tracked.
  std::optional<TIndAllocInfo> Free(const void* object, const TStackArr& stack) {
    const TDateTime now = Now();
    std::lock_guard lock(m_Lock);
    const auto found = m_ByAddress.find(object);
    if (found == m_ByAddress.end()) return std::nullopt;
    TIndAllocInfo& info = found->second;
    if (info.nFreeCount++ == 0) {
      info.arFreeStack = stack;
      info.dtDateFree = now;
    }
    return info;
  }

  std::optional<TIndAllocInfo> Find(const void* object) {
    std::lock_guard lock(m_Lock);
    const auto found = m_ByAddress.find(object);
    return found == m_ByAddress.end() ? std::nullopt : std::optional(found->second);
  }

  bool IsQuiet() {
    std::lock_guard lock(m_Lock);
    const int64_t now = HighResNowNs();
    const int64_t last = std::exchange(m_nLastViolation, now);
    return last == 0 || now - last >= kQuietTime;
  }

 private:
  std::mutex m_Lock;
  std::unordered_map<const void*, TIndAllocInfo> m_ByAddress;
  int64_t m_nLastViolation = 0;
};

TAllocationTable& Table() {
  static TAllocationTable& table = *new TAllocationTable;  // objects may still go while the host ends
  return table;
}

void ReportViolation(const void* object, const TIndAllocInfo& info, bool freedTwice, const TStackArr& stack) {
  if (!Table().IsQuiet()) return;
  CallTimed("AllocationTrackingLog ", kSlow, PerformanceLogType::pltKestro, [&] {
    auto violation = std::make_unique<TAllocationViolationRec>(TAllocationViolationRec{
        .pObject = object, .aiInfo = info, .bFreedTwice = freedTwice, .arCurrentStack = stack});
    if (const platform::ThreadId files = g_nFilesThreadID) {
      SafePostThreadMessage(files, WM_MEMORY_DEBUG_INFO, std::move(violation));
    } else {
      LogAllocationViolation(*violation);
    }
  });
}

std::string FormatStackFrames(const TStackArr& stack) {
  std::string text;
  for (const CodeAddress address : stack) {
    if (address != 0) text += "\r\n" + LocationText(address);
  }
  return text;
}

}  // namespace

void AllocationTrackingPush(const void* object) noexcept {
  const TStackArr stack = CaptureStackArray(1);
  CallReported(nullptr, "AllocationTrackingPush: ", [&] {
    Table().Push(object, {.dtDateCreated = Now(), .arCreateStack = stack});
  });
}

void AllocationTrackingPop(const void* object) noexcept {
  const TStackArr stack = CaptureStackArray(1);
  CallReported(nullptr, "AllocationTrackingFree Exception=", [&] {
    std::optional<TIndAllocInfo> info;
    CallTimed("AllocationTrackingFree ", kSlow, PerformanceLogType::pltKestro,
              [&] { info = Table().Free(object, stack); });
    if (info && info->nFreeCount != 1) ReportViolation(object, *info, true, stack);
  });
}

bool AllocationTrackingCheckIsValid(const void* object) noexcept {
  bool isValid = true;
  CallReported(nullptr, "AllocationTrackingCheckIsValid Exception=", [&] {
    const auto info = Table().Find(object);
    isValid = !info || info->nFreeCount == 0;
    if (!isValid) ReportViolation(object, *info, false, CaptureStackArray());
  });
  return isValid;
}

void LogAllocationViolation(const TAllocationViolationRec& violation) {
  const TIndAllocInfo& info = violation.aiInfo;
  LogError(
      Format("HandleMemoryDebugInfo: AllocationTrackingFreeVerify %s  Address=$%.16x\r\n Created at %s\r\n "
             "Creation stack=%s\r\n First freed at= %s\r\n First freed stack=%s\r\n Current stack=%s",
             violation.bFreedTwice ? "Freeing object twice." : "used freed object.",
             reinterpret_cast<uintptr_t>(violation.pObject), DateTimeToStr(info.dtDateCreated),
             FormatStackFrames(info.arCreateStack), DateTimeToStr(info.dtDateFree),
             FormatStackFrames(info.arFreeStack), FormatStackFrames(violation.arCurrentStack)));
}

}  // namespace kestro
