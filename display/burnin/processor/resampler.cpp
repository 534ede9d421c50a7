#include "display/burnin/processor/resampler.h"

#include <algorithm>
#include <vector>

#include "display/burnin/processor/map_decoder.h"
#include "display/burnin/processor/map_encoder.h"

namespace {
// Adds a row of the source map to the sums of the blocks that it crosses. A row consists of runs of 128 samples
// (map_format.h), and the last run may extend beyond the row. Returns false if the map is damaged.
bool add_row_to_sums(const BicMapFormat& format, const BicResampleRequest& request, u32 row,
                     std::vector<u32>& sums) {
  const u32 runs = BicMapFormat::runs_per_row(request.source_width);
  for (u32 i = 0; i < runs; ++i) {
    BicSampleRun run;
    if (!decode_bic_map_run(format, request.source.table[row * runs + i], request.source.data, run))
      return false;
    const u32 first = i * BicMapFormat::kRunLength,
              end = std::min(first + BicMapFormat::kRunLength, request.source_width);
    for (u32 column = first; column < end; ++column) sums[column / request.scale.x] += run[column - first];
  }
  return true;
}
}  // namespace

bool bic_map_decode(const BicMapFormat& source, const BicMapFormat& result, const BicResampleRequest& request,
                    u32& data_size) {
  const u32 runs = BicMapFormat::runs_per_row(request.source_width);
  if (request.source.table.size() < u64{runs} * request.source_height) return false;
  BicMapEncoder encoder(result, request.width, request.result.table, request.result.data);
  std::vector<u32> sums((request.source_width + request.scale.x - 1) / request.scale.x);
  u32 rows = 0;
  for (u32 y = 0; y < request.height; ++y) {
    const u32 first = y * request.scale.y;
    if (first < request.source_height) {
      rows = std::min<u32>(request.scale.y, request.source_height - first);
      std::ranges::fill(sums, 0);
      for (u32 row = first; row < first + rows; ++row)
        if (!add_row_to_sums(source, request, row, sums)) return false;
    }
    for (u32 x = 0; x < request.width; ++x) {
      const u32 block = std::min(x, static_cast<u32>(sums.size()) - 1);
      const u32 columns = std::min<u32>(request.scale.x, request.source_width - block * request.scale.x);
      encoder.add(sums[block] / (rows * columns));
    }
  }
  data_size = encoder.pad_data();
  return encoder.all_data_fits();
}
