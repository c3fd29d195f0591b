/*
 * Makes HTTP requests with libcurl's multi interface on one background thread, which the first
 * request starts. Callers only queue orders and wake that thread; it alone begins, drives and ends
 * transfers, so these need no lock. curl's callbacks fill the answer of a transfer, and its end
 * hands that to the Answers object, where the caller's function was registered before the request
 * was queued. Stopping takes the engine away under the lock and waits for it outside, and a later
 * request makes a new one.
 */
#include "platform/Https.h"

#include <curl/curl.h>
#include <sys/socket.h>

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

#include "platform/Answers.h"
#include "platform/Case.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "platform/Tls.h"

namespace kestro::platform {
namespace {

using Clock = std::chrono::steady_clock;

// One request on its way. Used by the engine's thread alone once it is under way.
struct Transfer {
  // curl holds pointers to this object and into its request, so it must neither move nor go while
  // curl works on it.
  RequestId id = 0;
  HttpsRequest request;
  HttpsAnswer answer;
  std::optional<File> file;
  std::unique_ptr<CURL, FreeTls<curl_easy_cleanup>> curl{curl_easy_init()};
  std::unique_ptr<curl_slist, void (*)(curl_slist*)> headers{nullptr, curl_slist_free_all};
  char error[CURL_ERROR_SIZE] = "";

  void Prepare();
  void SetProxy();
  void Conclude(CURLcode result);
};

size_t OnHeader(char* text, size_t, size_t size, void* its) {
  auto& transfer = *static_cast<Transfer*>(its);
  const std::string_view line(text, size);
  if (line.starts_with("HTTP/")) {  // "HTTP/1.1 404 Not Found"; after a redirection comes another one
    const size_t status = line.find(' ');
    const size_t reason = status == line.npos ? line.npos : line.find(' ', status + 1);
    // In the example the spaces are at 8 and 12 and the "\r" at 22, which leaves the 9 characters
    // from 13 on: "Not Found". Clearing the headers next keeps only those of the last answer.
    transfer.answer.reason = reason == line.npos ? "" : line.substr(reason + 1, line.find('\r') - reason - 1);
    transfer.answer.headers.clear();
  } else if (const size_t end = line.find_last_not_of("\r\n"); end != line.npos) {
    transfer.answer.headers.emplace_back(line.substr(0, end + 1));
  }
  return size;
}

// Answering less than `size` ends the transfer.
size_t OnBody(char* bytes, size_t, size_t size, void* its) {
  auto& transfer = *static_cast<Transfer*>(its);
  transfer.answer.received += static_cast<int64_t>(size);
  // Checked before anything is stored, so neither file nor memory gets more than `largest`. The
  // text set here survives, because Conclude() fills in curl's own only where there is none.
  if (transfer.answer.received > transfer.request.largest) {
    transfer.answer.error = "The answer is too large";
    return 0;
  }
  // A full disk makes this fewer than `size`, which ends the transfer too.
  if (transfer.file) return transfer.file->TryWrite({bytes, size});
  transfer.answer.body.append(bytes, size);
  return size;
}

// Programs that the host starts must not inherit it.
curl_socket_t OpenSocket(void*, curlsocktype, curl_sockaddr* address) {
  return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

CURLcode OnTlsContext(CURL*, void* context, void*) {
  SetTlsRules(static_cast<SSL_CTX*>(context));
  return CURLE_OK;
}

// Runs before the handle joins the multi handle. An address with "https:" may be redirected to
// HTTPS only, so that a request begun encrypted does not go on in the clear.
void Transfer::Prepare() {
  const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
  // curl takes its numbers as variable arguments and reads a long, hence the casts here and below.
  // With 30, connecting may take 30 seconds, and later 30 seconds below one byte a second end the
  // request.
  const auto patience = static_cast<long>(request.patience.count());
  set(CURLOPT_PRIVATE, this);
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_USERAGENT, request.userAgent.empty() ? "KestroDLL/" KESTRO_VERSION : request.userAgent.c_str());
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_PROTOCOLS_STR, "https,http");
  set(CURLOPT_REDIR_PROTOCOLS_STR, request.url.starts_with("http:") ? "https,http" : "https");
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_MAXREDIRS, 5L);
  set(CURLOPT_CONNECTTIMEOUT, patience);
  set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  set(CURLOPT_LOW_SPEED_TIME, patience);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // never waits for a name look-up that hangs
  set(CURLOPT_ERRORBUFFER, error);
  set(CURLOPT_HEADERFUNCTION, OnHeader);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_WRITEFUNCTION, OnBody);
  set(CURLOPT_WRITEDATA, this);
  // The same authorities and rules as on every other connection, instead of curl's own.
  set(CURLOPT_CAINFO, static_cast<char*>(nullptr));
  set(CURLOPT_CAPATH, static_cast<char*>(nullptr));
  set(CURLOPT_SSL_CTX_FUNCTION, OnTlsContext);
  set(CURLOPT_OPENSOCKETFUNCTION, OpenSocket);
  SetProxy();
  const auto addHeader = [this](std::string line) {
    // Appending returns the head of the same list. Without release(), reset() would free the very
    // list that it is given. curl copies the line.
    headers.reset(curl_slist_append(headers.release(), line.c_str()));
  };
  for (const SecretText& line : request.headers) addHeader(std::string(line.Reveal()));
  if (request.body) {
    addHeader("Content-Type: " + request.contentType);
    // A name without a value removes the header that curl would add by itself for larger bodies,
    // and with it the wait for the server's consent.
    addHeader("Expect:");
    // curl does not copy the body: it has to stay in `request` until the transfer ends. Its size
    // is given apart, since it may contain zero bytes.
    const std::string_view body = request.body->Reveal();
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
    set(CURLOPT_POSTFIELDS, body.empty() ? "" : body.data());
  }
  if (!request.method.empty()) set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  set(CURLOPT_HTTPHEADER, headers.get());
}

