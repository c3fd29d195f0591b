#include "standin/StandInMarketData.h"

#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <optional>
#include <ranges>
#include <set>
#include <stdexcept>
#include <thread>
#include <utility>

namespace kestro::standin {
namespace {

using namespace std::chrono_literals;

constexpr int64_t kDay = 86'400'000;
constexpr auto kFirstDay = std::chrono::sys_days(std::chrono::year(1899) / 12 / 30);

template <class T>
std::string Raw(T value) {
  std::string bytes(sizeof value, '\0');
  std::memcpy(bytes.data(), &value, sizeof value);
  return bytes;
}

template <class T>
T ReadRaw(std::string_view bytes, size_t at) {
  T value{};
  if (at + sizeof value <= bytes.size()) std::memcpy(&value, bytes.data() + at, sizeof value);
  return value;
}

std::string Byte(int value) { return std::string(1, static_cast<char>(value)); }
double Days(Moment time) { return static_cast<double>(time) / static_cast<double>(kDay); }
Moment FromDays(double days) { return static_cast<Moment>(days * static_cast<double>(kDay) + 0.5); }

std::string Deflate(std::string_view bytes) {
  uLongf size = compressBound(bytes.size());
  std::string packed(size, '\0');
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()),
           bytes.size());
  packed.resize(size);
  return packed;
}

bool LengthInOneByte(uint8_t id) {
  constexpr uint8_t kIds[] = {7,  20, 21, 22, 25, 26, 27, 29, 30, 35, 36,
                              37, 38, 39, 41, 42, 43, 46, 53, 55, 65, 97};
  return std::find(std::begin(kIds), std::end(kIds), id) != std::end(kIds);
}

// Trades, full or as what differs from the one before.
std::string TradePayload(const Trade& trade, const Trade* before) {
  const int64_t now[] = {DateNumber(trade.time), trade.number, trade.price,  trade.volume,
                         trade.quantity,         trade.buyer,  trade.seller, trade.type};
  if (!before) {
    std::string payload = Raw<uint32_t>(0) + Byte(1);
    for (size_t field = 0; field < 7; ++field) payload += StopBit(now[field]);
    return payload + Byte(trade.type);
  }
  const int64_t last[] = {DateNumber(before->time), before->number, before->price,  before->volume,
                          before->quantity,         before->buyer,  before->seller, before->type};
  uint32_t mask = 0;
  std::string fields;
  for (size_t field = 0; field < 8; ++field) {
    if (now[field] == last[field]) continue;
    mask |= 0x80u >> field;
    const int64_t difference = now[field] - last[field];
    fields += field < 7 ? StopBit(difference) : Byte(static_cast<int>(difference));
  }
  return Raw(mask) + Byte(0) + fields;
}

// Whole books travel from the worst entry to the best. Each one after the first says only what differs from
// the one before.
std::string OffersPayload(bool last, bool buy, const std::vector<Offer>& offers) {
  std::string payload = Byte(last) + Byte(buy);
  int64_t before[5] = {};
  for (const Offer& offer : std::views::reverse(offers)) {
    const int64_t now[] = {offer.price, offer.quantity, offer.agent, DateNumber(offer.time), offer.id};
    int mask = 0;
    std::string fields;
    for (size_t field = 0; field < 5; ++field) {
      if (&offer != &offers.back() && now[field] == before[field]) continue;
      mask |= 0x10 >> field;
      fields += StopBit(now[field] - before[field]);
      before[field] = now[field];
    }
    payload += Byte(mask) + fields;
  }
  return payload;
}

std::string LevelsPayload(bool last, bool buy, const std::vector<Level>& levels) {
  std::string payload = Byte(last) + Byte(buy);
  Level before{0, 0, 0};
  for (const Level& level : std::views::reverse(levels)) {
    payload += StopBit(level.price - before.price) + StopBit(level.quantity - before.quantity) +
               StopBit(level.offers - before.offers);
    before = level;
  }
  return payload;
}

