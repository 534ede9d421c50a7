#include "soc/gpu/buffer_manager.h"

#include <algorithm>
#include <stdexcept>

namespace soc {
namespace {
constexpr u32 kStateSize = 16, kPageIndexMask = 0x3F'FFFF, kAllPagesAllocatedBit = 0x8000'0000;
constexpr u32 kPageCountOffset = 4, kNextPageToAllocateOffset = 8, kNextPageToFreeOffset = 12;
}  // namespace

void GpuBufferManager::write(u64 offset, int width, u64 value) {
  const u32 slot = static_cast<u32>(offset / kStateSize);
  if (!is_held(slot) && is_used && is_used(slot))
    throw std::runtime_error("a buffer's state is changed while the GPU uses it");
  RegisterStorage::write(offset, width, value);
  // If no page is in use after this write, the firmware has restarted the page list, so all taken pages are free again.
  if (offset % kStateSize == kNextPageToFreeOffset && !pages_in_use(slot)) allocated_.erase(slot);
}

u32 GpuBufferManager::pages_in_use(u32 slot) const {
  const u64 state = u64{slot} * kStateSize;
  const u64 pages = get(state + kPageCountOffset) & kPageIndexMask,
            returned = get(state + kNextPageToFreeOffset);
  if (returned & kAllPagesAllocatedBit) return static_cast<u32>(pages);
  if (!pages) return 0;
  const u64 next_to_take = get(state + kNextPageToAllocateOffset) & kPageIndexMask,
            next_to_return = returned & kPageIndexMask;
  return static_cast<u32>((next_to_take + pages - next_to_return) % pages);
}

u32& GpuBufferManager::page_list_entry(u32 slot, u64 index) const {
  const u64 state = u64{slot} * kStateSize;
  // The page list's address, in units of 16 bytes.
  const u64 lower = get(state), upper = get(state + kPageCountOffset) >> 28;
  const u64 list = (upper << 32 | lower) << 4;
  return memory(list + index * sizeof(u32));
}

bool GpuBufferManager::allocate_page(u32 slot) {
  const u64 state = u64{slot} * kStateSize, pages = get(state + kPageCountOffset) & kPageIndexMask;
  if (pages_in_use(slot) == pages) return false;
  const u32 page = page_list_entry(slot, get(state + kNextPageToAllocateOffset) & kPageIndexMask);
  std::deque<u32>& taken = allocated_[slot];
  if (std::ranges::find(taken, page) != taken.end())
    throw std::runtime_error("a page is allocated that is still in use");
  taken.push_back(page);
  const u64 next = ((get(state + kNextPageToAllocateOffset) & kPageIndexMask) + 1) % pages,
            returned = get(state + kNextPageToFreeOffset);
  set(state + kNextPageToAllocateOffset, next);
  if (next == (returned & kPageIndexMask))
    set(state + kNextPageToFreeOffset, returned | kAllPagesAllocatedBit);
  return true;
}

void GpuBufferManager::free_pages(u32 slot, u32 count) {
  if (count > pages_in_use(slot)) throw std::runtime_error("more pages are returned than were allocated");
  if (!count) return;
  const u64 state = u64{slot} * kStateSize, pages = get(state + kPageCountOffset) & kPageIndexMask;
  u64 index = get(state + kNextPageToFreeOffset) & kPageIndexMask;
  for (std::deque<u32>& taken = allocated_[slot]; count; --count, index = (index + 1) % pages) {
    page_list_entry(slot, index) = taken.front();
    taken.pop_front();
  }
  set(state + kNextPageToFreeOffset, index);
}

}  // namespace soc
