#pragma once

#include "core/GlobalTimeUtilsU.h"

// Start and end of the logs. Both are for the thread that starts and ends the library; others may log all the
// while.
namespace kestro {

void InitializeLogs();  // does nothing while the writers run
void FinalizeLogs();    // returns when everything is written

// The logs show server time and change their files with the server's day: whoever hears the server's clock
// passes it on here.
void PostClockToEventWriters(const TServerTimeMarker& marker);
void PostClockToStructuredLog(const TServerTimeMarker& marker);

// Writes down what machine this is. Slow: for a thread of its own.
void AppendLogSystem();

}  // namespace kestro