std::string HistoryItem(const Trade& trade, int32_t decimals) {
  double unit = 1;
  for (int32_t digit = 0; digit < decimals; ++digit) unit *= 10;
  return Raw(Days(trade.time)) + Raw(trade.number) + Raw(static_cast<double>(trade.price) / unit) +
         Raw(trade.quantity) + Raw(static_cast<double>(trade.volume) / std::max(unit, 10'000.0)) +
         Raw(trade.buyer) + Raw(trade.seller) + Byte(trade.type);
}

std::string AssetText(std::string_view ticker, char exchange) { return std::string(ticker) + ':' + exchange; }

constexpr int kDaily = 2;  // level of a series

// Codes of replays
constexpr int kReplayReady = 1, kReplayGone = 2, kReplayPaused = 3, kReplayPlaying = 4;
constexpr int kStopReplay = 2;

std::atomic<Moment> s_Ahead = 0;  // of the machine's clock

// What the server remembers of an asset while a connection lasts.
struct Asset {
  std::string name;
  int64_t number = 0;
  std::optional<Trade> lastTrade = {};
};

}  // namespace

Moment Now() {
  const auto time = std::chrono::system_clock::now() + std::chrono::minutes(kTimeZone) - kFirstDay;
  return std::chrono::duration_cast<std::chrono::milliseconds>(time).count() + s_Ahead;
}
void SetClock(Moment now) { s_Ahead = now == 0 ? 0 : s_Ahead + now - Now(); }

Moment At(int year, unsigned month, unsigned day, int hour, int minute, int second, int ms) {
  const auto date = std::chrono::sys_days(std::chrono::year(year) / month / day);
  return (date - kFirstDay).count() * kDay + ((hour * 60 + minute) * 60 + second) * int64_t{1000} + ms;
}

int64_t DateNumber(Moment time) {
  const std::chrono::year_month_day date(kFirstDay + std::chrono::days(time / kDay));
  const int64_t ofDay = time % kDay;
  const int64_t day = unsigned{date.day()};
  const int64_t month = unsigned{date.month()};
  return ((day * 100 + month) * 10'000 + int{date.year()}) * 1'000'000'000 + ofDay / 3'600'000 * 10'000'000 +
         ofDay / 60'000 % 60 * 100'000 + ofDay % 60'000;
}

std::string StopBit(int64_t value) {
  std::string bytes;
  for (;;) {
    const auto group = static_cast<int>(value & 0x7F);
    value >>= 7;
    const bool rest = value != ((group & 0x40) ? -1 : 0);
    bytes += Byte(rest ? group : group | 0x80);
    if (!rest) return bytes;
  }
}

std::string WireText(std::string_view text) {
  return StopBit(static_cast<int64_t>(text.size())) + std::string(text);
}

std::string Closes(int64_t price, Moment day) {
  std::string closes;
  for (int i = 0; i < 5; ++i) closes += StopBit(price);
  for (int i = 0; i < 5; ++i) closes += StopBit(price * 100);
  return closes + StopBit(DateNumber(day));
}

std::string MarketDataFrame(uint8_t id, std::string_view payload) {
  std::string frame = Byte(2) + Byte(id);
  const size_t length = payload.size() + (LengthInOneByte(id) ? 4 : 5);
  if (length > (LengthInOneByte(id) ? 255 : 4096)) throw std::length_error("A market-data frame is too long");
  if (!LengthInOneByte(id)) frame += Byte(static_cast<int>(length >> 8));
  frame += Byte(static_cast<int>(length & 0xFF));
  return frame.append(payload) + Byte(3);
}

struct MarketDataServer::Impl {
  Impl(uint16_t port, Certificate certificate)
      : server({.certificate = certificate,
                .cut = CutMarketData,
                .opened = [this](Line& line) { Opened(line); },
                .answer = [this](Line& line, const std::string& frame) { Received(line, frame); }},
               port),
        ticking([this] { Tick(); }) {}

  ~Impl() {
    {
      std::lock_guard lock(mutex);
      over = true;
    }
    wake.notify_all();
    ticking.join();
  }

  mutable std::mutex mutex;
  std::condition_variable wake;
  bool over = false;

  std::map<std::string, Ticker> tickers;  // by "PETR4:B"
  MarketDataFaults faults;
  size_t historyItems = SIZE_MAX;
  size_t historyPacketItems = 80;
  size_t logins = 0;
  Moment clockDifference = 0;
  std::map<int32_t, std::pair<int, int32_t>> replays;  // status and speed by id

  // Of the newest connection
  std::optional<Line> current;
  std::map<std::string, Asset> assets;
  std::set<std::string> active;
  std::map<std::string, size_t> asked;
  std::deque<std::string> heldHistories;  // requests without an answer
  bool loggedIn = false;

  Server server;
  std::thread ticking;

  void Tick() {
    std::unique_lock lock(mutex);
    while (!wake.wait_for(lock, 5s, [this] { return over; })) {
      if (loggedIn) SendClock();
    }
  }

  void Opened(Line& line) {
    std::lock_guard lock(mutex);
    current = line;
    assets.clear();
    active.clear();
    asked.clear();
    heldHistories.clear();
    loggedIn = false;
  }

  void Send(std::string_view bytes) {
    if (!current || bytes.empty()) return;
    faults.pieceSize ? current->SendInPieces(bytes, faults.pieceSize) : current->Send(bytes);
  }

  void SendClock() { Send(Byte(2) + Byte(3) + Raw(Days(Now() + clockDifference)) + Byte(3)); }

  void Received(Line&, const std::string& frame) {
    std::lock_guard lock(mutex);
    const char id = frame[1];
    if (faults.silentOn.find(id) != std::string::npos) return;
    switch (id) {
      case 'B':
        return Login();
      case ':':
        return Send("\x02\x41\x04\x03");
      case 'M':
        return Serie(frame);
      case 'O':
      case 'P':
        return TinyBook(frame, id == 'O');
      case '0':
      case '1':
        return Offers(frame, id == '0');
      case '4':
      case '5':
        return Levels(frame, id == '4');
      case 'T':
        return Information(frame);
      case 'L':
        return faults.holdsHistories ? heldHistories.push_back(frame) : History(frame);
      case 'E':
        return Replay(frame);
      case 'F':
        return ReplayCommand(frame);
      case 'G':
        return ReplayStatus(frame[4], ReadRaw<int32_t>(frame, 5));
      default:
        return;
    }
  }

  void Login() {
    uint8_t result = 0;
    if (!faults.loginResults.empty()) {
      result = faults.loginResults.front();
      faults.loginResults.erase(faults.loginResults.begin());
    }
    Send(Byte(2) + Byte(6) + Byte(result) + Byte(3));
    if (result != 0) return;
    loggedIn = true;
    ++logins;
    Send(MarketDataFrame(91, Raw(kTimeZone)));
    SendClock();
  }

  Ticker Find(const std::string& asset, const std::string& subscription = {}) const {
    const auto found = tickers.find(asset);
    Ticker ticker = found != tickers.end()
                        ? found->second
                        : Ticker{.name = asset.substr(0, asset.size() - 2), .exchange = asset.back()};
    if (faults.noRoomFor.count(subscription)) ticker.result = 4;
    return ticker;
  }

  // The client learns an asset's number before anything else about it.
  int64_t Introduce(const Ticker& ticker) {
    const std::string text = AssetText(ticker.name, ticker.exchange);
    const auto [entry, isNew] = assets.try_emplace(text);
    if (isNew) {
      entry->second.name = text;
      entry->second.number = static_cast<int64_t>(assets.size()) + 6;
      Send(MarketDataFrame(40, StopBit(entry->second.number) + WireText(ticker.name) + Byte(ticker.exchange) +
                                   StopBit(ticker.multiplier) + StopBit(ticker.decimals)));
    }
    return entry->second.number;
  }

  // Says whether the subscription holds.
  bool Note(const std::string& subscription, bool subscribe, const Ticker& ticker) {
    if (!subscribe) {
      active.erase(subscription);
      return false;
    }
    ++asked[subscription];
    if (ticker.result != 0) return false;
    active.insert(subscription);
    return true;
  }

  void Respond(int64_t request, uint8_t result) {
    Send(MarketDataFrame(107, Byte(0) + StopBit(request) + Byte(result) + Raw<uint16_t>(0)));
  }

  void Serie(const std::string& frame) {
    const size_t n = ReadRaw<uint16_t>(frame, 6);
    const std::string asset = AssetText(std::string_view(frame).substr(8, n), frame[5]);
    const int level = ReadRaw<uint8_t>(frame, 8 + n);
    const auto number = [&](size_t at) { return std::to_string(ReadRaw<int32_t>(frame, at + n)); };
    const std::string text =
        level == 0 ? "trades " + asset
                   : "series " + asset + ' ' + std::to_string(level) + ' ' + number(9) + ' ' + number(13);
    const Ticker ticker = Find(asset, text);
    const bool subscribe = frame[4] == 1;
    const int64_t id = Note(text, subscribe, ticker) ? Introduce(ticker) : 0;
    if (subscribe) Respond(ReadRaw<int64_t>(frame, 18 + n), ticker.result);
    if (id != 0 && level == kDaily && ticker.lastClose != 0)
      Send(MarketDataFrame(55, StopBit(id) + Closes(ticker.lastClose, Now())));
  }

  void TinyBook(const std::string& frame, bool subscribe) {
    const size_t n = ReadRaw<uint16_t>(frame, 5);
    const std::string asset = AssetText(std::string_view(frame).substr(7, n), frame[4]);
    const Ticker ticker = Find(asset, "tiny " + asset);
    const bool holds = Note("tiny " + asset, subscribe, ticker);
    const int64_t number = holds ? Introduce(ticker) : 0;
    if (subscribe) Respond(ReadRaw<int64_t>(frame, 7 + n), ticker.result);
    if (!holds) return;
    if (!ticker.buyLevels.empty()) SendTinyBook(number, true, ticker.buyLevels.front());
    if (!ticker.sellLevels.empty()) SendTinyBook(number, false, ticker.sellLevels.front());
  }

  void SendTinyBook(int64_t number, bool buy, const Level& best) {
    Send(MarketDataFrame(
        46, StopBit(number) + Byte(buy) + StopBit(best.price) + StopBit(best.quantity) + Byte(1)));
  }

  // Books name their asset alike.
  Ticker BookTicker(const std::string& frame) const {
    return Find(AssetText(std::string_view(frame).substr(5, static_cast<uint8_t>(frame[4])), frame[3]));
  }

  void Offers(const std::string& frame, bool subscribe) {
    const Ticker ticker = BookTicker(frame);
    if (!Note("offers " + AssetText(ticker.name, ticker.exchange), subscribe, ticker)) return;
    const std::string number = StopBit(Introduce(ticker));
    Send(MarketDataFrame(15, number + OffersPayload(false, false, ticker.sellOffers)) +
         MarketDataFrame(15, number + OffersPayload(true, true, ticker.buyOffers)));
  }

  void Levels(const std::string& frame, bool subscribe) {
    const Ticker ticker = BookTicker(frame);
    if (!Note("prices " + AssetText(ticker.name, ticker.exchange), subscribe, ticker)) return;
    const std::string number = StopBit(Introduce(ticker));
    Send(MarketDataFrame(44, number + LevelsPayload(false, false, ticker.sellLevels)));
    if (!std::exchange(faults.halfPriceBook, false))
      Send(MarketDataFrame(44, number + LevelsPayload(true, true, ticker.buyLevels)));
  }

  void Information(const std::string& frame) {
    const auto n = static_cast<uint8_t>(frame[12]);
    const Ticker ticker = Find(AssetText(std::string_view(frame).substr(13, n), frame[11]));
    if (ticker.information.empty()) return;
    std::string payload = StopBit(ReadRaw<int64_t>(frame, 3)) + Byte(1) +
                          Raw(static_cast<uint16_t>(ticker.name.size())) + ticker.name +
                          Byte(ticker.exchange) + Raw(static_cast<uint16_t>(ticker.information.size()));
    for (const auto& [tag, value] : ticker.information) {
      payload += Raw(tag) + Raw(static_cast<uint16_t>(value.size())) + value;
    }
    Send(MarketDataFrame(90, payload));
  }

  void History(const std::string& frame) {
    if (faults.historyAnswers != SIZE_MAX && faults.historyAnswers-- == 0) return;
    const size_t n = ReadRaw<uint16_t>(frame, 5);
    const std::string_view name = std::string_view(frame).substr(7, n);
    const Ticker ticker = Find(AssetText(name, frame[4]));
    const auto identity = [&](size_t at) {
      return std::pair(FromDays(ReadRaw<double>(frame, at + n)), ReadRaw<uint32_t>(frame, at + 8 + n));
    };
    const auto begin = identity(16);
    auto end = identity(28);
    if (end.first < 2 * kDay) end.first = INT64_MAX;  // open
    const auto wanted = static_cast<size_t>(std::max<int64_t>(ReadRaw<int64_t>(frame, 40 + n), 0));

    std::vector<Trade> items;
    if (frame[7 + n] == 0) {
      std::copy_if(ticker.history.begin(), ticker.history.end(), std::back_inserter(items),
                   [&](const Trade& trade) {
                     const std::pair at(trade.time, trade.number);
                     return begin <= at && at <= end;
                   });
    }
    const size_t limit = std::min(historyItems, wanted ? wanted : SIZE_MAX);
    if (items.size() > limit) items.erase(items.begin(), items.end() - static_cast<ptrdiff_t>(limit));

    const Trade last = ticker.history.empty() ? Trade{.time = 0, .number = 0} : ticker.history.back();
    const std::string header = Raw(static_cast<int32_t>(items.size())) + frame.substr(7 + n, 9) + Byte(0) +
                               frame[4] + Byte(static_cast<int>(n)) + std::string(name) +
                               Raw(Days(last.time)) + Raw(last.number);
    size_t sent = 0;
    do {
      if (faults.historyPackets == 0) {
        faults.historyPackets = SIZE_MAX;
        return current->Close();
      }
      if (faults.historyPackets != SIZE_MAX) --faults.historyPackets;
      std::string block = header;
      const size_t stop = std::min(items.size(), sent + historyPacketItems);
      for (; sent < stop; ++sent) block += HistoryItem(items[sent], ticker.decimals);
      Send(MarketDataFrame(81, Byte(sent == items.size()) + Deflate(block)));
    } while (sent < items.size());
  }

  // A replayed asset gets a name of its own, which begins with that of the asset.
  void Replay(const std::string& frame) {
    const size_t n = ReadRaw<uint16_t>(frame, 5);
    const std::string name = frame.substr(7, n);
    const bool granted = Find(AssetText(name, frame[4])).result == 0;
    const int32_t id = granted ? static_cast<int32_t>(replays.size()) + 1 : 0;
    Send(MarketDataFrame(70, Byte(frame[4]) + WireText(granted ? name + '+' + std::to_string(id) : name) +
                                 StopBit(id) + Byte(granted) + WireText(granted ? "" : "no")));
    if (!granted) return;
    replays[id] = {kReplayReady, 1};
    ReplayStatus(frame[4], id);
  }

  void ReplayStatus(char exchange, int32_t id) {
    const auto found = replays.find(id);
    const auto [status, speed] = found == replays.end() ? std::pair(kReplayGone, 0) : found->second;
    Send(MarketDataFrame(
        72, Byte(exchange) + StopBit(id) + Byte(status) + StopBit(100) + StopBit(speed) + Raw(Days(Now()))));
  }

  void ReplayCommand(const std::string& frame) {
    const auto id = ReadRaw<int32_t>(frame, 5);
    const auto speed = ReadRaw<int32_t>(frame, 10);
    const int action = frame[9];
    const auto found = replays.find(id);
    const bool done = found != replays.end();
    Send(MarketDataFrame(71, Byte(frame[4]) + StopBit(id) + Byte(done) + WireText(done ? "" : "no") +
                                 Byte(action) + StopBit(speed) + StopBit(DateNumber(Now()))));
    if (!done) return;
    if (action == kStopReplay) replays.erase(found);
    if (action == 0 || action == 1) found->second = {action == 0 ? kReplayPlaying : kReplayPaused, speed};
  }

  Asset* Known(const std::string& ticker) {
    const auto found = assets.find(ticker);
    return found == assets.end() ? nullptr : &found->second;
  }
};

MarketDataServer::MarketDataServer(uint16_t port, Certificate certificate)
    : m_Impl(std::make_unique<Impl>(port, certificate)) {}
MarketDataServer::~MarketDataServer() = default;

uint16_t MarketDataServer::Port() const { return m_Impl->server.Port(); }
size_t MarketDataServer::LineCount() const { return m_Impl->server.LineCount(); }

size_t MarketDataServer::Logins() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->logins;
}

void MarketDataServer::Answer(Ticker ticker) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->tickers[AssetText(ticker.name, ticker.exchange)] = std::move(ticker);
}

