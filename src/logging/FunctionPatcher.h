#pragma once

namespace kestro {

// Writes down faults that end the program, with registers and return addresses, in
// Logs/LogExceptionReport_yyyy_mm_dd.log. The host's own handlers run afterwards. The setting "CrashReports"
// 0 in "Preferences\" switches it off.
void StartFunctionPatcher();
void StopFunctionPatcher();

}  // namespace kestro
