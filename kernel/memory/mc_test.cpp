// needs: kernel/memory/mc_vmsa.cpp
#include "kernel/memory/mc.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/image/patches.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/native/mmu.h"
#include "kernel/native/stopped.h"
#include "kernel/power/power.h"

Patch<u32> __ksq_patch_KSQ_mc_remote_alignment{.tag = 'McRA', .value = 0x4000};

namespace {
constexpr u64 kHost = 0x8'0000'0000, kSize = 4 * kPageSize;
using Operation = NativeCacheOperation;

u64 reserved = 0xFFFF'FFFF'0000'0000;
KSQ_power_callback host_power_callback;
}  // namespace

u64 KSQ_vm_allocate_virtual_space(u32 region, u64 size) {
  EXPECT_EQ(region, KSQ_VM_HOST_SHARED);
  return size > 1 << 20 ? 0 : reserved += 1 << 20;
}
u32 _ksq_vm_unmap_memory(u64 address, u64 size) {
  return KSQ_mmu_unmap(virtual_page(address), KSQ_mmu_pages_for_size(size));
}
u64 KSQ_vm_virt_to_phys(const void* address) {
  return address ? kHost + reinterpret_cast<u64>(address) : kNotMapped;
}
KSQ_status _ksq_power_set_primary_callback(u32 route, KSQ_power_callback function, void*) {
  EXPECT_EQ(route, 0u);
  host_power_callback = function;
  return KSQ_ST_OK;
}

namespace {
class MemoryCookie : public testing::Test {
 protected:
  ~MemoryCookie() { EXPECT_TRUE(native_pages.empty()); }

  void* register_remote(u32 flags) {
    void* address = nullptr;
    EXPECT_EQ(KSQ_mc_register_remote(kHost, kSize, &address, &cookie, flags), KSQ_ST_OK);
    return address;
  }
  // Returns the attributes of an address's pages, and checks that they map the host's memory.
  static u32 access(void* address) {
    const VirtualPage first = virtual_page(address);
    if (!native_pages.contains(first)) return 0;
    const u32 attributes = native_pages[first].attributes;
    for (u64 i = 0; i < kSize / kPageSize; ++i) {
      EXPECT_EQ(native_pages[first + i].attributes, attributes);
      EXPECT_EQ(native_pages[first + i].physical, physical_page(kHost) + i);
    }
    return attributes;
  }
  static std::vector<Operation> operations() { return std::exchange(native_cache_operations, {}); }

  KSQ_mc_cookie cookie = nullptr;
};

TEST_F(MemoryCookie, CleansOrInvalidatesTheCacheWhenTheOwnerChanges) {
  using enum Operation::Kind;
  using Kinds = std::vector<Operation::Kind>;
  // Read-only memory (flag 0x100) is cleaned and invalidated, since invalidating it alone would fault. Cleaning is
  // harmless: it has no changed lines.
  struct {
    u32 flags, attributes;
    bool always_accessible;
    Kinds on_assume, on_release;
  } cases[] = {
      {0, 0x11B, false, {invalidate}, {clean_invalidate}},
      {1, 0x11B, false, {invalidate}, {clean_invalidate}},
      {0x101, 0x109, false, {clean_invalidate}, {clean_invalidate}},
      {512, 0x401B, false, {invalidate}, {clean_invalidate}},
      {0x301, 0x4009, false, {clean_invalidate}, {clean_invalidate}},
      {2, 0x11B, true, {invalidate}, {clean_invalidate}},
      {0x102, 0x109, true, {clean_invalidate}, {clean_invalidate}},
      {514, 0x401B, true, {invalidate}, {clean_invalidate}},
      {4, 0x41B, false, {}, {}},
      {260, 0x409, false, {}, {}},
      {8, 0x12D, false, {clean_invalidate, instruction_sync}, {instruction_sync}},
  };
  for (const auto& [flags, attributes, always_accessible, on_assume, on_release] : cases) {
    SCOPED_TRACE(flags);
    void* const address = register_remote(flags);
    const u32 while_released = always_accessible ? attributes : 0;
    const auto expected = [&](const Kinds& kinds) {
      std::vector<Operation> operations;
      for (const auto kind : kinds) operations.push_back({kind, reinterpret_cast<u64>(address), kSize});
      return operations;
    };
    EXPECT_EQ(access(address), while_released);
    EXPECT_EQ(KSQ_mc_assume(cookie), KSQ_ST_OK);
    EXPECT_EQ(access(address), attributes);
    EXPECT_EQ(operations(), expected(on_assume));
    EXPECT_EQ(KSQ_mc_release(cookie, true), KSQ_ST_OK);
    EXPECT_EQ(access(address), while_released);
    EXPECT_EQ(operations(), expected(on_release));

    // Destroying a cookie also writes the data back.
    EXPECT_EQ(KSQ_mc_assume(cookie), KSQ_ST_OK);
    operations();
    EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
    EXPECT_EQ(operations(), expected(on_release));
    EXPECT_TRUE(native_pages.empty());
    EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_INVALID);
    EXPECT_EQ(KSQ_mc_assume(cookie), KSQ_ST_BAD_STATE);
  }
}

