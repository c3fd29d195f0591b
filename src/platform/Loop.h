#pragma once

#include <asio/io_context.hpp>
#include <memory>

#include "platform/Thread.h"

// Private to src/platform: what sockets and resolvers need of the thread that they live on.
namespace kestro::platform {

// The event loop of the thread. Null when the thread is gone or has no queue. A socket keeps the pointer, so
// that it may outlive its thread.
std::shared_ptr<asio::io_context> IoOfThread(ThreadId thread);

}  // namespace kestro::platform
