#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/KestroTimerU.h"
#include "logging/ListSubscriberU.h"
#include "records/CodeTable.h"

namespace kestro {

KESTRO_CODES(TMouseButton, mbLeft, mbRight, mbMiddle);

struct TMousePoint {  // on the screen
  int32_t X = 0, Y = 0;
};

class IMouseSubscriber {
 public:
  virtual void OnMouseMove(TMousePoint point) = 0;
  virtual void OnMouseUp(TMouseButton Button, TMousePoint point) = 0;
  virtual void OnMouseDown(TMouseButton Button, TMousePoint point) = 0;
  virtual void OnMousePressed(TMouseButton Button,
                              TMousePoint point) = 0;  // again and again while it is held

 protected:
  ~IMouseSubscriber() = default;
};

// Tells parts of a program what the mouse does anywhere in it. This library has no window: programs built
// around it make a manager on the thread of theirs, and pass on what happens there.
class TMouseManager final {
 public:
  // Some also want to hear of the frames and titles of windows.
  void AddSubscriber(IMouseSubscriber* a_MouseSubscriber, bool a_bNonClient);
  void RemoveSubscriber(IMouseSubscriber* a_MouseSubscriber);
  bool RedirectNonClient() const;  // whether to pass those on

  // One mouse message of a window, by its number (WM_MOUSEMOVE is 512); all others are ignored.
  void MouseHookProc(uint32_t nMessage, TMousePoint point);
  void ProcessMouseMove(TMousePoint point);
  void ProcessMouseUp(TMouseButton Button, TMousePoint point);
  void ProcessMouseDown(TMouseButton Button, TMousePoint point);  // also for the second click of a double one

  uint32_t MousePressedFrequency() const { return m_tmrMousePressed.Interval(); }  // ms
  void SetMousePressedFrequency(uint32_t interval) { m_tmrMousePressed.SetInterval(interval); }

 private:
  template <class Call>
  void Notify(std::string_view operation, std::optional<TMouseButton> button, Call&& call);
  void NotifyMousePressed();
  std::string Describe(std::string_view operation, std::optional<TMouseButton> button) const;
  void LogButton(std::string_view operation, TMouseButton Button) const;

  TListSubscriber<IMouseSubscriber> m_lstSubscribers;
  std::set<const IMouseSubscriber*> m_lstNonClient;  // who asked for those; some may have been dropped
  std::set<TMouseButton> m_MousePressed;
  TMousePoint m_ptMouse;
  TKestroTimer m_tmrMousePressed{"TMouseManager.MousePressed", 100, [this] { NotifyMousePressed(); }, false};
};

}  // namespace kestro
