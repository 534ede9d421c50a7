// Memory cookies: memory shared with the host, and who owns it at the moment. A side that does not own the
// memory may still have stale lines of it in its cache; assume and release see to that.
#pragma once
#include "kernel/status.h"

struct _ksq_mc_mapping;
using KSQ_mc_cookie = _ksq_mc_mapping*;
inline const KSQ_mc_cookie KSQ_MC_INVALID_COOKIE = reinterpret_cast<KSQ_mc_cookie>(~u64{0});

// Flags: one type, by default KSQ_MC_OWNED for the host's memory and KSQ_MC_CACHED for local memory, and the
// access.
enum KSQ_mc_flags : u32 {
  KSQ_MC_OWNED = 1,       // inaccessible while the host owns it
  KSQ_MC_CACHED = 2,      // cache maintenance only
  KSQ_MC_ATTRIBUTES = 4,  // inner uncached
  KSQ_MC_CODE = 8,
  KSQ_MC_READ_ONLY = 0x100,
  KSQ_MC_TRANSIENT = 0x200,  // cacheable while the transient window is open
};

// On failure the address becomes null and the cookie KSQ_MC_INVALID_COOKIE.
KSQ_status KSQ_mc_register_remote(u64 physical, u64 size, void** address, KSQ_mc_cookie* cookie, u32 flags);
KSQ_status KSQ_mc_register_local(void* address, u64 size, KSQ_mc_cookie* cookie, u32 flags);
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie cookie);

KSQ_status KSQ_mc_assume(KSQ_mc_cookie cookie);
KSQ_status KSQ_mc_release(KSQ_mc_cookie cookie, bool dirty);  // not dirty: what was written here may be lost
KSQ_status KSQ_mc_assume_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size);
KSQ_status KSQ_mc_release_subrange(KSQ_mc_cookie cookie, u64 offset, u64 size);

void* _ksq_mc_get_vaddr(KSQ_mc_cookie cookie);
u64 _ksq_mc_get_remote_address(KSQ_mc_cookie cookie);
KSQ_mc_cookie _ksq_mc_find_static_mapping(const void* address);
u64 _ksq_mc_remote_alignment();

// The transient window is open from the start and counts its users.
void _ksq_mc_transient_begin();
void _ksq_mc_transient_end();
