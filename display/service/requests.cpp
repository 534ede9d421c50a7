#include "display/service/requests.h"

#include "common/reader.h"
#include "display/av/service/service.h"
#include "display/brightness/brightness_util.h"
#include "display/brightness/oled_calibration.h"
#include "display/pipeline/unified_pipeline.h"
#include "kit/services/watched_service.h"

namespace {
constinit WatchedService<PYXAVService> panel;
constinit WatchedService<BrightnessUtil> brightness;

void find_services() {
  static constinit bool are_watched = false;
  if (__atomic_exchange_n(&are_watched, true, __ATOMIC_ACQ_REL)) return;
  panel.watch();
  brightness.watch();
}
}  // namespace

void ignix_request(std::span<const std::byte> request) {
  Reader reader(request);
  const auto wanted = reader.read<DisplayBrightnessRequest>();
  if (reader.failed() || wanted.type != DisplayBrightnessRequest{}.type) return;
  find_services();
  const auto shown_by = panel.get();
  const auto converter = brightness.get();
  const u32 dbv = converter ? converter->nitsToDBV(wanted.nits) : kNoDBV;
  if (shown_by && dbv != kNoDBV) ignore(shown_by->setBrightnessLevel(dbv));
}

u64 als_function(u64 function, u64 data, u64 context) {
  auto& framebuffer = UnifiedPipeline::instance();
  return framebuffer.workloop.runAction(
      [&] { return framebuffer.pipe().light().alss_handler(function, data, context); });
}
