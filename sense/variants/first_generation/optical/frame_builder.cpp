#include "sense/variants/first_generation/optical/frame_builder.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "kernel/crash.h"
#include "sense/front_ends/signed_value.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/settings.h"
#include "sense/variants/first_generation/optical/arbiter.h"
#include "sense/variants/first_generation/optical/light_power.h"
#include "sense/variants/first_generation/optical/measurements.h"

namespace {
constexpr u8 kGainFactors[] = {3, 6, 9, 12, 18, 24, 48, 1};

// Returns the value of OpticalSample::second_type for light that is modulated with this frequency.
u8 modulation_code(u32 frequency) {
  constexpr u8 kFrequencies[] = {9, 18, 22, 27, 29, 31};
  const auto found = std::ranges::find(kFrequencies, frequency);
  if (found == std::end(kFrequencies)) KSQ_abort("[HAL] Unsupported mdm frequency");
  return static_cast<u8>(kFirstModulation + (found - kFrequencies));
}

u16 sample_flags(const OrvaneSampleWithSettings& sample, OrvaneTag tag) {
  const bool is_monitored = sample.kind == kGreenLight || sample.kind == kRedLight;
  const u16 clipped = tag.error8 ? kSampleClipped : kSampleValid;
  if (tag.saturated && is_monitored) return clipped | kSampleSaturated;
  return tag.saturated && !clipped ? u16{kSampleUnreliable} : clipped;
}

void fill_sample(const OrvaneSampleWithSettings& measured, u32 status, u16 rate, OpticalSample& sample) {
  const OrvaneTag tag{measured.tag};
  constexpr u8 kModulated = 5;
  const bool is_modulated = measured.flag == kModulated;
  const u64 value = measured.value;
  sample = {
      .rate = rate,
      .status = static_cast<u16>(status),
      .flags = sample_flags(measured, tag),
      .slot = measured.slot,
      .selections = {static_cast<u16>(1 << tag.sub), static_cast<u16>(4 << std::min<u32>(measured.type, 7))},
      .current = measured.current,
      .pair = measured.photodiodes,
      .mark = measured.kind,
      .gain = kGainFactors[measured.gain & 7],
      .offset = static_cast<s32>(measured.tag & 15),
      .type = is_modulated ? kModulatedSample : kUnmodulatedSample,
      .value = signed_value<24>(value >> 16),
      .second_type = is_modulated ? modulation_code(measured.modulation_frequency) : u8{kNoModulation},
      .second_value = signed_value<24>(value >> 40)};
}

void fill_section_header(FrameSection& section, FrameSectionKind kind, const FrameSection& first, u32 length,
                         u32 count) {
  section = {.kind = kind,
             .number = first.number,
             .time = first.time,
             .length = length,
             .tag = first.tag,
             .count = static_cast<u8>(count)};
}

// The samples of a frame that was measured with a certain pattern of the configuration.
struct PatternSamplePlan {
  u8 count;
  u8 entries[OpticalFrame::kMaxSamples];
  u16 codes[OpticalFrame::kMaxSamples];
  u16 rates[OpticalFrame::kMaxSamples];
};
PatternSamplePlan plans[OpticalConfiguration::kMaxPatterns];

// Returns the measurement's rate, which is lower than the frame rate if some patterns of the sequence lack it.
u16 measurement_rate(const OpticalConfiguration& configuration, char measurement) {
  const u32 length = static_cast<u32>(configuration.sequence.size());
  u32 count = 0;
  for (u32 position = 0; position < length; ++position)
    count += configuration.patterns[configuration.pattern_at(position)].find(measurement) !=
             std::string_view::npos;
  return static_cast<u16>(configuration.rate * count / std::max(length, 1u));
}

PatternSamplePlan plan_pattern(const OpticalConfiguration& configuration,
                               const OpticalConfiguration::MeasurementPattern& pattern) {
  PatternSamplePlan plan{};
  for (u32 entry = 0; entry < pattern.size(); ++entry) {
    const u32 measurement = static_cast<u8>(pattern[entry]),
              selection = used_photodiodes(configuration, measurement);
    for (u32 sub = 0; sub < 4 && plan.count < OpticalFrame::kMaxSamples; ++sub) {
      if (!(selection >> sub & 1)) continue;
      plan.entries[plan.count] = static_cast<u8>(entry);
      plan.rates[plan.count] = measurement_rate(configuration, pattern[entry]);
      plan.codes[plan.count++] = sample_code(measurement, sub);
    }
  }
  return plan;
}

// Returns the number of samples, or nothing if the chip has left one out.
std::optional<u32> build_samples(const OrvaneFrame& measured, u32 status, OpticalFrame& frame) {
  if (measured.pattern >= std::size(plans)) return 0;
  const PatternSamplePlan& plan = plans[measured.pattern];
  for (u32 i = 0; i < plan.count; ++i) {
    const OrvaneTag tag{measured.samples[i].tag};
    if (!tag.valid || tag.entry != plan.entries[i]) return {};
    fill_sample(measured.samples[i], status, plan.rates[i], frame.sample[i]);
  }
  std::memcpy(frame.sample_codes.codes, plan.codes, plan.count * sizeof plan.codes[0]);
  return plan.count;
}
// Returns whether a running algorithm of the group has requested a measurement that the current scan pattern does not
// contain.
bool lacks_measurement(u8 group) {
  u64 requests = 0;
  for_each_running_algorithm(group, kPrimaryAlgorithmList,
                             [&](const optical_alg_desc& algorithm) { requests |= algorithm.requests; });
  return requests & ~hw_arbiter_in_force.requests;
}

// Returns the groups' rates. They are cached, since they change only with the requests.
std::span<const u16, kOpticalAlgorithmGroupCount> current_group_rates() {
  static u64 requests;
  static u16 rates[kOpticalAlgorithmGroupCount];
  if (requests != hw_arbiter_in_force.requests) {
    requests = hw_arbiter_in_force.requests;
    for (u32 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
      rates[group] = static_cast<u16>(hw_arbiter_rate(group, requests, true));
  }
  return rates;
}

FrameContext context() {
  FrameContext context{.running = optical_alg_running_mask_all(), .enabled = optical_alg_enabled_mask_all()};
  const auto rates = current_group_rates();
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group) {
    context.missing[group] = lacks_measurement(group);
    context.rates[group] = rates[group];
  }
  return context;
}
}  // namespace