TEST_F(MemoryCookie, TakingOwnershipAgainDoesNotInvalidateTheCache) {
  register_remote(KSQ_MC_OWNED);
  EXPECT_EQ(KSQ_mc_assume(cookie), KSQ_ST_OK);
  operations();
  EXPECT_EQ(KSQ_mc_assume(cookie), KSQ_ST_OK);
  EXPECT_EQ(operations(), std::vector<Operation>{});
  EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
  operations();
}

TEST_F(MemoryCookie, DestroyingACookieWritesBackAndClearsTheCache) {
  const u64 address = reinterpret_cast<u64>(register_remote(KSQ_MC_CACHED));
  EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
  EXPECT_EQ(operations(), std::vector{(Operation{Operation::clean_invalidate, address, kSize})})
      << "it could be written without being assumed";
}

TEST_F(MemoryCookie, RefusesMemoryThatCannotBeMapped) {
  void* address;
  EXPECT_EQ(KSQ_mc_register_remote(kHost, kSize, nullptr, &cookie, 0), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_mc_register_remote(kHost, kSize, &address, nullptr, 0), KSQ_ST_INVALID);
  struct {
    u64 physical, size;
    KSQ_status status;
  } cases[] = {{0, kSize, KSQ_ST_MISALIGNED},
               {kHost + 0x800, kSize, KSQ_ST_MISALIGNED},
               {kHost, 0x800, KSQ_ST_MISALIGNED},
               {kHost, u64{1} << 40, KSQ_ST_NO_MEMORY},
               {-u64{0x10000}, kSize, KSQ_ST_INVALID}};
  for (const auto& [physical, size, status] : cases) {
    address = this;
    EXPECT_EQ(KSQ_mc_register_remote(physical, size, &address, &cookie, 0), status);
    EXPECT_EQ(address, nullptr);
    EXPECT_EQ(cookie, KSQ_MC_INVALID_COOKIE);
  }
  EXPECT_EQ(KSQ_mc_register_local(nullptr, kSize, &cookie, 0), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_mc_register_local(reinterpret_cast<void*>(0x5010), kSize, &cookie, KSQ_MC_OWNED),
            KSQ_ST_MISALIGNED);
  EXPECT_THROW(_ksq_mc_get_vaddr(KSQ_MC_INVALID_COOKIE), Stopped);

  std::vector<KSQ_mc_cookie> cookies;
  while (KSQ_mc_register_remote(kHost, kSize, &address, &cookie, 0) == KSQ_ST_OK) cookies.push_back(cookie);
  EXPECT_EQ(cookies.size(), 128u);
  for (const auto one : cookies) EXPECT_EQ(KSQ_mc_destroy(one), KSQ_ST_OK);
}

