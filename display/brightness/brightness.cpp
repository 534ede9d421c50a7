#include "display/brightness/brightness.h"

#include "display/av/service/service.h"
#include "display/brightness/brightness_util.h"
#include "display/brightness/oled_calibration.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "kit/services/watched_service.h"

namespace {
constinit WatchedService<PYXAVService> panel;
constinit WatchedService<BrightnessUtil> brightness;

void start_watching_services() {
  static constinit bool are_watched = false;
  if (__atomic_exchange_n(&are_watched, true, __ATOMIC_ACQ_REL)) return;
  panel.watch();
  log_error("GXV: addNotification( BrightnessUtil, Publish )\n");
  brightness.watch([] { log_error("GXV: BrightnessUtil published\n"); });
}
}  // namespace

std::optional<u16> brightness_code(float nits, float picture_level) {
  start_watching_services();
  trace(TraceCode::brightness_applied, 3, 0, static_cast<s64>(nits * 65536));
  const auto converter = brightness.get();
  const u32 dbv = converter ? converter->nitsToDBVWithPLC(nits, picture_level) : kNoDBV;
  return dbv == kNoDBV ? std::nullopt : std::optional(static_cast<u16>(dbv));
}
void set_panel_brightness_code(u16 code) {
  if (const auto found = panel.get()) ignore(found->setBrightnessLevel(code));
}

void set_panel_nits(float nits) {
  start_watching_services();
  if (const auto found = brightness.get()) static_cast<void>(found->set_nits(nits));
}
void set_panel_current(u32 setting) {
  start_watching_services();
  if (const auto found = brightness.get()) static_cast<void>(found->set_panel_current(setting));
}
