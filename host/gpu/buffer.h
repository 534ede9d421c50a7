// A parameter buffer: memory in which vertex work stores the geometry that pixel work renders. The host adds memory in
// blocks, even while work is running.
#pragma once
#include "gpu/protocol/memory.h"
#include "host/gpu/address_space.h"
#include "host/gpu/shared_pool.h"

namespace host {

class GpuBuffer {
 public:
  static constexpr u32 kMaxBlocks = 64, kPagesPerBlock = 32;

  GpuBuffer(SharedMemoryPool& pool, GpuAddressSpace& addresses, u32 id, u32 blocks);

  void add_block();
  void discard_work();                     // marks the buffer as unused by any work
  std::span<const u32> page_list() const;  // the page list that the firmware has written

  const u32 id;
  const SharedRecord<GpuParameterBuffer> record;
  const SharedRecord<GpuBufferStatistics> use;
  const SharedRecord<u32> issued;  // number of vertex work items submitted with this buffer
  u32 blocks_announced = 0;        // number of blocks announced to the firmware

  u32 blocks() const { return control_->write; }

 private:
  GpuAddressSpace& addresses_;
  SharedRecord<GpuMemoryBlockRing> control_;
  GpuAddressSpace::MappedBuffer list_, ring_;
};

// The results of vertex work, for the pixel work that renders them.
struct GpuVertexResults {
  GpuBuffer* buffer;
  SharedRecord<GpuGeometryState> state;
};

}  // namespace host