void MarketDataServer::Misbehave(MarketDataFaults faults) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->faults = std::move(faults);
}

void MarketDataServer::LimitHistory(size_t items, size_t itemsInPacket) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->historyItems = items;
  m_Impl->historyPacketItems = itemsInPacket;
}

size_t MarketDataServer::HeldHistories() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->heldHistories.size();
}

void MarketDataServer::ReleaseHistories(size_t count) {
  std::lock_guard lock(m_Impl->mutex);
  for (; count > 0 && !m_Impl->heldHistories.empty(); --count) {
    m_Impl->History(m_Impl->heldHistories.front());
    m_Impl->heldHistories.pop_front();
  }
}

std::vector<std::string> MarketDataServer::Subscriptions() const {
  std::lock_guard lock(m_Impl->mutex);
  return {m_Impl->active.begin(), m_Impl->active.end()};
}

bool MarketDataServer::Subscribed(const std::string& subscription) const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->active.count(subscription) != 0;
}

size_t MarketDataServer::TimesAsked(const std::string& subscription) const {
  std::lock_guard lock(m_Impl->mutex);
  const auto found = m_Impl->asked.find(subscription);
  return found == m_Impl->asked.end() ? 0 : found->second;
}

std::vector<std::string> MarketDataServer::Received(char id) const {
  std::lock_guard lock(m_Impl->mutex);
  if (!m_Impl->current) return {};
  std::vector<std::string> frames = m_Impl->current->Frames();
  std::erase_if(frames, [id](const std::string& frame) { return frame[1] != id; });
  return frames;
}

