// Memory cookies: memory shared with the host, which has one owner at a time. The cache of the side that does not own
// the memory may contain outdated lines; KSQ_mc_assume and KSQ_mc_release handle this.
#pragma once
#include "kernel/status.h"

struct _ksq_mc_mapping;
using KSQ_mc_cookie = _ksq_mc_mapping*;
inline const KSQ_mc_cookie KSQ_MC_INVALID_COOKIE = reinterpret_cast<KSQ_mc_cookie>(~u64{0});

// A memory type and the access. The default type is KSQ_MC_OWNED for the host's memory and KSQ_MC_CACHED for local
// memory.
enum KSQ_mc_flags : u32 {
  KSQ_MC_OWNED = 1,       // inaccessible while the host owns the memory
  KSQ_MC_CACHED = 2,      // always accessible; a change of owner only cleans or invalidates the cache
  KSQ_MC_ATTRIBUTES = 4,  // mapped without a cache, so that no cache maintenance is needed
  KSQ_MC_CODE = 8,
  KSQ_MC_READ_ONLY = 0x100,
  // Only cacheable during the transient window, which is normally the time while the host is awake. At other times, it
  // is device memory: each access must be aligned to its size, so memory functions of the C library cause faults.
  KSQ_MC_TRANSIENT = 0x200,
};

// On failure, the address is null and the cookie is KSQ_MC_INVALID_COOKIE.
KSQ_status KSQ_mc_register_remote(u64 physical, u64 size, void** address, KSQ_mc_cookie* cookie, u32 flags);
KSQ_status KSQ_mc_register_local(void* address, u64 size, KSQ_mc_cookie* cookie, u32 flags);
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie cookie);

KSQ_status KSQ_mc_assume(KSQ_mc_cookie cookie);
// If `dirty` is false, data that the firmware has written may be lost.
KSQ_status KSQ_mc_release(KSQ_mc_cookie cookie, bool dirty);
KSQ_status KSQ_mc_assume_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size);
KSQ_status KSQ_mc_release_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size);

void* _ksq_mc_get_vaddr(KSQ_mc_cookie cookie);
u64 _ksq_mc_get_remote_address(KSQ_mc_cookie cookie);
KSQ_mc_cookie _ksq_mc_find_static_mapping(const void* address);
u64 _ksq_mc_remote_alignment();

// Open and close the transient window, in which KSQ_MC_TRANSIENT memory is cacheable. It is open at the start, and
// closes when all users have closed it.
void _ksq_mc_transient_begin();
void _ksq_mc_transient_end();

// Keeps the window open while it exists. Use it for accesses that may happen while the host sleeps. This includes the
// time after a common sleep in which the coprocessor is on, but the host has not yet announced that it is awake.
class TransientWindow {
 public:
  explicit TransientWindow(bool is_needed = true) : is_open_(is_needed) {
    if (is_open_) _ksq_mc_transient_begin();
  }
  ~TransientWindow() {
    if (is_open_) _ksq_mc_transient_end();
  }
  TransientWindow(const TransientWindow&) = delete;

 private:
  const bool is_open_;
};
