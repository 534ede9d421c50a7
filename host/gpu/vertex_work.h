// Describes vertex work for the firmware.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct VertexWorkRecords {
  alignas(32) GpuVertexWork work;
  alignas(8) u64 long_words[std::size(kVertexRegistersOf64Bits)];
  u32 words[std::size(kVertexRegistersOf32Bits)];
  GpuStoredVertexWork stored;
  WorkStream<GpuVertexStart, GpuVertexEnd> stream;
};

void fill_vertex_records(SharedRecord<VertexWorkRecords> records, const GpuWork& work,
                         const WorkParameters& parameters, SharedRecord<GpuVertexMasterState> block);

}  // namespace host
