/*
 * Plays the server side of a binary order-routing protocol, so that tests can run a client against
 * it. The free functions build outgoing frames and Reader takes incoming ones apart, while
 * RoutingServer::Impl holds the orders, the position book, the plans for coming requests and the
 * faults to show. A client's frame enters through Answer, which passes it on by type and code;
 * what has to happen later is queued and run by a worker thread. One mutex guards this state:
 * Answer, Work and the public methods of RoutingServer take it, and the other methods of Impl
 * expect it to be held. An order goes from AnswerOrder to Carry and then, if its plan says so,
 * through one or more calls of Fill, each of which changes the book and reports to the clients.
 */
#include "standin/StandInRouting.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <unordered_map>
#include <utility>

#include "standin/RoutingFields.h"

namespace kestro::standin {
namespace {

// OrderReport writes this twice in each report and OrderSum adds it twice; the two have to stay in
// step, or the sums no longer fit the reports.
constexpr uint8_t kUnknown = 200;
constexpr uint8_t kLogin = 6;  // a client's frame

// Writing

std::string WordText(std::string_view text) {
  // The length goes out in 16 bits, so the text has to be shorter than 65,536 bytes.
  return Raw(static_cast<uint16_t>(text.size())) + std::string(text);
}
// Unlike WordText, this puts the high byte of the length first: a text of 300 bytes starts with 1
// and 44, since 300 = 1 * 256 + 44.
std::string NameText(std::string_view text) {
  return Byte(static_cast<int>(text.size() >> 8)) + Byte(static_cast<int>(text.size())) + std::string(text);
}

std::string Price(double price, uint8_t version) {
  // Before version 3 a price travels as a whole number of ten-thousandths: 38.5 becomes 385,000.
  // ReadRequest divides by the same 10,000.
  return version >= 3 ? Raw(price) : Raw(int64_t{std::llrint(price * 10'000)});
}

std::string Deflate(std::string_view bytes) {
  // compressBound gives the most that packing can need, so the buffer is large enough even for
  // bytes that don't shrink. compress then puts the true length into size, and the string is cut
  // to it.
  uLongf size = compressBound(bytes.size());
  std::string packed(size, '\0');
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()),
           bytes.size());
  packed.resize(size);
  return packed;
}

// Reading: fields in their order; what is missing is zero.

class Reader {
 public:
  // Only a view is kept: the frame has to outlive the Reader.
  explicit Reader(std::string_view bytes) : m_Bytes(bytes) {}

  template <class T>
  T Number() {
    T value{};
    // Copied byte by byte because a field can start at any address. If fewer bytes are left than
    // the type needs, the value stays zero and Skip uses up the rest, so the numbers after it are
    // zero as well.
    if (m_Bytes.size() >= sizeof value) std::memcpy(&value, m_Bytes.data(), sizeof value);
    Skip(sizeof value);
    return value;
  }
  std::string ShortText() { return Take(Number<uint8_t>()); }
  std::string LongText() { return Take(Number<uint16_t>()); }
  // Limited to what is left, because remove_prefix must not go past the end of the view.
  void Skip(size_t count) { m_Bytes.remove_prefix(std::min(count, m_Bytes.size())); }

 private:
  std::string Take(size_t count) {
    std::string text(m_Bytes.substr(0, count));
    Skip(count);
    return text;
  }
  std::string_view m_Bytes;
};

// Fields have no tags, so each has to be read or skipped in its exact place, and the kind decides
// which ones follow. The first four bytes are the frame's start byte, type and length; a frame
// shorter than that makes substr throw.
OrderRequest ReadRequest(std::string_view frame, uint8_t version) {
  Reader fields(frame.substr(4));
  OrderRequest request;
  request.broker = fields.Number<uint16_t>();
  request.messageId = fields.Number<int64_t>();
  request.kind = static_cast<OrderRequest::Kind>(fields.Number<uint8_t>());
  fields.Skip(8);
  request.account = fields.ShortText();
  request.password = fields.ShortText();
  // A cancellation ends here. Ticker, side, quantity and the rest keep the defaults of
  // OrderRequest.
  if (request.kind == OrderRequest::Cancel) {
    request.clOrdId = fields.ShortText();
    request.origin = fields.Number<uint8_t>();
    request.operatorId = fields.ShortText();
    return request;
  }
  request.ticker = fields.ShortText();
  request.exchange = fields.Number<char>();
  // Only a change names its order at this place; a new order has no id yet and gets one in
  // Impl::Add.
  if (request.kind == OrderRequest::Change) request.clOrdId = fields.ShortText();
  request.price =
      version >= 3 ? fields.Number<double>() : static_cast<double>(fields.Number<int64_t>()) / 10'000;
  request.quantity = fields.Number<int64_t>();
  request.validity = fields.Number<uint8_t>();
  request.validityDate = fields.Number<double>();
  request.type = fields.Number<uint8_t>();
  request.side = fields.Number<uint8_t>();
  fields.Skip(1);
  request.stopPrice = fields.Number<double>();
  fields.Skip(4 * 8);
  if (request.kind == OrderRequest::Change) {
    request.maxFloor = fields.Number<int64_t>();
    request.origin = fields.Number<uint8_t>();
    request.operatorId = fields.ShortText();
    return request;
  }
  // Four bytes are read although two are kept; reading only two would shift the fields behind it.
  // Of 70,000 the lower half remains, 4,464.
  request.strategy = static_cast<uint16_t>(fields.Number<uint32_t>());
  request.subAccount = fields.LongText();
  request.localId = fields.Number<int64_t>();
  request.maxFloor = fields.Number<int64_t>();
  request.origin = fields.Number<uint8_t>();
  fields.Skip(1 + 8 + 1 + 4 + 8 + 4);
  request.operatorId = fields.ShortText();
  return request;
}

// By these sums a client finds out whether it knows all orders.

template <class T>
uint32_t ByteSum(T value) {
  uint32_t sum = 0;
  // The cast matters where char is signed: a byte of 0xFF has to add 255, not take away 1.
  for (const char byte : Raw(value)) sum += static_cast<uint8_t>(byte);
  return sum;
}
uint32_t CharSum(std::string_view text) {
  uint32_t sum = 0;
  for (const char letter : text) sum += static_cast<uint8_t>(letter);
  return sum;
}

// Adds up the fields of the report and of its trades, byte by byte, so the order of the terms
// doesn't matter but each has to match what OrderReport and TradeList send. Account, sub-account
// and local id are left out. The sum is unsigned and wraps at 2^32 without harm.
uint32_t OrderSum(const RoutingOrder& order, uint8_t version) {
  const auto price = [version](double value) {
    // A client of an older version got the price in ten-thousandths and can only add up what it
    // got. 38.50004 is therefore counted as 38.5: 385,000.4 is rounded to 385,000 and divided
    // again.
    return ByteSum(version >= 3 ? value : std::nearbyint(value * 10'000) / 10'000.0);
  };
  uint32_t sum = CharSum(order.ticker) + static_cast<uint8_t>(order.exchange) + CharSum(order.clOrdId) +
                 CharSum(order.orderId) + price(order.price) + ByteSum(order.quantity) + order.validity +
                 ByteSum(0.0) + order.type + order.side + ByteSum(order.average) + ByteSum(order.filled) +
                 ByteSum(order.closed ? int64_t{0} : order.quantity - order.filled) + kUnknown +
                 price(order.stopPrice) + 4 * price(-1.0) + kUnknown + ByteSum(int64_t{order.strategy}) +
                 order.status + CharSum(order.text) + ByteSum(Days(order.created)) +
                 ByteSum(Days(order.updated)) + ByteSum(Days(order.closed));
  for (const RoutingTrade& trade : order.trades) {
    sum += ByteSum(Days(trade.time)) + ByteSum(trade.quantity) + ByteSum(trade.price) + CharSum(trade.id);
  }
  return sum;
}

}  // namespace

// Frames

std::string RoutingFrame(uint8_t type, std::string_view payload) {
  // The length counts the whole frame: start byte, type, two bytes of length and end byte make 5,
  // so an empty payload gives 5 and one of 11 bytes gives 16.
  return "\x02" + Byte(type) + Raw(static_cast<uint16_t>(payload.size() + 5)) + std::string(payload) + "\x03";
}

// The broker's id is cut to 16 bits here and in RequestResult, while RoutingLogin sends 32 bits
// and ServiceState 64. Ids therefore have to fit into 16 bits to mean the same broker everywhere.
std::string BrokerMessage(int32_t broker, uint8_t subType, std::string_view payload) {
  return RoutingFrame(5, Raw(static_cast<uint16_t>(broker)) + Byte(subType) + std::string(payload));
}

// Takes the payload behind the four bytes of the header and keeps 11 bytes: broker (2), subtype
// (1) and the first 8 of the content. The frame around them is well formed again, with its own
// length and end byte; only the content breaks off.
std::string Cut(std::string_view brokerMessage) { return RoutingFrame(5, brokerMessage.substr(4, 11)); }

std::string RoutingLogin(uint8_t result, const std::vector<int32_t>& brokers, std::string_view text) {
  std::string payload = Byte(result) + WordText(text) + Raw(static_cast<uint16_t>(brokers.size()));
  for (const int32_t broker : brokers) payload += Raw(broker);
  return RoutingFrame(1, payload);
}

std::string ServiceState(int32_t broker, uint8_t state, uint8_t version, uint8_t service) {
  return RoutingFrame(4, Byte(service) + Raw(int64_t{broker}) + Byte(state) + Byte(version));
}

std::string RequestResult(int32_t broker, int64_t messageId, uint8_t result, std::string_view text) {
  return RoutingFrame(6, Raw(static_cast<uint16_t>(broker)) + Raw(messageId) + Byte(result) + Text(text));
}

// The fields are found by their place alone, so one that is added, dropped or moved shifts those
// behind it. What OrderSum counts has to change along with it.
std::string OrderReport(const RoutingOrder& order, uint8_t version, bool isHistory) {
  // A closed order has nothing left to fill, even if it was canceled halfway: 100 ordered, 40
  // filled and then closed gives 0, not 60.
  const int64_t leaves = order.closed ? 0 : order.quantity - order.filled;
  std::string payload = Text(order.account) + Text(order.ticker) + Byte(order.exchange) +
                        Text(order.clOrdId) + Text(order.orderId) + Text("") + Price(order.price, version) +
                        Raw(order.quantity) + Byte(order.validity) + Raw(0.0) + Byte(order.type) +
                        Byte(order.side) + Byte(order.status) + Raw(order.average) + Raw(order.filled) +
                        Raw(leaves) + Date(order.created) + Date(order.updated) + Date(order.closed) +
                        Byte(kUnknown) + Raw(order.stopPrice);
  for (int price = 0; price < 4; ++price) payload += Raw(-1.0);
  payload += Byte(kUnknown) + Raw(uint32_t{order.strategy}) + WordText(order.subAccount) +
             WordText(order.text) + Raw(int64_t{0});
  if (version >= 2) payload += Raw(int64_t{-1});
  payload += Byte(order.execType) + Byte(!order.trades.empty()) + Byte(isHistory) + Raw(order.localId) +
             Raw(int64_t{-10'000}) + Raw(order.messageId);
  // The event comes behind the wallet, so an order with an event number needs the wallet's block
  // as well, even if its wallet is zero. A negative event means that there is none.
  const bool hasEvent = order.event >= 0;
  if (order.wallet || hasEvent)
    payload += std::string(2 * 8, '\0') + Byte(order.origin) + Byte(0) + Raw(order.wallet);
  if (hasEvent) payload += Date(0) + Byte(kUnknown) + Raw(order.event);
  return BrokerMessage(order.broker, 3, payload);
}

std::string TradeList(const RoutingOrder& order) {
  std::string payload = Text(order.account) + Text(order.clOrdId) + Byte(1);
  for (const RoutingTrade& trade : order.trades) {
    payload += Date(trade.time) + Raw(trade.quantity) + Raw(trade.price) + Byte(0) + Text(trade.id);
  }
  return BrokerMessage(order.broker, 5, payload);
}

// What a client hears about a broker after its login, in the order of sending: the state if the
// broker tells it, the broker itself, its order types and validities for three groups, then
// accounts and sub-accounts.
std::vector<std::string> BrokerFrames(const RoutingBroker& broker) {
  constexpr uint8_t kConnected = 5;
  std::vector<std::string> frames;
  if (broker.tellsState) frames.push_back(ServiceState(broker.id, kConnected, broker.version));
  frames.push_back(BrokerMessage(broker.id, 7,
                                 NameText(broker.name) + NameText(broker.fullName) + Raw(broker.agent) +
                                     Byte(broker.access) + Byte(broker.hasOCO) + std::string(8, '\0') +
                                     Byte(1) + Byte(0) + Raw(int32_t{-1})));
  const auto codes = [](const std::vector<uint8_t>& list) {
    return Text(std::string(list.begin(), list.end()));
  };
  for (const uint8_t group : {0, 1, 2}) {
    frames.push_back(BrokerMessage(broker.id, 46,
                                   Byte(group) + Byte(broker.editsStops) + Byte(0) +
                                       codes(broker.validities) + codes(broker.orderTypes) +
                                       std::string(6, '\0')));
  }
  frames.push_back(BrokerMessage(broker.id, 10, Text("") + Byte(11)));
  for (const RoutingAccount& account : broker.accounts) {
    // Found by comparing addresses, which works only because the loop goes by reference; a copy
    // would not be the last element.
    const bool isLast = &account == &broker.accounts.back();
    frames.push_back(BrokerMessage(
        broker.id, 1, Text(account.id) + Text(account.holder) + Byte(1) + Byte(1) + Byte(isLast)));
  }
  for (const RoutingAccount& account : broker.accounts) {
    for (const std::string& id : account.subAccounts) {
      // The mark for the last one counts within its account, not within the broker: two accounts
      // with sub-accounts give two marks.
      frames.push_back(BrokerMessage(broker.id, 11,
                                     Text(account.id) + Text(id) + NameText("SUB") + Byte(1) + Byte(1) +
                                         Raw(int32_t{1}) + Byte(1) +
                                         Byte(&id == &account.subAccounts.back())));
    }
  }
  return frames;
}

// The server

struct RoutingServer::Impl {
  // The server and the worker are running before this body starts, so the book is filled under the
  // lock. Their functions hold on to this object, which therefore must not move in memory. Each
  // starting position is 100 bought for 3,850, or 38.50 apiece.
  Impl(std::vector<RoutingBroker> itsBrokers, uint16_t port, Certificate certificate)
      : brokers(std::move(itsBrokers)),
        server({.certificate = certificate,
                .answer = [this](Line& line, const std::string& frame) { Answer(line, frame); }},
               port),
        worker([this] { Work(); }) {
    std::lock_guard lock(mutex);
    for (const RoutingBroker& broker : brokers) {
      for (const RoutingAccount& account : broker.accounts) {
        for (int number = 0; number < account.positions; ++number) {
          book.Hold({.broker = broker.id,
                     .account = account.id,
                     .ticker = "TICK" + std::to_string(number),
                     .bought = 100,
                     .boughtFor = 3850});
        }
      }
    }
    // Starting positions count as told, so that both books begin alike.
    bookTold = book;
  }
  ~Impl() {
    {
      // The flag is set under the lock so that a thread just about to wait can't miss it. The lock
      // has to be released before the join, since the worker needs it to wake up and leave.
      std::lock_guard lock(mutex);
      over = true;
      bell.notify_all();
    }
    worker.join();
  }

  // Things that happen later, and the clock that keeps clients from leaving.
  using Clock = std::chrono::steady_clock;
  // Runs the queued actions and sends the clock every five seconds. The lock is held except while
  // waiting, so actions run with it held: they may use the methods of Impl, but not those of
  // RoutingServer, which would lock again.
  void Work() {
    std::unique_lock lock(mutex);
    Clock::time_point nextClock = Clock::now() + std::chrono::seconds(5);
    while (!over) {
      const auto due = later.empty() ? nextClock : std::min(nextClock, later.begin()->first);
      // Can return early, when something is queued or for no reason, so what is due is worked out
      // anew on each round. With an action due in 200 ms and the clock in 3 s, this waits 200 ms,
      // runs the action and comes back for the clock.
      bell.wait_until(lock, due);
      if (over) return;
      while (!later.empty() && later.begin()->first <= Clock::now()) {
        // Taken out of the queue before it runs, because an action may itself call Later. One
        // queued with no pause still runs in this same loop.
        const auto action = later.extract(later.begin());
        action.mapped()();
      }
      if (Clock::now() < nextClock) continue;
      // Counted from the last due time and not from now, so that delays don't add up.
      nextClock += std::chrono::seconds(5);
      if (!faults.silentClock) SendToAll(RoutingFrame(0, Date(Now())));
    }
  }
  // Needs the lock. The worker has to be woken because the new action may be due before the moment
  // it is waiting for. Actions due at the same moment run in the order they were queued.
  void Later(std::chrono::milliseconds pause, std::function<void()> action) {
    later.emplace(Clock::now() + pause, std::move(action));
    bell.notify_all();
  }

  // With the lock held. To whoever has asked, else to the newest.
  void Send(std::string_view bytes) {
    // While something is gathered, no line is written to at all. Without a line to send to, the
    // bytes are dropped.
    std::optional<Line>& to = asking ? asking : newest;
    if (gathered) {
      *gathered += bytes;
    } else if (to) {
      SendTo(*to, bytes);
    }
  }
  void SendTo(Line& line, std::string_view bytes) const {
    faults.pieceSize > 0 ? line.SendInPieces(bytes, faults.pieceSize) : line.Send(bytes);
  }
  void SendToAll(std::string_view bytes) { SendToAll(clients, bytes); }
  void SendToAll(std::vector<Line>& lines, std::string_view bytes) {
    // Gathered bytes later leave through Send and so reach one line, not each of them.
    if (gathered) return Send(bytes);
    std::erase_if(lines, [](const Line& line) { return line.Ended(); });
    for (Line& line : lines) SendTo(line, bytes);
  }
  const RoutingBroker* FindBroker(int32_t id) const {
    const auto found = std::ranges::find(brokers, id, &RoutingBroker::id);
    return found == brokers.end() ? nullptr : &*found;
  }
  uint8_t Version(int32_t broker) const {
    const RoutingBroker* const its = FindBroker(broker);
    return its ? its->version : uint8_t{3};
  }
  Moment TimeAt(int32_t broker) const {
    const RoutingBroker* const its = FindBroker(broker);
    // kTimeZone is multiplied by 60,000 to get the units of Now: a value of 60 takes off
    // 3,600,000.
    return its && its->usesUTC ? Now() - kTimeZone * 60'000 : Now();
  }
  bool IsKnown(const RoutingOrder& order, int32_t broker, const std::string& account) const {
    // A forgotten order is missing from histories and sums alike, but it is still in the book and
    // can be changed, canceled and filled.
    return order.broker == broker && order.account == account && order.clOrdId != faults.forgotten;
  }
  bool IsOfToday(const RoutingOrder& order) const {
    // Open orders count whatever their age. For closed ones the calendar day decides, by the
    // broker's own clock: one closed at day 100.9 is gone at 100.1 of the next day, when the whole
    // parts are 100 and 101.
    return order.closed == 0 || std::floor(Days(order.closed)) == std::floor(Days(TimeAt(order.broker)));
  }
  // Ids repeat from account to account and from broker to broker.
  RoutingOrder* Find(int32_t broker, const std::string& account, const std::string& clOrdId) {
    // An unknown id leaves an empty list behind in the map, which both versions of Find take as
    // not found.
    std::vector<RoutingOrder*>& same = byId[clOrdId];
    const auto found = std::ranges::find_if(same, [&](const RoutingOrder* order) {
      return order->broker == broker && order->account == account;
    });
    return found == same.end() ? nullptr : *found;
  }
  // For tests that use an id once.
  RoutingOrder* Find(const std::string& clOrdId) {
    // If several orders share the id, this is the one added first.
    const std::vector<RoutingOrder*>& same = byId[clOrdId];
    return same.empty() ? nullptr : same.front();
  }
  // Histories go only to the line that Send picks, news to all clients. The trades follow in a
  // frame of their own, right behind the report and in the same write; a cut history goes without
  // them.
  void Report(const RoutingOrder& order, bool isHistory = false) {
    std::string report = OrderReport(order, Version(order.broker), isHistory);
    if (isHistory && faults.cutHistories) return Send(Cut(report));
    if (!order.trades.empty()) report += TradeList(order);
    isHistory ? Send(report) : SendToAll(report);
  }
  std::string NewId(char kind, size_t number) const { return kind + run + '-' + std::to_string(number); }
  // Adds an order, or replaces the one with the same broker, account and id. Replacing happens in
  // place, so pointers in byId and in queued actions stay good.
  RoutingOrder& Add(RoutingOrder order) {
    if (order.clOrdId.empty()) order.clOrdId = NewId('C', orders.size() + 1);
    if (order.orderId.empty()) order.orderId = NewId('X', orders.size() + 1);
    RoutingOrder* const known = Find(order.broker, order.account, order.clOrdId);
    const auto money = [](const RoutingOrder& each) {
      return each.average * static_cast<double>(each.filled);
    };
    // Only the difference goes into the book, and it has to be taken before the old order is
    // overwritten. If 40 were filled at 10 and the new state says 100 at 11, the book counts 60
    // more for 1,100 - 400 = 700.
    book.Count(order, order.filled - (known ? known->filled : 0), money(order) - (known ? money(*known) : 0),
               PositionEvent(order.broker));
    if (known) return *known = std::move(order);
    RoutingOrder& added = orders.emplace_back(std::move(order));
    // The id is read from the added order, since the parameter has been moved from.
    byId[added.clOrdId].push_back(&added);
    return added;
  }
  // Has to come before Close, which copies the time set here, and before PositionEvent, which
  // reads the counter raised here. The counter is shared by all brokers, so the numbers of one
  // broker rise but can have gaps.
  void Touch(RoutingOrder& order) {
    order.updated = TimeAt(order.broker);
    ++events;
    const RoutingBroker* const broker = FindBroker(order.broker);
    if (broker && broker->numbersEvents) order.event = events;
  }
  int64_t PositionEvent(int32_t id) const {
    const RoutingBroker* const broker = FindBroker(id);
    return broker && broker->numbersPositions ? events : -1;
  }
  void Close(RoutingOrder& order, uint8_t status) {
    order.status = status;
    order.closed = order.updated;
  }
  // Does nothing for a closed order, so fills still queued when it is canceled or complete have no
  // effect. The quantity isn't limited to what is open, which is up to the caller: 60 and 60 on an
  // order of 100 make 120 filled.
  void Fill(RoutingOrder& order, int64_t quantity, double price) {
    constexpr uint8_t kPartlyFilled = 1, kFilled = 2, kTrade = 15;
    if (order.closed) return;
    Touch(order);
    // The average is weighted by quantity and needs the old filled amount, so it comes before the
    // addition. 100 at 10 and then 50 at 13 give (1,000 + 650) / 150 = 11. The sum of the
    // quantities must not be zero.
    order.average =
        (order.average * static_cast<double>(order.filled) + price * static_cast<double>(quantity)) /
        static_cast<double>(order.filled + quantity);
    order.filled += quantity;
    order.trades.push_back(
        {.price = price, .quantity = quantity, .time = order.updated, .id = NewId('E', ++trades)});
    order.execType = kTrade;
    order.status = kPartlyFilled;
    if (order.filled >= order.quantity) Close(order, kFilled);
    book.Count(order, quantity, price * static_cast<double>(quantity), PositionEvent(order.broker));
    // The book is already up to date here; told only decides whether clients hear of the position
    // before or after the fill. With any other value the steps wait until TellPositions is called.
    if (told == PositionsTold::AheadOfFills) TellPositions();
    Report(order);
    if (told == PositionsTold::BehindFills) TellPositions();
  }
  // Tells the next steps of the book to the followers and returns how many it went through,
  // including those it didn't need to send. The default of -1 becomes the largest size_t and means
  // all.
  size_t TellPositions(size_t count = -1) {
    // The limit is taken before the addition, because nextTold plus the largest size_t would wrap
    // around.
    const size_t end = nextTold + std::min(count, book.Steps().size() - nextTold);
    const size_t before = nextTold;
    for (; nextTold < end; ++nextTold) {
      const RoutingPosition& position = book.Steps()[nextTold].position;
      const auto list = listedSteps.find({position.broker, position.account, position.subAccount});
      // A position list already holds the steps made before it was built. If that was at 12 steps,
      // steps 10 and 11 are passed over here and step 12 is sent.
      const bool isListed = list != listedSteps.end() && nextTold < list->second;
      if (!isListed) SendToAll(followers, PositionReport(position) + DayReport(position));
      // Done for the steps that were passed over too, so that bookTold keeps pace with nextTold.
      bookTold.Hold(position);
    }
    return nextTold - before;
  }

  void Answer(Line& from, const std::string& frame) {
    std::unique_lock lock(mutex);
    // Holds back logins while DropLine runs its callback; other frames pass. Waiting releases the
    // lock, so the rest goes on meanwhile.
    bell.wait(lock, [&] { return over || !isAway || static_cast<uint8_t>(frame[1]) != kLogin; });
    // With no pause set, the condition holds at once and nothing waits. Misbehave rings the bell,
    // so setting the pause to zero also frees the frames waiting here.
    bell.wait_for(lock, faults.readingPause, [this] { return over || faults.readingPause.count() == 0; });
    // Directs what Send writes to the line that asked. It is cleared before the lock is released,
    // so queued actions and public calls go to the newest line instead.
    asking = from;
    AnswerFrame(from, frame);
    asking.reset();
  }
  void AnswerFrame(Line& from, const std::string& frame) {
    constexpr uint8_t kAckRequest = 3, kRequest = 4;
    // Kept before it is looked at, so frames that get no answer show up in Received too.
    frames.push_back(frame);
    const auto type = static_cast<uint8_t>(frame[1]);
    if (type == kLogin) {
      newest = from;
      // The index of the latest connection, counted from zero. SendListed compares it to notice
      // that a newer line has taken over.
      lineNumber = server.LineCount() - 1;
      AnswerLogin();
    } else if (type == kAckRequest) {
      // Sent straight to the line, so neither pieceSize nor gathering applies to it.
      from.Send(RoutingFrame(3, ""));
    } else if (type == kRequest) {
      AnswerRequest(frame);
    }
  }

  void AnswerLogin() {
    std::vector<int32_t> ids;
    for (const RoutingBroker& broker : brokers) ids.push_back(broker.id);
    // Each planned result answers one login and is then used up. Such a login isn't counted, and
    // its line doesn't join the clients.
    if (!faults.loginResults.empty()) {
      const uint8_t result = faults.loginResults.front();
      faults.loginResults.erase(faults.loginResults.begin());
      return Send(RoutingLogin(result, ids, "no"));
    }
    ++logins;
    // Lists begun for an earlier line are dropped; the client has to ask again.
    lists.clear();
    listed.clear();
    clients.push_back(*newest);
    std::string all = (faults.silentClock ? "" : RoutingFrame(0, Date(Now()))) + RoutingLogin(0, ids);
    // A copy, because its accounts may be cleared while the real broker keeps them.
    for (RoutingBroker broker : brokers) {
      if (faults.silentAccounts) broker.accounts.clear();
      for (const std::string& frame : BrokerFrames(broker)) all += frame;
    }
    Send(all);
  }

  void AnswerRequest(const std::string& frame) {
    // Reads just the start that all requests share. Orders are then read again from the beginning
    // by ReadRequest, as their layout depends on the kind and the broker's version.
    Reader fields(std::string_view(frame).substr(4));
    const int32_t broker = fields.Number<uint16_t>();
    const auto messageId = fields.Number<int64_t>();
    const auto code = fields.Number<uint8_t>();
    fields.Skip(8);
    switch (code) {
      case 1:
      case 2:
      case 3:
        return AnswerOrder(ReadRequest(frame, Version(broker)));
      case 4:
        return AnswerHistory(broker, messageId, fields);
      case 6:  // a new password: taken
        return Send(BrokerMessage(broker, 8, Raw(messageId) + Byte(0) + NameText("")));
      case 7:
        return AnswerChecksum(broker, fields.ShortText());
      case 27:
        SendPositions(broker);
        // Added only after SendPositions, which may first tell the steps still waiting: the new
        // follower doesn't get those twice, as its list holds them. A line that asks again isn't
        // added again.
        if (std::ranges::count(followers, *asking) == 0) followers.push_back(*asking);
        if (!faults.oldPositions) nextTold = book.Steps().size();  // the list has them
        return;
      case 29:  // the password is right
        return Send(BrokerMessage(broker, 0, Byte(0) + Byte(1)));
      case 67:
        return AnswerTrades(broker, messageId, fields.ShortText());
      case 35:
      case 36:
      case 39:
      case 40:
      case 62:
        return Send(RequestResult(broker, messageId, 4));
      default:
        return;  // needs no answer
    }
  }

  // Notes the request, picks its plan and either answers at once or starts a pending phase. The
  // request is kept even if the plan ignores it, and is a copy so that line, step and alike can be
  // filled in.
  void AnswerOrder(OrderRequest request) {
    constexpr uint8_t kTaken = 4, kRejected = 5;
    request.line = lineNumber;
    request.step = book.Steps().size();
    // Counts the open orders that look the same, without regard to price and quantity. This
    // happens before Add, so a new order doesn't count itself.
    request.alike = static_cast<size_t>(std::ranges::count_if(orders, [&](const RoutingOrder& order) {
      return order.closed == 0 && order.side == request.side && order.validity == request.validity &&
             order.broker == request.broker && order.account == request.account &&
             order.subAccount == request.subAccount && order.ticker == request.ticker;
    }));
    requests.push_back(request);
    OrderPlan its = plan;
    // A plan made for one request comes first and is used up by it, whatever the request is;
    // otherwise the standing plan applies.
    if (!nextPlans.empty()) {
      its = std::move(nextPlans.front());
      nextPlans.pop_front();
    }
    if (its.answer == OrderPlan::Ignore) return;
    RoutingOrder* order =
        request.kind == OrderRequest::New ? nullptr : Find(request.broker, request.account, request.clOrdId);
    // There is nothing to change or cancel if the order is unknown or already closed.
    const bool isImpossible = request.kind != OrderRequest::New && (!order || order->closed);
    if (isImpossible && its.answer == OrderPlan::DropLine) return newest->Reset();
    // Only a refusal without a pending phase ends here, and a new order refused this way is never
    // added. With one, the order is taken first and refused later by Carry.
    const bool isRefused = its.answer == OrderPlan::Refuse && its.pending == std::chrono::milliseconds(0);
    if (isRefused || isImpossible) {
      return Send(RequestResult(request.broker, request.messageId, kRejected, its.text));
    }
    if (request.kind == OrderRequest::New) {
      // The pointer stays good for later actions because the orders are in a deque that only grows
      // at its end.
      order = &Add({.broker = request.broker,
                    .account = request.account,
                    .subAccount = request.subAccount,
                    .ticker = request.ticker,
                    .exchange = request.exchange,
                    .price = request.price,
                    .stopPrice = request.stopPrice,
                    .quantity = request.quantity,
                    .side = request.side,
                    .type = request.type,
                    .validity = request.validity,
                    .origin = request.origin,
                    .strategy = request.strategy,
                    .created = TimeAt(request.broker),
                    .localId = request.localId});
    }
    order->messageId = request.messageId;
    if (its.pending == std::chrono::milliseconds(0)) return Carry(*order, request, its);
    constexpr uint8_t kPending[] = {0, 10, 6, 14};  // new, cancellation, change
    Touch(*order);
    // The kind is the index, from 1 to 3; AnswerRequest passes on no other.
    order->status = order->execType = kPending[request.kind];
    Send(RequestResult(request.broker, request.messageId, kTaken));
    Report(*order);
    // Request and plan are copied into the action, as both are gone by the time it runs.
    Later(its.pending, [this, order, request, its] { Carry(*order, request, its); });
  }

  // What the exchange does with it. The order may be over by now.
  void Carry(RoutingOrder& order, const OrderRequest& request, const OrderPlan& its) {
    constexpr uint8_t kTaken = 4, kRejected = 5, kNew = 0, kPartlyFilled = 1, kCanceled = 4, kReplace = 5,
                      kRefused = 8, kRequestRejected = 203, kMarket = 1;
    const bool isNew = request.kind == OrderRequest::New;
    // The order was filled or canceled during the pending phase. A change or cancellation is
    // rejected then, while a new order has nothing more to hear.
    if (order.closed) {
      if (!isNew) Send(RequestResult(request.broker, request.messageId, kRejected, its.text));
      return;
    }
    Touch(order);
    // A change has to leave something open: with 60 filled, a new quantity of 60 is refused and 61
    // is possible. A new order can be refused only as long as nothing of it is filled.
    const bool isTooSmall = request.kind == OrderRequest::Change && request.quantity <= order.filled,
               isRefused = isTooSmall || (its.answer == OrderPlan::Refuse && (!isNew || order.filled == 0));
    // Takes back the pending status. It comes before the cases below, since Close sets a final
    // status that must not be overwritten.
    if (its.pending > std::chrono::milliseconds(0)) order.status = order.filled > 0 ? kPartlyFilled : kNew;
    order.text = isRefused ? its.text : "";
    if (isRefused) {
      // A refused change or cancellation leaves the order open as it was; only a refused new order
      // is closed.
      order.execType = kRequestRejected;
      if (isNew) Close(order, order.execType = kRefused);
    } else if (isNew) {
      order.execType = kNew;
    } else if (request.kind == OrderRequest::Cancel) {
      Close(order, order.execType = kCanceled);
    } else {
      order.execType = kReplace;
      order.price = request.price;
      order.stopPrice = request.stopPrice;
      order.quantity = request.quantity;
    }
    // By now the request has taken effect, but the client hears neither result nor report and has
    // to find out after its next login.
    if (its.answer == OrderPlan::DropLine) return (asking ? asking : newest)->Reset();
    // A new order refused here was already answered as taken in AnswerOrder, so only the report
    // tells of the refusal.
    if (!isRefused || !isNew)
      Send(RequestResult(request.broker, request.messageId, isRefused ? kRejected : kTaken));
    Report(order);
    if (!isNew || its.answer != OrderPlan::Fill) return;
    auto pause = its.pause;
    // Without planned fills the whole quantity comes at once. With a pause of 50 ms and fills of
    // 30 and 70, the 30 come after 50 ms and the 70 after 100 ms.
    for (const int64_t quantity : its.fills.empty() ? std::vector{order.quantity} : its.fills) {
      // Orders stay where they are: none is ever removed.
      Later(pause, [this, &order, quantity, market = its.marketPrice] {
        // The price is read when the fill happens, so a change made in the meantime counts.
        Fill(order, quantity, order.type == kMarket && market > 0 ? market : order.price);
      });
      pause += its.pause;
    }
  }

  void AnswerHistory(int32_t broker, int64_t messageId, Reader& fields) {
    // Each lost history counts down by one: with 2, the next two requests stay without an answer
    // and the third gets one.
    if (faults.silentHistories || (faults.lostHistories > 0 && faults.lostHistories-- > 0)) return;
    const std::string account = fields.ShortText();
    // Whole days, with the end day included: 100.4 to 102.2 becomes 100 up to but not including
    // 103. A start of zero asks for today.
    const double start = std::floor(fields.Number<double>()), end = std::floor(fields.Number<double>()) + 1;
    const bool isReplay = fields.Number<uint8_t>() != 0;
    SendHistory(broker, account, messageId, start, end, isReplay, fields.ShortText());
  }
  // The orders of the days between, or those of today.
  void SendHistory(int32_t broker, const std::string& account, int64_t messageId, double start = 0,
                   double end = 0, bool isReplay = false, const std::string& subAccount = {}) {
    for (const RoutingOrder& order : orders) {
      const double day = Days(order.updated);
      const bool isWanted = start > 0 ? day >= start && day < end : IsOfToday(order);
      // A replay gets no orders, only the closing message with its mark of 2.
      if (!IsKnown(order, broker, account) || isReplay || !isWanted) continue;
      Report(order, true);
    }
    Send(BrokerMessage(broker, 10,
                       Text(account) + Byte(isReplay ? 2 : 0) + Text(subAccount) + Raw(messageId)));
  }

  // Takes the same orders as a history of today, so a client that has received that history comes
  // to the same sum and count. Each wrong sum is off by one and used up.
  void AnswerChecksum(int32_t broker, const std::string& account) {
    if (faults.silentSums) return;
    uint32_t sum = 0;
    int32_t count = 0;
    for (const RoutingOrder& order : orders) {
      if (!IsKnown(order, broker, account) || !IsOfToday(order)) continue;
      sum += OrderSum(order, Version(broker));
      ++count;
    }
    if (faults.wrongSums > 0) {
      --faults.wrongSums;
      sum += 1;
    }
    Send(BrokerMessage(broker, 6, Text(account) + Raw(sum) + Text("") + Raw(count)));
  }

  // For each account and each sub-account: what is open, what was traded, and the end of both lists.
  struct PositionList {
    int32_t broker;
    std::string account, subAccount;
  };
  std::deque<std::string> EntriesOf(const PositionList& list) const {
    std::deque<std::string> entries;
    // With oldPositions the list shows only what was told so far, and the steps after it still
    // follow as news.
    const PositionBook& known = faults.oldPositions ? bookTold : book;
    for (const RoutingPosition& position : known.Of(list.broker, list.account, list.subAccount)) {
      // A position that was closed again has no open part, but its trades of the day are still
      // listed.
      if (position.Held() != 0) entries.push_back(PositionReport(position, true));
      entries.push_back(DayReport(position, true));
    }
    // Added even if there are no positions, so the result isn't empty; SendListed relies on that
    // when it takes the first entry.
    entries.push_back(PositionsEnd(list.broker, list.account, list.subAccount));
    return entries;
  }
  void SendPositions(int32_t id) {
    const RoutingBroker* const broker = FindBroker(id);
    if (!broker || faults.silentPositions) return;
    // Nobody could tell that they are older.
    if (!broker->numbersPositions && !faults.oldPositions) TellPositions();
    // Noted before the new lists are added. If others are still being sent, their chain of calls
    // reaches the new ones too, and a second chain would run beside it.
    const bool isIdle = lists.empty();
    for (const RoutingAccount& account : broker->accounts) {
      lists.push_back({id, account.id, ""});
      for (const std::string& subAccount : account.subAccounts) lists.push_back({id, account.id, subAccount});
    }
    if (isIdle) SendListed(lineNumber);
  }
  // One after the other; where there are pauses, while other things happen.
  void SendListed(size_t line) {
    std::string now;
    // Without a pause this goes through all lists and sends them in one write. With a pause it
    // sends one entry and queues itself for the next, until nothing is left or a newer line has
    // logged in.
    while (line == lineNumber && !lists.empty()) {
      if (listed.empty()) {
        const PositionList& next = lists.front();
        // Built only when its turn comes, so it shows the book of this moment. The number of steps
        // it covers is noted with it, for TellPositions to pass over.
        listed = EntriesOf(next);
        listedSteps[{next.broker, next.account, next.subAccount}] =
            faults.oldPositions ? nextTold : book.Steps().size();
      }
      now += listed.front();
      listed.pop_front();
      if (listed.empty()) lists.pop_front();
      if (faults.listPause == std::chrono::milliseconds(0)) continue;
      Later(faults.listPause, [this, line] { SendListed(line); });
      break;
    }
    Send(now);
  }

  void AnswerTrades(int32_t broker, int64_t messageId, const std::string& account) {
    std::string block;
    int32_t count = 0;
    for (const RoutingOrder& order : orders) {
      if (order.broker != broker || order.account != account) continue;
      for (const RoutingTrade& trade : order.trades) {
        const std::string item = Text(order.clOrdId) + Text(order.ticker) + Byte(order.exchange) +
                                 Byte(order.side) + Date(trade.time) + Raw(trade.quantity) +
                                 Raw(trade.price) + Raw(int64_t{0});
        // The limit holds for the bytes before packing, which also keeps the packed block well
        // within the 16-bit lengths of WordText and the frame.
        if (block.size() + item.size() > 4096) break;
        block += item;
        ++count;
      }
    }
    const std::string packed = Deflate(block);
    Send(RequestResult(broker, messageId, 4) +
         BrokerMessage(broker, 68,
                       Text(account) + Raw(static_cast<int32_t>(block.size())) + Raw(count) +
                           WordText(packed) + Byte(1)));
  }

  mutable std::mutex mutex;
  // Shared by the worker and by the threads waiting in Answer, so notify_all is needed: notify_one
  // could wake the wrong one.
  std::condition_variable bell;
  bool over = false, isAway = false;
  std::multimap<Clock::time_point, std::function<void()>> later;

  const std::vector<RoutingBroker> brokers;
  const std::string run = std::to_string(Now());  // in all ids: clients remember those of earlier runs
  int64_t events = 0;
  PositionBook book, bookTold;  // as it is, and as far as it was told
  PositionsTold told = PositionsTold::BehindFills;
  size_t nextTold = 0;             // step of the book
  std::deque<PositionList> lists;  // that are still to be sent
  std::deque<std::string> listed;  // what is left of the first one
  std::map<std::tuple<int32_t, std::string, std::string>, size_t> listedSteps;  // that the lists have
  OrderPlan plan;
  std::deque<OrderPlan> nextPlans;
  RoutingFaults faults;
  std::optional<Line> newest;           // the newest that has logged in
  std::optional<Line> asking;           // while its request is answered
  std::vector<Line> clients;            // all that are logged in
  std::vector<Line> followers;          // those that have asked for positions
  // Set only within FillOpenOrders, which holds the lock until it is empty again.
  std::optional<std::string> gathered;  // what leaves in one write
  // Goes on from call to call and is taken modulo the number of orders, so that fills go round.
  size_t nextToFill = 0;
  size_t lineNumber = 0, logins = 0, trades = 0;
  std::vector<std::string> frames;
  std::vector<OrderRequest> requests;
  // A deque, because adding at its end leaves the others where they are; byId and queued actions
  // point to them.
  std::deque<RoutingOrder> orders;
  std::unordered_map<std::string, std::vector<RoutingOrder*>> byId;
  // Server and worker come last: they start when the state above exists, and the server is
  // destroyed before that state.
  Server server;
  std::thread worker;
};

RoutingServer::RoutingServer(std::vector<RoutingBroker> brokers, uint16_t port, Certificate certificate)
    : m_Impl(std::make_unique<Impl>(std::move(brokers), port, certificate)) {}
RoutingServer::~RoutingServer() = default;

uint16_t RoutingServer::Port() const { return m_Impl->server.Port(); }
size_t RoutingServer::LineCount() const { return m_Impl->server.LineCount(); }
void RoutingServer::NarrowLines() { m_Impl->server.NarrowLines(); }

size_t RoutingServer::Logins() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->logins;
}
void RoutingServer::Plan(OrderPlan plan) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->plan = std::move(plan);
  // Plans for single requests are dropped too, so PlanNext has to be called after Plan.
  m_Impl->nextPlans.clear();
}
void RoutingServer::PlanNext(OrderPlan plan) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->nextPlans.push_back(std::move(plan));
}
// Replaces the whole set, so faults and counters not given anew go back to their defaults.
void RoutingServer::Misbehave(RoutingFaults faults) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->faults = std::move(faults);
  m_Impl->bell.notify_all();
}
std::vector<OrderRequest> RoutingServer::Requests() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->requests;
}
std::vector<RoutingOrder> RoutingServer::Orders() const {
  std::lock_guard lock(m_Impl->mutex);
  return {m_Impl->orders.begin(), m_Impl->orders.end()};
}
std::vector<RoutingOrder> RoutingServer::OpenOrders() const {
  std::lock_guard lock(m_Impl->mutex);
  std::vector<RoutingOrder> open;
  std::ranges::copy_if(m_Impl->orders, std::back_inserter(open),
                       [](const RoutingOrder& order) { return order.closed == 0; });
  return open;
}
std::vector<std::string> RoutingServer::Received(uint8_t type) const {
  std::lock_guard lock(m_Impl->mutex);
  std::vector<std::string> found;
  std::ranges::copy_if(m_Impl->frames, std::back_inserter(found),
                       [type](const std::string& frame) { return static_cast<uint8_t>(frame[1]) == type; });
  return found;
}
std::vector<std::string> RoutingServer::ReceivedRequests(uint8_t code) const {
  // Received takes the lock itself, so it must not be held here.
  std::vector<std::string> found = Received(4);
  // The code stands behind 4 bytes of header, 2 of broker and 8 of message id, which makes it byte
  // 14.
  std::erase_if(found, [code](const std::string& frame) { return static_cast<uint8_t>(frame[14]) != code; });
  return found;
}

