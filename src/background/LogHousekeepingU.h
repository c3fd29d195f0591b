#pragma once

#include <functional>

// Keeps the folder Logs/ in bounds.
namespace kestro {

// Packs the daily logs of the last days, removes those that are too old, and does the same with crash dumps.
// A log that somebody still writes is left alone. This can take minutes: `isWanted` is asked again and again
// meanwhile, and ends it by false.
//
// Dumps are taken from the folder that the setting "CrashDumpFolder" names: files "*.dmp" with the name of
// the host's program in theirs.
void HandleRotateLogs(const std::function<bool()>& isWanted);

// Reports a log of today that has grown beyond a gigabyte, once a day. True when it did.
bool CheckSizeLog();

// Removes folders that earlier versions used, if they are empty.
void HandleDirHousekeeping();

}  // namespace kestro
