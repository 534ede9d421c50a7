#include "display/service/brightness.h"

#include "display/av/service/service.h"
#include "display/brightness/brightness_util.h"
#include "display/brightness/oled_calibration.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/pipeline/unified_pipeline.h"
#include "kit/services/watched_service.h"

namespace {
constinit WatchedService<PYXAVService> panel;
constinit WatchedService<BrightnessUtil> brightness;

void find_services() {
  static constinit bool are_watched = false;
  if (__atomic_exchange_n(&are_watched, true, __ATOMIC_ACQ_REL)) return;
  panel.watch();
  log_error("GXV: addNotification( BrightnessUtil, Publish )\n");
  brightness.watch([] { log_error("GXV: BrightnessUtil published\n"); });
}
}  // namespace

bool show_brightness(float nits, float picture_level) {
  find_services();
  trace(0x3180'0208, 3, 0, static_cast<s64>(nits * 65536));
  const auto shown_by = panel.get();
  const auto converter = brightness.get();
  const u32 dbv = converter ? converter->nitsToDBVWithPLC(nits, picture_level) : kNoDBV;
  if (dbv != kNoDBV)
    UnifiedPipeline::instance().pipe().brightness().brightness_code_changed(static_cast<u16>(dbv));
  return shown_by && dbv != kNoDBV && shown_by->setBrightnessLevel(dbv) == IoStatus::ok;
}

void set_panel_nits(float nits) {
  find_services();
  if (const auto found = brightness.get()) static_cast<void>(found->setNits(nits));
}
void set_panel_current(u32 setting) {
  find_services();
  if (const auto found = brightness.get()) static_cast<void>(found->setCurrent(setting));
}
