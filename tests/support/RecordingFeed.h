#pragma once

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <utility>
#include <vector>

#include "support/IdleDataFeed.h"

namespace kestro::test {

// Stands in for the clients of the Info and routing servers and keeps what is handed to them.
class TRecordingFeed : public TIdleDataFeed {
 public:
  struct TLetter {
    std::string strTo;  // "Info", "Krell"
    platform::Message Message;
  };

  virtual ~TRecordingFeed() = default;

  std::vector<TLetter> Take() { return std::exchange(m_Letters, {}); }
  TConnectionState m_InfoState = TConnectionState::csConnectedLogged;
  std::vector<std::string> m_MarketRequests;  // "RequestInfoTicker PETR4", in their order

  void TellInfo(platform::Message request) override { m_Letters.push_back({"Info", std::move(request)}); }
  bool TellKrell(platform::Message request) override {
    m_Letters.push_back({"Krell", std::move(request)});
    return true;
  }
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall) override {
    const std::string_view ticker = request.AssetID.strTicker;
    m_MarketRequests.push_back(std::string(request.strName) + " " + std::string(ticker));
  }
  bool HasKrellClient() const override { return true; }
  TConnectionState GetInfoState() const override { return m_InfoState; }

 protected:
  std::vector<TLetter> m_Letters;
};

// One request, made with some arguments, and the one message that it sends.
struct TOperation {
  const char* strTo;
  uint32_t nMessage;
  bool (*HasRecord)(platform::Message&);
  void (*Call)(IDataFeedManager&);
  const char* strCall;
};

template <class Record>
bool Holds(platform::Message& message) {
  if constexpr (std::is_void_v<Record>) {
    return !message.payload;
  } else {
    return message.Take<Record>() != nullptr;
  }
}

#define SENDS(to, number, Record, call)                                                  \
  kestro::test::TOperation {                                                             \
    to, number, kestro::test::Holds<Record>, [](IDataFeedManager& feed) { call; }, #call \
  }

// Each sends its message with its record to the right client.
inline void ExpectEachIsSent(TRecordingFeed& feed, std::span<const TOperation> operations) {
  for (const TOperation& operation : operations) {
    SCOPED_TRACE(operation.strCall);
    operation.Call(feed);
    std::vector<TRecordingFeed::TLetter> letters = feed.Take();
    ASSERT_EQ(letters.size(), 1u);
    EXPECT_EQ(letters[0].strTo, operation.strTo);
    EXPECT_EQ(letters[0].Message.id, operation.nMessage);
    EXPECT_TRUE(operation.HasRecord(letters[0].Message));
  }
}

// The only record that was sent, whichever client got it.
template <class T>
T SentRecord(TRecordingFeed& feed) {
  std::vector<TRecordingFeed::TLetter> letters = feed.Take();
  const auto record = letters.size() == 1 ? letters[0].Message.Take<T>() : nullptr;
  EXPECT_NE(record, nullptr);
  return record ? std::move(*record) : T{};
}

}  // namespace kestro::test
