// image: dispfw/devices.cpp dispfw/endpoints.cpp dispfw/patches.cpp TABLES _zlk_sys_objt _zlk_sys_drv APPLICATION display kit
// The display image with an additional session, through which the host selects whether the firmware or the display's
// own controller shows the frames.
#include "common/reader.h"
#include "display/pipeline/unified_pipeline.h"
#include "kit/endpoints/client.h"
#include "kit/services/driver.h"
#include "tests/display/modes.h"

namespace {
class Modes : public ZLKEndpointInterfaceClientBase {
 public:
  constexpr Modes() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    if (command.type != kSetRunMode)
      return ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
    const GXV::RunMode mode{Reader(payload).read<u32>()};
    UnifiedPipeline& framebuffer = UnifiedPipeline::instance();
    const GXVStatus status = framebuffer.workloop.runAction(
        [&] { return framebuffer.pipe().run_modes().set_run_mode_safe(mode); });
    command.reply(status == GXV_OK ? IoStatus::ok : IoStatus::error);
  }
};

constinit Modes modes;
constexpr Property kProperties[] = {{"endpoint", ServiceId::test_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord modes_driver =
    make_static_driver(modes, ServiceId{100}, "modes", ServiceId::smc, kProperties);
