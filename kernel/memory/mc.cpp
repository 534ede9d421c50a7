#include "kernel/memory/mc.h"

#include <algorithm>
#include <array>
#include <memory>

#include "kernel/assert.h"
#include "kernel/core/context.h"
#include "kernel/image/patches.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc_mapping.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/spinlock.h"

namespace {
constinit _ksq_spinlock mappings_lock;  // protects the allocation of records
constinit std::array<_ksq_mc_mapping, 128> mappings{};

// Returns a new record, or null.
_ksq_mc_mapping* add_mapping(const _ksq_mc_mapping& content) {
  const SpinlockGuard lock(mappings_lock);
  const auto free = std::ranges::find(mappings, 0u, &_ksq_mc_mapping::vaddr);
  return free == mappings.end() ? nullptr : std::construct_at(&*free, content);
}

_ksq_mc_mapping& mapping_of(KSQ_mc_cookie cookie) {
  KSQ_CHECK(KSQ_MC_INVALID_COOKIE != cookie, "KSQ_MC_INVALID_COOKIE != cookie");
  return *cookie;
}

// Removes the range from the cache. Writable memory is only invalidated. For read-only memory, this would cause a
// fault, so it is cleaned as well, although it has no changed lines.
void remove_from_cache(const _ksq_mc_mapping& mapping, u64 offset, u64 size) {
  void* const start = reinterpret_cast<void*>(mapping.vaddr + offset);
  const bool is_writable = !mapping.flags.read_only && mapping.flags.type != KSQ_MC_CODE;
  if (is_writable)
    KSQ_dcache_invalidate(start, size);
  else
    KSQ_cache_clean_invalidate(start, size);
}

// Makes the memory accessible again after the host has used it, and removes it from the cache. KSQ_mc_release has
// already removed it once. However, the core could still prefetch lines until KSQ_mc_release revoked the access, and
// these lines are outdated now.
void reclaim_memory(const _ksq_mc_mapping& mapping) {
  const u32 type = mapping.flags.type;
  mc_grant_access(mapping, mapping.attributes);
  if (mapping.flags.assumed || !mapping.attributes || type == KSQ_MC_ATTRIBUTES) return;
  remove_from_cache(mapping, 0, mapping.psize);
  if (type == KSQ_MC_CODE) _ksq_icache_sync(mapping.address(), mapping.psize);
}

bool is_page_aligned(u64 value) { return value % kPageSize == 0; }
}  // namespace

KSQ_status KSQ_mc_register_remote(u64 physical, u64 size, void** address, KSQ_mc_cookie* cookie, u32 flags) {
  if (!address || !cookie) return KSQ_ST_INVALID;
  *address = nullptr;
  *cookie = KSQ_MC_INVALID_COOKIE;
  KSQ_CHECK(KSQ_arch_in_thread_context(), "KSQ_arch_in_thread_context()");
  if (physical == 0 || !is_page_aligned(physical) || !is_page_aligned(size)) return KSQ_ST_MISALIGNED;
  if (physical_page(physical) + size / kPageSize > PhysicalPage{kPhysicalPageCount}) return KSQ_ST_INVALID;

  _ksq_mc_mapping mapping{
      .pages = size / kPageSize, .remote_address = physical, .psize = size, .flags = {flags}};
  if (mapping.flags.type == 0) mapping.flags.type = KSQ_MC_OWNED;
  mapping.flags.remote = 1;
  mapping.attributes = mc_attributes(mapping.flags);
  mapping.vaddr = KSQ_vm_allocate_virtual_space(KSQ_VM_HOST_SHARED, size);
  if (!mapping.vaddr) return KSQ_ST_NO_MEMORY;
  const bool can_be_mapped =
      _ksq_mmu_has_tables(physical_page(physical), virtual_page(mapping.vaddr), mapping.pages);
  _ksq_mc_mapping* const record = can_be_mapped ? add_mapping(mapping) : nullptr;
  if (!record) {
    _ksq_vm_unmap_memory(mapping.vaddr, size);
    return KSQ_ST_NO_MEMORY;
  }
  // Only KSQ_MC_CACHED memory is accessible from the start. Memory of all other types belongs to the host until
  // KSQ_mc_assume is called.
  if (mapping.flags.type == KSQ_MC_CACHED) mc_grant_access(mapping, mapping.attributes);
  if (mapping.flags.transient) mc_watch_host_power();
  *address = mapping.address();
  *cookie = record;
  return KSQ_ST_OK;
}

KSQ_status KSQ_mc_register_local(void* address, u64 size, KSQ_mc_cookie* cookie, u32 flags) {
  if (!cookie) return KSQ_ST_INVALID;
  *cookie = KSQ_MC_INVALID_COOKIE;
  const u64 physical = address ? KSQ_vm_virt_to_phys(address) : kNotMapped;
  if (physical == kNotMapped) return KSQ_ST_INVALID;

  const u64 vaddr = reinterpret_cast<u64>(address);
  _ksq_mc_mapping mapping{.vaddr = vaddr,
                          .pages = KSQ_mmu_pages_for_size(vaddr % kPageSize + size),
                          .remote_address = physical,
                          .psize = size,
                          .flags = {flags}};
  if (mapping.flags.type == 0) mapping.flags.type = KSQ_MC_CACHED;
  mapping.flags.assumed = 1;
  mapping.attributes = mc_attributes(mapping.flags);
  const bool changes_access = mapping.flags.type != KSQ_MC_CACHED;
  if (changes_access && !(is_page_aligned(vaddr) && is_page_aligned(size))) return KSQ_ST_MISALIGNED;
  if (mapping.flags.type & (KSQ_MC_ATTRIBUTES | KSQ_MC_CODE)) KSQ_cache_clean_invalidate(address, size);
  _ksq_mc_mapping* const record = add_mapping(mapping);
  if (!record) return KSQ_ST_NO_MEMORY;
  *cookie = record;
  return KSQ_ST_OK;
}

