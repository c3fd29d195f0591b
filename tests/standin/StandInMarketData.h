#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "standin/StandInServer.h"

namespace kestro::standin {

// Milliseconds since 30 December 1899 on the servers' clock, three hours behind UTC.
using Moment = int64_t;
inline constexpr int32_t kTimeZone = -180;  // minutes: the servers' day may be another than the machine's
Moment Now();
// From now on the clock shows this moment, and goes on. Clients hear of it with the next sign of the clock.
// 0: the machine's time again.
void SetClock(Moment now);
Moment At(int year, unsigned month, unsigned day, int hour = 0, int minute = 0, int second = 0, int ms = 0);

// Prices and volumes are whole numbers, as they travel: 38.50 with two decimals is 3850, and the volume of a
// trade has four decimals at least.
struct Trade {
  Moment time = Now();
  uint32_t number = 1;
  int64_t price = 0;
  int64_t quantity = 100;
  int64_t volume = 0;
  int32_t buyer = 8;
  int32_t seller = 3;
  uint8_t type = 1;
};

struct Offer {
  int64_t price = 0;
  int64_t quantity = 100;
  int32_t agent = 8;
  Moment time = Now();
  int64_t id = 1;
};

struct Level {
  int64_t price = 0;
  int64_t quantity = 100;
  int64_t offers = 1;
};

struct Daily {
  Moment time = Now();
  int64_t open = 0, high = 0, low = 0, close = 0, volume = 0, quantity = 0;
  uint32_t trades = 0;
  int64_t openContracts = 0, adjustment = 0;
  std::array<int64_t, 6> aggressors =
      {};  // volumes, quantities and numbers of trades, each of buyers and sellers
};

// How a ticker is answered. One that the server was not told about gets these defaults.
struct Ticker {
  std::string name = "PETR4";
  char exchange = 'B';
  int32_t multiplier = 1;  // of quantities
  int32_t decimals = 2;
  int64_t lastClose = 0;  // before today: told to who subscribes the daily series; 0 is not told
  uint8_t result = 0;     // of a subscription: 1 unknown asset, 2 already subscribed, 3 exchange, 4 limit
  // Best first. The best levels are the tiny book, too.
  std::vector<Offer> buyOffers = {}, sellOffers = {};
  std::vector<Level> buyLevels = {}, sellLevels = {};
  std::vector<Trade> history = {};  // oldest first
  // The fields of its ticker information, coded. Without any the request stays unanswered.
  std::map<uint16_t, std::string> information = {{1, std::string(1, '\0')}, {9, "\x81"}, {11, "\x02"}};
};

struct MarketDataFaults {
  std::string silentOn = {};               // client messages (by id) that get no answer
  size_t pieceSize = 0;                    // of everything sent; 0: whole
  std::set<std::string> noRoomFor = {};    // subscriptions that are refused for their number
  std::vector<uint8_t> loginResults = {};  // of the next logins, before those that succeed
  size_t historyPackets = SIZE_MAX;        // after that many the line drops, once
  size_t historyAnswers = SIZE_MAX;        // after that many a request for a history gets none, once
  bool halfPriceBook = false;              // the next one ends after its first part, once
  bool holdsHistories = false;             // their requests wait for ReleaseHistories()
};

// How values travel.
std::string StopBit(int64_t value);
std::string WireText(std::string_view text);
int64_t DateNumber(Moment time);  // DDMMYYYYhhmmssmmm
// The closes before a day, as message 55 has them: all of them this price.
std::string Closes(int64_t price, Moment day);
// The length stands in one byte or in two, by id.
std::string MarketDataFrame(uint8_t id, std::string_view payload);

// A market-data server, which also grants replays, for one client at a time: what is said below of
// subscriptions, numbers and pushed values concerns its newest connection. Everything may be called from any
// thread.
class MarketDataServer final {
 public:
  explicit MarketDataServer(uint16_t port = 0, Certificate certificate = Certificate::None);
  ~MarketDataServer();

  uint16_t Port() const;
  size_t LineCount() const;  // connections so far
  size_t Logins() const;     // that succeeded, over all connections

  void Answer(Ticker ticker);  // from now on
  void Misbehave(MarketDataFaults faults);
  // Of a history answer: at most this many items, this many in a packet.
  void LimitHistory(size_t items, size_t itemsInPacket);
  size_t HeldHistories() const;
  void ReleaseHistories(size_t count = SIZE_MAX);  // the oldest first

  // What the client has subscribed, sorted: "trades PETR4:B", "series PETR4:B 2 1 1" (level, offset, factor),
  // "tiny PETR4:B", "offers PETR4:B", "prices PETR4:B".
  std::vector<std::string> Subscriptions() const;
  bool Subscribed(const std::string& subscription) const;
  size_t TimesAsked(const std::string& subscription) const;  // on this connection
  std::vector<std::string> Received(char id) const;          // frames of this connection

  // The pushes say false, and send nothing, while the client knows no number for the ticker.
  // The first trade of an asset and connection goes out in full, the others as differences.
  bool PushTrades(const std::string& ticker, const std::vector<Trade>& trades);
  bool PushDaily(const std::string& ticker, const Daily& daily);
  bool PushTinyBook(const std::string& ticker, bool buy, const Level& best);
  // Any other message about an asset: the payload follows its number.
  bool Push(const std::string& ticker, uint8_t id, std::string_view payload);
  // The frames of PushTrades, for who wants to send them later.
  std::string Encode(const std::string& ticker, const std::vector<Trade>& trades);

  void Send(std::string_view bytes);  // as they stand
  void SendHardLogout(uint8_t result, std::string_view text);
  void SendClock();
  void ShiftClock(Moment difference);  // from now on it is that far from the machine's
  void DropLine();

 private:
  struct Impl;
  std::unique_ptr<Impl> m_Impl;
};

}  // namespace kestro::standin
