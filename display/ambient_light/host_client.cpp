// Handles the host's brightness commands. They run on a separate thread, because each of them may block.
#include "display/ambient_light/answers.h"
#include "display/ambient_light/root_service.h"
#include "display/brightness/log.h"
#include "kit/endpoints/client.h"
#include "kit/services/driver.h"

class LTQAPServiceEPClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(LTQAPServiceEPClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr LTQAPServiceEPClient() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    ltq_log(kLtqCalls, "Packet received from AP: 0x%x, interface: %p", command.type,
            static_cast<void*>(&session));
    if (command.type == LTQ::kLTQCommandPing) {
      answer_ping(*this, command, payload);
      return;
    }
    if (command.type == kGetPropertyObject || command.type == kSetPropertyObject) {
      ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
      return;
    }
    if (!is_brightness_command(command.type)) {
      report_unknown_command(command.type);
      command.reply(IoStatus::bad_argument);
      return;
    }
    getGlobalQueue().enqueue([this, command, copy = copy_bytes(payload)] {
      if (const auto root = _ZLKDynamicCast<LTQRootService>(getProvider())) {
        execute_command(*root, command, copy);
        return;
      }
      zlk_log(kLogErrors, "Unable to get provider. Ignoring command");
    });
  }
};

namespace {
constinit LTQAPServiceEPClient client;
constexpr Property kClientProperties[] = {{"endpoint", ServiceId::ltq_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord ltq_host_client_driver = make_static_driver(
    client, ServiceId::ltq_root_client, "ltqrootservice-zorc", ServiceId::ltq_root, kClientProperties);
