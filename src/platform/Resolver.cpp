#include "platform/Resolver.h"

#include <netdb.h>
#include <pthread.h>

#include <algorithm>
#include <asio/ip/address.hpp>
#include <atomic>
#include <condition_variable>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/Loop.h"
#include "platform/Network.h"
#include "platform/Thread.h"

namespace kestro::platform {
namespace {

struct Asker {
  std::string host;
  ThreadId thread = 0;  // 0: `done` is called on the thread that looked the name up
  std::function<void(const Addresses&)> done;
};

// The system's look-up cannot be cut short, so each runs on a thread of its own that is never waited for
// without a limit. One name is looked up once at a time, whoever asks for it.
struct Lookups {
  std::mutex mutex;
  std::condition_variable ended;
  std::map<LookupId, Asker> askers;
  std::set<std::string> running;
};

Lookups& All() {
  static Lookups& all = *new Lookups;  // a look-up may outlive the static objects
  return all;
}

void Add(Addresses& addresses, const asio::ip::address& address) {
  if (address.is_unspecified()) return;  // the system would take it for this machine
  std::string text = address.to_string();
  if (std::find(addresses.begin(), addresses.end(), text) == addresses.end())
    addresses.push_back(std::move(text));
}

Addresses AskTheSystem(const std::string& host) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;
  wanted.ai_flags = AI_ADDRCONFIG;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return {};
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);

  Addresses addresses;
  for (const int family : {AF_INET, AF_INET6}) {
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
      if (entry->ai_family != family) continue;
      if (family == AF_INET) {
        const auto* address = reinterpret_cast<const sockaddr_in*>(entry->ai_addr);
        Add(addresses, asio::ip::address_v4(ntohl(address->sin_addr.s_addr)));
      } else {
        const auto* address = reinterpret_cast<const sockaddr_in6*>(entry->ai_addr);
        asio::ip::address_v6::bytes_type bytes;
        std::copy_n(address->sin6_addr.s6_addr, bytes.size(), bytes.begin());
        Add(addresses, asio::ip::address_v6(bytes, address->sin6_scope_id));
      }
    }
  }
  return addresses;
}

void Deliver(LookupId lookup, const Addresses& addresses) {
  std::unique_lock lock(All().mutex);
  const auto asker = All().askers.extract(lookup);
  lock.unlock();
  if (asker) asker.mapped().done(addresses);
}

void Answer(LookupId lookup, ThreadId thread, const Addresses& addresses) {
  if (thread == 0) return Deliver(lookup, addresses);
  if (!PostTask(thread, [lookup, addresses] { Deliver(lookup, addresses); })) CancelLookup(lookup);
}

void Finish(const std::string& host, const Addresses& addresses) {
  std::vector<std::pair<LookupId, ThreadId>> waiting;
  {
    std::lock_guard lock(All().mutex);
    All().running.erase(host);
    for (const auto& [lookup, asker] : All().askers) {
      if (asker.host == host) waiting.emplace_back(lookup, asker.thread);
    }
  }
  for (const auto& [lookup, thread] : waiting) Answer(lookup, thread, addresses);
  All().ended.notify_all();
}

void Run(const std::string& host) {
  const SignalsBlocked guard;
  std::thread([host] {
    pthread_setname_np(pthread_self(), "KestroLookup");
    Addresses addresses;
    try {
      addresses = AskTheSystem(host);
    } catch (...) {
      ReportUncaught("name look-up");
    }
    Finish(host, addresses);
  }).detach();
}

LookupId Start(Asker asker) {
  static std::atomic<LookupId> last{0};
  const LookupId lookup = ++last;
  const std::string host = asker.host;
  const ThreadId thread = asker.thread;

  asio::error_code notAnAddress;
  Addresses itself;
  if (const auto address = asio::ip::make_address(host, notAnAddress); !notAnAddress) Add(itself, address);
  const bool known = !notAnAddress || host.empty();
  {
    std::lock_guard lock(All().mutex);
    All().askers.emplace(lookup, std::move(asker));
    if (!known && !All().running.insert(host).second) return lookup;
  }
  if (known) {
    Answer(lookup, thread, itself);
    return lookup;
  }
  try {
    Run(host);
  } catch (const std::system_error&) {  // no thread to be had
    Finish(host, {});
  }
  return lookup;
}

}  // namespace

LookupId StartLookup(const std::string& host, std::function<void(const Addresses&)> done) {
  return Start({host, LoopThread(), std::move(done)});
}

void CancelLookup(LookupId lookup) {
  std::unique_lock lock(All().mutex);
  const auto asker = All().askers.extract(lookup);
  lock.unlock();  // what the function holds is freed without the lock
}

Addresses LookUp(const std::string& host, std::chrono::milliseconds limit) {
  const auto answer = std::make_shared<std::promise<Addresses>>();
  auto future = answer->get_future();
  const LookupId lookup =
      Start({host, 0, [answer](const Addresses& addresses) { answer->set_value(addresses); }});
  if (future.wait_for(limit) == std::future_status::ready) return future.get();
  CancelLookup(lookup);
  return {};
}

void WaitForLookups(std::chrono::milliseconds limit) {
  std::unique_lock lock(All().mutex);
  All().ended.wait_for(lock, limit, [] { return All().running.empty(); });
}

}  // namespace kestro::platform
