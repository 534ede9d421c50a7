// The session in which the host's boot loader makes its requests. They may wait for the display, so they run on a thread
// of their own.
#include "kit/endpoints/client.h"

#include <algorithm>

#include "display/service/boot_loader/interface.h"
#include "kit/log.h"
#include "kit/services/driver.h"

class VelkoPYXDisplayServiceZORClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(VelkoPYXDisplayServiceZORClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr VelkoPYXDisplayServiceZORClient() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    PYXIgnixInterface* const display = PYXIgnixInterface::instance();
    if (!display) return;  // the boot loader asks again when it has waited in vain
    if (command.type != kBootRequestPacket || payload.empty()) {
      if (command.type != kBootRequestPacket)
        zlk_log(kLogErrors, "%s: Bad packet type %d\n", "validateInput", command.type);
      else
        zlk_log(kLogErrors, "%s: Bad pointers / sizes\n", "validateInput");
      zlk_log(kLogErrors, "%s: Bad packet!", "handleCommand");
      return ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
    }
    getGlobalQueue().enqueue([display, command, request = std::vector(payload.begin(), payload.end())] {
      constexpr u32 kUsualSize = 512, kLargest = 8192;
      const u32 room = command.response_size ? command.response_size : kUsualSize;
      std::vector<u8> answer(std::min(room, kLargest));
      std::size_t length = 0;
      const IoStatus status = display->dispatch(request, answer, length);
      command.reply(status, std::as_bytes(std::span(answer).first(length)));
    });
  }
};

namespace {
constinit VelkoPYXDisplayServiceZORClient client;
constexpr Property kClient[] = {{"endpoint", Node::display_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord display_client_driver =
    static_service(client, Node::display_client, "disp0-zorc", Node::display, kClient);
