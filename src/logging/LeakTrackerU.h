#pragma once

namespace kestro {

// For developers of the library. When the host is started with "--dev-enable-leak-detection" as its first or
// second argument, each block that this library's own code takes with `new` is remembered until it is given
// back. What is left at the end goes to KestroLeakReport.leak beside the host's program or, where that folder
// may not be written, in the library's own.
void StartLeakTracker();
void FinishLeakTracker();
void LogLeakTracker();  // says where the report will be, if there will be one

}  // namespace kestro
