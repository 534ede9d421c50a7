#include "kernel/assert.h"
#include "kernel/memory/mc_mapping.h"
#include "kernel/memory/mmu.h"
#include "kernel/power/power.h"
#include "kernel/scheduler/spinlock.h"

u32 mc_attributes(_ksq_mc_mapping::Flags flags) {
  constexpr u32 kReadOnly = KSQ_MC_READ_ONLY, kTransient = KSQ_MC_TRANSIENT;
  switch (flags.type_and_access) {
    case KSQ_MC_OWNED:
    case KSQ_MC_CACHED: return kDataMappingFlags;
    case KSQ_MC_OWNED | kReadOnly:
    case KSQ_MC_CACHED | kReadOnly: return kReadOnlyMappingFlags;
    case KSQ_MC_OWNED | kTransient:
    case KSQ_MC_CACHED | kTransient: return KSQ_MAP_TRANSIENT | KSQ_MAP_ALL_READ_WRITE;
    case KSQ_MC_OWNED | kTransient | kReadOnly:
    case KSQ_MC_CACHED | kTransient | kReadOnly: return KSQ_MAP_TRANSIENT | KSQ_MAP_ALL_READ;
    case KSQ_MC_ATTRIBUTES: return kUncachedMappingFlags;
    case KSQ_MC_ATTRIBUTES | kReadOnly: return KSQ_MAP_INNER_UNCACHED | KSQ_MAP_ALL_READ;
    case KSQ_MC_CODE: return kCodeMappingFlags;
    default: return 0;
  }
}

void mc_grant_access(const _ksq_mc_mapping& mapping, u32 attributes) {
  const KSQ_status status = KSQ_mmu_map(physical_page(mapping.remote_address), virtual_page(mapping.vaddr),
                                        mapping.pages, attributes);
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
}

void mc_revoke_access(const _ksq_mc_mapping& mapping) {
  ignore(KSQ_mmu_unmap(virtual_page(mapping.vaddr), mapping.pages));
}

namespace {
constinit _ksq_spinlock transient_lock;  // protects the next two variables
u32 transient_users = 1;                 // users of the transient window; an awake host counts as one
bool host_access_closed = false;

void set_host_access(bool open) {
  const SpinlockGuard lock(transient_lock);
  if (open != host_access_closed) return;
  host_access_closed = !open;
  if (open)
    _ksq_mc_transient_begin();
  else
    _ksq_mc_transient_end();
}

// KSQ_MC_TRANSIENT memory must be cacheable while the other power callbacks run. This function is therefore called
// twice for each change of the host's power state: before all other callbacks, and after them with equal values in
// `from` and `to`. When the host wakes up, the first call makes the memory cacheable. When the host falls asleep, the
// second call makes it uncacheable.
void on_host_power_changed(void*, const KSQ_power_change& change) {
  constexpr u32 kFirstAwakeState = 9;
  if (change.from == change.to && change.to < kFirstAwakeState) set_host_access(false);
  if (change.is_power_up()) set_host_access(true);
}
}  // namespace

void mc_watch_host_power() { ignore(_ksq_power_set_primary_callback(0, on_host_power_changed, nullptr)); }

void _ksq_mc_transient_begin() {
  const SpinlockGuard lock(transient_lock);
  if (transient_users++ == 0) _ksq_mmu_set_mair_device_attr(true);
}

void _ksq_mc_transient_end() {
  const SpinlockGuard lock(transient_lock);
  if (transient_users == 0) KSQ_abort("Unbalanced transients");
  if (--transient_users == 0) _ksq_mmu_set_mair_device_attr(false);
}
