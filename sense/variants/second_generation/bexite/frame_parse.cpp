#include "sense/variants/second_generation/bexite/frame_parse.h"

#include <algorithm>
#include <utility>

#include "sense/platform/timebase.h"

bexite_frame_record bexite_record;

namespace {
// For each resource, the kinds of the first and the second sample that each half of the photodiodes delivers in a slot.
// If `side_mode` is 1, there is no second sample.
u8 kinds[kBexiteResourceCount][2];
// Configured number of slots, even if the latest frame has no samples of the resource.
u8 slots[kBexiteResourceCount];

u8 sample_kind(u32 resource, bool is_second) {
  const auto& measured = bexite_record.resources[resource];
  const bool is_plain = measured.mode == 0;
  if (measured.side_mode == 1) return is_plain ? 0 : 5;
  if (!is_plain) return is_second ? 7 : 6;
  if (!is_second) return 1;
  constexpr u8 kSecondKinds[] = {3, 2, 4, 3};  // for each value of a setting that only the first resource has
  return kSecondKinds[resource ? 0u : bexite_regs.get({0, 0xC2, 8, 2})];
}

void copy_configuration() {
  for (u32 i = 0; i < kBexiteResourceCount; ++i) {
    auto& resource = bexite_record.resources[i];
    resource.period = bexite_regs.get(kBexiteMeasurementPeriod[i]);
    slots[i] = static_cast<u8>(bexite_regs.get(kBexiteSlotCount[i]));
    resource.slots = slots[i];
    resource.sample_mode = static_cast<u8>(bexite_regs.get(kBexiteSampleMode[i]));
    const u32 mode = bexite_regs.get(kBexiteMode[i]);
    resource.mode = static_cast<u8>(i ? !mode : mode);
    u8 side_mode;
    if (bexite_pri_get_side_mode(i, &side_mode) == CommStatus::ok) resource.side_mode = side_mode;
    for (const bool is_second : {false, true}) kinds[i][is_second] = sample_kind(i, is_second);
  }
  for (u32 half = 0; half < 3; ++half) {
    for (u32 i = 0; i < std::size(bexite_record.channels); ++i)
      ignore(bexite_pri_get_channel_field(i, half, &bexite_record.channels[i][half]));
    for (u32 i = 0; i < kBexitePhotodiodePairCount; ++i)
      ignore(bexite_pri_get_pair_field(i, half, &bexite_record.pairs[i][half]));
  }
  for (u32 i = 0; i < std::size(bexite_record.selectors); ++i)
    ignore(bexite_pri_get_field(i, &bexite_record.selectors[i]));
  for (u32 i = 0; i < std::size(bexite_record.gains); ++i)
    ignore(bexite_pri_get_gain_field(i, &bexite_record.gains[i]));
  for (u32 i = 0; i < kBexiteLedSelectorCount; ++i)
    ignore(bexite_pri_get_ext_bit(&bexite_record.marks[i], i));
}

// Fields that do not apply to a sample keep their previous values.
void parse(const BexiteSampleWord& word, BexiteSample& sample) {
  const u32 resource = word.resource, slot = word.slot, half = word.half;
  sample.resource = static_cast<u8>(resource);
  sample.slot = static_cast<u8>(slot);
  sample.half = static_cast<u8>(half);
  sample.kind = kinds[resource][word.is_second];
  sample.level = static_cast<u8>(word.level);
  sample.word = word.word;
  if (!resource) sample.pair = bexite_record.pairs[slot][half];
  if (slot >= kBexiteMaxSlots[resource]) return;
  sample.selector = resource ? bexite_record.gains[slot] : bexite_record.selectors[slot];
  sample.mark = bexite_record.marks[sample.selector];
  const u32 channel = resource ? slots[0] + slot : slot;
  if (slot < slots[resource] && channel < std::size(bexite_record.channels))
    sample.channel = bexite_record.channels[channel][half];
}

// Returns the number of samples in the frame. The chip leaves the words of missing samples empty.
u32 count_samples(const BexiteFrame& frame) {
  u32 count = kBexiteSampleCount;
  while (count && !bexite_sample(frame, count - 1).word) --count;
  return count;
}
}  // namespace

void bexite_pri_frame_parse(const BexiteFrame* frame, bool refresh) {
  bexite_frame_record& record = bexite_record;
  if (!frame || refresh)
    for (auto& resource : record.resources) resource.frames = 0;
  if (!frame) return;
  const bool is_configured = bexite_sample(*frame, 0).is_configured;
  record.flags &= bexite_frame_record::kRestarted;
  if (is_configured || refresh) {
    copy_configuration();
    constexpr u32 kFlags[] = {bexite_frame_record::kFirstResourceConfigured,
                              bexite_frame_record::kSecondResourceConfigured};
    for (u32 i = 0; i < kBexiteResourceCount; ++i)
      if (is_configured && std::exchange(bexite_resource_changed[i], false)) record.flags |= kFlags[i];
  }
  record.time = to_sensing_time(frame->ticks(), kTicksPerSecond);
  record.first_word = frame->words[0];
  static u32 last_count;
  const u32 count = count_samples(*frame);
  bool has[kBexiteResourceCount] = {};
  for (u32 i = 0; i < count; ++i) {
    const BexiteSampleWord word = bexite_sample(*frame, i);
    parse(word, record.samples[i]);
    has[word.resource] = true;
  }
  if (count < last_count) std::fill(record.samples + count, record.samples + last_count, BexiteSample{});
  last_count = count;
  for (u32 i = 0; i < kBexiteResourceCount; ++i) record.resources[i].frames += has[i];
  record.resources[1].slots = has[1] ? slots[1] : u8{0};
}
