#pragma once

namespace kestro {

// Makes TLS ready; false when that fails, and then the library cannot start. Every start of a session calls
// it first. The usage statistics start with it. The name is an old one: the system's own TLS library is used,
// and nothing is extracted.
bool ExtractEmbeddedDlls();

}  // namespace kestro
