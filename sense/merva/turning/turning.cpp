#include "sense/merva/turning/turning.h"

#include "sense/merva/device/reports.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/turning/baseline.h"
#include "sense/merva/turning/dead_band.h"
#include "sense/merva/turning/detection.h"
#include "sense/merva/turning/detents.h"
#include "sense/merva/turning/rotation.h"
#include "sense/platform/timebase.h"

MervaBaselines merva_baselines;

namespace {
MervaRotation rotation;
MervaDeadBand dead_band;

void merva_rate_request(u32 index) { merva_chip_set_rate(index); }

void output_step(s16 step, bool is_turning, bool is_held) {
  const auto& settings = merva_settings.dead_band;
  if (is_held) {
    dead_band.reset();
    return;
  }
  if (settings.is_on)
    step = dead_band.filter_step(step, is_turning, microseconds_now(), {settings.limit, settings.decay});
  merva_step_output(step);
}
}  // namespace

void merva_rotation_step(const merva_frame* frame, u32 reports_angle, u32 mode, u32 detect_mode,
                         u32 rate_setting, u16 exposure) {
  const bool is_turning = frame->rate >= kMervaTurningFrameRateIndex;
  const bool is_low_rate = mode == kMervaDetectTurn && detect_mode == kMervaWaitingForMovement;
  if (!is_turning) merva_baselines.update_tracked_baseline(frame->reference);
  rotation.update(frame->signal, merva_baselines.selected(), is_low_rate);
  if (!is_low_rate && !rate_setting)
    if (const auto rate = rotation.suggested_frame_rate(frame->rate)) merva_rate_request(*rate);
  if (mode == kMervaDetectTurn)
    merva_detection_add_step(rotation.step(), rotation.speed());
  else
    output_step(rotation.step(), is_turning, frame->stamp);
  if (reports_angle) merva_angle_record(static_cast<u16>(rotation.angle()), frame->rate, exposure);
}

void merva_rotation_reset() {
  rotation = {};
  dead_band.reset();
}

void merva_auto_exposure(const merva_frame& frame, u16 exposure) {
  constexpr s32 kBrightest = 3897, kTolerance = 200;
  if (merva_chip_mode == kMervaDirectSensorAccess) return;
  const auto& baseline = merva_baselines.selected();
  s32 least = 0xFFFF, largest = -0xFFFF;
  for (u32 i = 0; i < kMervaPixelCount; ++i) {
    const s32 light = frame.signal[i] - static_cast<s16>(baseline[i]);
    least = std::min(least, light);
    largest = std::max(largest, light);
  }
  const s32 contrast = largest - least, error = merva_settings.contrast - contrast;
  s64 wanted = std::max(exposure, u16{1});  // from 0, the exposure could never increase again
  if (largest >= kBrightest)
    wanted /= 2;
  else if (std::abs(error) > kTolerance && contrast)
    wanted += error * wanted / (2 * contrast);
  const s64 possible = std::min<s64>(std::max<s64>(wanted, 1), merva_exposure.limit);
  merva_exposure.profiles[kMervaAdjustedProfile] = static_cast<u16>(possible);
}
