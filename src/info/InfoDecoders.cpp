#include "info/FilesProtocolDecoderU.h"
#include "info/InfoClientProcessorU.h"
#include "info/InfoLogUploadU.h"

namespace kestro {

void AddInfoDecoders(TInfoClientProcessor& processor) {
  processor.AddDecoder(std::make_unique<TFilesProtocolDecoder>(processor), {5, 6, 7, 8, 9, 10, 20, 43});
  processor.AddDecoder(std::make_unique<TInfoLogUpload>(processor), {11, 29});
}

}  // namespace kestro
