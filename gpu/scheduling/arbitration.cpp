#include "gpu/scheduling/arbitration.h"

#include <algorithm>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/scheduling/gpu_time.h"
#include "gpu/work/in_flight.h"

namespace {
constexpr u32 kTotalShares = 16;
// The GPU counts each data master's use in a different unit. Divided by these numbers, the counts are comparable.
constexpr u32 kUsageDivisors[kDataMasterCount] = {3, 5, 2};

union DataMasterShares {
  static constexpr u32 offset = 0x10918;
  u64 word = 0;
  Field64<0, 4> compute;
  Field64<5, 9> pixel;
  Field64<10, 14> vertex;
  Bit64<26> is_set;
  Field64<32, 63> unused;
};

u64 busy[kDataMasterCount];  // GPU time that each data master has used since the start, in the GPU's units
// Recent GPU use by the work of each priority level, and the number of samples.
u32 used[kDataMasterCount][kGpuPriorityLevelCount], samples;
u8 last_levels[kDataMasterCount];

void set_shader_core_shares(u64 vertex, u64 pixel, u64 compute) {
  modify<DataMasterShares>(kpqGpu, [=](DataMasterShares& shares) {
    shares.vertex = vertex;
    shares.pixel = pixel;
    shares.compute = compute;
    shares.is_set = 1;
  });
}

void record_usage(u32 data_master) {
  const u64 before = total_usage(data_master);
  kpqCollectCounters(data_master, kAllGpuInstancesMask);
  busy[data_master] += consume_busy_time(data_master);
  used[data_master][last_levels[data_master]] += static_cast<u32>(total_usage(data_master) - before);
}

// For tests: gives the data masters random shares of the GPU. The table contains the shares of vertex and pixel work
// for each of the six possible orders of the three data masters; compute work gets the rest.
void randomize_shares() {
  constexpr struct {
    u32 vertex, pixel;
  } kOrders[3][2] = {{{9, 4}, {9, 2}}, {{2, 9}, {4, 9}}, {{4, 2}, {2, 4}}};
  const u64 cycles = read_gpu_cycles();
  const u64 chance = cycles ^ cycles >> 8;
  const auto& [vertex, pixel] = kOrders[chance % 3][chance & 1];
  modify<DataMasterShares>(kpqGpu, [=](DataMasterShares& shares) {
    shares.vertex = vertex;
    shares.pixel = pixel;
    shares.compute = std::min(kTotalShares - vertex - pixel, 10u);
    shares.unused = 0;
  });
}
}  // namespace

u64 total_usage(u32 data_master) { return busy[data_master] / kUsageDivisors[data_master]; }

void kpqArbiterSample(u32 keeps_shares) {
  if (kpqConfiguration.has_energy_counters) return;
  ++samples;
  for (u32 d = 0; d < kDataMasterCount; ++d) record_usage(d);
  if (samples % 4 == 0) std::fill_n(&used[0][0], kDataMasterCount * kGpuPriorityLevelCount, 0);
  if (!keeps_shares && !kpqSettings.arbitration_is_off)
    kpqArbiterWeights(levels_with_work_in_flight(kVertex), levels_with_work_in_flight(kPixel),
                      levels_with_work_in_flight(kCompute));
}

void kpqArbiterWeights(u64 vertex, u64 pixel, u64 compute) {
  constexpr u32 kNone = 0x8000'0000, kMax = 255;
  const u64 in_flight[kDataMasterCount] = {vertex, pixel, compute};
  u32 working = 0;
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    last_levels[d] =
        static_cast<u8>(in_flight[d] ? most_urgent_priority_level(in_flight[d]) : kLowestPriorityLevel);
    working += in_flight[d] != 0;
  }
  if (!working) return;
  if (working == 1) {
    set_shader_core_shares(vertex ? kTotalShares : 0, pixel ? kTotalShares : 0, compute ? kTotalShares : 0);
    return;
  }
  u32 weights[kDataMasterCount], scores[kDataMasterCount]{}, shares[kDataMasterCount]{};
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    const u32 level = last_levels[d];
    constexpr u32 kLevelShift = 29;  // so that the level takes precedence over the GPU time used so far
    weights[d] = in_flight[d] ? used[d][level] | level << kLevelShift : kNone;
  }
  const u32 least = *std::min_element(weights, weights + kDataMasterCount);
  u32 sum = 0, given = 0;
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    if (in_flight[d]) scores[d] = kMax - std::min(weights[d] - least, kMax);
    sum += scores[d];
  }
  for (u32 d = 0; d < kDataMasterCount; ++d) {
    if (sum) shares[d] = scores[d] * kTotalShares / sum;
    given += shares[d];
  }
  set_shader_core_shares(shares[kVertex], shares[kPixel] + kTotalShares - given, shares[kCompute]);
}

namespace {
// Calculates new shares when work of `channel` begins (`begins` is 1) or has ended (0), but only if the channel is more
// urgent than all other work in flight on its data master.
void update_shares(const Channel& channel, u64 begins) {
  const bool is_fixed = kpqConfiguration.fixed_arbitration & 1 || kpqSettings.keeps_shares_between_checks ||
                        kpqSettings.arbitration;
  u64 in_flight[kDataMasterCount];
  for (u32 d = 0; d < kDataMasterCount; ++d) in_flight[d] = levels_with_work_in_flight(d);
  u64& own = in_flight[channel.data_master];
  if (is_fixed || (own && most_urgent_priority_level(own) <= channel.level)) return;
  own += begins << 16 * channel.level;
  kpqArbiterWeights(in_flight[kVertex], in_flight[kPixel], in_flight[kCompute]);
}
}  // namespace

void on_channel_work_added(const Channel& channel) { update_shares(channel, 1); }
void on_channel_work_completed(const Channel& channel) {
  record_usage(channel.data_master);
  update_shares(channel, 0);
}

void apply_test_arbitration(u32 tick) {
  enum Mode : u32 { kByUsage, kRandom, kFixedSharesRequested, kFixedSharesApplied };
  constexpr u32 kAcknowledged = 2;
  if (kpqSettings.keeps_shares_between_checks == 1) {
    kpqSettings.keeps_shares_between_checks = kAcknowledged;
    kpqStateArea->settings.keeps_shares_between_checks = kAcknowledged;
  }
  const u32 word = kpqSettings.arbitration_word;
  if (kpqSettings.arbitration == kFixedSharesRequested) {
    write(kpqGpu, DataMasterShares{word});
    kpqSettings.arbitration = kFixedSharesApplied;
    kpqStateArea->settings.arbitration = kFixedSharesApplied;
  } else if (kpqSettings.arbitration == kRandom && word && tick % word == 0) {
    randomize_shares();
  }
}
