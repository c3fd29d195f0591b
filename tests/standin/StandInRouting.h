#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "standin/PositionBook.h"
#include "standin/StandInMarketData.h"

namespace kestro::standin {

struct RoutingAccount {
  std::string id = "ACC1", holder = "TESTER";
  int positions = 0;  // 100 each of TICK0, TICK1, ... from earlier days
  std::vector<std::string> subAccounts = {};
};

// A broker that the user has, with all that a client is told of it after the login.
struct RoutingBroker {
  int32_t id = 1000;
  std::string name = "SIM", fullName = "Stand-in broker";
  int32_t agent = 999;
  uint8_t access = 2;
  bool hasOCO = false;  // runs special-order strategies
  bool editsStops = true;
  uint8_t version = 3;  // of its service: below 3 prices travel as whole ten-thousandths
  bool tellsState = true;
  bool numbersEvents = false;    // of orders
  bool numbersPositions = true;  // says which event is the last one that a position contains
  bool usesUTC = false;          // its orders are dated in universal time
  std::vector<uint8_t> validities = {0, 1}, orderTypes = {1, 2, 4};  // of orders at exchanges of the group B
  std::vector<RoutingAccount> accounts = {{}};
};

struct RoutingTrade {
  double price = 0;
  int64_t quantity = 0;
  Moment time = Now();
  std::string id = {};
};

// An order as the server keeps and reports it. Codes as they travel: status 0 new, 1 partly filled, 2 filled,
// 4 cancelled, 8 rejected; side 1 buy, 2 sell; type 1 market, 2 limit, 4 stop limit.
struct RoutingOrder {
  int32_t broker = 1000;
  std::string account = "ACC1", subAccount = {}, ticker = "ABCD3";
  char exchange = 'B';
  std::string clOrdId = {}, orderId = {};  // made by the server when empty
  double price = 0, stopPrice = -1;
  int64_t quantity = 100, filled = 0;
  double average = 0;
  uint8_t status = 0, side = 1, type = 2, validity = 0, execType = 0, origin = 0;
  uint16_t strategy = 0;
  Moment created = Now(), updated = Now(), closed = 0;
  int64_t localId = -1, messageId = -1;
  int32_t wallet = 0;  // 0: none
  int64_t event = -1;  // the last one; -1: not told
  std::string text = {};
  std::vector<RoutingTrade> trades = {};
};

// What a client asked about an order, field by field.
struct OrderRequest {
  enum Kind : uint8_t { New = 1, Cancel = 2, Change = 3 } kind = New;
  int32_t broker = 0;
  int64_t messageId = 0;
  std::string account, password, ticker, clOrdId, subAccount, operatorId;
  char exchange = 0;
  double price = 0, stopPrice = 0;
  int64_t quantity = 0, maxFloor = 0;
  uint8_t validity = 0, type = 0, side = 0, origin = 0;
  double validityDate = 0;
  uint16_t strategy = 0;
  int64_t localId = 0;
  size_t line = 0;   // the connection that it came on, from 0
  size_t step = 0;   // of the book that it found
  size_t alike = 0;  // orders that were open then: of the same side, asset and validity
};

// What becomes of a request about an order.
struct OrderPlan {
  enum Answer {
    Fill,      // accepted, and filled a little later
    Accept,    // and stays open
    Refuse,    // with the text
    Ignore,    // no answer at all
    DropLine,  // accepted, but the line is lost before the client hears of it
  } answer = Fill;
  std::string text = "no";
  std::vector<int64_t> fills = {};  // quantities, one fill each; empty: all at once
  double marketPrice = 0;           // at which market orders are filled; 0: at the one that they came with
  // For which the exchange thinks about it, while the order is pending. 0: the server decides at once.
  std::chrono::milliseconds pending{0};
  // Reports that come together reach a host as one.
  std::chrono::milliseconds pause = std::chrono::milliseconds(120);
};

// When a client is told of the position that a fill has changed.
enum class PositionsTold { BehindFills, AheadOfFills, WhenAsked };

struct RoutingFaults {
  size_t pieceSize = 0;                    // of everything sent; 0: whole
  std::vector<uint8_t> loginResults = {};  // of the next logins, before those that succeed
  bool silentClock = false;                // tells its time only by SendClock()
  bool silentAccounts = false;             // a login brings brokers without their accounts
  bool silentHistories = false, silentPositions = false, silentSums = false;
  bool oldPositions = false;   // lists lack the steps that wait to be told
  int lostHistories = 0;       // of the next requests for one: they get no answer
  bool cutHistories = false;   // the orders in them end too early
  int wrongSums = 0;           // of the next answers to checksums: clients ask for all orders again
  std::string forgotten = {};  // an order that no list names and no checksum counts
  std::chrono::milliseconds listPause{0};  // between two positions of a list, for whatever happens meanwhile
  std::chrono::milliseconds readingPause{0};  // before each request
};

// A routing server with TLS. It keeps the orders over all connections, and tells every client of them.
// Everything may be called from any thread; what is sent goes to the newest connection.
class RoutingServer final {
 public:
  explicit RoutingServer(std::vector<RoutingBroker> brokers = {{}}, uint16_t port = 0,
                         Certificate certificate = Certificate::Good);
  ~RoutingServer();

