// How compute work is written down for the firmware.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct ComputeWorkRecords {
  alignas(32) GpuComputeWork work;
  alignas(8) u64 values[std::size(kComputeLongWords)];
  GpuStoredCompute stored;
  // Start it or let it go on, wait until it ends or is stopped, write its stamp. The GPU's time is taken around it.
  struct [[gnu::packed]] Stream {
    GpuTimestampCommand begins;
    GpuComputeStart start;
    u32 wait;
    GpuTimestampCommand ends;
    GpuComputeEnd end;
    u32 retire;
  } stream;
};

void describe_compute_work(Placed<ComputeWorkRecords> records, const GpuWork& work, const WorkPlace& place,
                           Placed<GpuComputeBlock> block);

}  // namespace host
