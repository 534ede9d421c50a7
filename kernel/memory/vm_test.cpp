// needs: kernel/memory/vm_common.cpp kernel/memory/memory.cpp
#include "kernel/memory/vm.h"

#include <gtest/gtest.h>

#include "kernel/memory/mmu.h"
#include "kernel/memory/vm_layout.h"
#include "kernel/native/mmu.h"
#include "kernel/native/stopped.h"

// An image with 4 pages of code and constants, and 12 pages of data.
extern "C" {
alignas(4096) char __ksq_image_start[0x10000];
}
asm(R"(
  .globl __ksq_text_end, __ksq_data_start, __ksq_data_end
  .set __ksq_text_end, __ksq_image_start + 0x4000
  .set __ksq_data_start, __ksq_image_start + 0x4000
  .set __ksq_data_end, __ksq_image_start + 0x10000
)");

namespace {
const u64 kImage = reinterpret_cast<u64>(__ksq_image_start);
constexpr u64 kMegabyte = 1 << 20, kLowerSize = 32 * kMegabyte;
constexpr u64 kHost = 0x8'0000'0000;  // physical address

class VirtualMemory : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    _ksq_lower_space = {.base = virtual_page(kImage), .pages = kLowerSize / kPageSize};
    _ksq_vm_init();
  }
  ~VirtualMemory() { EXPECT_TRUE(native_pages.empty()) << "every test gives back what it maps"; }
};

TEST(VirtualMemoryLayout, PlacesAllRegionsInOneAddressSpaceIfThereIsNoSecond) {
  constexpr auto megabytes = [](u64 start, u64 end) {
    return PageRange{(start << 20) / kPageSize, (end << 20) / kPageSize};
  };
  const u64 image_end = kMegabyte / kPageSize;
  const PageRange none{0, 0};
  using Places = std::array<RegionPages, 6>;
  EXPECT_EQ(divide_address_space(image_end, megabytes(0, 4096), none),
            (Places{{{KSQ_VM_GENERAL, {image_end + 1, megabytes(0, 2112).end}},
                     {KSQ_VM_HOST_SHARED, megabytes(2112, 2256)},
                     {KSQ_VM_HEAP, megabytes(2256, 2288)},
                     {KSQ_VM_SPARE, megabytes(2288, 2304)},
                     {KSQ_VM_DEVICES, megabytes(2304, 3328)},
                     {KSQ_VM_STATIC_5, megabytes(3328, 4096)}}}));
  EXPECT_EQ(divide_address_space(image_end, megabytes(0, 512), none),
            (Places{{{KSQ_VM_GENERAL, {image_end + 1, megabytes(0, 320).end}},
                     {KSQ_VM_HOST_SHARED, megabytes(320, 464)},
                     {KSQ_VM_HEAP, megabytes(464, 496)},
                     {KSQ_VM_SPARE, megabytes(496, 512)},
                     {KSQ_VM_DEVICES, megabytes(512, 512)},
                     {KSQ_VM_STATIC_5, megabytes(512, 512)}}}));
}