void Transfer::SetProxy() {
  const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
  const Proxy& proxy = request.proxy;
  set(CURLOPT_NOPROXY, "");  // what the environment says does not count: the caller has decided
  set(CURLOPT_PROXY, proxy.kind == ProxyKind::None ? "" : proxy.host.c_str());
  if (proxy.kind == ProxyKind::None) return;
  // Begin() catches this and makes it the error of the answer.
  if (proxy.host.empty() || proxy.port == 0) throw std::invalid_argument("The proxy has no address");
  set(CURLOPT_PROXYPORT, static_cast<long>(proxy.port));
  set(CURLOPT_PROXYTYPE, static_cast<long>(proxy.kind == ProxyKind::Http      ? CURLPROXY_HTTP
                                           : proxy.kind == ProxyKind::Socks4  ? CURLPROXY_SOCKS4
                                           : proxy.kind == ProxyKind::Socks4a ? CURLPROXY_SOCKS4A
                                                                              : CURLPROXY_SOCKS5_HOSTNAME));
  if (proxy.user.empty()) return;
  set(CURLOPT_PROXYUSERNAME, proxy.user.c_str());
  set(CURLOPT_PROXYPASSWORD, std::string(proxy.password.Reveal()).c_str());
}

// The status is taken over after a failure as well: a body broken off after "200" has both a
// status and an error, and is not Good().
void Transfer::Conclude(CURLcode result) {
  long status = 0;
  curl_off_t announced = -1;
  curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(curl.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
  answer.status = static_cast<int>(status);
  answer.announced = announced;
  if (result != CURLE_OK && answer.error.empty())
    answer.error = error[0] ? error : curl_easy_strerror(result);
  answer.errorCode = result;
  answer.isUntrusted = result == CURLE_PEER_FAILED_VERIFICATION;
}

// The thread that makes all requests.
class Engine final {
 public:
  explicit Engine(Answers<HttpsAnswer>& answers)
      : m_Answers(answers), m_Thread("KestroHttps", [this] { Run(); }) {
    m_Thread.Start();
  }

  void Start(RequestId id, HttpsRequest request) {
    Order([this, id, request = std::move(request)]() mutable { Begin(id, std::move(request)); });
  }
  void Cancel(RequestId id) {
    Order([this, id] {
      const auto found = m_Transfers.find(id);
      if (found != m_Transfers.end()) End(found->second);
    });
  }
  void Stop(std::chrono::milliseconds limit) {
    // The limit counts from this call, not from when the engine's thread gets to the order.
    Order([this, end = Clock::now() + limit] { m_End = end; });
    m_Thread.Join();
  }

 private:
  void Order(std::function<void()> order) {
    // Called from any thread. A wakeup that comes before the engine's thread polls makes its next
    // poll return at once, so no order is left lying for the hour that Run() may wait.
    std::lock_guard lock(m_Mutex);
    m_Orders.push_back(std::move(order));
    curl_multi_wakeup(m_Multi.get());
  }

  void Run();
  void Work();
  void StopTransfers();
  void Begin(RequestId id, HttpsRequest request);
  void End(Transfer& transfer);
  void Report();

  Answers<HttpsAnswer>& m_Answers;
  const std::unique_ptr<CURLM, FreeTls<curl_multi_cleanup>> m_Multi{curl_multi_init()};
  std::mutex m_Mutex;
  std::vector<std::function<void()>> m_Orders;
  // A map, because its entries keep their addresses while others come and go.
  std::map<RequestId, Transfer> m_Transfers;
  // Set by an order, thus on the engine's thread, and needs no lock.
  std::optional<Clock::time_point> m_End;
  // Last, so that all that Run() uses exists before the thread starts.
  Thread m_Thread;
};

void Engine::Run() {
  for (;;) {
    Work();
    std::chrono::milliseconds wait = std::chrono::hours(1);
    // Rounded up: 0.4 ms left become 1 ms, where 0 would make the loop spin until the end.
    if (m_End) wait = std::chrono::ceil<std::chrono::milliseconds>(*m_End - Clock::now());
    // Work() has run the waiting orders before this, so requests queued ahead of the stop have
    // begun and are counted here.
    if (m_End && (m_Transfers.empty() || wait.count() <= 0)) break;
    curl_multi_poll(m_Multi.get(), nullptr, 0, static_cast<int>(wait.count()), nullptr);
  }
  StopTransfers();
}

void Engine::StopTransfers() {
  // End() erases the entry, so the first one is a new one each time, and the reference is dead
  // afterwards.
  while (!m_Transfers.empty()) {
    Transfer& transfer = m_Transfers.begin()->second;
    transfer.answer.error = "stopped";
    End(transfer);
  }
}

void Engine::Work() {
  std::vector<std::function<void()>> orders;
  {
    std::lock_guard lock(m_Mutex);
    // Taken out in one go, so that orders run without the mutex and callers can queue more
    // meanwhile.
    std::swap(orders, m_Orders);
  }
  for (const auto& order : orders) order();
  const TlsUse use;
  if (!use) return StopTransfers();
  int running = 0;
  curl_multi_perform(m_Multi.get(), &running);
  Report();
}

void Engine::Begin(RequestId id, HttpsRequest request) {
  const TlsUse use;
  if (!use) return m_Answers.Give(id, {.error = "stopped"});
  Transfer& transfer = m_Transfers[id];
  transfer.id = id;
  transfer.request = std::move(request);
  try {
    // Opened before the request goes out: a path that cannot be written fails without any traffic.
    // In that case `file` stays empty, and End() deletes nothing.
    if (!transfer.request.file.empty()) transfer.file.emplace(transfer.request.file, File::Access::Write);
    transfer.Prepare();
    curl_multi_add_handle(m_Multi.get(), transfer.curl.get());
  } catch (const std::exception& error) {
    transfer.answer.error = error.what();
    End(transfer);
  }
}

void Engine::End(Transfer& transfer) {
  const TlsUse use;
  if (use) curl_multi_remove_handle(m_Multi.get(), transfer.curl.get());
  // The exchange closes the file before it is deleted. A complete 404 page goes as well, since
  // Good() asks for 200 to 299. This must come before the answer is moved away.
  if (std::exchange(transfer.file, std::nullopt) && !transfer.answer.Good())
    DeleteFile(transfer.request.file);
  m_Answers.Give(transfer.id, std::move(transfer.answer));
  m_Transfers.erase(transfer.id);
}

void Engine::Report() {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(m_Multi.get(), &left)) {
    if (message->msg != CURLMSG_DONE) continue;
    Transfer* its = nullptr;
    curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &its);
    // Reads the result first, as End() removes the handle and the message with it.
    its->Conclude(message->data.result);
    End(*its);
  }
}

