/*
 * Ties the decoders of five community services to the Info client. StartCommunityServices only
 * stores a function in the global g_AddCommunityDecoders; when that function is called with a
 * processor, it makes the decoders and registers each under one message id and one service.
 */
#include "community/AlarmProtocolDecoderU.h"
#include "community/CommunityDecoder.h"
#include "community/KestroAIProtocolDecoderU.h"
#include "community/NotificationCenterProtocolDecoderU.h"
#include "community/StrategyStoreProtocolDecoderU.h"
#include "community/TradingRoomProtocolDecoderU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "info/InfoClientProcessorU.h"

namespace kestro {
namespace {

// One that cannot be made keeps neither the others from their work nor the user from the login.
template <class Decoder>
void AddDecoder(TInfoClientProcessor& processor, uint8_t messageID, TInfoService service) {
  CallReported(&processor, "AddCommunityDecoders : ", [&] {
    // The decoder is made inside the lambda, so that a constructor that throws falls under
    // CallReported just as AddDecoder does.
    processor.AddDecoder(std::make_unique<Decoder>(processor), {messageID}, service);
  });
}

void AddCommunityDecoders(TInfoClientProcessor& processor) {
  AddDecoder<TTradingRoomProtocolDecoder>(processor, 21, TInfoService::TradingRoom);
  AddDecoder<TStrategyStoreProtocolDecoder>(processor, 31, TInfoService::StrategyStore);
  AddDecoder<TNotificationCenterProtocolDecoder>(processor, 22, TInfoService::Notification);
  AddDecoder<TAlarmProtocolDecoder>(processor, 26, TInfoService::PriceAlarm);
  AddDecoder<TKestroAIProtocolDecoder>(processor, 46, TInfoService::KestroAI);
}

}  // namespace

// No decoder exists after this call alone: the stored function still has to be called with a
// processor.
void StartCommunityServices() { g_AddCommunityDecoders = AddCommunityDecoders; }

}  // namespace kestro
