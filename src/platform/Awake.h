#pragma once

namespace kestro::platform {

// Keeps the machine from going to sleep by itself until told otherwise; its user still may send it there.
// Does nothing on systems that do not listen to such wishes.
void KeepAwake(bool value);

}  // namespace kestro::platform
