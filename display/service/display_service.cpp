// The service that brings the display up: the framebuffer, and the link over which the host's driver reaches it.
#include <algorithm>
#include <cstring>

#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/service/config.h"
#include "kit/log.h"
#include "kit/services/driver.h"
#include "kit/services/dt_service.h"

class VelkoPYXDisplayService : public ZLKDTService {
  KIT_CLASS(VelkoPYXDisplayService, ZLKDTService);

 public:
  constexpr VelkoPYXDisplayService() = default;

  bool start(ZLKService* provider) override {
    if (!UnifiedPipeline::instance().init_ignix())
      zlk_log(kLogErrors, "%s: Could not initialize UnifiedPipeline. Bailing out.", "start_display");
    if (!link_start()) zlk_log(kLogErrors, "the framebuffer has no link to the host");
    return ZLKDTService::start(provider);
  }
};

namespace {
constinit VelkoPYXDisplayService service;
}

u32 read_config_u32_array(const char* key, std::span<u32> values) {
  const auto data = _ZLKDynamicCast<ZLKData>(service.searchProperty(ZLKString(key)));
  if (!data) return 0;
  const std::size_t size = std::min<std::size_t>(values.size_bytes(), data->getLength());
  std::memcpy(values.data(), data->getBytesNoCopy(), size);
  return static_cast<u32>(size / sizeof(u32));
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord display_driver =
    static_service(service, Node::display, "disp0-service", Node::platform_expert);
