#include "kernel/memory/heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "kernel/native/stopped.h"

namespace {
constexpr u64 kPage = 4096;

// Reads the blocks in a heap's memory word by word.
struct Block {
  u64 header;
  u64 word = *reinterpret_cast<const u64*>(header);
  u64 size = word & ~u64{7};
  bool free = word & 1, previous_free = word & 2;
  u64 word_at(u64 offset) const { return *reinterpret_cast<const u64*>(header + offset); }
  u64 smaller() const { return word_at(8); }
  u64 larger() const { return word_at(16); }
};

class HeapTest : public testing::Test {
 protected:
  void add(u64 offset, u64 size) {
    ASSERT_EQ(heap.addToPool(base(offset), size), KSQ_ST_OK);
    std::pair<u64, u64> pool{offset, size};
    for (auto i = pools.begin(); i != pools.end();)  // merges adjacent pools
      if (i->first + i->second == pool.first || pool.first + pool.second == i->first) {
        pool = {std::min(pool.first, i->first), pool.second + i->second};
        i = pools.erase(i);
      } else {
        ++i;
      }
    pools.insert(pool);
  }
  u64 base(u64 offset) { return reinterpret_cast<u64>(memory.data()) + offset; }

  std::vector<Block> blocks_of(u64 offset, u64 size) {
    std::vector<Block> blocks;
    for (u64 header = base(offset); header < base(offset) + size - 32; header += blocks.back().size) {
      blocks.push_back({header});
      if (blocks.back().size < KSQHeap::kMinBlockSize) break;
    }
    return blocks;
  }

  // Returns the free block that an allocation must use: the smallest that fits, the newest among equal ones.
  std::optional<Block> best_for(u64 needed) {
    std::optional<Block> best;
    for (const auto& [offset, size] : pools)
      for (const Block& block : blocks_of(offset, size)) {
        if (!block.free || block.size < needed || (best && best->size <= block.size)) continue;
        const bool is_newest = !block.smaller() || Block{block.smaller()}.size < block.size;
        if (is_newest) best = block;
      }
    return best;
  }

  void check() {
    u64 free_bytes = 0, allocated = 0, total = 0;
    for (const auto& [offset, size] : pools) {
      bool previous_free = false;
      for (const Block& block : blocks_of(offset, size)) {
        ASSERT_GE(block.size, KSQHeap::kMinBlockSize);
        ASSERT_EQ(block.previous_free, previous_free);
        ASSERT_FALSE(block.free && previous_free) << "free neighbours are merged";
        previous_free = block.free;
        if (!block.free) {
          ++allocated;
          continue;
        }
        free_bytes += block.size;
        ASSERT_EQ(block.word_at(block.size - 8), block.size);
        ASSERT_TRUE(!block.smaller() || Block{block.smaller()}.larger() == block.header);
        ASSERT_TRUE(!block.larger() || Block{block.larger()}.size >= block.size);
      }
      const Block end{base(offset) + size - 32};
      ASSERT_EQ(end.word, previous_free ? 2 : 0) << "the blocks fill the pool";
      total += size;
    }
    EXPECT_EQ(heap.total_bytes(), total);
    EXPECT_EQ(heap.freePoolBytes(), free_bytes) << "no free block is forgotten";
    EXPECT_EQ(allocated, live.size());
    for (const auto& [address, text] : live) ASSERT_EQ(std::string_view(address, text.size()), text);
  }

  // Fills an allocated block with random data.
  void adopt(char* address, u64 size) {
    std::string& text = live[address];
    text.assign(size, static_cast<char>(random()));
    std::ranges::copy(text, address);
  }

  void allocate(u64 size, u64 alignment) {
    const u64 data = alignment > 8 ? size + alignment + 15 : size;
    const u64 needed = std::max<u64>(32, (data + 8 + 7) / 8 * 8);
    const auto best = best_for(needed);
    auto* address = static_cast<char*>(heap.allocate_aligned_block(alignment, size));
    ASSERT_EQ(address != nullptr, best.has_value());
    if (!address) return;
    ASSERT_EQ(reinterpret_cast<u64>(address) % alignment, 0u);
    const u64 block = reinterpret_cast<u64>(KSQHeap::enclosing_block(address)) - 8;
    EXPECT_EQ(block, best->size < needed + 32 ? best->header : best->header + best->size - needed);
    ASSERT_LE(reinterpret_cast<u64>(address) + size, block + Block{block}.size);
    adopt(address, size);
  }

  void resize(char* address, u64 size) {
    const auto old = live[address];
    auto* moved = static_cast<char*>(heap.resize_block(address, size));
    if (!moved) return;
    const u64 kept = std::min(size, old.size());
    EXPECT_EQ(std::string_view(moved, kept), old.substr(0, kept));
    live.erase(address);
    adopt(moved, size);
  }

  void release(char* address) {
    live.erase(address);
    if (!heap.try_fast_release(address)) heap.releaseBlock(KSQHeap::enclosing_block(address));
  }

