#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <string>

namespace kestro::test {

// The KESTRO_HOME of this test process: a fresh folder, removed at its end. Without a trailing separator.
const std::string& HomeFolder();

// The folder tests/ of the sources.
std::string SourceFolder();

// Runs the function on a thread that has a message queue, and waits for it. What escapes from it fails the
// test, unless that is what it is about.
void RunOnThread(const std::function<void()>& function, bool mayThrow = false);

// Serves the calling thread's messages until the condition holds; false when it does not within the time.
// On a thread without a queue it only looks again and again.
bool WaitFor(const std::function<bool()>& condition, std::chrono::seconds limit = std::chrono::seconds(30));

// Of this process. One that was joined may still be counted for a moment.
size_t CountThreads();

}  // namespace kestro::test
