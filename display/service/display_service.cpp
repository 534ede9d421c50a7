// The service that brings the display up: the framebuffer, and the link over which the host's driver reaches it.
#include <algorithm>
#include <cstring>

#include "display/expert/platform_expert.h"
#include "display/library/log.h"
#include "display/link/link.h"
#include "display/link/power.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/service/boot_loader/interface.h"
#include "display/service/config.h"
#include "display/service/power_gates.h"
#include "kit/log.h"
#include "kit/services/driver.h"
#include "kit/services/dt_service.h"

class VelkoPYXDisplayService : public ZLKDTService {
  KIT_CLASS(VelkoPYXDisplayService, ZLKDTService);

 public:
  constexpr VelkoPYXDisplayService() = default;

  bool start(ZLKService* provider) override {
    watch_power_manager();
    is_started_ = UnifiedPipeline::instance().init_ignix();
    if (is_started_) {
      PYXIgnixInterface::start();
      if (!link_start()) zlk_log(kLogErrors, "the framebuffer has no link to the host");
    } else {
      zlk_log(kLogErrors, "%s: Could not initialize UnifiedPipeline. Bailing out.\n", "start_display");
      link_unregister_power_callbacks();
    }
    return ZLKDTService::start(provider);
  }

  void message(u32 type, u64 argument, ZLKService& sender) override {
    if (is_started_) tell_framebuffer(type, argument);
    ZLKDTService::message(type, argument, sender);
  }

 private:
  static void tell_framebuffer(u32 type, u64 argument) {
    auto& framebuffer = UnifiedPipeline::instance();
    constexpr u64 kBootLoaderIsDone = 0x2'0001;
    if (type == kPYXMessageTypeHeadless) tell_headless(framebuffer, argument);
    if (type == kPYXMessageTypeStage && argument == kBootLoaderIsDone) framebuffer.kick_swap_begin();
    if (const ZLKString* const key = type == kPYXMessageTypeProperty ? changed_property(argument) : nullptr)
      framebuffer.pipe().calibration_changed(key->getCStringNoCopy());
  }

  static void tell_headless(UnifiedPipeline& framebuffer, u64 argument) {
    if (argument) {
      log_error("GXV: VelkoPYXDisplayService message: kPYXMessageTypeHeadless, param = %lu\n", argument);
      framebuffer.note_headless();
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

std::vector<u8> read_config_data(const char* key) {
  const auto data = _ZLKDynamicCast<ZLKData>(service.searchProperty(ZLKString(key)));
  if (!data) return {};
  const auto* const bytes = reinterpret_cast<const u8*>(data->getBytesNoCopy());
  return {bytes, bytes + data->getLength()};
}

u32 read_config_number(const char* key, const char* entry, u32 otherwise) {
  const auto dictionary = _ZLKDynamicCast<ZLKDictionary>(service.searchProperty(ZLKString(key)));
  const auto* const number = dictionary ? _ZLKDynamicCast<ZLKNumber>(dictionary->getObject(entry)) : nullptr;
  return number ? static_cast<u32>(number->getValue()) : otherwise;
}

u32 read_config_u32_array(const char* key, std::span<u32> values) {
  const std::vector<u8> data = read_config_data(key);
  const std::size_t size = std::min(values.size_bytes(), data.size());
  std::ranges::copy_n(data.data(), size, reinterpret_cast<u8*>(values.data()));
  return static_cast<u32>(size / sizeof(u32));
}

constexpr Property kProperties[] = {{"clock-ids", DataWord(0u)},  // of its pipe, for the power manager
                                    {"power-gates", DataWord(123u)}};

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord display_driver =
    static_service(service, Node::display, "disp0-service", Node::platform_expert, kProperties);
