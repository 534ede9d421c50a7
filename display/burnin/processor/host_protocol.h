// Requests of the burn-in processor to a host that stores the history of the panel and performs the calculations.
#pragma once
#include "display/burnin/processor/statistics.h"
#include "display/protocol/call.h"

struct [[gnu::packed]] BicHostUpdateReply {
  std::array<u32, 3> offsets;  // offsets of the colours in the buffer, as determined by the host
  u32 status;                  // 0: success, as for all requests here
};

// Loss of light in up to 102 regions of the panel: lowest, median and highest loss for each colour
struct BicHostRegions {
  static constexpr u32 kMaxRegions = 102;
  enum Statistic : u32 { kLowest, kMedian, kHighest, kStatisticCount };
  std::array<std::array<std::array<u16, kMaxRegions>, 3>, kStatisticCount> losses;
};
static_assert(sizeof(BicHostRegions) == 1836);

// Asks the host for the gains that compensate the burn-in. The host writes them to `buffer`: 16 bits for each sample of
// each colour.
struct [[gnu::packed]] BicHostRequest {
  u64 buffer;
  std::array<u32, 3> offsets;  // position of each colour in bytes
  std::array<double, 3> unused0;
  BimStatistics statistics;  // the latest known statistics
  BicHostRegions regions;
  bool has_no_buffer;
  u8 unused1;
  bool has_no_regions;
  u8 unused2[3];
};
static_assert(sizeof(BicHostRequest) == 2528);
struct [[gnu::packed]] BicHostReply {
  std::array<u32, 3> sizes;  // sizes of the maps; ignored, because the firmware creates the maps
  std::array<double, 3> highest_gains;
  BimStatistics statistics;
  BicHostRegions regions;
  u32 status;
  u8 unused[2];
};
static_assert(sizeof(BicHostReply) == 2520);

namespace driver_calls {
inline constexpr Call<'D750', void(u32 width, u32 height, u32 is_interleaved, u32 gain_parameters)>
    burn_in_panel;
inline constexpr Call<'D751', BicHostUpdateReply(u64 buffer, std::array<u32, 3> offsets, u32 is_wide,
                                                 bool has_no_buffer)>
    burn_in_update;
inline constexpr Call<'D752', u32()> burn_in_has_regions;
inline constexpr Call<'D753', BicHostReply(const BicHostRequest& request)> burn_in_gains;
inline constexpr Call<'D754', u32()> burn_in_regions;
inline constexpr Call<'D755', u32(u64 buffer, bool has_no_buffer)> burn_in_save;
inline constexpr Call<'D756', u32(u64 buffer, bool has_no_buffer)> burn_in_bring;
inline constexpr Call<'D757', u32()> burn_in_takes_coarse;
inline constexpr Call<'D758', u32(u64 buffer, bool has_no_buffer)> burn_in_save_coarse;
inline constexpr Call<'D759', u32(u64 buffer, bool has_no_buffer)> burn_in_bring_coarse;
}  // namespace driver_calls