// Clients aren't told; they find the order in a history or a checksum. Returns the id, which is
// made up if the order came without one.
std::string RoutingServer::Add(RoutingOrder order) {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->Add(std::move(order)).clOrdId;
}
std::string RoutingServer::Report(RoutingOrder order) {
  std::lock_guard lock(m_Impl->mutex);
  const RoutingOrder& kept = m_Impl->Add(std::move(order));
  m_Impl->Report(kept);
  return kept.clOrdId;
}
// Returns whether the id is known, so it is true for a closed order as well, although nothing is
// filled.
bool RoutingServer::FillOrder(const std::string& clOrdId, int64_t quantity, double price) {
  std::lock_guard lock(m_Impl->mutex);
  RoutingOrder* const order = m_Impl->Find(clOrdId);
  if (order) m_Impl->Fill(*order, quantity, price);
  return order != nullptr;
}
bool RoutingServer::CancelOrder(const std::string& clOrdId) {
  constexpr uint8_t kCanceled = 4;
  std::lock_guard lock(m_Impl->mutex);
  RoutingOrder* const order = m_Impl->Find(clOrdId);
  if (!order || order->closed) return false;
  // Touch sets the time that Close then takes as the closing time.
  m_Impl->Touch(*order);
  order->execType = kCanceled;
  m_Impl->Close(*order, kCanceled);
  m_Impl->Report(*order);
  return true;
}

