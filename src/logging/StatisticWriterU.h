#pragma once

#include <chrono>
#include <string_view>

#include "core/ComponentStatisticWriterU.h"

// Usage statistics: what happened in the library, told to the maker's service in batches. Nothing is kept and
// nothing is sent unless the settings below "Preferences\" name a host: "StatisticsHost" for the service,
// "StatisticsConfigHost" for the server whose file says where, how often and whether to send.
namespace kestro {

inline constexpr bool Is64BitBuild = sizeof(void*) == 8;

// From any thread at any time. Of most kinds the service takes 10,000 records a session, of some far fewer;
// what goes beyond that is dropped.
void SendStatistic(TStatisticType type, std::string_view message = {}, std::string_view value = {},
                   std::string_view value2 = {});
// How long a piece of work held its thread: in seconds, and as a class from "1sec" to the longest.
void SendDelayStatistic(TStatisticType type, std::string_view strWork, int64_t elapsed,
                        std::chrono::seconds longest = std::chrono::seconds(10));
// What the statistics say about the session, once the login is done.
void ReportStatisticInfo(std::string_view product, bool bIsDeveloper);

// Starts the writer's thread when there is a host and no writer yet. The tick is what all its periods are
// made of.
void InitializeStatisticWriter(std::chrono::milliseconds tick = std::chrono::seconds(10));
// Sends what there is and ends the thread, without waiting for the service's answer.
void FinalizeStatisticWriter();

// Leads the statistics of the low-level code here.
void StartStatisticWriterU();
void StopStatisticWriterU();

}  // namespace kestro
