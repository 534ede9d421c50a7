#include "neural/framework/memory/mmu.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "kernel/memory/mapping.h"
#include "kernel/native/mmu.h"
#include "kernel/native/processor.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/memory/memory_layout.h"

const u64 sys_shared_base = 0x50'0000, sys_shared_size = 0x100'0000;

namespace {
constexpr u64 kEnd = sys_shared_base + sys_shared_size, kPage = 0x51'0000 / kPageSize;

struct Mmu : testing::Test {
  static void SetUpTestSuite() { native_start_threads(); }
  Mmu() { native_pages.clear(); }
  // Returns a character for each of the six pages from kPage: x if it is mapped.
  static std::string mapped() {
    std::string pages;
    for (u64 i = 0; i < 6; ++i) pages += native_pages.contains(VirtualPage{kPage + i}) ? 'x' : '.';
    return pages;
  }
  static constexpr u64 at(u64 page, u64 offset = 0) { return (kPage + page) * kPageSize + offset; }
  CMMU mmu{"MMUManager", nullptr};
};

TEST_F(Mmu, MapsPagesWhileTheyAreInUse) {
  auto around = std::make_unique<HostMemory>(at(1), 3 * kPageSize);
  EXPECT_EQ(mapped(), ".xxx..");
  EXPECT_EQ(native_pages[VirtualPage{kPage + 1}].attributes, kUncachedMappingFlags);
  auto inside = std::make_unique<HostMemory>(at(2, 5), 7), same = std::make_unique<HostMemory>(at(2, 5), 7);
  auto across = std::make_unique<HostMemory>(at(3, kPageSize - 1), 2);
  EXPECT_EQ(mapped(), ".xxxx.");
  inside.reset();
  across.reset();
  EXPECT_EQ(mapped(), ".xxx..");
  around.reset();
  EXPECT_EQ(mapped(), "..x...");
  same.reset();
  EXPECT_EQ(mapped(), "......");
}

TEST_F(Mmu, MapsOnlyTheHostsMemory) {
  const struct {
    u64 address, size;
    bool is_hosts;
  } cases[] = {{sys_shared_base, 1, true},
               {kEnd - 1, 1, true},
               {sys_shared_base, sys_shared_size, true},
               {sys_shared_base - 1, 2, false},
               {kEnd - 1, 2, false},
               {sys_shared_base, sys_shared_size + 1, false},
               {0, 1, false},
               {at(0), 0, false},
               {at(0), ~u64{0}, false}};
  for (const auto& [address, size, is_hosts] : cases) {
    const HostMemory memory(address, size);
    EXPECT_EQ(static_cast<bool>(memory), is_hosts) << address << ' ' << size;
    EXPECT_EQ(is_host_memory(address, size), is_hosts);
    EXPECT_EQ(native_pages.empty(), !is_hosts);
  }
}

TEST_F(Mmu, RejectsOtherUsesOfMemoryLentToTheFirmware) {
  {
    const HostMemory users(at(1), 1);
    EXPECT_FALSE(reserve_host_memory(at(0), 2 * kPageSize));
  }
  ASSERT_TRUE(reserve_host_memory(at(1), kPageSize + 1));
  EXPECT_EQ(mapped(), ".xx...");
  EXPECT_EQ(mmu.BaseRegionLength(at(1)), kPageSize + 1);
  EXPECT_FALSE(HostMemory(at(2), 1));
  EXPECT_FALSE(is_host_memory(at(0), 2 * kPageSize));
  EXPECT_TRUE(HostMemory(at(3), 1));
  release_host_memory(at(1));
  EXPECT_EQ(mapped(), "......");
  EXPECT_EQ(mmu.BaseRegionLength(at(1)), 0u);
  EXPECT_TRUE(HostMemory(at(2), 1));
}

// A page may contain both lent and other memory.
TEST_F(Mmu, LentMemoryDoesNotBlockTheRestOfItsPage) {
  ASSERT_TRUE(reserve_host_memory(at(1, 100), kPageSize));  // ends at byte 100 of page 2
  EXPECT_TRUE(HostMemory(at(1), 100));
  EXPECT_FALSE(HostMemory(at(1), 101));
  EXPECT_TRUE(HostMemory(at(2, 100), 1));
  EXPECT_FALSE(HostMemory(at(2, 99), 1));
  {
    const HostMemory neighbour(at(2, 200), 8);
    EXPECT_FALSE(reserve_host_memory(at(2, 99), 10));
    EXPECT_FALSE(reserve_host_memory(at(2, 150), 51));
    ASSERT_TRUE(reserve_host_memory(at(2, 100), 100));
  }
  release_host_memory(at(1, 100));
  EXPECT_EQ(mapped(), "..x...");
  EXPECT_TRUE(is_host_memory(at(2, 99), 1));
  EXPECT_FALSE(is_host_memory(at(2, 99), 2));
  release_host_memory(at(2, 100));
  EXPECT_EQ(mapped(), "......");
}

TEST_F(Mmu, ReservesWholePagesForHeaps) {
  u64 size = 3 * kPageSize;
  EXPECT_EQ(CMMU::WireHeap(reinterpret_cast<void*>(at(0, 8)), &size), reinterpret_cast<void*>(at(1)));
  EXPECT_EQ(size, 2 * kPageSize);
  EXPECT_EQ(mapped(), ".xx...");
  EXPECT_EQ(CMMU::WireHeap(reinterpret_cast<void*>(at(2)), &size), nullptr);
  EXPECT_FALSE(HostMemory(at(1), 1));
  size = kPageSize;
  EXPECT_EQ(CMMU::WireHeap(reinterpret_cast<void*>(at(4, 1)), &size), nullptr);
}

TEST_F(Mmu, CanKeepAllHostMemoryMapped) {
  const CMMU always("MMUManager", nullptr, false);
  EXPECT_EQ(native_pages.size(), sys_shared_size / kPageSize);
  { const HostMemory memory(at(1), 1); }
  EXPECT_EQ(native_pages.size(), sys_shared_size / kPageSize);
}
}  // namespace
