#pragma once

#include <string>
#include <vector>

#include "logging/ExceptionObjectU.h"

// The thread on which failure reports are logged, described, saved and sent, away from the one that failed.
//
// WM_SILENT_EXCEPTION and WM_RAISE_EXCEPTION carry a TExceptionParams, WM_SEND_STACK_OVERFLOW the lines of an
// overflow log of the previous run as std::vector<std::string>.
namespace kestro {

void CreateExceptionObjectThread();  // does nothing while there is one
void FreeExceptionObjectThread();    // returns when all reports are dealt with

// Hands over a report; without a thread to take it, its text goes to the log.
void HandSilentException(TExceptionParams params);

// From start to stop, what escapes from threads, timers, tasks and windows is reported as unhandled.
void StartExceptionObjectThreadU();
void StopExceptionObjectThreadU();

}  // namespace kestro