TEST_F(MemoryCookie, FirmwareInitiallyOwnsMemoryThatItSharesWithTheHost) {
  void* const buffer = reinterpret_cast<void*>(0x5000);
  const Operation whole{Operation::clean_invalidate, 0x5000, kSize};
  ASSERT_EQ(KSQ_mc_register_local(buffer, kSize, &cookie, KSQ_MC_OWNED), KSQ_ST_OK);
  EXPECT_EQ(_ksq_mc_get_remote_address(cookie), kHost + 0x5000);
  EXPECT_EQ(_ksq_mc_find_static_mapping(buffer), cookie);
  EXPECT_EQ(KSQ_mc_release(cookie, true), KSQ_ST_OK);
  EXPECT_EQ(operations(), std::vector{whole});
  EXPECT_TRUE(native_pages.empty()) << "no access";
  EXPECT_EQ(KSQ_mc_release(cookie, true), KSQ_ST_OK);
  EXPECT_EQ(operations(), std::vector<Operation>{}) << "maintenance of pages without access faults";

  EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
  EXPECT_EQ(operations(), std::vector{whole});
  EXPECT_EQ(native_pages[virtual_page(buffer)].attributes, kDataMappingFlags);
  EXPECT_EQ(_ksq_mc_find_static_mapping(buffer), KSQ_MC_INVALID_COOKIE);
  native_pages.clear();
}

TEST_F(MemoryCookie, OnlyWholeCacheLinesCanChangeOwner) {
  const u64 address = reinterpret_cast<u64>(register_remote(KSQ_MC_OWNED));
  EXPECT_EQ(KSQ_mc_release_subrange(cookie, 64, 128), KSQ_ST_NOT_READY);
  EXPECT_EQ(KSQ_mc_assume_subrange(cookie, 32, 64), KSQ_ST_INVALID);
  // The first call takes over the whole memory, since the host has owned all of it until now; the second call only the
  // given part.
  EXPECT_EQ(KSQ_mc_assume_subrange(cookie, 64, 128), KSQ_ST_OK);
  EXPECT_EQ(KSQ_mc_assume_subrange(cookie, 64, 128), KSQ_ST_OK);
  EXPECT_EQ(KSQ_mc_release_subrange(cookie, kSize - 64, 64), KSQ_ST_OK);
  EXPECT_EQ(operations(), (std::vector<Operation>{{Operation::invalidate, address, kSize},
                                                  {Operation::invalidate, address + 64, 128},
                                                  {Operation::clean_invalidate, address + kSize - 64, 64}}));
  EXPECT_THROW(ignore(KSQ_mc_release_subrange(cookie, 64, kSize)), Stopped);
  EXPECT_THROW(ignore(KSQ_mc_assume_subrange(cookie, 64, -u64{64})), Stopped);
  EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
  operations();
}

TEST_F(MemoryCookie, MemoryMarkedTransientIsUncachedWhileTheHostSleeps) {
  register_remote(KSQ_MC_TRANSIENT);
  const auto change = [](u32 from, u32 to) {
    host_power_callback(nullptr, {from, to});
    host_power_callback(nullptr, {to, to});
  };
  change(KSQ_POWER_OFF, KSQ_POWER_ON);
  EXPECT_TRUE(native_transient_memory_is_cached);
  change(KSQ_POWER_ON, KSQ_POWER_SLEEP);
  EXPECT_FALSE(native_transient_memory_is_cached);
  change(KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE);
  _ksq_mc_transient_begin();
  EXPECT_TRUE(native_transient_memory_is_cached) << "somebody else keeps it open";
  change(KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_ON);
  _ksq_mc_transient_end();
  EXPECT_TRUE(native_transient_memory_is_cached);
  _ksq_mc_transient_end();
  EXPECT_THROW(_ksq_mc_transient_end(), Stopped);
  EXPECT_EQ(KSQ_mc_destroy(cookie), KSQ_ST_OK);
}
}  // namespace