void set_expected_scan_pattern(u32 pattern) {
  const OpticalConfiguration& configuration = scan_pattern_configuration(pattern);
  for (u32 i = 0; i < std::size(plans); ++i)
    plans[i] = plan_pattern(configuration, configuration.patterns[i]);
}

bool build_optical_frame(const OrvaneFrame& measured, u32 status, OpticalFrame& frame) {
  static u32 number;
  frame.sample_section = {.kind = kSampleSection,
                          .number = number++,
                          .time = measured.time,
                          .length = sizeof frame.sample,
                          .tag = optical_settings.report_tag,
                          .count = 0};
  frame.sample[0] = {.status = static_cast<u16>(status)};
  const auto samples = build_samples(measured, status, frame);
  if (!samples) return false;
  const u32 count = *samples;
  frame.sample_section.count = static_cast<u8>(count);
  const FrameSection& first = frame.sample_section;
  fill_section_header(frame.context_section, kFrameContextSection, first, sizeof frame.context, 1);
  frame.context = context();
  fill_section_header(frame.sample_code_section, kFirstGenerationSampleCodeSection, first,
                      sizeof frame.sample_codes, count);
  frame.sample_codes.requests = hw_arbiter_in_force.requests;
  frame.sample_codes.count = static_cast<u8>(count);
  fill_section_header(frame.temperature_section, kTemperatureSection, first, sizeof frame.temperature, 1);
  frame.temperature = temperature_from_voltage(measured.temperature);
  fill_section_header(frame.power_section, kLightPowerSection, first, sizeof frame.power, 1);
  estimate_light_power(frame);
  fill_section_header(frame.motion_section, kMotionSection, first, 0, 0);
  return true;
}
