// needs: kernel/memory/descriptor.cpp
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>

#include "kernel/memory/tables.h"
#include "kernel/memory/tlb.h"
#include "kernel/native/stopped.h"

namespace {
constexpr u64 kMegabyte = 1 << 20, kGigabyte = 1 << 30, kUpperBase = -(u64{4} << 30);
constexpr u64 kBlockPages = 2 * kMegabyte / kPageSize;
constexpr u32 kTables = 64;
constexpr u32 kSoftwareBits = 0x0F00'0000;

alignas(kPageSize) u64 area[kTables][kTableEntries];

// The processor's side, written from its manual: it walks the tables and remembers what it has found.
struct Leaf {
  u64 start, size;  // virtual
  u64 descriptor;
};
std::map<u64, Leaf> remembered;  // by their start

std::optional<Leaf> walk(u64 address) {
  const bool upper = address >> 63;
  const u64* table = (upper ? _ksq_upper_space : _ksq_lower_space).top_table;
  for (u32 shift = upper ? 30 : 21;; shift -= 9) {
    const u64 offset = upper ? address - kUpperBase : address;
    const u64 descriptor = table[offset >> shift & 0x1FF];
    const u64 size = u64{1} << shift;
    if (!(descriptor & 1)) return {};
    if (shift == 12 || !(descriptor & 2)) {
      EXPECT_EQ(descriptor & 2, shift == 12 ? 2 : 0);
      EXPECT_EQ(descriptor & (size - 1) & 0xFFFF'FFFF'F000, 0u) << "a misaligned block";
      return Leaf{address & -size, size, descriptor};
    }
    table = reinterpret_cast<const u64*>(descriptor & 0xFFFF'FFFF'F000);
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

void invalidate_translation(u64 address) {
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

TEST_F(TranslationTables, AlignedMemoryTakesBlocks) {
  EXPECT_EQ(KSQ_mmu_map(physical_page(8 * kMegabyte), virtual_page(4 * kMegabyte), 2 * kBlockPages, kMapData),
            KSQ_ST_OK);
  EXPECT_EQ(tables_used(), 0u);
  EXPECT_EQ(attributes(6 * kMegabyte), kMapData | level(21));
  EXPECT_EQ(physical(8 * kMegabyte - kPageSize), 12 * kMegabyte - kPageSize);
  EXPECT_EQ(physical(8 * kMegabyte), kNotMapped);

  EXPECT_EQ(KSQ_mmu_map(physical_page(3 * kGigabyte), virtual_page(kUpperBase + kGigabyte),
                        kGigabyte / kPageSize, kMapDevice),
            KSQ_ST_OK);
  EXPECT_EQ(tables_used(), 0u);
  EXPECT_EQ(attributes(kUpperBase + kGigabyte), kMapDevice | level(30));

  constexpr u64 kPart = kUpperBase + kGigabyte + 600 * kMegabyte;
  EXPECT_EQ(_ksq_mmu_protect(virtual_page(kPart), 1, kMapData), KSQ_ST_OK);
  EXPECT_EQ(tables_used(), 2u);
  EXPECT_EQ(attributes(kPart), kMapData | level(12));
  for (const u64 offset : {u64{0}, kPageSize, 2 * kMegabyte, 400 * kMegabyte})
    EXPECT_EQ(physical(kPart + offset), 3 * kGigabyte + 600 * kMegabyte + offset);
  EXPECT_EQ(attributes(kPart + kPageSize), kMapDevice | level(12));
  EXPECT_EQ(attributes(kPart + 2 * kMegabyte), kMapDevice | level(21));
}

TEST_F(TranslationTables, RefusesWhatItCannotDo) {
  const auto map = [](u64 address, u64 count, u32 attributes) {
    return KSQ_mmu_map(PhysicalPage{7}, virtual_page(address), count, attributes);
  };
  EXPECT_EQ(map(32 * kMegabyte - kPageSize, 2, kMapData), KSQ_ST_BAD_STATE) << "beyond the lower space";
  EXPECT_EQ(map(kUpperBase - kPageSize, 2, kMapData), KSQ_ST_BAD_STATE);
  EXPECT_EQ(map(-kPageSize, 2, kMapData), KSQ_ST_BAD_STATE) << "around the end of all addresses";
  EXPECT_EQ(map(0, 1, kMapData | KSQ_MAP_DEVICE), KSQ_ST_INVALID) << "two memory types";
  EXPECT_EQ(map(0, 1, KSQ_MAP_NORMAL | 2), KSQ_ST_INVALID) << "no such permission";
  EXPECT_EQ(_ksq_mmu_protect(VirtualPage{0}, 1, KSQ_MAP_NORMAL | 2), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_mmu_unmap(virtual_page(kUpperBase - kPageSize), 1), KSQ_ST_BAD_STATE);
}

TEST_F(TranslationTables, RunOut) {
  const auto map_single_pages = [] {
    for (u64 block = 0;; ++block)
      ignore(KSQ_mmu_map(PhysicalPage{7}, virtual_page(kUpperBase + 2 * kMegabyte * block), 1, kMapData));
  };
  try {
    map_single_pages();
  } catch (const Stopped& stop) {
    EXPECT_STREQ(stop.what(), "MMU out of tables: 64,64,0");
  }
}

// Every attribute word that means something, and what the processor makes of it.
TEST_F(TranslationTables, HaveAllAttributes) {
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
    u32 read_back;  // 0: the same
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
  constexpr u64 kAddress = kPageSize, kPhysical = 0x12'3456'7000;
  for (const auto& expected : cases) {
    ASSERT_EQ(KSQ_mmu_map(physical_page(kPhysical), virtual_page(kAddress), 1, expected.word), KSQ_ST_OK)
        << std::hex << expected.word;
    const auto leaf = walk(kAddress);
    EXPECT_EQ(leaf ? leaf->descriptor : 0, expected.descriptor ? expected.descriptor | kPhysical : 0)
        << std::hex << expected.word;
    const u32 read_back = expected.read_back ? expected.read_back : expected.word;
    EXPECT_EQ(attributes(kAddress), expected.descriptor ? read_back | level(12) : 0)
        << std::hex << expected.word;
  }
}

// Any sequence of changes has the same result as on a plain list of pages, also for a processor that remembers.
TEST_F(TranslationTables, EqualAPlainListOfPages) {
  constexpr u64 kPages = 6 * kMegabyte / kPageSize, kBases[] = {0, kUpperBase + kGigabyte - 4 * kMegabyte};
  constexpr u32 kWords[] = {kMapData, kMapConstant, kMapDevice};
  struct Page {
    u64 physical = kNotMapped;
    u32 attributes = 0;
  };
  std::mt19937 random(1);
  const auto below = [&](u64 limit) { return random() % limit; };
  for (const u64 base : kBases) {
    std::vector<Page> pages(kPages);
    for (int step = 0; step < 25; ++step) {
      // Often at the edges of blocks
      const u64 unit = below(2) ? 1 : kBlockPages / 2;
      const u64 first = below(kPages / unit) * unit,
                count = std::min((1 + below(4 * kBlockPages / unit)) * unit, kPages - first);
      const VirtualPage page = virtual_page(base) + first;
      const u32 word = kWords[below(std::size(kWords))];
      switch (below(3)) {
        case 0: {
          const u64 physical = kGigabyte + below(64) * (below(2) ? kPageSize : 2 * kMegabyte) +
                               first % kBlockPages * kPageSize;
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
            if (pages[first + i].attributes) pages[first + i].attributes = word;
          break;
      }
      for (u64 i = 0; i < kPages; ++i) {
        const u64 address = base + i * kPageSize;
        if (physical(address) != pages[i].physical || (attributes(address) & 0xFFFF) != pages[i].attributes)
          FAIL() << "step " << step << ", page " << i;
      }
    }
  }
}
}  // namespace
