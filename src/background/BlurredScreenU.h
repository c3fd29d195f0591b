#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "core/MiniThreadU.h"
#include "platform/Screen.h"

namespace kestro {

struct TMonitorRec {
  platform::Monitor Monitor;
  platform::Bitmap bmpBlur;  // to be shown behind windows
  platform::Bitmap bmpWait;  // made in wait mode, while that one stays
};

// Keeps a blurred picture of what each monitor shows, for programs built around the library whose windows lie
// on it. This library has no windows and makes none.
//
// Belongs to the thread that makes it. What fails once is not tried again: a program does well without.
class TBlurredScreen final {
 public:
  // `evChanged` is called there when there are new pictures.
  TBlurredScreen(bool bDarkStyle, std::function<void()> evChanged);

  // Makes the table of monitors anew when it has none with that index. So does a run when they have changed.
  void PopulateMonitors(size_t nIndex = 0);
  const std::vector<TMonitorRec>& Monitors() const { return m_lstMonitors; }

  void Run() { m_Thread.Execute(0); }                    // captures and blurs
  void RequestRefresh() { m_bRefreshPending = true; }    // another run follows the one that is under way
  void SetWaitMode(bool bWait) { m_bWaitMode = bWait; }  // the next pictures go to `bmpWait`
  bool IsWaitReady() const { return m_bWaitReady; }
  bool IsEnabled() const { return m_bBlurEnabled; }

 private:
  struct TPictures {
    std::vector<platform::Monitor> arMonitors;
    std::vector<platform::Bitmap> arBlurred;
  };

  void SetMonitors(const std::vector<platform::Monitor>& monitors);
  void ExecuteThreadBlur();  // on the worker
  void ThreadBlurReturn();   // after it

  const platform::Pixel m_Background;
  const std::function<void()> m_evChanged;
  std::vector<TMonitorRec> m_lstMonitors;
  std::atomic<bool> m_bBlurEnabled = true;
  bool m_bRefreshPending = false, m_bWaitMode = false, m_bWaitReady = false;
  int m_nSlowRuns = 0;  // the worker's
  std::mutex m_Lock;
  TPictures m_Pictures;  // the worker's last ones
  TMiniThread m_Thread;  // ends before what it uses
};

}  // namespace kestro
