#pragma once

namespace kestro {

// After each good login of a host that trades: makes the routing manager at the first one, and sees to it
// that the routing server is connected. On the connector thread; never throws.
void CheckRoteamentoStatus();
// For the end of the session: the host hears what became of its last requests, as far as the server tells it
// within seconds. What that has not read when the line is closed may be lost.
void AwaitLastAnswers();
// Ends the connection to the routing server. The host has heard then whether its last orders have left.
void DisconnectRoteamento();
void DestroyRoteamento();

}  // namespace kestro