struct Https {
  // Outlives each engine, which keeps a reference to it.
  Answers<HttpsAnswer> answers;
  std::mutex mutex;
  std::unique_ptr<Engine> engine;
};

Https& All() {
  static Https& all = *new Https;  // a host may exit while requests run
  return all;
}

}  // namespace

// The first matching line counts, and only its first colon divides it. A header without a value
// gives an empty text, not nothing. The result points into `headers` and is valid as long as they
// are.
std::optional<std::string_view> HttpsAnswer::Header(std::string_view name) const {
  for (const std::string_view line : headers) {
    const size_t colon = line.find(':');
    if (colon == line.npos || FoldCase(line.substr(0, colon)) != FoldCase(name)) continue;
    const size_t start = line.find_first_not_of(" \t", colon + 1);
    return start == line.npos ? std::string_view()
                              : line.substr(start, line.find_last_not_of(" \t") + 1 - start);
  }
  return std::nullopt;
}

std::string PercentEncode(std::string_view text) {
  constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~";
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string encoded;
  for (const char character : text) {
    if (kPlain.find(character) != kPlain.npos) {
      encoded += character;
    } else {
      // Unsigned, since a negative char would give a negative index. "é" in UTF-8 is the bytes C3
      // and A9 and becomes "%C3%A9".
      const auto byte = static_cast<uint8_t>(character);
      encoded.append({'%', kDigits[byte >> 4], kDigits[byte & 0xF]});
    }
  }
  return encoded;
}

