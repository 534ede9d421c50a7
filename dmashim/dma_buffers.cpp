// Processes the buffers of a DMA endpoint: the endpoint cuts each buffer into pieces and the channel transfers them.
// When all pieces have come back, the endpoint notifies the host.
#include "dmashim/dma_endpoint.h"
#include "dmashim/work.h"
#include "kernel/core/interrupts.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"
#include "kernel/time/timer.h"

namespace {
// Returns whether page tables can map the complete range. If not, the entry is treated as empty.
bool is_mappable(const PageEntry& entry) {
  constexpr u64 kEnd = kPhysicalPageCount * kPageSize;
  // Comparing the length with the room left avoids address + length, which could overflow. The
  // first test keeps the subtraction from wrapping.
  return entry.address < kEnd && entry.length <= kEnd - entry.address;
}
}  // namespace

// Collecting comes first because it advances the byte counts by which retiring recognizes a
// finished buffer.
void DmaEndpoint::service() {
  collect_completed_pages();
  retire_completed_buffers();
}

void DmaEndpoint::post_service() {
  segment();
  while (!completed_.is_empty() && host_outbox_has_room()) complete(*completed_.pop());
}

bool DmaEndpoint::start_next_buffer() {
  segmenting_ = pending_.pop();
  if (!segmenting_) return false;
  KSQ_cache_clean_invalidate(segmenting_->pages, segmenting_->page_count * sizeof(PageEntry));
  // This sum is provisional: segment() replaces it with the number of bytes really cut.
  for (u32 i = 0; i < segmenting_->page_count; ++i) segmenting_->length += segmenting_->pages[i].length;
  next_entry_ = cut_ = 0;
  entry_ = {};
  return true;
}

// Each pass cuts one piece, loads the next entry or finishes the buffer. When no page record is
// free it returns, and a later call continues from `entry_` and `next_entry_`.
void DmaEndpoint::segment() {
  while (segmenting_ || start_next_buffer()) {
    if (entry_.length) {
      if (free_pages_.is_empty()) return;
      map_next_page();
    } else if (next_entry_ < segmenting_->page_count) {
      entry_ = segmenting_->pages[next_entry_++];
      if (!is_mappable(entry_)) entry_.length = 0;
    } else {
      // Entries that cannot be mapped were counted in the length but never cut. With one good and
      // one unmappable entry of 4096 bytes, the length drops from 8192 to 4096; otherwise
      // is_done() would never hold.
      segmenting_->length = cut_;
      segmented_.push(segmenting_);
      segmenting_ = nullptr;
    }
  }
}

void DmaEndpoint::map_next_page() {
  const MappedPiece piece =
      next_mapped_piece(entry_.address, entry_.length, KSQ_cache_get_line_size(), channel_.direction);
  PageRecord& page = *free_pages_.pop();
  page.owner = segmenting_;
  page.attribute = piece.attribute;
  page.address = page.slot + entry_.address % kHostPageSize;
  page.physical = entry_.address;
  page.moved = 0;
  page.length = piece.length;
  entry_.address += piece.length;
  entry_.length -= piece.length;
  cut_ += piece.length;

  const KSQ_status status =
      KSQ_mmu_map(physical_page(page.physical), virtual_page(page.slot), 1, piece.attribute);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  // The prefetch has to follow the cache operation, which would discard the fetched lines again.
  if (channel_.direction == kMemoryToDevice) {
    KSQ_cache_clean_invalidate(page.bytes(), page.length);
    if (channel_.type == kSpi || channel_.type == kUart)
      for (u32 at = 0; at < page.length; at += 64) __builtin_prefetch(page.bytes() + at, 0, 0);
  }
  // The channel also takes pages from this queue, with interrupts masked. While paused, the page
  // just waits in the queue until resume() kicks the channel.
  const UnmeasuredInterruptGuard masked;
  shim_queue_.push(&page);
  if (state_ != kStatePaused) shim_channel_kick(&channel_);
}

void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page) {
  endpoint->completed_pages_.push(page);
  wake_transfer_thread();
}

void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page) {
  // Received data is handled through the page's virtual address, so this must precede the
  // unmapping.
  if (endpoint->channel_.direction == kDeviceToMemory)
    KSQ_cache_clean_invalidate(page->bytes(), page->length);
  ignore(KSQ_mmu_unmap(virtual_page(page->slot), 1));
  endpoint->free_pages_.push(page);
}

void DmaEndpoint::collect_completed_pages() {
  while (PageRecord* const page = completed_pages_.pop()) {
    page->owner->completed += page->length;
    // Each piece overwrites the time, so the buffer ends up with that of the last piece collected.
    page->owner->times.completed = page->completed_at;
    ep_dma_release_page(this, page);
  }
}

void DmaEndpoint::retire_completed_buffers() {
  // Only the oldest buffer is examined, so buffers leave in the order in which they were cut. A
  // repeating buffer goes to the back of `pending_` and is not reported to the host.
  while (BufferRecord* const buffer = segmented_.first()) {
    if (!buffer->is_done()) return;
    segmented_.pop();
    if (buffer->repeat) {
      buffer->restart();
      pending_.push(buffer);
    } else {
      completed_.push(buffer);
    }
  }
}

void DmaEndpoint::complete(BufferRecord& buffer) {
  const HostMessage message =
      host_message(index, buffer.tag, kComplete, kBufferCompleteParameter, buffer.completed);
  // An empty buffer has no pieces, which would have set the time.
  if (buffer.times.completed == BufferRecord::kStillOpen) buffer.times.completed = _ksq_timebase_now();
  // The timestamps are written out before the message is sent, so that the host finds them when it
  // arrives.
  if (buffer.response) {
    *buffer.response = buffer.times;
    KSQ_cache_clean_invalidate(buffer.response, sizeof *buffer.response);
  }
  free_.push(&buffer);
  // With all records free, no buffer is left anywhere in the endpoint, so the stream has ended.
  if (free_.is_full()) {
    state_ = kStateInactive;
    ep_deactivate(this);
  }
  ep_send_message(this, message);
}
