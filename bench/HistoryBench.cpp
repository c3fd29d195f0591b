/*
 * Builds compressed packets of trades in advance and measures how THistoryRequests takes them in.
 * TLine plays the connection, which is ready for requests at any time and has a clock that stands
 * still. The batches come newest first while the trades inside a batch run oldest first, so the
 * answers have to be put in order. Besides the throughput, the benchmark reports the slowest
 * single packet.
 */
#include <benchmark/benchmark.h>

#include <algorithm>

#include "calc/IDataManager.h"
#include "core/CompressionU.h"
#include "core/FileUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "marketdata/HistoryRequestsU.h"

namespace kestro {
namespace {

constexpr TDateTime kDay = 45'362;
constexpr uint32_t kBatch = 100'000, kPacket = 500;

const TDataSerieIdentifier kTrades = TDataSerieIdentifier::CreateTrade({"PETR4", 'B', 0});

struct TLine final : IRequestLine {
  bool CanSendRequest() const override { return true; }
  void SendRequest(const std::string&) override { ++nSent; }
  TDateTime ServerDateTime() const override { return kDay; }
  void LogRequest(std::string_view) const override {}
  void LogRequestTime(std::string_view, int64_t) const override {}
  int nSent = 0;
};

// The packets of one batch, oldest trades first.
std::vector<std::string> Batch(uint32_t first) {
  std::vector<std::string> packets;
  // The inner loop moves the number on, by 500 for each packet, which makes 200 packets. The batch
  // size has to stay a multiple of the packet size.
  for (uint32_t number = first; number < first + kBatch;) {
    TBinaryWriter writer;
    writer.Write(int32_t{kBatch});
    // The length is given because the bytes contain zeros, at which a plain C string would end.
    writer.WriteBytes({"\0\1\0\0\0\1\0\0\0\0B\5PETR4", 17});
    writer.Write(kDay);
    writer.Write(uint32_t{0});
    for (const uint32_t end = number + kPacket; number < end; ++number) {
      IntraSignal trade;
      // One trade for each millisecond of the day: number 1 is at 00:00:00.001, and 20 batches
      // reach 2,000 seconds.
      trade.dtDate = kDay + number / 86'400'000.0;
      trade.nTradeNumber = number;
      trade.dPrice = 38 + number % 7 / 100.0;
      writer.WriteBytes({reinterpret_cast<const char*>(&trade), sizeof trade});
    }
    packets.push_back(Deflate(writer.Bytes(), 6));
  }
  return packets;
}

// A history in batches, from the packets to the last trade in order. Live trades of the connection wait for
// the packet that takes longest.
void HistoryDownload(benchmark::State& state) {
  const auto batches = static_cast<uint32_t>(state.range(0));
  std::vector<std::vector<std::string>> answers;
  // With 20 batches the first answer starts at trade 1,900,001 and the last one at trade 1. The
  // decrement inside the condition lets the unsigned counter stop at zero.
  for (uint32_t batch = batches; batch-- > 0;) answers.push_back(Batch(1 + batch * kBatch));
  int64_t trades = 0, longest = 0;
  for (auto _ : state) {
    TLine line;
    THistoryRequests histories(line);
    DataSerieRequest request{
        .DataSerieID = kTrades, .qidBegin = {kDay + 1 / 86'400'000.0, 1}, .qidEnd = {kDay + 1, 0}};
    request.lstBatches.emplace();
    histories.RequestDataSerie(std::move(request));
    for (const auto& answer : answers) {
      for (const std::string& packet : answer) {
        const int64_t start = HighResNowNs();
        histories.ProcessResult(packet, &packet == &answer.back());
        // A maximum in nanoseconds over all iterations, not an average.
        longest = std::max(longest, HighResNowNs() - start);
      }
    }
    histories.StopTimer();
    trades += batches * int64_t{kBatch};
  }
  state.SetItemsProcessed(trades);
  state.counters["longest_ms"] = static_cast<double>(longest) / 1e6;
}
BENCHMARK(HistoryDownload)->Arg(1)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kestro
