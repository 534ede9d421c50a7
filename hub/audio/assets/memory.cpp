#include "hub/audio/assets/memory.h"

#include <algorithm>

u32 AssetMemory::round(u32 size) const {
  constexpr u32 kUnit = 4;
  return std::max(least_, (size + kUnit - 1) / kUnit * kUnit);
}

std::span<std::byte> AssetMemory::allocate(u32 size) {
  if (count_ == blocks_.size() || size > memory_.size()) return {};
  size = round(size);
  u32 start = 0, place = 0;
  for (; place < count_ && blocks_[place].start - start < size; ++place) start = blocks_[place].end;
  if (place == count_ && memory_.size() - start < size) return {};
  std::copy_backward(blocks_.begin() + place, blocks_.begin() + count_, blocks_.begin() + count_ + 1);
  blocks_[place] = {start, start + size};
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
  const u32 place = find(block);
  if (place == count_ || size > memory_.size()) return {};
  const u32 start = place ? blocks_[place - 1].end : 0;
  const u32 end = place + 1 < count_ ? blocks_[place + 1].start : static_cast<u32>(memory_.size());
  size = round(size);
  if (end - start < size) return {};
  used_ += size - static_cast<u32>(block.size());
  blocks_[place] = {start, start + size};
  return memory_.subspan(start, size);
}

IoStatus AssetMemory::release(std::span<std::byte> block) {
  const u32 place = find(block);
  if (place == count_) return IoStatus::not_permitted;
  used_ -= static_cast<u32>(block.size());
  std::copy(blocks_.begin() + place + 1, blocks_.begin() + count_, blocks_.begin() + place);
  --count_;
  return IoStatus::ok;
}
