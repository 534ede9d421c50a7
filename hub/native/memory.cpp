// Replaces the host's memory with the test's own: a physical address is a pointer.
#include "kernel/memory/mc.h"

KSQ_status KSQ_mc_register_remote(u64 physical, u64, void** address, KSQ_mc_cookie* cookie, u32) {
  *address = reinterpret_cast<void*>(physical);
  *cookie = reinterpret_cast<KSQ_mc_cookie>(physical);
  return physical ? KSQ_ST_OK : KSQ_ST_MISALIGNED;
}
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_assume(KSQ_mc_cookie) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_release(KSQ_mc_cookie, bool) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_assume_subrange(KSQ_mc_cookie, u64, u64) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_release_subrange(KSQ_mc_cookie, u64, u64) { return KSQ_ST_OK; }
