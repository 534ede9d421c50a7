// How vertex work is written down for the firmware.
#pragma once
#include "host/gpu/work_description.h"

namespace host {

struct VertexWorkRecords {
  alignas(32) GpuVertexWork work;
  alignas(8) u64 long_words[std::size(kVertexLongWords)];
  u32 words[std::size(kVertexWords)];
  GpuStoredVertex stored;
  struct [[gnu::packed]] Stream {
    GpuTimestampCommand begins;
    GpuVertexStart start;
    u32 wait;
    GpuTimestampCommand ends;
    GpuVertexEnd end;
    u32 retire;
  } stream;
};

void describe_vertex_work(Placed<VertexWorkRecords> records, const GpuWork& work, const WorkPlace& place,
                          Placed<GpuVertexBlock> block);

}  // namespace host
