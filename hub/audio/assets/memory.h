// First-fit allocator for assets of different sizes.
#pragma once
#include <array>
#include <span>

#include "common/io_status.h"

class AssetMemory {
 public:
  constexpr AssetMemory(std::span<std::byte> memory, u32 least) : memory_(memory), least_(least) {}

  std::span<std::byte> allocate(u32 size);  // returns an empty span if there is no space
  // Merges the block with the free space on both sides; its content is lost. If the merged space is still too small,
  // changes nothing and returns an empty span.
  std::span<std::byte> enlarge(std::span<std::byte> block, u32 size);
  IoStatus release(std::span<std::byte> block);  // returns `not_permitted` for an unknown block

  u32 freeBytes() const { return static_cast<u32>(memory_.size()) - used_; }
  u32 usedBytes() const { return used_; }

 private:
  struct Block {
    u32 start, end;
  };
  u32 align_size(u32 size) const;
  u32 find(std::span<std::byte> block) const;

  const std::span<std::byte> memory_;
  const u32 least_;
  std::array<Block, 24> blocks_{};  // used blocks, sorted by address
  u32 count_ = 0, used_ = 0;
};
