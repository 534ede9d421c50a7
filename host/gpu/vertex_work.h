// Describes vertex work for the firmware.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct VertexWorkRecords {
  alignas(32) GpuVertexWork work;
  alignas(8) u64 long_words[std::size(kVertexWork64BitRegisters)];
  u32 words[std::size(kVertexWork32BitRegisters)];
  GpuStoredVertexWork stored;
  WorkStream<GpuVertexStartCommand, GpuVertexEndCommand> stream;
};

void fill_vertex_records(SharedRecord<VertexWorkRecords> records, const GpuWork& work,
                         const WorkParameters& parameters, SharedRecord<GpuVertexMasterState> block);

}  // namespace host
