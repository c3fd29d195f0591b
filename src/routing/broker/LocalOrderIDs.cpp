#include "routing/broker/LocalOrderIDs.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <random>
#include <span>
#include <string>

#include "core/GlobalTimeUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/ExceptionObjectU.h"
#include "platform/Files.h"
#include "platform/Thread.h"

namespace kestro {
namespace {

constexpr int64_t kOfBroker = 100'000'000'000'000;
constexpr int32_t kBrokers = 90;          // more would not fit a double
constexpr int32_t kFolders = 80;          // so that the first brokers of each count on without a break
constexpr int64_t kReserved = 1'000'000;  // at once: the fastest host needs more than ten seconds for them
constexpr int64_t kUnmarked = 1'000'000'000;  // how far off they may begin where no file is kept
constexpr std::chrono::seconds kLockLimit(1);

// The time as yymmddhhnnss, and two more digits.
int64_t IDOfClock() {
  const platform::CalendarTime now = SplitDateTime(GetSynchronizedNow());
  int64_t id = 0;
  for (const int part : {now.wYear % 100, int{now.wMonth}, int{now.wDay}, int{now.wHour}, int{now.wMinute},
                         int{now.wSecond}, static_cast<int>(HighResNowNs() / 1'000 % 99)}) {
    id = id * 100 + part;
  }
  return id;
}

int64_t Random(int64_t count) { return std::random_device()() % count; }

// What a data folder keeps, as two numbers in a line.
struct TFolderIDs {
  int32_t nNumber = static_cast<int32_t>(Random(kFolders));
  int64_t nMark = 0;  // ids below it are taken

  static TFolderIDs Read(const std::string& text) {
    TFolderIDs ids;
    const char* const end = text.data() + text.size();
    int32_t number = -1;
    int64_t mark = -1;
    const char* const blank = std::from_chars(text.data(), end, number).ptr;
    if (blank != end) std::from_chars(blank + 1, end, mark);
    const bool isSound = number >= 0 && number < kFolders && mark >= 0 && mark <= kOfBroker - 2 * kReserved;
    return isSound ? TFolderIDs{number, mark} : TFolderIDs();
  }
  std::string Text() const { return fmt::format("{:02} {:014}\n", nNumber, nMark); }
};

}  // namespace

void TLocalOrderIDs::Start() {
  Reserve();
  const std::lock_guard lock(m_Mutex);
  m_nBrokers = 0;
}

// Where the file can't be kept, nobody learns which ids are taken: they begin so far off that others hardly
// meet them.
void TLocalOrderIDs::Reserve() {
  TFolderIDs ids;
  int64_t start = IDOfClock();
  {
    const std::lock_guard lock(m_Mutex);
    start = std::max(start, m_nNext);
  }
  int64_t first = start + Random(kUnmarked);
  CallReported(this, "TLocalOrderIDs.Reserve : Error=", [&] {
    const std::string folder = GetModuleFolder() + "roteamento/";
    platform::CreateFolders(folder);
    platform::File file(folder + "OrderIDs.dat", platform::File::Access::Update);
    file.Lock(kLockLimit);
    TFolderIDs kept = TFolderIDs::Read(file.Read(ids.Text().size()));
    // Other folders may have the same number, and programs that start in the same second.
    const int64_t next = std::max(start, kept.nMark) + Random(kReserved);
    kept.nMark = next + kReserved;
    const std::string text = kept.Text();
    file.WriteAt(0, std::as_bytes(std::span(text)));
    file.Flush();
    ids = kept;
    first = next;
  });
  const std::lock_guard lock(m_Mutex);
  m_nFolder = ids.nNumber;
  m_nNext = std::max(m_nNext, first);
  m_nEnd = first + kReserved;
  m_bReserving = false;
}

TLocalOrderID TLocalOrderIDs::NewBroker() {
  const std::lock_guard lock(m_Mutex);
  const int32_t number = (m_nFolder + m_nBrokers++) % kBrokers;
  return TLocalOrderID{number * kOfBroker + m_nNext};
}

TLocalOrderID TLocalOrderIDs::Next(TLocalOrderID nLast) {
  const std::lock_guard lock(m_Mutex);
  if (m_nNext >= m_nEnd) {
    m_nNext = std::max(m_nNext, IDOfClock()) + Random(kUnmarked);  // what comes next may be another program's
    m_nEnd = m_nNext + kReserved;
  }
  if (m_nEnd - m_nNext < kReserved / 2 && !m_bReserving)
    m_bReserving = platform::PostTask(g_nFilesThreadID, [this] { Reserve(); });
  return TLocalOrderID{IdValue(nLast) / kOfBroker * kOfBroker + m_nNext++};
}

}  // namespace kestro
