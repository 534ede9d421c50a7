// The service that starts the display: the framebuffer and the link to the host's driver.
#include "display/av/base/messages.h"
#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/link/power.h"
#include "display/pipeline/panel/accuracy_memory.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/power/power_gates.h"
#include "display/registry/config.h"
#include "display/service/boot_loader/interface.h"
#include "kit/services/driver.h"
#include "kit/services/dt_service.h"

class VelkoPYXDisplayService : public ZLKDTService {
  KIT_CLASS(VelkoPYXDisplayService, ZLKDTService);

 public:
  constexpr VelkoPYXDisplayService() = default;

  bool start(ZLKService* provider) override {
    register_power_manager_callback();
    register_management_controller_callback();
    is_started_ = UnifiedPipeline::instance().init_ignix();
    if (is_started_) {
      PYXIgnixInterface::start();
      if (!link_start()) log_error("the framebuffer has no link to the host\n");
    } else {
      log_error("%s: Could not initialize UnifiedPipeline. Bailing out.\n", "start_display");
      link_unregister_power_callbacks();
    }
    return ZLKDTService::start(provider);
  }

  void message(u32 type, u64 argument, ZLKService& sender) override {
    if (is_started_) notify_framebuffer(type, argument);
    ZLKDTService::message(type, argument, sender);
  }

 private:
  static void notify_framebuffer(u32 type, u64 argument) {
    auto& framebuffer = UnifiedPipeline::instance();
    constexpr u64 kBootLoaderIsDone = 0x2'0001;
    if (type == kPYXMessageTypeHeadless) handle_headless_message(framebuffer, argument);
    if (type == kPYXMessageTypeBootStage && argument == kBootLoaderIsDone) framebuffer.kick_swap_begin();
    if (type == kPYXMessageTypePanel) framebuffer.signal_panel_start();
    if (type == kAvLinkSwitched) framebuffer.video_interface().on_link_power_changed();
    if (type != kPYXMessageTypeProperty) return;
    if (const ZLKString* const key = changed_property(argument))
      framebuffer.pipe().on_calibration_changed(key->getCStringNoCopy());
  }

  static void handle_headless_message(UnifiedPipeline& framebuffer, u64 argument) {
    if (argument) {
      log_error("GXV: VelkoPYXDisplayService message: kPYXMessageTypeHeadless, param = %lu\n", argument);
      framebuffer.signal_headless_start();
    } else {
      log_error(
          "GXV: VelkoPYXDisplayService ignored message: kPYXMessageTypeHeadless, param = %lu, mipi = %u\n",
          argument, PYXExpert::instance()->getRoleLinkType());
    }
  }

  bool is_started_ = false;
};

namespace {
constinit VelkoPYXDisplayService service;
}

ZLKService& display_service() { return service; }

// The clock number of the pipe's video clock and the device number of the display's power domain, as the power manager
// counts them.
constexpr Property kDisplayServiceProperties[] = {{"clock-ids", NumberAsData(0u)},
                                                  {"power-gates", NumberAsData(123u)}};

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord display_driver = make_static_driver(service, ServiceId::display, "disp0-service",
                                                    ServiceId::platform_expert, kDisplayServiceProperties);
