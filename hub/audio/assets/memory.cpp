#include "hub/audio/assets/memory.h"

#include <algorithm>

u32 AssetMemory::align_size(u32 size) const {
  constexpr u32 kUnit = 4;
  return std::max(least_, (size + kUnit - 1) / kUnit * kUnit);
}

std::span<std::byte> AssetMemory::allocate(u32 size) {
  if (count_ == blocks_.size() || size > memory_.size()) return {};
  size = align_size(size);
  u32 start = 0, index = 0;
  for (; index < count_ && blocks_[index].start - start < size; ++index) start = blocks_[index].end;
  if (index == count_ && memory_.size() - start < size) return {};
  std::copy_backward(blocks_.begin() + index, blocks_.begin() + count_, blocks_.begin() + count_ + 1);
  blocks_[index] = {start, start + size};
  ++count_;
  used_ += size;
  return memory_.subspan(start, size);
}

u32 AssetMemory::find(std::span<std::byte> block) const {
  const auto is_it = [&](const Block& taken) {
    return memory_.data() + taken.start == block.data() && taken.end - taken.start == block.size();
  };
  return static_cast<u32>(std::find_if(blocks_.begin(), blocks_.begin() + count_, is_it) - blocks_.begin());
}

std::span<std::byte> AssetMemory::enlarge(std::span<std::byte> block, u32 size) {
  const u32 index = find(block);
  if (index == count_ || size > memory_.size()) return {};
  const u32 start = index ? blocks_[index - 1].end : 0;
  const u32 end = index + 1 < count_ ? blocks_[index + 1].start : static_cast<u32>(memory_.size());
  size = align_size(size);
  if (end - start < size) return {};
  used_ += size - static_cast<u32>(block.size());
  blocks_[index] = {start, start + size};
  return memory_.subspan(start, size);
}

IoStatus AssetMemory::release(std::span<std::byte> block) {
  const u32 index = find(block);
  if (index == count_) return IoStatus::not_permitted;
  used_ -= static_cast<u32>(block.size());
  std::copy(blocks_.begin() + index + 1, blocks_.begin() + count_, blocks_.begin() + index);
  --count_;
  return IoStatus::ok;
}
