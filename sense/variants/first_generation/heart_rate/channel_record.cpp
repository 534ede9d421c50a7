#include <algorithm>

#include "sense/heart_rate/algorithms/frames.h"

namespace {
// Calls `function` for the channels' samples in order, up to the first sample that the frame lacks.
template <typename Function>
void for_each_sample(const AlgorithmInput& input, std::span<const ChannelSampleCodes> channels,
                     Function function) {
  for (const auto& [first, second] : channels)
    for (const u16 code : {first, second}) {
      if (code == kNoSampleCode) continue;
      const OpticalSample* const sample = optical_slot_find(input, code);
      if (!sample) return;
      function(*sample);
    }
}
}  // namespace

void send_channel_record(const AlgorithmInput& input, std::span<const ChannelSampleCodes> channels,
                         bool is_skipped) {
#pragma pack(push, 1)
  struct Record {
    u32 number;
    u8 sample_count, samples[64];
    u16 status[64], flags[64], currents[64];
    u8 motion_present[9];
    u16 motion_status[9];
    u8 is_skipped;
    u16 rates[64];
    u32 running, enabled;
  };
#pragma pack(pop)
  static_assert(sizeof(Record) == 617);
  Record record{.number = input.head.number,
                .sample_count = static_cast<u8>(input.samples.size()),
                .is_skipped = is_skipped,
                .running = input.context.running,
                .enabled = input.context.enabled};
  u32 count = 0;
  for_each_sample(input, channels, [&](const OpticalSample& sample) {
    record.samples[count] = static_cast<u8>(&sample - input.samples.data());
    record.status[count] = sample.status;
    record.flags[count] = sample.flags;
    record.currents[count] = sample.current;
    record.rates[count++] = sample.rate;
  });
  for (u32 i = 0; i < std::min<std::size_t>(input.motion.size(), 9); ++i) {
    record.motion_present[i] = input.motion[i].present;
    record.motion_status[i] = input.motion[i].status;
  }
  telurix_bulk_send(kChannelRecord, input.head.time, record);
}
