#include "background/MouseManagerU.h"

#include <algorithm>
#include <span>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "records/RecordText.h"

namespace kestro {

void TMouseManager::AddSubscriber(IMouseSubscriber* a_MouseSubscriber, bool a_bNonClient) {
  if (!m_lstSubscribers.Add(a_MouseSubscriber)) return;
  m_lstNonClient.erase(a_MouseSubscriber);
  if (a_bNonClient) m_lstNonClient.insert(a_MouseSubscriber);
}

void TMouseManager::RemoveSubscriber(IMouseSubscriber* a_MouseSubscriber) {
  m_lstSubscribers.Remove(a_MouseSubscriber);
}

bool TMouseManager::RedirectNonClient() const {
  return std::ranges::any_of(m_lstNonClient,
                             [this](const auto* each) { return m_lstSubscribers.Contains(each); });
}

template <class Call>
void TMouseManager::Notify(std::string_view operation, std::optional<TMouseButton> button, Call&& call) {
  const auto text = [&] { return Describe(operation, button); };
  m_lstSubscribers.Notify(
      {.nSlowCall = 500'000'000,
       .evFailed = [&text](const TFailedSubscriber&) { ReportComponentException(nullptr, text()); },
       .evSlow = [&text](std::string_view, int64_t elapsed) { LogComponentsPerformance(text(), elapsed); }},
      call);
}

// "TMouseManager.NotifyMouseDown: mbLeft (7, 8)"
std::string TMouseManager::Describe(std::string_view operation, std::optional<TMouseButton> button) const {
  return RecordText("TMouseManager.", operation, ": ", button ? CodeToName(*button, "mbUnknown") + " " : "",
                    "(", m_ptMouse.X, ", ", m_ptMouse.Y, ")");
}

void TMouseManager::LogButton(std::string_view operation, TMouseButton Button) const {
  std::string held;
  for (const TMouseButton button : m_MousePressed) held += CodeToName(button, "mbUnknown") + " ";
  LogComponents(Describe(operation, Button) + " [ " + held + "]");
}

void TMouseManager::MouseHookProc(uint32_t nMessage, TMousePoint point) {
  using enum TMouseButton;
  constexpr uint32_t kMove = 512, kNonClientMove = 160;
  struct TButtonMessage {
    uint32_t nMessage;
    void (TMouseManager::*Process)(TMouseButton, TMousePoint);
    TMouseButton Button;
  };
  constexpr auto kDown = &TMouseManager::ProcessMouseDown, kUp = &TMouseManager::ProcessMouseUp;
  static constexpr TButtonMessage kButtons[] = {
      {513, kDown, mbLeft},   {514, kUp, mbLeft},  {515, kDown, mbLeft},   // the second click of two
      {516, kDown, mbRight},  {517, kUp, mbRight}, {518, kDown, mbRight},  // likewise
      {519, kDown, mbMiddle}, {520, kUp, mbMiddle}};
  // On the frames and titles of windows the same messages have other numbers, and no double clicks count.
  static constexpr TButtonMessage kNonClientButtons[] = {{161, kDown, mbLeft},   {162, kUp, mbLeft},
                                                         {164, kDown, mbRight},  {165, kUp, mbRight},
                                                         {167, kDown, mbMiddle}, {168, kUp, mbMiddle}};
  const bool isNonClient = nMessage < kMove;
  if (isNonClient && !RedirectNonClient()) return;
  if (nMessage == (isNonClient ? kNonClientMove : kMove)) return ProcessMouseMove(point);
  for (const TButtonMessage& each :
       isNonClient ? std::span<const TButtonMessage>(kNonClientButtons) : kButtons) {
    if (each.nMessage == nMessage) return (this->*each.Process)(each.Button, point);
  }
}

void TMouseManager::ProcessMouseMove(TMousePoint point) {
  m_ptMouse = point;
  Notify("NotifyMouseMove", std::nullopt,
         [&](IMouseSubscriber& subscriber) { subscriber.OnMouseMove(point); });
}

void TMouseManager::ProcessMouseDown(TMouseButton Button, TMousePoint point) {
  m_ptMouse = point;
  if (!m_MousePressed.insert(Button).second) return;
  m_tmrMousePressed.SetEnabled(true);
  Notify("NotifyMouseDown", Button,
         [&](IMouseSubscriber& subscriber) { subscriber.OnMouseDown(Button, point); });
  LogButton("ProcessMouseDown", Button);
}

void TMouseManager::ProcessMouseUp(TMouseButton Button, TMousePoint point) {
  m_ptMouse = point;
  if (m_MousePressed.erase(Button) == 0) return;
  if (m_MousePressed.empty()) m_tmrMousePressed.SetEnabled(false);
  Notify("NotifyMouseUp", Button, [&](IMouseSubscriber& subscriber) { subscriber.OnMouseUp(Button, point); });
  LogButton("ProcessMouseUp", Button);
}

void TMouseManager::NotifyMousePressed() {
  const std::set<TMouseButton> held = m_MousePressed;  // subscribers may change it
  for (const TMouseButton button : held) {
    Notify("NotifyMousePressed", button,
           [&](IMouseSubscriber& subscriber) { subscriber.OnMousePressed(button, m_ptMouse); });
  }
}

}  // namespace kestro
