#pragma once

// The network as a whole.
namespace kestro::platform {

// Before the first use of sockets, TLS or HTTPS.
void StartNetwork();
// Waits shortly for HTTPS requests and name look-ups that still run, and ends them.
void StopNetwork();

}  // namespace kestro::platform
