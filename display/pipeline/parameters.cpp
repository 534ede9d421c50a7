// Parameters that the host sets by number. Some are accepted but have no effect any more.
#include <algorithm>

#include "display/library/trace.h"
#include "display/pipeline/unified_pipeline.h"

using GXV::RuntimeProperty;

namespace {
enum Parameter : u32 {
  kPanelTemperatures = 0,  // temperatures of the panel's four quarters, in degrees (16.16)
  kBrightness = 1,         // in nits (16.16)
  // The factor by which the layers are dimmed (16.16), so that content can be brighter than white.
  kEdrScale = 6,
  kBeginSwap = 9,
  kVshPhase = 10,
  kForceNextModeChange = 12,
  kTemperatureCompensation = 15,
  kResetStatistics = 16,
  kCompensations = 100,  // upper half of each value: number of a compensation; lower half: 0 switches it off
};

constexpr u32 kAnyCount = ~0u;
struct ParameterFormat {
  u32 id, count;
  u64 most = ~u64{0};  // maximum of the parameter's first value
};
constexpr ParameterFormat kParameterFormats[] = {{kPanelTemperatures, 4},
                                                 {kBrightness, 1},
                                                 {2, 1},
                                                 {3, 1},
                                                 {4, 1, 100},
                                                 {5, 0},
                                                 {kEdrScale, 1},
                                                 {7, 1},
                                                 {kBeginSwap, 0},
                                                 {kVshPhase, kAnyCount},
                                                 {kForceNextModeChange, 0},
                                                 {13, 0},
                                                 {14, 1},
                                                 {kTemperatureCompensation, 1},
                                                 {kResetStatistics, 1},
                                                 {kCompensations, kAnyCount},
                                                 {101, 1}};

u32 word(u64 value) { return static_cast<u32>(value); }

GXVStatus set_vsh_measurement_phase(GXV::VSHProcessor& vsh, std::span<const u64> values) {
  if (values.empty() || values.size() > 2) return GXV_INVALID;
  const u64 phase = values[0];
  const bool has_argument =
      (phase == GXV::VSHProcessor::kMeasure || phase == GXV::VSHProcessor::kStop) && values.size() == 2;
  return vsh.set_phase_gated(word(std::min<u64>(phase, ~0u)), has_argument ? values[1] : 0);
}

// Sets the temperatures of the panel's four quarters, as 16.16 numbers.
GXVStatus set_panel_temperatures(UnifiedPipeline& framebuffer, const std::array<s32, 4>& temperatures) {
  framebuffer.video_interface().set_temperature(
      static_cast<u32>(GXV::PanelTemperature::average(temperatures)));
  return framebuffer.pipe().temperature().set_panel_temperatures(temperatures);
}

GXVStatus set_compensations_enabled(GXV::UPPipe& pipe, std::span<const u64> switches) {
  constexpr u32 kBrightness = 3, kTemperature = 4;
  for (const u64 each : switches) {
    const u32 which = word(each >> 32), value = word(each);
    GXVStatus status;
    if (which == kBrightness)
      status = pipe.properties.set(RuntimeProperty::brightnessCompensationEnable, value != 0);
    else if (which == kTemperature)
      status = pipe.properties.set(RuntimeProperty::temperatureCompensationEnable, value != 0);
    else
      status = pipe.colour().set_compensation_enable(which, value);
    if (status != GXV_OK) return status;
  }
  return GXV_OK;
}

// Resets a group of statistics that the host reads as properties.
GXVStatus reset_statistics(UnifiedPipeline& framebuffer, u32 group) {
  enum : u32 { kUnderruns = 0, kVshStatistics = 1, kTime = 2 };
  constexpr const char* kCodes[] = {"CurrentCode", "TimezeroDelta", "SaturatePositiveCount",
                                    "SaturateNegativeCount"};
  switch (group) {
    case kUnderruns: framebuffer.setPropertyBool("underrun", false); return GXV_OK;
    case kVshStatistics:
      for (const char* const name : kCodes) framebuffer.setPropertyU32(name, 0);
      return GXV_OK;
    case kTime: framebuffer.setPropertyU32("Time", 0); return GXV_OK;
    default: return GXV_OUT_OF_RANGE;
  }
}
}  // namespace

// The host's calls contain four values, of which the first `count` are used. Larger counts are refused.
GXVStatus UnifiedPipeline::set_parameters(u32 id, const std::array<u64, 4>& values, u32 count) {
  return count <= values.size() ? set_parameter(id, std::span(values).first(count)) : GXV_INVALID;
}

GXVStatus UnifiedPipeline::set_parameter(u32 id, std::span<const u64> values) {
  const TracedScope traced(TraceCode::parameter_begin, id);
  const auto* const wanted = std::ranges::find(kParameterFormats, id, &ParameterFormat::id);
  if (wanted == std::end(kParameterFormats) ||
      (wanted->count != kAnyCount && values.size() != wanted->count) ||
      (!values.empty() && values[0] > wanted->most))
    return GXV_INVALID;
  return apply_parameter(id, values);
}

GXVStatus UnifiedPipeline::apply_parameter(u32 id, std::span<const u64> values) {
  switch (id) {
    case kPanelTemperatures:
      return set_panel_temperatures(*this, {static_cast<s32>(values[0]), static_cast<s32>(values[1]),
                                            static_cast<s32>(values[2]), static_cast<s32>(values[3])});
    case kBrightness: return set_brightness_level(word(values[0]));
    case kEdrScale: return set_edr_scale(word(values[0]));
    case kBeginSwap: swap_begin_gated(); return GXV_OK;
    case kVshPhase: return set_vsh_measurement_phase(pipe_.vsh(), values);
    case kForceNextModeChange: external_.force_next_mode_change(); return GXV_OK;
    case kTemperatureCompensation: return properties().set(RuntimeProperty::disableTempComp, !values[0]);
    case kResetStatistics: return reset_statistics(*this, word(values[0]));
    case kCompensations: return set_compensations_enabled(pipe_, values);
    default: return GXV_UNSUPPORTED;
  }
}

GXVStatus UnifiedPipeline::set_edr_scale(u32 value) {
  constexpr float kOne = 0x1'0000;
  if (!boot_options_.scales_for_edr) return GXV_UNSUPPORTED;
  pipe_.brightness().apply_edr_scale(static_cast<float>(static_cast<s32>(value)) / kOne);
  return GXV_OK;
}
