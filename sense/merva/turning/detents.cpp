#include "sense/merva/turning/detents.h"

#include <cstdlib>
#include <utility>

#include "sense/merva/device/counters.h"
#include "sense/merva/device/reports.h"
#include "sense/merva/device/summary.h"
#include "sense/merva/settings.h"
#include "sense/platform/timebase.h"

namespace {
struct {
  s16 sum = 0;
  u64 start = 0;
} detent;
u64 last_detent;
u32 generated_frames;

// Generates detents for tests of the haptics.
void generate_test_detent() {
  const MervaDetentGeneratorSettings& generator = merva_settings.detents.generator;
  if (!generator.is_on || ++generated_frames < generator.period) return;
  merva_detent_send(generator.steps, generator.duration);
  generated_frames = 0;
}
}  // namespace

void merva_reset_detent() { detent = {}; }
void merva_restart_detent_generator() { generated_frames = 0; }

void merva_step_output(s16 steps) {
  constexpr u64 kTimeout = 1'000'000;
  merva_summary_add(steps);
  const auto& settings = merva_settings.detents;
  if (!settings.are_sent) return;
  generate_test_detent();
  const u64 now = microseconds_now();
  if (!detent.sum) detent.start = now;
  detent.sum = static_cast<s16>(detent.sum + steps);
  if (std::abs(detent.sum) < settings.threshold) {
    if (now - detent.start < kTimeout) return;
    detent.sum = 0;
    merva_increment_counter(kMervaTimedOutDetents);
    return;
  }
  if (now - last_detent < settings.min_pause) {
    merva_increment_counter(kMervaSuppressedDetents);
    return;
  }
  const auto [sum, start] = std::exchange(detent, {});
  const u32 duration = static_cast<u32>(now - start);
  merva_detent_send(sum, duration);
  last_detent = now;
  if (settings.are_reported) merva_report_detent(sum, duration);
}
