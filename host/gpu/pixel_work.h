// Describes pixel work for the firmware: work that renders the results of vertex work, and plain work without them.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct PixelWorkRecords {
  alignas(32) GpuPixelWork work;
  alignas(8) u64 long_words[std::size(kPixelWork64BitRegisters)];
  u32 words[std::size(kPixelWork32BitRegisters)];
  u32 is_skipped, stop_requested;
  GpuStoredPixelWork stored;
  WorkStream<GpuFragmentStartCommand, GpuFragmentEndCommand> stream;
};

struct StandalonePixelWorkRecords {
  alignas(32) GpuStandalonePixelWork work;
  alignas(8) u64 long_words[std::size(kStandalonePixelWork64BitRegisters)];
  u32 words[std::size(kStandalonePixelWork32BitRegisters)];
  GpuStoredPixelWork stored;
  WorkStream<GpuStandaloneFragmentStartCommand, GpuStandaloneFragmentEndCommand> stream;
};

void fill_pixel_records(SharedRecord<PixelWorkRecords> records, const GpuWork& work,
                        const WorkParameters& parameters, SharedRecord<GpuPixelMasterState> block);
void fill_standalone_pixel_records(SharedRecord<StandalonePixelWorkRecords> records, const GpuWork& work,
                                   const WorkParameters& parameters, SharedRecord<GpuPixelMasterState> block);

}  // namespace host
