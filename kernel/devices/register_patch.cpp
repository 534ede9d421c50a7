#include "kernel/devices/register_patch.h"

#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"

namespace {
class MappedRegisters {
 public:
  MappedRegisters() = default;
  ~MappedRegisters() { unmap(); }
  MappedRegisters(const MappedRegisters&) = delete;

  u64 map(u64 physical, u64 size) {  // returns the virtual address, or 0
    if (physical == physical_) return address_;
    unmap();
    address_ = _ksq_vm_map_device_memory(physical, size);
    physical_ = physical;
    size_ = size;
    return address_;
  }

 private:
  void unmap() {
    if (address_) _ksq_vm_unmap_memory(address_, size_);
  }

  u64 physical_ = 0, address_ = 0, size_ = 0;
};

void apply(const RegisterPatch& patch, u64 address) {
  if (patch.width == 8)
    write_register64(address, (read_register64(address) & patch.keep) | patch.set);
  else
    write_register32(address, static_cast<u32>((read_register32(address) & patch.keep) | patch.set));
  finish_register_accesses();
}
}  // namespace

KSQ_status apply_register_patches(std::span<const RegisterPatch> patches) {
  MappedRegisters registers;
  for (const RegisterPatch& patch : patches) {
    const u64 window = registers.map(patch.window, patch.window_size);
    if (!window) return KSQ_ST_MAPPING_FAILED;
    apply(patch, window + patch.offset);
  }
  return KSQ_ST_OK;
}
