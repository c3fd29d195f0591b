#include "background/BlurredScreenU.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "background/GBlur2.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr platform::Pixel kDark{0x33, 0x33, 0x33, 255}, kLight{0xF0, 0xF0, 0xF0, 255};

}  // namespace

TBlurredScreen::TBlurredScreen(bool bDarkStyle, std::function<void()> evChanged)
    : m_Background(bDarkStyle ? kDark : kLight),
      m_evChanged(std::move(evChanged)),
      m_Thread([this] { ThreadBlurReturn(); }, [this](float) { ExecuteThreadBlur(); }) {
  m_Thread.Start();
  LogComponents(RecordText("BlurThread ThreadID=", m_Thread.ThreadId()));
}

void TBlurredScreen::PopulateMonitors(size_t nIndex) {
  if (nIndex >= m_lstMonitors.size()) SetMonitors(platform::FindMonitors());
}

void TBlurredScreen::SetMonitors(const std::vector<platform::Monitor>& monitors) {
  if (std::ranges::equal(monitors, m_lstMonitors, {}, {}, &TMonitorRec::Monitor)) return;
  m_lstMonitors.clear();
  for (const platform::Monitor& monitor : monitors) {
    const platform::Area& place = monitor.place;
    // Here all coordinates are physical ones.
    LogComponents(
        RecordText("GBlur2.PopulateMonitors | Count=", monitors.size(), " Index=", m_lstMonitors.size(),
                   " Primary=", monitor.isPrimary, " Scale=1\r     Left=", place.x, "     Top=", place.y,
                   "     Width=", place.width, "     Height=", place.height, "\r RealLeft=", place.x,
                   " RealTop=", place.y, " RealWidth=", place.width, " RealHeight=", place.height));
    m_lstMonitors.push_back({monitor, platform::Bitmap(place.width, place.height, m_Background), {}});
  }
}

void TBlurredScreen::ExecuteThreadBlur() {
  constexpr int64_t kSlow = 2'500'000'000;  // ns
  constexpr int32_t kRadiusExponent = 6;
  if (!m_bBlurEnabled) return;
  const int64_t start = HighResNowNs();
  TPictures taken{platform::FindMonitors(), {}};  // users plug them in and out
  for (const platform::Monitor& monitor : taken.arMonitors) {
    auto captured = platform::CaptureScreen(monitor.place);
    if (!captured) {
      m_bBlurEnabled = false;
      return;
    }
    taken.arBlurred.push_back(*std::move(captured));
  }
  for (platform::Bitmap& picture : taken.arBlurred)
    FastBlurParam(picture, {0, 0, picture.width, picture.height}, kRadiusExponent, true);
  if (HighResNowNs() - start > kSlow && ++m_nSlowRuns > 2) m_bBlurEnabled = false;
  const std::lock_guard lock(m_Lock);
  m_Pictures = std::move(taken);
}

void TBlurredScreen::ThreadBlurReturn() {
  if (!m_bBlurEnabled) return PopulateMonitors();
  TPictures taken = (std::lock_guard(m_Lock), std::exchange(m_Pictures, {}));
  if (!taken.arMonitors.empty()) SetMonitors(taken.arMonitors);
  for (size_t index = 0; index < taken.arBlurred.size(); ++index) {
    TMonitorRec& monitor = m_lstMonitors[index];
    (m_bWaitMode ? monitor.bmpWait : monitor.bmpBlur) = std::move(taken.arBlurred[index]);
  }
  m_bWaitReady = m_bWaitMode;
  if (!m_bWaitMode && m_evChanged) m_evChanged();
  if (std::exchange(m_bRefreshPending, false)) m_Thread.Execute(100);
}

}  // namespace kestro
