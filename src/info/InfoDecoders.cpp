#include "info/InfoClientProcessorU.h"

namespace kestro {

void AddInfoDecoders(TInfoClientProcessor&) {}

}  // namespace kestro