  uint16_t Port() const;
  size_t LineCount() const;  // connections so far
  size_t Logins() const;     // that succeeded
  void NarrowLines();        // the next ones hold little that was not read yet

  void Plan(OrderPlan plan);      // for all requests from now on
  void PlanNext(OrderPlan plan);  // for the next one; several wait in a row
  void Misbehave(RoutingFaults faults);

  std::vector<OrderRequest> Requests() const;  // in the order in which they came
  std::vector<RoutingOrder> Orders() const;
  std::vector<RoutingOrder> OpenOrders() const;
  std::vector<std::string> Received(uint8_t type) const;          // frames, over all connections
  std::vector<std::string> ReceivedRequests(uint8_t code) const;  // frames of type 4 with this code

  // What the market does. The answer is the order's id; the others say false when there is no such order.
  std::string Add(RoutingOrder order);  // without a word to the client
  std::string Report(RoutingOrder order);
  bool FillOrder(const std::string& clOrdId, int64_t quantity, double price);
  bool CancelOrder(const std::string& clOrdId);
  // Fills so much of each of so many open orders, all in one write; another call goes on with the next ones.
  // Answers of how many.
  size_t FillOpenOrders(size_t count, int64_t quantity);

  // What the accounts hold, with all steps since the start. A step has happened when the first word of it is
  // sent.
  std::vector<BookStep> Book() const;
  size_t BookSize() const;
  void Tell(PositionsTold when);            // from now on
  size_t TellPositions(size_t count = -1);  // the oldest that wait for it. Answers how many there were
  void SendPositions(int32_t broker);       // all of all accounts, unless such a list is on its way already

  void Send(std::string_view bytes);  // as they stand
  void SendHistory();                 // of today, for the first account, without being asked
  void SendClock();
  void SendHardLogout(uint8_t result);
  // Nobody logs in again before that is done.
  void DropLine(const std::function<void()>& meanwhile = {});
  void CloseLine();  // behind all that was sent

  struct Impl;

 private:
  std::unique_ptr<Impl> m_Impl;
};

// Frames of the routing link, for who wants to send them otherwise.
std::string RoutingFrame(uint8_t type, std::string_view payload);
std::string BrokerMessage(int32_t broker, uint8_t subType, std::string_view payload);
std::string Cut(std::string_view brokerMessage);  // with its first fields only
std::string RoutingLogin(uint8_t result, const std::vector<int32_t>& brokers, std::string_view text = {});
std::string ServiceState(int32_t broker, uint8_t state, uint8_t version, uint8_t service = 0);
std::string RequestResult(int32_t broker, int64_t messageId, uint8_t result, std::string_view text = {});
std::string OrderReport(const RoutingOrder& order, uint8_t version = 3, bool isHistory = false);
std::string TradeList(const RoutingOrder& order);
std::vector<std::string> BrokerFrames(const RoutingBroker& broker);  // all that follows a login

}  // namespace kestro::standin