size_t RoutingServer::FillOpenOrders(size_t count, int64_t quantity) {
  std::lock_guard lock(m_Impl->mutex);
  // From here on, reports and positions are collected rather than sent, so that they leave as one
  // write to the newest line.
  m_Impl->gathered.emplace();
  size_t filled = 0;
  // Looks at each order at most once, starting where the last call stopped: with 3 orders and
  // nextToFill at 2, it takes 2, 0 and 1. Closed ones don't count towards the number wanted.
  for (size_t left = m_Impl->orders.size(); left > 0 && filled < count; --left) {
    RoutingOrder& order = m_Impl->orders[m_Impl->nextToFill++ % m_Impl->orders.size()];
    if (order.closed) continue;
    m_Impl->Fill(order, std::min(quantity, order.quantity - order.filled), order.price);
    ++filled;
  }
  // gathered has to be empty before Send runs, or Send would add the bytes to it instead of
  // writing them.
  m_Impl->Send(*std::exchange(m_Impl->gathered, std::nullopt));
  return filled;
}

std::vector<BookStep> RoutingServer::Book() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->book.Steps();
}
size_t RoutingServer::BookSize() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->book.Steps().size();
}
void RoutingServer::Tell(PositionsTold when) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->told = when;
}
size_t RoutingServer::TellPositions(size_t count) {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->TellPositions(count);
}
void RoutingServer::SendPositions(int32_t broker) {
  std::lock_guard lock(m_Impl->mutex);
  // Does nothing while earlier lists are still on their way.
  if (m_Impl->lists.empty()) m_Impl->SendPositions(broker);
}

