#include "hub/audio/assets/memory.h"

#include <algorithm>

std::span<std::byte> AssetMemory::allocate(u32 size) {
  constexpr u32 kUnit = 4;
  if (count_ == blocks_.size() || size > memory_.size()) return {};
  size = std::max(least_, (size + kUnit - 1) / kUnit * kUnit);
  u32 start = 0, place = 0;
  for (; place < count_ && blocks_[place].start - start < size; ++place) start = blocks_[place].end;
  if (place == count_ && memory_.size() - start < size) return {};
  std::copy_backward(blocks_.begin() + place, blocks_.begin() + count_, blocks_.begin() + count_ + 1);
  blocks_[place] = {start, start + size};
  ++count_;
  used_ += size;
  return memory_.subspan(start, size);
}

IoStatus AssetMemory::release(std::span<std::byte> block) {
  const auto end = blocks_.begin() + count_;
  const auto found = std::find_if(blocks_.begin(), end, [&](const Block& taken) {
    return memory_.data() + taken.start == block.data() && taken.end - taken.start == block.size();
  });
  if (found == end) return IoStatus::not_permitted;
  used_ -= static_cast<u32>(block.size());
  std::copy(found + 1, end, found);
  --count_;
  return IoStatus::ok;
}
