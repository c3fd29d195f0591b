#include "community/CommunityDecoder.h"
#include "community/NotificationCenterProtocolDecoderU.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "info/InfoClientProcessorU.h"

namespace kestro {
namespace {

// One that cannot be made keeps neither the others from their work nor the user from the login.
template <class Decoder>
void AddDecoder(TInfoClientProcessor& processor, std::initializer_list<uint8_t> messageIDs,
                TInfoService service) {
  CallReported(&processor, "AddCommunityDecoders : ", [&] {
    processor.AddDecoder(std::make_unique<Decoder>(processor), messageIDs, service);
  });
}

void AddCommunityDecoders(TInfoClientProcessor& processor) {
  AddDecoder<TTradingRoomProtocolDecoder>(processor, {21}, TInfoService::TradingRoom);
  AddDecoder<TNotificationCenterProtocolDecoder>(processor, {22}, TInfoService::Notification);
}

}  // namespace

void StartCommunityServices() { g_AddCommunityDecoders = AddCommunityDecoders; }

}  // namespace kestro
