#include "background/MouseManagerU.h"

#include "records/RecordText.h"

namespace kestro {

void TMouseManager::AddSubscriber(IMouseSubscriber* a_MouseSubscriber, bool a_bNonClient) {
  if (m_lstSubscribers.Add(a_MouseSubscriber)) m_nNonClientCount += a_bNonClient;
}

void TMouseManager::RemoveSubscriber(IMouseSubscriber* a_MouseSubscriber, bool a_bNonClient) {
  if (m_lstSubscribers.Remove(a_MouseSubscriber)) m_nNonClientCount -= a_bNonClient;
}

template <class Call>
void TMouseManager::Notify(std::string_view where, Call&& call) {
  m_lstSubscribers.Notify({.strWhere = where, .nSlowCall = 500'000'000}, call);
}

void TMouseManager::LogButton(std::string_view operation, TMouseButton Button) const {
  std::string held;
  for (const TMouseButton button : m_MousePressed) held += CodeToName(button, "mbUnknown") + " ";
  LogKestro(RecordText("TMouseManager.", operation, ": ", CodeToName(Button, "mbUnknown"), " (", m_ptMouse.X,
                       ", ", m_ptMouse.Y, ") [ ", held, "]"));
}

void TMouseManager::ProcessMouseMove(TMousePoint point) {
  m_ptMouse = point;
  Notify("TMouseManager.NotifyMouseMove: ",
         [&](IMouseSubscriber& subscriber) { subscriber.OnMouseMove(point); });
}

void TMouseManager::ProcessMouseDown(TMouseButton Button, TMousePoint point) {
  m_ptMouse = point;
  if (!m_MousePressed.insert(Button).second) return;
  m_tmrMousePressed.SetEnabled(true);
  Notify("TMouseManager.NotifyMouseDown: ",
         [&](IMouseSubscriber& subscriber) { subscriber.OnMouseDown(Button, point); });
  LogButton("ProcessMouseDown", Button);
}

void TMouseManager::ProcessMouseUp(TMouseButton Button, TMousePoint point) {
  m_ptMouse = point;
  if (m_MousePressed.erase(Button) == 0) return;
  if (m_MousePressed.empty()) m_tmrMousePressed.SetEnabled(false);
  Notify("TMouseManager.NotifyMouseUp: ",
         [&](IMouseSubscriber& subscriber) { subscriber.OnMouseUp(Button, point); });
  LogButton("ProcessMouseUp", Button);
}

void TMouseManager::NotifyMousePressed() {
  const std::set<TMouseButton> held = m_MousePressed;  // subscribers may change it
  for (const TMouseButton button : held) {
    Notify("TMouseManager.NotifyMousePressed: ",
           [&](IMouseSubscriber& subscriber) { subscriber.OnMousePressed(button, m_ptMouse); });
  }
}

}  // namespace kestro
