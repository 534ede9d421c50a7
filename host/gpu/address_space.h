// What the GPU addresses: page tables of the host's, in a format that the firmware is told.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/shared_memory.h"

namespace host {

class GpuAddressSpace {
 public:
  explicit GpuAddressSpace(SharedMemory& memory);

  // Memory of the host's that the GPU can use.
  struct Mapped : Buffer {
    u64 gpu_address;
  };
  Mapped add(u64 size);

  u32& at(u64 gpu_address);  // as the GPU finds it

  u64 root() const { return first_.address; }
  static void describe(GpuInitData& data);

 private:
  u64& entry_for(u64 gpu_address);

  SharedMemory& memory_;
  Buffer first_;
  std::map<u64, Buffer> tables_;  // by their physical address
  u64 next_address_;
};

}  // namespace host
