#include <algorithm>

#include "sense/heart_rate/algorithms/frames.h"

namespace {
#pragma pack(push, 1)
struct ChannelRecord {
  static constexpr u32 kMaxSamples = 10;
  u8 is_skipped, count;
  struct {
    u8 place;  // index in the frame
    u16 status;
    s32 values[2];
  } samples[kMaxSamples];
  MotionSample motion[2];
  u32 running, enabled;
  u8 zeros[46];
};
#pragma pack(pop)
static_assert(sizeof(ChannelRecord) == 200);
}  // namespace

void send_channel_record(const AlgorithmInput& input, std::span<const ChannelSampleCodes> channels,
                         bool is_skipped) {
  ChannelRecord record{
      .is_skipped = is_skipped, .running = input.context.running, .enabled = input.context.enabled};
  for (const auto& [code, none] : channels)
    if (const OpticalSample* const sample = optical_slot_find(input, code))
      record.samples[record.count++] = {static_cast<u8>(sample - input.samples.data()),
                                        sample->flags,
                                        {sample->value, sample->second_value}};
  std::copy_n(input.motion.begin(), std::min(input.motion.size(), std::size(record.motion)), record.motion);
  telurix_bulk_send(kChannelRecord, input.head.time, record);
}