  alignas(kPage) std::array<u8, 64 * kPage> memory{};
  KSQHeap heap;
  std::map<u64, u64> pools;           // offset and size of each pool
  std::map<char*, std::string> live;  // allocated blocks and their content
  std::mt19937 random{1};
};

TEST_F(HeapTest, StaysConsistentDuringRandomUse) {
  add(0, 2 * kPage);
  const std::map<int, std::pair<u64, u64>> more = {
      {300, {4 * kPage, kPage}}, {600, {2 * kPage, 2 * kPage}}, {900, {20 * kPage, 3 * kPage}}};
  for (int step = 0; step < 6000 && !HasFatalFailure(); ++step) {
    if (const auto pool = more.find(step); pool != more.end()) add(pool->second.first, pool->second.second);
    const auto some = live.empty() ? live.end() : std::next(live.begin(), random() % live.size());
    const u64 size = random() % (random() % 8 ? 200 : 3000);
    // The heap alternately fills up and empties.
    if (random() % 100 < (step / 200 % 2 ? 30u : 60u))
      allocate(size, random() % 4 ? 1 : u64{1} << random() % 9);
    else if (some != live.end() && random() % 3)
      release(some->first);
    else if (some != live.end())
      resize(some->first, size);
    check();
  }
  while (!live.empty()) release(live.begin()->first);
  check();
}

TEST_F(HeapTest, SplitsBlocksOnlyIfTheRestIsLargeEnough) {
  add(0, kPage);
  heap.allocateBlock(0);  // separates the next blocks from the rest of the pool
  for (const auto& [size, needed, left] : std::vector<std::array<u64, 3>>{{64, 40, 0}, {72, 40, 32}}) {
    void* const hole = heap.allocateBlock(size - 8);
    heap.allocateBlock(0);
    const u64 before = heap.freePoolBytes();
    heap.releaseBlock(hole);
    EXPECT_EQ(heap.allocateBlock(needed - 8), static_cast<u8*>(hole) + left);
    EXPECT_EQ(heap.freePoolBytes(), before + left);
  }
}

TEST_F(HeapTest, PageAllocationsDoNotWasteMemoryForAlignment) {
  add(0, 40 * kPage);
  const u64 free = heap.freePoolBytes();
  std::vector<void*> blocks;
  for (u64 i = 0; i < 10; ++i) {  // at different positions within a page
    blocks.push_back(heap.allocateBlock(8 * i));
    const u64 before = heap.freePoolBytes();
    blocks.push_back(heap.allocate_pages(kPage));
    ASSERT_TRUE(blocks.back());
    EXPECT_EQ(reinterpret_cast<u64>(blocks.back()) % kPage, 0u);
    EXPECT_LT(before - heap.freePoolBytes(), kPage + 2 * KSQHeap::kMinBlockSize);
  }
  for (void* const block : blocks) heap.releaseBlock(block);
  check();
  EXPECT_EQ(heap.freePoolBytes(), free);
  EXPECT_EQ(heap.allocate_pages(-u64{kPage}), nullptr);
}

TEST_F(HeapTest, RefusesInvalidSizesAndAlignments) {
  add(0, kPage);
  const u64 free = heap.freePoolBytes();
  for (const u64 size : {u64{kPage}, -u64{16}, -u64{15}, -u64{1}})
    EXPECT_EQ(heap.allocateBlock(size), nullptr);
  EXPECT_EQ(heap.allocate_aligned_block(24, 8), nullptr);
  EXPECT_EQ(heap.allocate_aligned_block(0, 8), nullptr);
  EXPECT_EQ(heap.allocate_aligned_block(64, -u64{70}), nullptr);
  void* const block = heap.allocateBlock(8);
  for (const u64 size : {u64{kPage}, -u64{16}, -u64{15}, -u64{1}})
    EXPECT_EQ(heap.resize_block(block, size), nullptr);
  heap.releaseBlock(block);
  EXPECT_EQ(heap.freePoolBytes(), free);
}

TEST_F(HeapTest, SupportsEightSeparatePools) {
  EXPECT_EQ(heap.addToPool(0, kPage), KSQ_ST_INVALID);
  EXPECT_EQ(heap.addToPool(base(0), kPage - 1), KSQ_ST_INVALID);
  EXPECT_EQ(heap.addToPool(base(0), -kPage), KSQ_ST_INVALID);
  for (u64 i = 0; i < 8; ++i) add(2 * i * kPage, kPage);
  EXPECT_EQ(heap.addToPool(base(20 * kPage), kPage), KSQ_ST_NO_MEMORY);
  EXPECT_EQ(heap.addToPool(base(kPage / 2), kPage), KSQ_ST_EXISTS);
  add(kPage, kPage);  // joins two pools
  add(20 * kPage, kPage);
  check();
}

TEST_F(HeapTest, StopsTheImageOnMisuse) {
  add(0, kPage);
  auto* const block = static_cast<u8*>(heap.allocateBlock(40));
  heap.allocateBlock(0);
  EXPECT_THROW(heap.releaseBlock(nullptr), Stopped);
  EXPECT_THROW(heap.releaseBlock(block + 4), Stopped);
  heap.releaseBlock(block);
  EXPECT_THROW(heap.releaseBlock(block), Stopped);
  block[39] ^= 1;  // simulates a write after the release
  EXPECT_THROW(heap.allocateBlock(40), Stopped);
}
}  // namespace
