#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <random>
#include <vector>

#include "kernel/memory/tables.h"
#include "kernel/memory/tlb.h"
#include "kernel/native/stopped.h"

namespace {
constexpr u64 kMegabyte = 1 << 20, kGigabyte = 1 << 30, kUpperBase = -(u64{4} << 30);
constexpr bool kSmallPages = kPageSize == 4096;
constexpr u32 kPageLog2 = kSmallPages ? 12 : 14, kTableLog2 = kSmallPages ? 9 : 11;
constexpr u32 kBlockLog2 = kPageLog2 + kTableLog2, kLowerTop = kSmallPages ? 21 : 14,
              kUpperTop = kSmallPages ? 30 : 25;
constexpr u64 kBlock = u64{1} << kBlockLog2, kBlockPages = kBlock / kPageSize;
constexpr u32 kTables = 64;
constexpr u32 kSoftwareBits = 0x0F00'0000;

alignas(kPageSize) u64 area[kTables][kEntriesPerTable];

// A model of the processor, written from its manual: reads the tables and caches translations.
struct Leaf {
  u64 start, size;  // virtual addresses
  u64 descriptor;
};
std::map<u64, Leaf> remembered;  // cached translations by start address

std::optional<Leaf> walk(u64 address) {
  constexpr u64 kOutputAddressMask = 0xFFFF'FFFF'F000;
  const bool upper = address >> 63;
  const u64* table = (upper ? _ksq_upper_space : _ksq_lower_space).top_table;
  const u64 offset = upper ? address - kUpperBase : address;
  for (u32 shift = upper ? kUpperTop : kLowerTop;; shift -= kTableLog2) {
    const u64 descriptor = table[offset >> shift & ((1 << kTableLog2) - 1)];
    const u64 size = u64{1} << shift;
    if (!(descriptor & 1)) return {};
    if (shift == kPageLog2 || !(descriptor & 2)) {
      EXPECT_EQ(descriptor & 2, shift == kPageLog2 ? 2 : 0);
      EXPECT_EQ(descriptor & (size - 1) & kOutputAddressMask, 0u) << "a misaligned block";
      return Leaf{address & -size, size, descriptor};
    }
    table = reinterpret_cast<const u64*>(descriptor & kOutputAddressMask);
  }
}

std::optional<Leaf> look_up(u64 address) {
  if (const auto next = remembered.upper_bound(address); next != remembered.begin())
    if (const Leaf& leaf = std::prev(next)->second; address - leaf.start < leaf.size) return leaf;
  const auto leaf = walk(address);
  if (leaf) remembered[leaf->start] = *leaf;
  return leaf;
}

u64 physical_of(const Leaf& leaf, u64 address) {
  return (leaf.descriptor & 0xFFFF'FFFF'F000 & -leaf.size) + (address - leaf.start);
}
}  // namespace

// Until the invalidation, the core may use the old or the new entry. They may therefore only differ in their
// permissions.
void invalidate_translation(u64 address) {
  constexpr u64 kPermissions = 0x07E0'0000'0000'04C0;
  if (const auto now = walk(address))
    for (const auto& [start, old] : remembered)
      if (address - start < old.size) {
        EXPECT_EQ(now->size, old.size);
        EXPECT_EQ(now->descriptor & ~kPermissions, old.descriptor & ~kPermissions);
      }
  std::erase_if(remembered, [&](const auto& entry) { return address - entry.first < entry.second.size; });
}
void finish_translation_changes() {}
u64 translate(u64 address) {
  const auto leaf = look_up(address);
  return leaf ? physical_of(*leaf, address) : kNotMapped;
}

namespace {
class TranslationTables : public testing::Test {
 protected:
  TranslationTables() {
    remembered.clear();
    _ksq_mmu_tables = {.base = reinterpret_cast<u64>(area), .pages = kTables};
    _ksq_mmu_init_space(&_ksq_lower_space, 0, 25);
    _ksq_mmu_init_space(&_ksq_upper_space, kUpperBase, 32);
    tables_at_start = _ksq_mmu_tables.next;
  }
  u64 tables_used() const { return _ksq_mmu_tables.next - tables_at_start; }