KSQ_status KSQ_mc_destroy(KSQ_mc_cookie cookie) {
  if (!cookie || cookie == KSQ_MC_INVALID_COOKIE || cookie->vaddr == 0) return KSQ_ST_INVALID;
  _ksq_mc_mapping& mapping = *cookie;
  if (mapping.flags.remote) {
    if (mapping.flags.assumed || mapping.flags.type == KSQ_MC_CACHED) ignore(KSQ_mc_release(cookie, true));
    _ksq_vm_unmap_memory(mapping.vaddr, mapping.psize);
  } else {
    if (mapping.flags.type != KSQ_MC_CACHED) mc_grant_access(mapping, kDataMappingFlags);
    KSQ_cache_clean_invalidate(mapping.address(), mapping.psize);
  }
  const SpinlockGuard lock(mappings_lock);
  std::construct_at(&mapping);  // resets the type, so that KSQ_mc_assume refuses this cookie from now on
  return KSQ_ST_OK;
}

KSQ_status KSQ_mc_assume(KSQ_mc_cookie cookie) {
  _ksq_mc_mapping& mapping = mapping_of(cookie);
  switch (mapping.flags.type) {
    case KSQ_MC_CACHED: remove_from_cache(mapping, 0, mapping.psize); break;
    case KSQ_MC_OWNED:
    case KSQ_MC_ATTRIBUTES:
    case KSQ_MC_CODE: reclaim_memory(mapping); break;
    default: return KSQ_ST_BAD_STATE;
  }
  mapping.flags.assumed = 1;
  return KSQ_ST_OK;
}

KSQ_status KSQ_mc_release(KSQ_mc_cookie cookie, bool dirty) {
  _ksq_mc_mapping& mapping = mapping_of(cookie);
  const bool is_accessible = mapping.flags.assumed && mapping.attributes;
  switch (mapping.flags.type) {
    case KSQ_MC_OWNED:
      if (!is_accessible) break;
      [[fallthrough]];
    case KSQ_MC_CACHED:
      if (dirty && !mapping.flags.read_only)
        KSQ_cache_clean_invalidate(mapping.address(), mapping.psize);
      else
        remove_from_cache(mapping, 0, mapping.psize);
      break;
    case KSQ_MC_CODE:
      if (is_accessible) _ksq_icache_sync(mapping.address(), mapping.psize);
      break;
    case KSQ_MC_ATTRIBUTES: break;
    default: return KSQ_ST_BAD_STATE;
  }
  if (mapping.flags.type != KSQ_MC_CACHED) mc_revoke_access(mapping);
  mapping.flags.assumed = 0;
  return KSQ_ST_OK;
}

namespace {
KSQ_status check_subrange(const _ksq_mc_mapping& mapping, u64 offset, u64 size) {
  if (mapping.flags.type != KSQ_MC_OWNED && mapping.flags.type != KSQ_MC_CACHED) return KSQ_ST_BAD_STATE;
  if ((offset | size) & (_ksq_cache_largest_line_size() - 1)) return KSQ_ST_INVALID;
  KSQ_CHECK(offset <= mapping.psize, "base <= ((uintptr_t)mapping->vaddr + mapping->psize)");
  KSQ_CHECK(size <= mapping.psize - offset, "(base + size) <= ((uintptr_t)mapping->vaddr + mapping->psize)");
  return KSQ_ST_OK;
}
}  // namespace

KSQ_status KSQ_mc_assume_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size) {
  const _ksq_mc_mapping& mapping = mapping_of(cookie);
  if (const KSQ_status status = check_subrange(mapping, offset, size); status != KSQ_ST_OK) return status;
  if (mapping.flags.type == KSQ_MC_OWNED && !mapping.flags.assumed) return KSQ_mc_assume(cookie);
  remove_from_cache(mapping, offset, size);
  return KSQ_ST_OK;
}

KSQ_status KSQ_mc_release_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size) {
  const _ksq_mc_mapping& mapping = mapping_of(cookie);
  if (const KSQ_status status = check_subrange(mapping, offset, size); status != KSQ_ST_OK) return status;
  if (mapping.flags.type == KSQ_MC_OWNED && !mapping.flags.assumed) return KSQ_ST_NOT_READY;
  if (!mapping.flags.read_only)
    KSQ_cache_clean_invalidate(reinterpret_cast<void*>(mapping.vaddr + offset), size);
  return KSQ_ST_OK;
}

void* _ksq_mc_get_vaddr(KSQ_mc_cookie cookie) { return mapping_of(cookie).address(); }
u64 _ksq_mc_get_remote_address(KSQ_mc_cookie cookie) { return mapping_of(cookie).remote_address; }

KSQ_mc_cookie _ksq_mc_find_static_mapping(const void* address) {
  const auto found = std::ranges::find(mappings, reinterpret_cast<u64>(address), &_ksq_mc_mapping::vaddr);
  return address && found != mappings.end() ? &*found : KSQ_MC_INVALID_COOKIE;
}

u64 _ksq_mc_remote_alignment() {
  return std::max<u64>(__ksq_patch_KSQ_mc_remote_alignment.read(), kPageSize);
}
