#include "info/FilesProtocolDecoderU.h"
#include "info/InfoClientProcessorU.h"
#include "info/InfoLogUploadU.h"
#include "info/NewsProtocolDecoderU.h"
#include "info/ProfileProtocolDecoderU.h"
#include "info/SefiraProtocolDecoderU.h"
#include "info/ShopProtocolDecoderU.h"

namespace kestro {

void AddInfoDecoders(TInfoClientProcessor& processor) {
  processor.AddDecoder(std::make_unique<TFilesProtocolDecoder>(processor), {5, 6, 7, 8, 9, 10, 20, 43});
  processor.AddDecoder(std::make_unique<TInfoLogUpload>(processor), {11, 29});
  processor.AddDecoder(std::make_unique<TNewsProtocolDecoder>(processor), {18});
  processor.AddDecoder(std::make_unique<TProfileProtocolDecoder>(processor), {19, 27});
  processor.AddDecoder(std::make_unique<TShopProtocolDecoder>(processor), {24});
  processor.AddDecoder(std::make_unique<TSefiraProtocolDecoder>(processor), {25}, TInfoService::Sefiras);
  if (const auto add = g_AddCommunityDecoders.load()) add(processor);
}

}  // namespace kestro
