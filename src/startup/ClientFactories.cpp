/*
 * Defines the global client factories, constant-initialized to null before dynamic initialization.
 */
#include "startup/ClientFactories.h"

namespace kestro {

constinit TClientFactories g_ClientFactories{
    .Lumeran = nullptr,
    .LumeranReplay = nullptr,
    .Krell = nullptr,
};

}  // namespace kestro