  static u64 physical(u64 address) { return KSQ_mmu_virt_to_phys(virtual_page(address)); }
  static u32 attributes(u64 address) { return _ksq_mmu_get_attributes(virtual_page(address)); }

  u64 tables_at_start;
};

constexpr u32 level(u32 shift) { return shift << 16; }

TEST_F(TranslationTables, UseBlocksForAlignedMemory) {
  constexpr u64 kStart = kUpperBase + 2 * kBlock;
  // Creates the table that will contain the blocks. Larger pages need none.
  if (kSmallPages) ignore(KSQ_mmu_map(PhysicalPage{0}, virtual_page(kUpperBase), 1, kDataMappingFlags));
  const u64 tables = tables_used();
  EXPECT_EQ(KSQ_mmu_map(physical_page(5 * kBlock), virtual_page(kStart), 2 * kBlockPages, kDataMappingFlags),
            KSQ_ST_OK);
  EXPECT_EQ(tables_used(), tables);
  EXPECT_EQ(attributes(kStart + kBlock), kDataMappingFlags | level(kBlockLog2));
  EXPECT_EQ(physical(kStart + 2 * kBlock - kPageSize), 7 * kBlock - kPageSize);
  EXPECT_EQ(physical(kStart + 2 * kBlock), kNotMapped);
}

// Maps memory for unprivileged code with a special memory type, which the attributes of KSQ_mmu_map cannot express.
TEST_F(TranslationTables, MapPagesWithDescriptorsSuppliedByTheCaller) {
  constexpr u64 kLeaf = 0x60'0000'0000'0449, kAddress = kUpperBase + 5 * kPageSize;
  EXPECT_EQ(_ksq_mmu_map_descriptor(PhysicalPage{7}, virtual_page(kAddress), 2, {kLeaf}), KSQ_ST_OK);
  EXPECT_EQ(walk(kAddress + kPageSize)->descriptor, kLeaf | 2 | 8 * kPageSize);
}

TEST_F(TranslationTables, SplitBlocksLevelByLevel) {
  const u32 whole = kSmallPages ? 30 : kBlockLog2;
  const u64 size = u64{1} << whole, part = kUpperBase + size + size / 2 + 5 * kPageSize;
  EXPECT_EQ(KSQ_mmu_map(physical_page(3 * size), virtual_page(kUpperBase + size), size / kPageSize,
                        kDeviceMappingFlags),
            KSQ_ST_OK);
  EXPECT_EQ(tables_used(), 0u);
  EXPECT_EQ(attributes(part), kDeviceMappingFlags | level(whole));

  EXPECT_EQ(_ksq_mmu_protect(virtual_page(part), 1, kDataMappingFlags), KSQ_ST_OK);
  EXPECT_EQ(tables_used(), kSmallPages ? 2u : 1u);
  EXPECT_EQ(attributes(part), kDataMappingFlags | level(kPageLog2));
  EXPECT_EQ(attributes(part + kPageSize), kDeviceMappingFlags | level(kPageLog2));
  EXPECT_EQ(attributes(kUpperBase + size), kDeviceMappingFlags | level(kSmallPages ? 21 : kPageLog2));
  for (u64 address = kUpperBase + size; address < kUpperBase + 2 * size; address += size / 64 + kPageSize)
    EXPECT_EQ(physical(address), 3 * size + (address - kUpperBase - size));
}

TEST_F(TranslationTables, RefuseInvalidRangesAndAttributes) {
  const auto map = [](u64 address, u64 count, u32 attributes) {
    return KSQ_mmu_map(PhysicalPage{7}, virtual_page(address), count, attributes);
  };
  EXPECT_EQ(map(32 * kMegabyte - kPageSize, 2, kDataMappingFlags), KSQ_ST_BAD_STATE)
      << "beyond the lower space";
  EXPECT_EQ(map(kUpperBase - kPageSize, 2, kDataMappingFlags), KSQ_ST_BAD_STATE);
  EXPECT_EQ(map(-kPageSize, 2, kDataMappingFlags), KSQ_ST_BAD_STATE) << "around the end of all addresses";
  EXPECT_EQ(map(0, 1, kDataMappingFlags | KSQ_MAP_DEVICE), KSQ_ST_INVALID) << "two memory types";
  EXPECT_EQ(map(0, 1, KSQ_MAP_NORMAL | 2), KSQ_ST_INVALID) << "no such permission";
  EXPECT_EQ(_ksq_mmu_protect(VirtualPage{0}, 1, KSQ_MAP_NORMAL | 2), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_mmu_unmap(virtual_page(kUpperBase - kPageSize), 1), KSQ_ST_BAD_STATE);
}

TEST_F(TranslationTables, StopTheImageIfNoFreeTableIsLeft) {
  const auto map_single_pages = [] {
    for (u64 block = 0;; ++block)
      ignore(KSQ_mmu_map(PhysicalPage{7}, virtual_page(kUpperBase + kBlock * block), 1, kDataMappingFlags));
  };
  try {
    map_single_pages();
  } catch (const Stopped& stop) {
    EXPECT_STREQ(stop.what(), "MMU out of tables: 64,64,0");
  }
}

// Before memory of another processor is mapped, _ksq_mmu_has_tables() checks whether its length fits. Some tables stay
// reserved for the image itself.
TEST_F(TranslationTables, ReportWhetherAMappingNeedsMoreTablesThanAreFree) {
  constexpr u64 kStart = kUpperBase + kBlock;
  const auto has_tables = [](u64 physical, u64 size) {
    return _ksq_mmu_has_tables(physical_page(physical), virtual_page(kStart), size / kPageSize);
  };
  const u64 left = kTables - _ksq_mmu_tables.next;
  EXPECT_TRUE(has_tables(kPageSize, (left - 8) * kBlock));
  EXPECT_FALSE(has_tables(kPageSize, (left - 1) * kBlock));
  EXPECT_TRUE(has_tables(kBlock, 100 * kBlock + kPageSize)) << "in blocks";
  EXPECT_FALSE(has_tables(kPageSize, u64{5} << 30)) << "beyond the space";
  ignore(KSQ_mmu_map(physical_page(kPageSize), virtual_page(kStart), (left - 8) * kBlockPages,
                     kDataMappingFlags));
  EXPECT_GE(_ksq_mmu_tables.pages - _ksq_mmu_tables.next, 4u);
  ignore(KSQ_mmu_unmap(virtual_page(kStart), (left - 8) * kBlockPages));
  EXPECT_TRUE(has_tables(kPageSize, (left - 8) * kBlock)) << "it has them from before";
}

// Tests all valid attribute words and the resulting descriptors.
TEST_F(TranslationTables, SupportAllAttributes) {
  enum : u64 {
    kWritable = 0,
    kUserWritable = 1 << 6,
    kReadOnly = 2 << 6,
    kUserReadOnly = 3 << 6,
    kOuter = 2 << 8,
    kInner = 3 << 8,
    kNeverAtEl1 = u64{1} << 53,
    kNeverAtEl0 = u64{1} << 54
  };
  constexpr u64 kNever = kNeverAtEl1 | kNeverAtEl0, kPage = 0x403;
  const struct {
    u32 word;
    u64 descriptor;
    u32 read_back;  // 0: the same word
  } cases[] = {
      {0x101, kPage | kReadOnly | kOuter | kNever},
      {0x103, kPage | kWritable | kOuter | kNever},
      {0x105, kPage | kReadOnly, 0x125},
      {0x109, kPage | kUserReadOnly | kOuter | kNever},
      {0x10B, kPage | kUserReadOnly | kOuter | kNeverAtEl1, 0x129},
      {0x11B, kPage | kUserWritable | kOuter | kNever},
      {0x12D, kPage | kUserReadOnly},
      {0x15B, kPage | kUserWritable | kNever},
      {0x19B, kPage | kUserWritable | kOuter | kNever, 0x11B},
      {0x1DB, kPage | kUserWritable | kInner | kNever},
      {0x1AD, kPage | kUserReadOnly | kOuter, 0x12D},
      {0x21B, kPage | kUserWritable | kNever | 1 << 2},
      {0x41B, kPage | kUserWritable | kNever | 2 << 2},
      {0x2009, kPage | kUserReadOnly | kNever | 3 << 2},
      {0x81B, kPage | kUserWritable | kNever | 4 << 2},
      {0x401B, kPage | kUserWritable | kNever | 5 << 2},
      {0x0500'011B, kPage | kUserWritable | kOuter | kNever | u64{5} << 55},
      {0x11B & ~0x3F, 0},
      {0x01B, 0},
      {0, 0},
  };
  constexpr u64 kAddress = kPageSize, kPhysical = 0x12'3456'8000;
  for (const auto& expected : cases) {
    ASSERT_EQ(KSQ_mmu_map(physical_page(kPhysical), virtual_page(kAddress), 1, expected.word), KSQ_ST_OK)
        << std::hex << expected.word;
    const auto leaf = walk(kAddress);
    EXPECT_EQ(leaf ? leaf->descriptor : 0, expected.descriptor ? expected.descriptor | kPhysical : 0)
        << std::hex << expected.word;
    const u32 read_back = expected.read_back ? expected.read_back : expected.word;
    EXPECT_EQ(attributes(kAddress), expected.descriptor ? read_back | level(kPageLog2) : 0)
        << std::hex << expected.word;
  }
}

// After each random change, compares the translations of all pages with a simple list. The simulated processor caches
// translations, so this also finds outdated ones.
TEST_F(TranslationTables, KeepAddressesAndAttributesCorrectAfterRandomChanges) {
  constexpr u64 kPages = 3 * kBlockPages, kBases[] = {kUpperBase, kUpperBase + kGigabyte - 2 * kBlock};
  constexpr int kSteps = kSmallPages ? 25 : 10;
  constexpr u32 kNoAccess = 0,
                kWords[] = {kDataMappingFlags, kReadOnlyMappingFlags, kDeviceMappingFlags, kNoAccess};
  struct Page {
    u64 physical = kNotMapped;
    u32 attributes = 0;
  };
  std::mt19937 random(1);
  const auto below = [&](u64 limit) { return random() % limit; };
  for (const u64 base : kBases) {
    std::vector<Page> pages(kPages);
    for (int step = 0; step < kSteps; ++step) {
      // Changes often begin and end at the edges of blocks.
      const u64 unit = below(2) ? 1 : kBlockPages / 2;
      const u64 first = below(kPages / unit) * unit,
                count = std::min((1 + below(4 * kBlockPages / unit)) * unit, kPages - first);
      const VirtualPage page = virtual_page(base) + first;
      const int change = below(3);
      const u32 word = kWords[below(std::size(kWords) - (change == 0))];
      switch (change) {
        case 0: {
          const u64 physical =
              kGigabyte + below(64) * (below(2) ? kPageSize : kBlock) + first % kBlockPages * kPageSize;
          ASSERT_EQ(KSQ_mmu_map(physical_page(physical), page, count, word), KSQ_ST_OK);
          for (u64 i = 0; i < count; ++i) pages[first + i] = {physical + i * kPageSize, word};
          break;
        }
        case 1:
          ASSERT_EQ(KSQ_mmu_unmap(page, count), KSQ_ST_OK);
          for (u64 i = 0; i < count; ++i) pages[first + i] = {};
          break;
        case 2:
          ASSERT_EQ(_ksq_mmu_protect(page, count, word), KSQ_ST_OK);
          for (u64 i = 0; i < count; ++i)
            if (pages[first + i].physical != kNotMapped) pages[first + i].attributes = word;
          break;
      }
      for (u64 i = 0; i < kPages; ++i) {
        const u64 address = base + i * kPageSize;
        const u64 expected = pages[i].attributes == kNoAccess ? kNotMapped : pages[i].physical;
        if (physical(address) != expected || (attributes(address) & 0xFFFF) != pages[i].attributes)
          FAIL() << "step " << step << ", page " << i;
      }
    }
  }
}
}  // namespace
