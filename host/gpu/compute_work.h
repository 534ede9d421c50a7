// Describes compute work for the firmware.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct ComputeWorkRecords {
  alignas(32) GpuComputeWork work;
  alignas(8) u64 values[std::size(kComputeWork64BitRegisters)];
  GpuStoredComputeWork stored;
  WorkStream<GpuComputeStartCommand, GpuComputeEndCommand> stream;
};

void fill_compute_records(SharedRecord<ComputeWorkRecords> records, const GpuWork& work,
                          const WorkParameters& parameters, SharedRecord<GpuComputeMasterState> block);

}  // namespace host
