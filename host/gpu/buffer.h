// A parameter buffer: memory for what vertex work makes and pixel work renders. The host gives it by blocks, also while
// work runs.
#pragma once
#include "gpu/protocol/memory.h"
#include "host/gpu/address_space.h"
#include "host/gpu/shared_pool.h"

namespace host {

class GpuBuffer {
 public:
  static constexpr u32 kMostBlocks = 64, kPagesOfBlock = 32;

  GpuBuffer(SharedPool& pool, GpuAddressSpace& addresses, u32 id, u32 blocks);

  void add_block();
  void give_up_work();                     // nobody uses it any more
  std::span<const u32> page_list() const;  // as the firmware has laid it out

  const u32 id;
  const Placed<GpuParameterBuffer> record;
  const Placed<GpuBufferUse> use;
  const Placed<u32> issued;  // vertex work that the host has submitted with it
  u32 blocks_announced = 0;  // to the firmware

  u32 blocks() const { return control_->write; }

 private:
  GpuAddressSpace& addresses_;
  Placed<GpuBlockRing> control_;
  GpuAddressSpace::Mapped list_, ring_;
};

// Vertex work leaves its results here for the pixel work that renders them.
struct GpuGeometry {
  GpuBuffer* buffer;
  Placed<GpuGeometryState> state;
};

}  // namespace host