std::string MarketDataServer::Encode(const std::string& ticker, const std::vector<Trade>& trades) {
  std::lock_guard lock(m_Impl->mutex);
  Asset* asset = m_Impl->Known(ticker);
  if (!asset) return {};
  std::string bytes;
  for (const Trade& trade : trades) {
    const Trade* before = asset->lastTrade ? &*asset->lastTrade : nullptr;
    bytes += MarketDataFrame(108, StopBit(asset->number) + TradePayload(trade, before));
    asset->lastTrade = trade;
  }
  return bytes;
}

bool MarketDataServer::PushTrades(const std::string& ticker, const std::vector<Trade>& trades) {
  const std::string bytes = Encode(ticker, trades);
  Send(bytes);
  return !bytes.empty();
}

bool MarketDataServer::PushDaily(const std::string& ticker, const Daily& daily) {
  std::string payload = Raw<uint32_t>(0) + Byte(2) + StopBit(1) + StopBit(1) + Byte(1) + Byte(1);
  payload += StopBit(DateNumber(daily.time));
  for (const int64_t value : {daily.open, daily.high, daily.low, daily.close, daily.volume, daily.quantity,
                              int64_t{daily.trades}, daily.openContracts, daily.adjustment}) {
    payload += StopBit(value);
  }
  for (const int64_t value : daily.aggressors) payload += StopBit(value);
  payload += Byte(1) + StopBit(0) + Byte(0) + StopBit(0);  // trade type, last quantity, update, mark price
  return Push(ticker, 82, payload);
}

