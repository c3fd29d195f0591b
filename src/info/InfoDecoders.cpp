#include "info/FilesProtocolDecoderU.h"
#include "info/InfoClientProcessorU.h"

namespace kestro {

void AddInfoDecoders(TInfoClientProcessor& processor) {
  processor.AddDecoder(std::make_unique<TFilesProtocolDecoder>(processor), {5, 6, 7, 8, 9, 10, 20, 43});
}

}  // namespace kestro