void RoutingServer::Send(std::string_view bytes) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->Send(bytes);
}
void RoutingServer::SendHistory() {
  std::lock_guard lock(m_Impl->mutex);
  const RoutingBroker& broker = m_Impl->brokers.front();
  // Nobody asked for this history, so it carries -1 as message id. It holds today's orders of the
  // first account of the first broker, both of which have to exist.
  m_Impl->SendHistory(broker.id, broker.accounts.front().id, -1);
}
void RoutingServer::SendClock() { Send(RoutingFrame(0, Date(Now()))); }
void RoutingServer::SendHardLogout(uint8_t result) {
  Send(RoutingFrame(23, Byte(0) + Byte(result) + WordText("")));
}
// With a callback, logins wait until it has returned, so a test can change things while the client
// is away.
void RoutingServer::DropLine(const std::function<void()>& meanwhile) {
  std::unique_lock lock(m_Impl->mutex);
  if (m_Impl->newest) m_Impl->newest->Reset();
  if (!meanwhile) return;
  m_Impl->isAway = true;
  // The callback runs without the lock, as it may call other methods of RoutingServer, which take
  // it.
  lock.unlock();
  meanwhile();
  lock.lock();
  m_Impl->isAway = false;
  m_Impl->bell.notify_all();
}
void RoutingServer::CloseLine() {
  std::lock_guard lock(m_Impl->mutex);
  if (m_Impl->newest) m_Impl->newest->Close();
}

}  // namespace kestro::standin
