#include "sense/variants/second_generation/optical/frame_builder.h"

#include <algorithm>

#include "sense/optical/algorithm.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/settings.h"
#include "sense/variants/second_generation/optical/arbiter.h"
#include "sense/variants/second_generation/optical/measurements.h"

namespace {
constexpr u8 kSkinTypes[] = {9, 10, 11, 11, 11, 12, 13, 14};
u8 type_of(const BexiteSample& sample) {
  return sample.resource ? kSkinTypes[sample.kind & 7] : static_cast<u8>(sample.kind + 1);
}

u16 flags_of(const BexiteSample& sample, BexiteSampleWord word) {
  const u16 clipped = word.is_clipped ? kSampleClipped : 0;
  if (word.has_selector_error && sample.mark) return clipped | kSampleSaturated;
  return word.is_doubtful && !clipped ? u16{kSampleDoubtful} : clipped;
}

// Each half of a slot is measured once, or with our light and then without.
void fill(const BexiteSample& first, const BexiteSample& second, OpticalSample& sample) {
  const BexiteSampleWord word{first.word};
  constexpr u32 kOffsetBits = 10;
  sample = {
      .rate = sample.rate,
      .status = sample.status,
      .flags = flags_of(first, word),
      .slot = first.slot,
      .light = static_cast<u16>(1 << first.selector),
      .photodiodes = static_cast<u16>(1 << first.half),
      .current = first.level,
      .pair = static_cast<u8>(1 << first.pair),
      .mark = first.mark,
      .gain = static_cast<u8>(agc_gain(first.channel)),
      .offset = static_cast<s32>(static_cast<u32>(word.offset) << (32 - kOffsetBits)) >> (32 - kOffsetBits),
      .type = type_of(first),
      .value = static_cast<s32>(first.word),
      .second_type = type_of(second),
      .second_value = static_cast<s32>(second.word)};
}

// The samples of one resource behind those of the other. A frame has only those that were due.
class SampleWriter {
 public:
  SampleWriter(const bexite_frame_record& record, u32 status, SecondOpticalFrame& frame)
      : record_(record), status_(static_cast<u16>(status)), frame_(frame) {}

  void hal_slot_fill(u32 resource) {
    constexpr u32 kUnitsPerSecond = 32768, kBothHalves = 2;
    const auto& measured = record_.resources[resource];
    const auto pattern = hal_pattern(resource, hw_arbiter_in_force[resource].pattern);
    const u32 halves = measured.sample_mode == kBothHalves ? 2 : 1,
              step = std::max<u32>(measured.side_mode, 1);
    const u32 rate = measured.period ? kUnitsPerSecond / measured.period : 0;
    for (u32 slot = 0; slot < measured.slots; ++slot)
      for (u32 half = 0; half < halves; ++half, entry_ += step) {
        if (count_ == SecondOpticalFrame::kSamples || entry_ + step > kBexiteSamples) return;
        if (record_.samples[entry_].resource != resource) return;
        if (slot >= pattern.size()) continue;  // the host's own
        OpticalSample& sample = frame_.sample[count_];
        sample.rate = static_cast<u16>(rate);
        sample.status = status_;
        fill(record_.samples[entry_], record_.samples[entry_ + step - 1], sample);
        frame_.keys.codes[count_++] = half_code(pattern[slot], half);
      }
  }

  u32 finish() {
    for (u32 i = count_; i < SecondOpticalFrame::kSamples; ++i) {
      frame_.sample[i] = {.status = status_};
      frame_.keys.codes[i] = kNoSampleCode;
    }
    return count_;
  }

 private:
  const bexite_frame_record& record_;
  const u16 status_;
  SecondOpticalFrame& frame_;
  u32 entry_ = 0, count_ = 0;
};
}  // namespace

static u32 number;
void restart_frame_numbers() { number = 0; }

bool build_optical_frame(const bexite_frame_record& record, u32 status, SecondOpticalFrame& frame) {
  SampleWriter writer(record, status, frame);
  writer.hal_slot_fill(0);
  writer.hal_slot_fill(1);
  const u8 count = static_cast<u8>(writer.finish());
  if (!count) return false;
  const u8 tag = optical_settings.report_tag;
  const auto head = [&](FrameSectionKind kind, u32 length, u8 records) {
    return FrameSection{
        .kind = kind, .number = number, .time = record.time, .length = length, .tag = tag, .count = records};
  };
  frame.sample_section = head(kSampleSection, sizeof frame.sample, count);
  frame.motion_section = head(kMotionSection, 106, SecondOpticalFrame::kMotions);
  frame.context_section = head(kContextSection, sizeof frame.context, 1);
  frame.context = {.running = optical_alg_running_mask_all(), .enabled = optical_alg_enabled_mask_all()};
  frame.key_section = head(kSecondKeySection, sizeof frame.keys, 1);
  frame.keys.requests = hw_arbiter_in_force[0].key | hw_arbiter_in_force[1].key;
  frame.keys.count = count;
  ++number;
  return true;
}
