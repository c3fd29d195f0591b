#pragma once

namespace kestro {

// Puts every module into its first state: hooks installed, texts translated, globals cleared. Starts no
// thread and opens no file. Counted: the last StopModules() undoes the first StartModules().
void StartModules();
void StopModules();

}  // namespace kestro