TEST_F(VirtualMemory, DistributesRegionsOverLowerAndUpperAddressSpace) {
  struct {
    u32 region;
    u64 start, size;
  } expected[] = {{KSQ_VM_GENERAL, kImage + 17 * kPageSize, kLowerSize - 17 * kPageSize},
                  {KSQ_VM_HOST_SHARED, 0xFFFF'FFFF'0000'0000, 144 * kMegabyte},
                  {KSQ_VM_HEAP, 0xFFFF'FFFF'0900'0000, 32 * kMegabyte},
                  {KSQ_VM_SPARE, 0xFFFF'FFFF'0B00'0000, 16 * kMegabyte},
                  {KSQ_VM_DEVICES, 0xFFFF'FFFF'0C00'0000, 1024 * kMegabyte}};
  for (const auto& [region, start, size] : expected) {
    EXPECT_EQ(KSQ_vm_allocate_virtual_space(region, size), start);
    EXPECT_EQ(KSQ_vm_allocate_virtual_space(region, 1), 0u) << "the region is full";
    EXPECT_EQ(_ksq_vm_unmap_memory(start, size), 0u);
  }
  EXPECT_EQ(KSQ_vm_allocate_virtual_space(KSQ_VM_STATIC_5, 1), 0u);
  EXPECT_THROW(KSQ_vm_allocate_virtual_space(KSQ_VM_STATIC_6, 1), Stopped);
}

TEST_F(VirtualMemory, SharesIdenticalMappings) {
  const u64 first = KSQ_vm_map_memory(kHost + 0x123, 3 * kPageSize);
  EXPECT_EQ(first % kPageSize, 0x123u);
  EXPECT_EQ(native_pages.size(), 4u);
  EXPECT_EQ(KSQ_vm_virt_to_phys(reinterpret_cast<void*>(first + kPageSize)), kHost + 0x123 + kPageSize);

  const u64 inside = KSQ_vm_map_memory(kHost + 2 * kPageSize, kPageSize);
  EXPECT_EQ(inside, first - 0x123 + 2 * kPageSize);
  for (const u64 size : {u64{0}, -kHost}) EXPECT_EQ(KSQ_vm_map_memory(kHost, size), 0u) << "nothing to share";
  const u64 reading = _ksq_vm_map_in_region(KSQ_VM_HOST_SHARED, kHost, kPageSize, kReadOnlyMappingFlags);
  const u64 beyond = KSQ_vm_map_memory(kHost + 3 * kPageSize, 2 * kPageSize);
  EXPECT_EQ(native_pages.size(), 7u) << "other attributes or other pages are mappings of their own";

  EXPECT_EQ(_ksq_vm_unmap_memory(inside, kPageSize), KSQ_VM_STILL_USED);
  EXPECT_EQ(native_pages.size(), 7u);
  EXPECT_EQ(_ksq_vm_unmap_memory(first, 3 * kPageSize), 0u);
  EXPECT_EQ(_ksq_vm_unmap_memory(reading, kPageSize), 0u);
  EXPECT_EQ(_ksq_vm_unmap_memory(beyond, 2 * kPageSize), 0u);
  EXPECT_EQ(_ksq_vm_unmap_memory(beyond, 2 * kPageSize), KSQ_ST_NOT_READY);
}

TEST_F(VirtualMemory, KeepsThePartsAroundUnmappedPages) {
  const u64 start = KSQ_vm_map_memory(kHost, 5 * kPageSize);
  EXPECT_EQ(_ksq_vm_unmap_memory(start + kPageSize, 2 * kPageSize), 0u);
  EXPECT_EQ(native_pages.size(), 3u);
  EXPECT_EQ(_ksq_vm_unmap_memory(start, 5 * kPageSize), KSQ_ST_NOT_FOUND) << "no longer one block";
  EXPECT_EQ(KSQ_vm_map_memory(kHost + 4 * kPageSize, kPageSize), start + 4 * kPageSize) << "still shared";
  EXPECT_EQ(KSQ_vm_map_memory(kHost + 9 * kPageSize, 2 * kPageSize), start + kPageSize) << "the smallest gap";
  for (const u64 page : {0, 1, 4, 3})
    _ksq_vm_unmap_memory(start + page * kPageSize, (page == 1 ? 2 : 1) * kPageSize);
  EXPECT_EQ(_ksq_vm_unmap_memory(start + 4 * kPageSize, kPageSize), 0u);
}

TEST_F(VirtualMemory, RefusesInvalidRanges) {
  EXPECT_EQ(_ksq_vm_unmap_memory(0x1000, kPageSize), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_vm_map_memory(kHost, 0), 0u);
  EXPECT_EQ(KSQ_vm_map_memory(kHost, -kHost), 0u);
  EXPECT_EQ(KSQ_vm_map_memory(kHost, 145 * kMegabyte), 0u);
  u64 physical = 0;
  EXPECT_EQ(KSQ_vm_virt_to_phys(nullptr, &physical), KSQ_ST_NOT_FOUND);
  EXPECT_EQ(physical, kNotMapped);
  EXPECT_EQ(_ksq_vm_setup_region(KSQ_VM_SPARE, virtual_page(kImage), 1, false), KSQ_ST_EXISTS);
  EXPECT_EQ(_ksq_vm_setup_region(9, virtual_page(0xFFFF'FFFF'F000'0000), 1, false), KSQ_ST_INVALID);
  EXPECT_EQ(_ksq_vm_setup_region(KSQ_VM_SPARE, virtual_page(u64{0}), 1, false), KSQ_ST_INVALID);
}

TEST_F(VirtualMemory, FailedMappingUsesNoAddressSpace) {
  constexpr u64 kWholeRegion = 144 * kMegabyte;
  native_has_tables = false;
  EXPECT_EQ(KSQ_vm_map_memory(kHost, kWholeRegion), 0u);
  native_has_tables = true;
  const u64 start = KSQ_vm_map_memory(kHost, kWholeRegion);
  EXPECT_NE(start, 0u);
  EXPECT_EQ(_ksq_vm_unmap_memory(start, kWholeRegion), 0u);
}

TEST_F(VirtualMemory, RemovesASharedMappingWhenItsLastUserUnmapsIt) {
  const u64 all = KSQ_vm_map_memory(kHost, 10 * kPageSize);
  const u64 part = KSQ_vm_map_memory(kHost + 2 * kPageSize, 2 * kPageSize);
  EXPECT_EQ(KSQ_vm_map_memory(kHost + 2 * kPageSize, 2 * kPageSize), part);
  EXPECT_EQ(_ksq_vm_unmap_memory(all, 10 * kPageSize), KSQ_VM_STILL_USED);
  EXPECT_EQ(_ksq_vm_unmap_memory(part, 2 * kPageSize), KSQ_VM_STILL_USED);
  EXPECT_EQ(_ksq_vm_unmap_memory(part, 2 * kPageSize), 0u);
  EXPECT_TRUE(native_pages.empty());
}

TEST_F(VirtualMemory, LastUserCanUnmapPartOfASharedMapping) {
  const u64 all = KSQ_vm_map_memory(kHost, 4 * kPageSize);
  const u64 part = KSQ_vm_map_memory(kHost, 2 * kPageSize);
  EXPECT_EQ(_ksq_vm_unmap_memory(part, 2 * kPageSize), KSQ_VM_STILL_USED);
  EXPECT_EQ(_ksq_vm_unmap_memory(all, 2 * kPageSize), 0u);
  EXPECT_EQ(native_pages.size(), 2u);
  EXPECT_EQ(_ksq_vm_unmap_memory(all + 2 * kPageSize, 2 * kPageSize), 0u);
}

TEST_F(VirtualMemory, PlacesGuardedStacksBetweenUnmappedPages) {
  for (u64 i = 0; i < 2; ++i)
    native_pages[virtual_page(kImage) + i] = {physical_page(kHost) + 5 * i, kDataMappingFlags};
  const u64 stack = _ksq_stack_guard_remap(kImage, 2 * kPageSize);
  EXPECT_EQ(_ksq_stack_guard_remap(kImage + 16, 2 * kPageSize), kImage + 16)
      << "shares its pages with others";

  std::vector<std::array<u64, 3>> mappings;
  _ksq_vm_for_each_mapping(
      [](void* context, u32 region, u64 address, u64 pages) {
        static_cast<decltype(mappings)*>(context)->push_back({region, address, pages});
      },
      &mappings);
  const std::vector<std::array<u64, 3>> expected = {{KSQ_VM_GENERAL, stack, 1},
                                                    {KSQ_VM_GENERAL, stack + kPageSize, 1},
                                                    {KSQ_VM_CODE, kImage, 1},
                                                    {KSQ_VM_CODE, kImage + kPageSize, 1}};
  EXPECT_EQ(mappings, expected) << "one entry for each physically continuous piece";
  EXPECT_EQ(_ksq_vm_unmap_memory(stack - 15 * kPageSize, 32 * kPageSize), 0u)
      << "128 KB around it are reserved";
  EXPECT_EQ(KSQ_mmu_unmap(virtual_page(kImage), 2), KSQ_ST_OK);
}
}  // namespace
