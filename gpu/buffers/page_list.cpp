// Converts the blocks of memory that the host provides for a parameter buffer into the list of pages that the GPU's
// buffer manager needs.
#include <algorithm>

#include "gpu/buffers/buffer_manager.h"
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/hardware/gpu_memory.h"
#include "gpu/memory/host_memory.h"

namespace {
constexpr u32 kBlockSize = 128 << 10, kPageSize = 4096;
constexpr u32 kChunksPerBlock = sizeof(GpuParameterBufferBlock) / sizeof(u32);

// Maps a buffer's page list and its ring of blocks while pages are added. Copies their sizes, so that the firmware only
// accesses mapped memory even if the host changes the sizes meanwhile.
class PageList {
 public:
  PageList(GpuParameterBuffer& buffer, u32 context)
      : buffer_(buffer),
        size_(buffer.page_list_size),
        count_(buffer.blocks),
        chunk_(buffer.chunk),
        list_(buffer.page_list, context, size_),
        blocks_(buffer.block_ring, context, u64{count_} * sizeof(GpuParameterBufferBlock)) {}

  // Adds the pages of all blocks up to the host's write index to the buffer. In the page list, they begin at
  // `first_entry`. Returns the number of pages added.
  u32 append_blocks(u32 first_entry) {
    const GpuMemoryBlockRing* const ring = host_record(buffer_.block_control);
    const u32 end = ring ? ring->write : count_;
    u32 index = buffer_.blocks_taken, pages = 0;
    if (!list_ || !blocks_ || end >= count_ || index >= count_) return 0;
    // The list also needs an entry for each page that the GPU has taken, since the GPU returns these pages to it.
    const u64 used_entries = std::max(first_entry, +buffer_.pages);
    while (index != end) {
      const u64 listed = used_entries + pages + pages_per_block();
      if (listed * sizeof(u32) > size_) break;
      pages += add(blocks_.as<GpuParameterBufferBlock>()[index], first_entry + pages);
      index = (index + 1) % count_;
      buffer_.blocks_taken = index;
    }
    buffer_.pages += pages;
    return pages;
  }

 private:
  bool has_chunks() const { return chunk_ >= kBlockSize / kChunksPerBlock && chunk_ <= kBlockSize; }
  u32 pages_per_block() const { return has_chunks() ? kBlockSize / chunk_ * (chunk_ / kPageSize) : 0; }

  u32 add(const GpuParameterBufferBlock& block, u32 first_entry) {
    const u32 pages = pages_per_block(), in_chunk = chunk_ / kPageSize;
    u32* const list = list_.as<u32>() + first_entry;
    for (u32 i = 0; i < pages; ++i) list[i] = block.chunks[i / in_chunk] + i % in_chunk;
    return pages;
  }

  GpuParameterBuffer& buffer_;
  const u32 size_, count_, chunk_;
  const MappedGpuRange list_, blocks_;
};

// Assigns the buffer its slot on the buffer manager. Returns whether it already had the slot; in that case, the GPU may
// be using it.
bool assign_slot(GpuParameterBuffer& buffer) {
  const bool has_slot = buffer.hardware_slot == buffer.id;
  buffer.hardware_slot = buffer.id;
  return has_slot;
}
}  // namespace

void kpqParameterBufferRebuild(GpuParameterBuffer& buffer, u32 first_block, u32 context) {
  if (assign_slot(buffer)) save_buffer_slot_state(buffer);
  if (first_block != buffer.blocks) buffer.first_block = first_block;
  buffer.blocks_taken = buffer.first_block;
  buffer.pages = 0;
  PageList(buffer, context).append_blocks(0);
  buffer.next_taken = 0;
  buffer.next_returned = 0;
  buffer.is_used_up = 0;
  buffer.needs_rebuild = 0;
  write_buffer_state(buffer, slot_of(buffer));
}

u32 kpqParameterBufferGrow(GpuParameterBuffer& buffer, u32 context) {
  const bool has_slot = assign_slot(buffer);
  const u32 slot = slot_of(buffer);
  if (has_slot) {
    hold_buffer_slot(slot);
    kpqBufferStateSync(buffer);
  }
  // The GPU uses the page list as a ring. The entries from `next_taken` to `next_returned` contain the free pages, the
  // others are unused. New pages are added behind the free ones: from `next_returned` on or, if the free pages wrap
  // around, at the end of the list.
  const bool is_inside = buffer.next_taken < buffer.next_returned || buffer.is_used_up;
  const u32 pages = PageList(buffer, context).append_blocks(is_inside ? buffer.next_returned : buffer.pages);
  if (is_inside) buffer.next_returned += pages;
  if (pages) buffer.is_used_up = 0;
  write_buffer_state(buffer, slot);
  if (has_slot) {
    load_buffer_slot(slot);
    release_slot_hold(slot);
  }
  return pages;
}
