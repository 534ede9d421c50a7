// Memory for assets of different sizes, which come and go. Each gets the first place that is large enough.
#pragma once
#include <array>
#include <span>

#include "common/io_status.h"

class AssetMemory {
 public:
  constexpr AssetMemory(std::span<std::byte> memory, u32 least) : memory_(memory), least_(least) {}

  std::span<std::byte> allocate(u32 size);       // empty: there is no room
  // The same one with what is free on either side of it, without its content. Empty: it is as it was.
  std::span<std::byte> enlarge(std::span<std::byte> block, u32 size);
  IoStatus release(std::span<std::byte> block);  // not permitted: it is none of these

  u32 freeBytes() const { return static_cast<u32>(memory_.size()) - used_; }
  u32 usedBytes() const { return used_; }

 private:
  struct Block {
    u32 start, end;
  };
  u32 round(u32 size) const;
  u32 find(std::span<std::byte> block) const;

  const std::span<std::byte> memory_;
  const u32 least_;
  std::array<Block, 24> blocks_{};  // that are taken, by their places
  u32 count_ = 0, used_ = 0;
};