bool MarketDataServer::PushTinyBook(const std::string& ticker, bool buy, const Level& best) {
  return Push(ticker, 46, Byte(buy) + StopBit(best.price) + StopBit(best.quantity) + Byte(1));
}

bool MarketDataServer::Push(const std::string& ticker, uint8_t id, std::string_view payload) {
  std::lock_guard lock(m_Impl->mutex);
  const Asset* asset = m_Impl->Known(ticker);
  if (!asset) return false;
  m_Impl->Send(MarketDataFrame(id, StopBit(asset->number) + std::string(payload)));
  return true;
}

void MarketDataServer::Send(std::string_view bytes) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->Send(bytes);
}

void MarketDataServer::SendHardLogout(uint8_t result, std::string_view text) {
  Send(MarketDataFrame(110,
                       Byte(0) + Byte(result) + Raw(static_cast<uint16_t>(text.size())) + std::string(text)));
}

void MarketDataServer::SendClock() {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->SendClock();
}

void MarketDataServer::ShiftClock(Moment difference) {
  std::lock_guard lock(m_Impl->mutex);
  m_Impl->clockDifference = difference;
  m_Impl->SendClock();
}

void MarketDataServer::DropLine() {
  std::lock_guard lock(m_Impl->mutex);
  if (m_Impl->current) m_Impl->current->Reset();
}

}  // namespace kestro::standin
