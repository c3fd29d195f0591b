#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "standin/StandInServer.h"

namespace kestro::standin {

// What an Info server answers to a login. Accepted with the token "TESTTOKEN", the currency 1 and these
// exchanges.
std::string LoginAccepted(std::string_view exchanges = "BF");
std::string LoginRefused(uint8_t result, std::string_view message = "no");
// The time, which keeps clients from leaving.
std::string InfoClock();

// An Info server with TLS that gives every login this answer, and a token to who asks for one.
Script InfoServer(std::string answer);

}  // namespace kestro::standin
