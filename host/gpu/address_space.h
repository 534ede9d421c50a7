// The GPU's address space: page tables in host memory, and the description of their format for the firmware.
#pragma once
#include "gpu/protocol/init_data.h"
#include "host/shared_memory.h"

namespace host {

class GpuAddressSpace {
 public:
  explicit GpuAddressSpace(SharedMemory& memory);

  // Host memory that the GPU can access.
  struct MappedBuffer : Buffer {
    u64 gpu_address;
  };
  MappedBuffer add(u64 size);

  u32& at(u64 gpu_address);  // translates the address like the GPU

  u64 root_table() const { return first_.address; }
  static void fill_init_data(GpuInitData& data);

 private:
  u64& entry_for(u64 gpu_address);

  SharedMemory& memory_;
  Buffer first_;
  std::map<u64, Buffer> tables_;  // by physical address
  u64 next_address_;
};

}  // namespace host
