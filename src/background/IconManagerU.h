#pragma once

#include <atomic>
#include <map>
#include <string>

#include "background/IconRequest.h"
#include "core/MessageUtilsU.h"
#include "logging/ListSubscriberU.h"
#include "platform/Thread.h"

namespace kestro {

class IIconNotifiable {
 public:
  virtual void IconReady(const TIconKey& key, const TPicture& icon) = 0;

 protected:
  ~IIconNotifiable() = default;
};

// The icons of assets, currencies and exchanges that a program shows; each is asked for once. The files
// thread finds them. This library shows nothing and makes no such manager: it is there for programs built
// around it.
//
// Belongs to the thread that makes it.
class TIconManager final {
 public:
  TIconManager();
  TIconManager(const TIconManager&) = delete;
  TIconManager& operator=(const TIconManager&) = delete;

  void AddSubscriber(IIconNotifiable* a_Subscriber) { m_lstSubscribers.Add(a_Subscriber); }
  void RemoveSubscriber(IIconNotifiable* a_Subscriber) { m_lstSubscribers.Remove(a_Subscriber); }

  // The icon, or null as long as it isn't there. `bRequest` has it fetched then, `bDefault` gives another
  // picture for it meanwhile. Exchanges go by their number.
  TPicture GetLogo(TIconKey key, const std::string& strResource, bool bDefault, bool bRequest);

  // The icon of an asset with that of its currency behind, 24 by 14 pixels. The asset's own where one is
  // missing.
  static TPicture AssetDecorateIcon(const TPicture& asset, const TPicture& currency);

  void ProcessReadyIcon(TNotifyIcon icon) { m_mhUpdateIcons.Send(std::move(icon)); }  // from any thread

 private:
  void RequestServerIcon(const TIconKey& key, const std::string& strResource);
  void HandleProcessReadyIcon(const TNotifyIcon& icon);

  TListSubscriber<IIconNotifiable> m_lstSubscribers;
  std::map<TIconKey, TPicture> m_dctIcons;
  std::map<TIconKey, std::string> m_lstRequests;  // with the resource that came with the first request
  platform::Window m_Window;
  TMessageQueueHandler<TNotifyIcon> m_mhUpdateIcons;
};

inline constinit std::atomic<TIconManager*> g_IconManager{nullptr};

void CreateIconManager();  // not in connector mode
void DestroyIconManager();

}  // namespace kestro
