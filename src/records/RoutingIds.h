#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

// What orders, their requests and their brokers are found by. Types of their own, so that no call can mix
// them up: they decide whose money moves.
namespace kestro {

enum class TBrokerID : int32_t { All = -2, None = -1 };
// That this library gives an order, and hosts know it by.
enum class TLocalOrderID : int64_t { None = -1 };
// Pairs a request with the server's answer.
enum class TMessageID : int64_t { None = -1 };

template <class Id>
concept RoutingId =
    std::is_same_v<Id, TBrokerID> || std::is_same_v<Id, TLocalOrderID> || std::is_same_v<Id, TMessageID>;

template <RoutingId Id>
constexpr auto IdValue(Id id) {
  return static_cast<std::underlying_type_t<Id>>(id);
}
template <RoutingId Id>
std::string IdToStr(Id id) {
  return std::to_string(IdValue(id));
}

}  // namespace kestro
