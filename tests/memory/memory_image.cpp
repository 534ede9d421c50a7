// Uses the image's heap or the host's memory, depending on the scenario that the test selects, and checks the results.
#include <cstring>

#include "kernel/exceptions/exception.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/mmu.h"
#include "tests/memory/checks.h"

namespace {
constexpr u64 kRam = chip::kRamAddress + kSpareRam;

void use_allocations() {
  void* const kept = malloc(0);
  const u64 free_at_first = KSQ_heap_free();
  void* const least = malloc(0);
  check(least && reinterpret_cast<u64>(least) % 8 == 0);
  check(KSQ_heap_free() == free_at_first - KSQHeap::kMinBlockSize);

  auto* const page = static_cast<u64*>(unknown(aligned_alloc(4096, 100)));
  check(reinterpret_cast<u64>(page) % 4096 == 0 && page[-1] == 0xAB5C155A);
  std::memset(page, 0x5A, 100);
  auto* bytes = static_cast<u8*>(realloc(page, 200));
  check(bytes[0] == 0x5A && bytes[99] == 0x5A);
  bytes = static_cast<u8*>(realloc(bytes, 20));
  check(bytes[19] == 0x5A);
  free(bytes);
  free(least);
  free(nullptr);
  check(KSQ_heap_free() == free_at_first);

  bytes = static_cast<u8*>(calloc(10, 20));
  for (int i = 0; i < 200; ++i) check(bytes[i] == 0);
  free(bytes);
  check(!calloc(unknown(u64{1} << 32), u64{1} << 32));
  check(!unknown(aligned_alloc(unknown(u64{24}), 8)));
  check(!malloc(KSQ_heap_size()));
  free(kept);
}

void use_physical_pool() {
  free(malloc(0));
  const u64 before = KSQ_heap_size();
  check(_ksq_heap_add_physical_pool(0, kSpareRamSize) == KSQ_ST_INVALID);
  check(_ksq_heap_add_physical_pool(kRam, kSpareRamSize / 2) == KSQ_ST_OK);
  check(_ksq_heap_add_physical_pool(kRam + kSpareRamSize / 2, kSpareRamSize / 2) == KSQ_ST_OK);
  check(KSQ_heap_size() == before + kSpareRamSize);

  check(!malloc(kSpareRamSize / 2));  // a block never spans two pools
  auto* const large = static_cast<u64*>(malloc(kSpareRamSize / 2 - 100));
  large[0] = 5;
  check((KSQ_vm_virt_to_phys(large) - kRam) % (kSpareRamSize / 2) < 100);
  free(large);
}

u32 faults = 0;
u32 skip_fault(_ksq_thread_context*, u32 type) {
  if (type != kDataAbort) return KSQ_EXCEPTION_NOT_MINE;
  ++faults;
  return KSQ_EXCEPTION_SKIP;
}

// Returns whether the memory at the address can be read and, if `for_writing`, also written. Its value does not change.
bool is_accessible(const void* address, bool for_writing) {
  const u32 before = faults;
  const u64 at = reinterpret_cast<u64>(address);
  const u64 value = read_register64(at);
  if (for_writing) write_register64(at, value);
  return faults == before;
}

void use_cookies() {
  check(_ksq_exception_append_handler(skip_fault) == KSQ_ST_OK);
  constexpr u64 kSize = 3 * kPageSize;
  void* address;
  KSQ_mc_cookie cookie;
  for (const u32 flags : {0u, 2u, 4u, 260u, 512u, 514u}) {
    check(KSQ_mc_register_remote(kRam, kSize, &address, &cookie, flags) == KSQ_ST_OK);
    const bool is_shared = flags & KSQ_MC_CACHED;
    const void* const last = static_cast<u8*>(address) + kSize - 8;
    check(is_accessible(address, false) == is_shared);
    check(KSQ_mc_assume(cookie) == KSQ_ST_OK);
    check(is_accessible(last, false));
    check(is_accessible(last, true) == !(flags & KSQ_MC_READ_ONLY));
    check(KSQ_vm_virt_to_phys(last) == kRam + kSize - 8);
    check(KSQ_mc_release(cookie, true) == KSQ_ST_OK);
    check(is_accessible(last, false) == is_shared);
    check(KSQ_mc_destroy(cookie) == KSQ_ST_OK);
    check(!is_accessible(address, false));
  }
  auto* const buffer = static_cast<u64*>(unknown(aligned_alloc(_ksq_mc_remote_alignment(), kSize)));
  check(KSQ_mc_register_local(buffer, kSize, &cookie, KSQ_MC_OWNED) == KSQ_ST_OK);
  check(_ksq_mc_get_remote_address(cookie) == KSQ_vm_virt_to_phys(buffer));
  buffer[5] = 55;
  check(KSQ_mc_release(cookie, true) == KSQ_ST_OK);
  check(!is_accessible(buffer, false));
  check(is_accessible(buffer - 1, true));
  check(KSQ_mc_destroy(cookie) == KSQ_ST_OK);
  check(buffer[5] == 55);
  free(buffer);
}
}  // namespace

int main() {
  switch (scenario<Scenario>()) {
    case Scenario::allocations: use_allocations(); break;
    case Scenario::physical_pool: use_physical_pool(); break;
    case Scenario::cookies: use_cookies(); break;
    default: break;
  }
  report(kDone);
  for (;;) asm volatile("wfi");
}
