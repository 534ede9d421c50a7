#include "sense/variants/second_generation/optical/frame_builder.h"

#include <algorithm>

#include "sense/front_ends/signed_value.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/settings.h"
#include "sense/variants/second_generation/optical/arbiter.h"
#include "sense/variants/second_generation/optical/measurements.h"

namespace {
constexpr u8 kSkinSampleTypes[] = {9, 10, 11, 11, 11, 12, 13, 14};
u8 type_of(const BexiteSample& sample) {
  return sample.resource ? kSkinSampleTypes[sample.kind & 7] : static_cast<u8>(sample.kind + 1);
}

u16 flags_of(const BexiteSample& sample, BexiteSampleWord word) {
  const u16 clipped = word.is_clipped ? kSampleClipped : 0;
  if (word.has_selector_error && sample.mark) return clipped | kSampleSaturated;
  return word.is_doubtful && !clipped ? u16{kSampleUnreliable} : clipped;
}

// The parts of a frame that stay the same until the chip gets new settings. The chip makes each measurement in a slot
// of its own. In a slot, each half of the photodiodes takes one or two samples; if there are two, one is taken with the
// LED and the other one without it.
struct SamplePlan {
  OpticalSample sample;
  u16 code;
  // Indices of the chip's samples, counted from the first sample of the same resource (heart rate or skin contact).
  u8 first, second;
};
struct ResourceSamplePlan {
  bool is_valid;
  u8 pattern;
  u8 count;
  u8 measured;  // number of samples that the chip takes; two of them can form one sample of the frame
  SamplePlan samples[SecondGenerationFrame::kMaxSamples];
};
ResourceSamplePlan plans[kBexiteResourceCount];

OpticalSample make_sample_template(const BexiteSample& first, const BexiteSample& second, u32 rate) {
  return {.rate = static_cast<u16>(rate),
          .slot = first.slot,
          .selections = {static_cast<u16>(1 << first.selector), static_cast<u16>(1 << first.half)},
          .pair = static_cast<u8>(1 << first.pair),
          .mark = first.mark,
          .gain = static_cast<u8>(agc_gain_from_code(first.channel)),
          .type = type_of(first),
          .second_type = type_of(second)};
}

void build_plan(const bexite_frame_record& record, u32 resource, u32 start, ResourceSamplePlan& plan) {
  constexpr u32 kUnitsPerSecond = 32768, kBothHalves = 2;
  const auto& measured = record.resources[resource];
  const auto pattern = hal_pattern_measurements(resource, hw_arbiter_in_force[resource].pattern);
  const u32 halves = measured.sample_mode == kBothHalves ? 2 : 1, step = std::max<u32>(measured.side_mode, 1);
  const u32 rate = measured.period ? kUnitsPerSecond / measured.period : 0;
  const u32 slots = std::min<u32>(measured.slots, static_cast<u32>(pattern.size()));
  plan = {.is_valid = true,
          .pattern = static_cast<u8>(hw_arbiter_in_force[resource].pattern),
          .count = 0,
          .measured = static_cast<u8>(measured.slots * halves * step),
          .samples = {}};
  for (u32 slot = 0, at = 0; slot < slots; ++slot)
    for (u32 half = 0; half < halves && start + at + step <= kBexiteSampleCount; ++half, at += step) {
      const BexiteSample* const samples = &record.samples[start + at];
      plan.samples[plan.count++] = {.sample = make_sample_template(samples[0], samples[step - 1], rate),
                                    .code = sample_code_of_photodiode_half(pattern[slot], half),
                                    .first = static_cast<u8>(at),
                                    .second = static_cast<u8>(at + step - 1)};
    }
}

void fill_sample(const BexiteSample& first, const BexiteSample& second, u16 status, OpticalSample& sample) {
  const BexiteSampleWord word{first.word};
  sample.status = status;
  sample.flags = flags_of(first, word);
  sample.current = first.level;
  sample.offset = signed_value<10>(word.offset);
  sample.value = static_cast<s32>(first.word);
  sample.second_value = static_cast<s32>(second.word);
}

// Writes the chip's samples into the frame: first those of the first resource (heart rate), then those of the second
// one (skin contact). One of them may be missing, since they measure at different rates. Returns the number of samples.
u32 hal_slot_fill(const bexite_frame_record& record, u16 status, SecondGenerationFrame& frame) {
  u32 count = 0, start = 0;
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource) {
    if (!record.resources[resource].slots || start == kBexiteSampleCount ||
        record.samples[start].resource != resource)
      continue;
    ResourceSamplePlan& plan = plans[resource];
    if (!plan.is_valid || plan.pattern != hw_arbiter_in_force[resource].pattern)
      build_plan(record, resource, start, plan);
    for (u32 i = 0; i < plan.count && count < SecondGenerationFrame::kMaxSamples; ++i, ++count) {
      const SamplePlan& each = plan.samples[i];
      frame.sample[count] = each.sample;
      fill_sample(record.samples[start + each.first], record.samples[start + each.second], status,
                  frame.sample[count]);
      frame.sample_codes.codes[count] = each.code;
    }
    start = std::min<u32>(start + plan.measured, kBexiteSampleCount);
  }
  for (u32 i = count; i < SecondGenerationFrame::kMaxSamples; ++i) {
    frame.sample[i] = {.status = status};
    frame.sample_codes.codes[i] = kNoSampleCode;
  }
  return count;
}
}  // namespace

static u32 number;
void restart_frame_numbers() { number = 0; }

bool build_optical_frame(const bexite_frame_record& record, u32 status, SecondGenerationFrame& frame) {
  constexpr u32 kNew = bexite_frame_record::kRestarted | bexite_frame_record::kFirstResourceConfigured |
                       bexite_frame_record::kSecondResourceConfigured;
  if (record.flags & kNew)
    for (ResourceSamplePlan& plan : plans) plan.is_valid = false;
  const u8 count = static_cast<u8>(hal_slot_fill(record, static_cast<u16>(status), frame));
  if (!count) return false;
  const u8 tag = optical_settings.report_tag;
  const auto head = [&](FrameSectionKind kind, u32 length, u8 records) {
    return FrameSection{
        .kind = kind, .number = number, .time = record.time, .length = length, .tag = tag, .count = records};
  };
  frame.sample_section = head(kSampleSection, sizeof frame.sample, count);
  frame.motion_section = head(kMotionSection, 106, SecondGenerationFrame::kMaxMotionSamples);
  frame.context_section = head(kFrameContextSection, sizeof frame.context, 1);
  frame.context = {.running = optical_alg_running_mask_all(), .enabled = optical_alg_enabled_mask_all()};
  frame.sample_code_section = head(kSecondGenerationSampleCodeSection, sizeof frame.sample_codes, 1);
  frame.sample_codes.requests = hw_arbiter_in_force[0].key | hw_arbiter_in_force[1].key;
  frame.sample_codes.count = count;
  ++number;
  return true;
}
