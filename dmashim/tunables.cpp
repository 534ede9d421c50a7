// Register settings that the host provides.
#include "dmashim/shims.h"
#include "kernel/memory/cache.h"
#include "kernel/platform/platform.h"

constinit HostMemory wrapper_tunables, fabric_tunables;

namespace {
bool is_valid(const RegisterTunable& entry, u64 window_size) {
  if (entry.width == 0) return true;
  return (entry.width == 4 || entry.width == 8) && entry.offset % entry.width == 0 &&
         u64{entry.offset} + entry.width <= window_size;
}

void apply_tunable(const RegisterTunable& entry, u64 base) {
  const u64 address = base + entry.offset;
  const bool is_wide = entry.width == 8;
  const u64 old = is_wide ? read_register64(address) : read_register32(address);
  const u64 mask = is_wide ? entry.mask : static_cast<u32>(entry.mask);
  if (((old ^ entry.value) & mask) == 0) return;
  const u64 changed = (old & ~mask) | (entry.value & mask);
  if (is_wide)
    write_register64(address, changed);
  else
    write_register32(address, static_cast<u32>(changed));
}
}  // namespace

// Applies all entries, or none if one of them is invalid.
void tunables_apply(const RegisterWindow& device, const HostMemory& record) {
  if (!record.is_mapped() || !device.rdi_mapped) return;
  const auto bytes = record.bytes();
  if (bytes.size() % sizeof(RegisterTunable)) return;
  KSQ_cache_clean_invalidate(bytes.data(), bytes.size());
  const std::span entries(reinterpret_cast<const RegisterTunable*>(bytes.data()),
                          bytes.size() / sizeof(RegisterTunable));
  for (const RegisterTunable& entry : entries)
    if (!is_valid(entry, device.size)) return;
  // Copy each entry, so that the host cannot change it after the check.
  for (const RegisterTunable entry : entries)
    if (entry.width && is_valid(entry, device.size)) apply_tunable(entry, device.base);
}

void apply_saved_tunables() {
  tunables_apply(KSQ_dev_platform, wrapper_tunables);
  tunables_apply(fabric, fabric_tunables);
}
