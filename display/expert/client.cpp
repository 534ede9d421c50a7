#include "kit/endpoints/client.h"

#include "common/reader.h"
#include "display/expert/commands.h"
#include "display/expert/platform_expert.h"
#include "kit/services/driver.h"

class PYXExpertEPClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(PYXExpertEPClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr PYXExpertEPClient() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    switch (command.type) {
      case kExpertPing: command.reply(IoStatus::ok, payload); return;
      case kExpertBootStage: command.reply(change_boot_stage(payload)); return;
      default: ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload); return;
    }
  }

 private:
  IoStatus change_boot_stage(Bytes payload) const {
    const auto expert = _ZLKDynamicCast<PYXExpert>(getProvider());
    if (!expert || payload.size() != sizeof(u32)) return IoStatus::bad_argument;
    return expert->handleStageTransition(Reader(payload).read<u32>());
  }
};

namespace {
constinit PYXExpertEPClient client;

constexpr Property kSessionProperties[] = {{"interface-id", 0}};
constexpr Property kClientProperties[] = {{"endpoint", ServiceId::platform_expert_endpoint},
                                          {"ep-if-properties", kSessionProperties}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord pyx_expert_client_driver =
    make_static_driver(client, ServiceId::platform_expert_client, "pyxexpert-zorc",
                       ServiceId::platform_expert, kClientProperties);
