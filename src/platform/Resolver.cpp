#include "platform/Resolver.h"

#include <netdb.h>
#include <pthread.h>

#include <algorithm>
#include <asio/ip/address.hpp>
#include <condition_variable>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/Answers.h"
#include "platform/Loop.h"

namespace kestro::platform {
namespace {

// The system's look-up cannot be cut short, so each runs on a thread of its own that is never waited for
// without a limit. One name is looked up once at a time, whoever asks for it.
struct Lookups {
  Answers<Addresses> answers;
  std::mutex mutex;
  std::condition_variable ended;
  std::map<std::string, std::vector<LookupId>> running;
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

void Finish(const std::string& host, const Addresses& addresses) {
  std::unique_lock lock(All().mutex);
  const auto lookups = All().running.extract(host);
  lock.unlock();
  for (const LookupId lookup : lookups.mapped()) All().answers.Give(lookup, addresses);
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

LookupId Start(const std::string& host, ThreadId thread, std::function<void(const Addresses&)> done) {
  const LookupId lookup = All().answers.Expect(thread, std::move(done));
  asio::error_code notAnAddress;
  const auto address = asio::ip::make_address(host, notAnAddress);
  if (!notAnAddress || host.empty()) {
    Addresses itself;
    Add(itself, address);
    All().answers.Give(lookup, std::move(itself));
    return lookup;
  }
  {
    std::lock_guard lock(All().mutex);
    const auto [waiting, first] = All().running.try_emplace(host);
    waiting->second.push_back(lookup);
    if (!first) return lookup;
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
  return Start(host, LoopThread(), std::move(done));
}

void CancelLookup(LookupId lookup) { All().answers.Cancel(lookup); }

Addresses LookUp(const std::string& host, std::chrono::milliseconds limit,
                 const std::function<bool()>& wanted) {
  constexpr std::chrono::milliseconds kStep{50};
  const auto answer = std::make_shared<std::promise<Addresses>>();
  auto future = answer->get_future();
  const LookupId lookup =
      Start(host, 0, [answer](const Addresses& addresses) { answer->set_value(addresses); });
  const auto end = std::chrono::steady_clock::now() + limit;
  while ((!wanted || wanted()) && std::chrono::steady_clock::now() < end) {
    if (future.wait_for(kStep) == std::future_status::ready) return future.get();
  }
  CancelLookup(lookup);
  return {};
}

void WaitForLookups(std::chrono::milliseconds limit) {
  std::unique_lock lock(All().mutex);
  All().ended.wait_for(lock, limit, [] { return All().running.empty(); });
}

}  // namespace kestro::platform