std::optional<int64_t> SecondsOfHttpDate(const std::string& date) {
  const time_t seconds = curl_getdate(date.c_str(), nullptr);
  // curl's sign for a text that is no date; "Sun, 06 Nov 1994 08:49:37 GMT" gives 784111777.
  if (seconds == -1) return std::nullopt;
  return seconds;
}

RequestId StartHttps(HttpsRequest request, std::function<void(const HttpsAnswer&)> done) {
  // Registered before the engine hears of the request, so that even an immediate answer finds its
  // function.
  const RequestId id = All().answers.Expect(LoopThread(), std::move(done));
  std::lock_guard lock(All().mutex);
  if (!All().engine) All().engine = std::make_unique<Engine>(All().answers);
  All().engine->Start(id, std::move(request));
  return id;
}

void CancelHttps(RequestId request) {
  // First the function, then the transfer: the engine may have finished it already, and then its
  // order finds nothing to end.
  All().answers.Cancel(request);
  std::lock_guard lock(All().mutex);
  if (All().engine) All().engine->Cancel(request);
}

void StopHttps(std::chrono::milliseconds limit) {
  std::unique_lock lock(All().mutex);
  const std::unique_ptr<Engine> engine = std::move(All().engine);
  // Waiting under the lock would hold up every StartHttps() and CancelHttps() for as long as the
  // limit.
  lock.unlock();
  if (engine) engine->Stop(limit);
}

}  // namespace kestro::platform
