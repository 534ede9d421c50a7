// What the host's numbered parameters (display/framebuffer/parameters.cpp) mean to the pipe.
#include <algorithm>

#include "display/pipeline/unified_pipeline.h"

using GXV::RuntimeProperty;

namespace {
enum Parameter : u32 {
  kPanelTemperatures = 0,  // of its quarters, in degrees
  kBrightness = 1,         // nits
  kVshPhase = 10,
  kNextModeIsForced = 12,
  kTemperatureCompensation = 15,
  kStatistics = 16,
  kCompensations = 100,  // any number of switches: which one in the upper half
};

u32 word(u64 value) { return static_cast<u32>(value); }
}  // namespace

GXVStatus UnifiedPipeline::parameter_changed(u32 id, std::span<const u64> values) {
  switch (id) {
    case kPanelTemperatures:
      return set_panel_temperatures({static_cast<s32>(values[0]), static_cast<s32>(values[1]),
                                     static_cast<s32>(values[2]), static_cast<s32>(values[3])});
    case kBrightness: return set_brightness_level(word(values[0]));
    case kVshPhase: return pipe_.vsh().set_phase_gated(word(std::min<u64>(values[0], ~0u)), values[1]);
    case kNextModeIsForced: return forces_mode_ = true, GXV_OK;
    case kTemperatureCompensation: return properties().set(RuntimeProperty::disableTempComp, !values[0]);
    case kStatistics: return reset_statistics(word(values[0]));
    case kCompensations: return set_compensations(values);
    default: return GXV_UNSUPPORTED;
  }
}

// All figures have 16 bits behind the point.
GXVStatus UnifiedPipeline::set_panel_temperatures(const std::array<s32, 4>& temperatures) {
  video_->set_temperature(static_cast<u32>(GXV::PanelTemperature::average(temperatures)));
  return pipe_.temperature().set_panel_temperatures(temperatures);
}

GXVStatus UnifiedPipeline::set_compensations(std::span<const u64> switches) {
  constexpr u32 kBrightness = 3, kTemperature = 4;
  for (const u64 each : switches) {
    const u32 which = word(each >> 32), value = word(each);
    GXVStatus status;
    if (which == kBrightness)
      status = properties().set(RuntimeProperty::brightnessCompensationEnable, value != 0);
    else if (which == kTemperature)
      status = properties().set(RuntimeProperty::temperatureCompensationEnable, value != 0);
    else
      status = pipe_.colour().set_compensation_enable(which, value);
    if (status != GXV_OK) return status;
  }
  return GXV_OK;
}

// What the host sees in its registry begins again.
GXVStatus UnifiedPipeline::reset_statistics(u32 group) {
  constexpr const char* kCodes[] = {"CurrentCode", "TimezeroDelta", "SaturatePositiveCount",
                                    "SaturateNegativeCount"};
  switch (group) {
    case 0: return setPropertyBool("underrun", false), GXV_OK;
    case 1:
      for (const char* const name : kCodes) setPropertyU32(name, 0);
      return GXV_OK;
    case 2: return setPropertyU32("Time", 0), GXV_OK;
    default: return GXV_OUT_OF_RANGE;
  }
}
