#include "dmashim/dma_endpoint.h"

#include <algorithm>
#include <cstring>

#include "dmashim/dump.h"
#include "dmashim/work.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/time/timer.h"

namespace {
constexpr u64 kStillOpen = ~u64{0};
constexpr u64 kHostPage = 4096;

VirtualPage window_page(const PageRecord& page) { return virtual_page(page.slot); }

const void* segment_list_unit(u32 unit) { return &segment_list.bytes()[u64{unit} * kSegmentUnit]; }
bool in_segment_list(u32 unit, u64 units) { return unit + units <= segment_list.count(); }

BufferTimes* response_slot(u32 endpoint, u32 tag) {
  auto* const slots = reinterpret_cast<BufferTimes*>(response_buffer.bytes().data());
  return slots ? &slots[response_slot_index(endpoint, tag)] : nullptr;
}
bool has_response_slot(u32 endpoint, u32 tag) {
  return !response_buffer.is_mapped() ||
         (tag <= kTags && response_slot_index(endpoint, tag) < response_buffer.count());
}
}  // namespace

void BufferRecord::restart() {
  completed = length = 0;
  times = {_ksq_timebase_now(), kStillOpen};
}

DmaEndpoint::DmaEndpoint(u32 number, ShimChannel& channel) : HostEndpoint(number), channel_(channel) {
  for (BufferRecord& buffer : buffers_) free_.push(&buffer);
  const u64 window = KSQ_vm_allocate_virtual_space(KSQ_VM_HOST_SHARED, kPages * kWindowSlot);
  for (u32 i = 0; i < kPages; ++i) {
    pages_[i].slot = window + i * kWindowSlot;
    free_pages_.push(&pages_[i]);
  }
}

void ep_dma_page_done(DmaEndpoint* endpoint, PageRecord* page) {
  endpoint->completed_pages_.push(page);
  request_work();
}

void ep_dma_release_page(DmaEndpoint* endpoint, PageRecord* page) {
  if (page->mapped) {
    if (endpoint->channel_.direction == kDeviceToMemory)
      KSQ_cache_clean_invalidate(reinterpret_cast<void*>(page->address), page->length);
    ignore(KSQ_mmu_unmap(window_page(*page), 1));
    page->mapped = false;
  }
  endpoint->free_pages_.push(page);
}

void DmaEndpoint::handle_message(HostMessage request) {
  ep_log_message(this, request);
  switch (request.opcode) {
    case kPing: return ep_reply(this, request, kAcknowledge);
    case kGetValue:
    case kSetParameter: return;
    case kConfigure: return configure(request);
    case kEnqueue: return enqueue(request);
    case kQuery: return query(request);
    case kStop: return stop(request);
    case kPause: return pause(request);
    case kResume: return resume(request);
    default: return ep_reply_error(this, request, kUnsupported);
  }
}

void DmaEndpoint::configure(HostMessage request) {
  // Also while paused: the FIFO holds data of buffers that are still to be completed.
  if (state_ == kStateActive || state_ == kStatePaused)
    return ep_reply_error(this, request, kWrongState, state_);
  if (!segment_list.is_mapped()) return ep_reply_error(this, request, kNoSegmentList);
  const u32 unit = static_cast<u32>(request.data);
  if (!in_segment_list(unit, FifoConfiguration::kUnits)) return ep_reply_error(this, request, kBadParameter);
  const void* const record = segment_list_unit(unit);
  KSQ_cache_clean_invalidate(record, sizeof(FifoConfiguration));
  FifoConfiguration wanted;
  std::memcpy(&wanted, record, sizeof wanted);
  if (wanted.limit == 0 || !channel_.is_reachable() || channel_.refusal(wanted))
    return ep_reply_error(this, request, kBadParameter);

  configuration_ = wanted;
  ep_reply(this, request, kAcknowledge);
  if (!channel_.is_external()) shim_fifo_configure(&channel_, configuration_);
  if (state_ == kStateException) state_ = kStateInactive;
}

// Takes what the host says of the buffer now, so that later changes of its memory cannot mislead us.
bool DmaEndpoint::describe(BufferRecord& buffer, u32 unit) const {
  if (!in_segment_list(unit, BufferDescriptor::kUnits)) return false;
  const auto* const descriptor = static_cast<const BufferDescriptor*>(segment_list_unit(unit));
  KSQ_cache_clean_invalidate(descriptor, sizeof *descriptor);
  buffer.page_count = descriptor->page_count;
  buffer.pages = reinterpret_cast<const PageEntry*>(descriptor + 1);
  return buffer.page_count && in_segment_list(unit, u64{BufferDescriptor::kUnits} + buffer.page_count) &&
         !(descriptor->flags & BufferDescriptor::kNoMapping);
}

void DmaEndpoint::enqueue(HostMessage request) {
  const u32 tag = static_cast<u32>(request.tag);
  if (state_ == kStateException) return ep_reply_error(this, request, kWrongState, state_);
  if (tag == 0) return ep_reply_error(this, request, kNoTag);
  if (!segment_list.is_mapped()) return ep_reply_error(this, request, kNoSegmentList);
  if (request.accept_again) refuses_ = false;
  if (free_.is_empty() || refuses_) {
    refuses_ = true;
    return ep_reply_error(this, request, kNoFreeBuffer);
  }
  BufferRecord described;
  const bool configures = state_ == kStateInactive && channel_.is_external();
  if (!has_response_slot(index, tag) || !describe(described, static_cast<u32>(request.data)) ||
      (configures && channel_.refusal(configuration_)))
    return ep_reply_error(this, request, kBadParameter);

  BufferRecord& buffer = *free_.pop();
  ep_reply(this, request, kAcknowledge);
  buffer = described;
  buffer.restart();
  buffer.response = response_slot(index, tag);
  buffer.tag = static_cast<u8>(tag);
  buffer.repeat = request.repeat;
  if (configures) shim_fifo_configure(&channel_, configuration_);
  pending_.push(&buffer);
  if (state_ == kStateInactive) ep_activate(this);
  if (state_ == kStatePaused) shim_channel_kick(&channel_);  // pieces cut meanwhile wait for it
  state_ = kStateActive;
}

void DmaEndpoint::pause(HostMessage request) {
  if (state_ != kStateActive) return ep_reply_error(this, request, kWrongState, state_);
  ep_reply(this, request, kAcknowledge);
  state_ = kStatePaused;
  shim_channel_disable(&channel_);
}

void DmaEndpoint::resume(HostMessage request) {
  if (state_ != kStatePaused) return ep_reply_error(this, request, kWrongState, state_);
  ep_reply(this, request, kAcknowledge);
  state_ = kStateActive;
  shim_channel_kick(&channel_);
}

template <typename Action>
void DmaEndpoint::for_each_unfinished(Action action) const {
  if (retiring_ && action(*retiring_)) return;
  for (u32 i = 0; i < segmented_.count(); ++i)
    if (action(*segmented_[i])) return;
  if (segmenting_) action(*segmenting_);
}

BufferRecord* DmaEndpoint::buffer_in_progress() const {
  BufferRecord* found = nullptr;
  for_each_unfinished([&](BufferRecord& buffer) { return !buffer.is_done() && (found = &buffer); });
  return found;
}

void DmaEndpoint::query(HostMessage request) {
  if (state_ == kStateException) return ep_reply_error(this, request, kWrongState, state_);
  HostMessage reply;
  reply.endpoint = +request.endpoint;
  reply.tag = +request.tag;
  reply.opcode = kPosition;
  if (state_ == kStateInactive) {
    ep_send_message(this, reply);
    return;
  }
  const bool was_enabled = shim_channel_disable(&channel_);
  shim_channel_flush(&channel_);
  const s64 position = shim_channel_position(&channel_);
  collect_pages();
  if (was_enabled) shim_channel_enable(&channel_);

  if (position >= 0) {
    const BufferRecord* buffer = buffer_in_progress();
    if (!buffer && position)
      KSQ_abort("Endpoint: %d Query - Page Offset should be zero but is %08x!", index,
                static_cast<u32>(position));
    if (!buffer && !pending_.is_empty()) buffer = pending_[0];
    if (buffer) {
      reply.parameter = buffer->tag;
      reply.data = buffer->completed + static_cast<u32>(position);
    }
  }
  ep_send_message(this, reply);
  request_work();
}

// What the peripheral has not seen is taken back from the newest bytes that count as moved; what was reported already
// stays so.
void DmaEndpoint::count_position(s64 position, u64 now) {
  if (position > 0) {
    BufferRecord* const buffer = buffer_in_progress();
    if (!buffer)
      KSQ_abort("Endpoint: %d Stop - Page Offset should be zero but is %08x!", index,
                static_cast<u32>(position));
    buffer->completed += static_cast<u32>(position);
    return;
  }
  BufferRecord* in_order[kBuffers];
  u32 count = 0;
  for (u32 i = 0; i < completed_.count(); ++i) in_order[count++] = completed_[i];
  for_each_unfinished([&](BufferRecord& buffer) { return in_order[count++] = &buffer, false; });
  for (u64 unseen = -position; unseen && count;) {
    BufferRecord& buffer = *in_order[--count];
    const u32 taken = static_cast<u32>(std::min<u64>(unseen, buffer.completed));
    if (taken) buffer.times.completed = now;
    buffer.completed -= taken;
    unseen -= taken;
  }
}

void DmaEndpoint::flush_buffers(u64 now) {
  for_each_unfinished([&](BufferRecord& buffer) {
    if (buffer.completed != buffer.length || &buffer == segmenting_) buffer.times.completed = now;
    completed_.push(&buffer);
    return false;
  });
  while (segmented_.pop()) {
  }
  retiring_ = segmenting_ = nullptr;
  while (BufferRecord* const buffer = pending_.pop()) {
    buffer->times.completed = now;
    buffer->completed = 0;
    completed_.push(buffer);
  }
}

void DmaEndpoint::release_shim_queue() {
  while (PageRecord* const page = shim_queue_.pop()) ep_dma_release_page(this, page);
}

void DmaEndpoint::send_stop_notice() {
  HostMessage notice;
  notice.endpoint = index;
  notice.opcode = kComplete;
  ep_send_message(this, notice);
}

void DmaEndpoint::stop(HostMessage request) {
  ep_reply(this, request, kAcknowledge);
  shim_channel_disable(&channel_);
  if (state_ == kStateException || state_ == kStateInactive) {
    shim_channel_reset(&channel_);
    release_shim_queue();
    return send_stop_notice();
  }
  const u64 now = _ksq_timebase_now();
  shim_channel_flush(&channel_);
  const s64 position = shim_channel_position(&channel_);
  collect_pages();
  shim_channel_reset(&channel_);
  release_shim_queue();
  count_position(position, now);
  flush_buffers(now);
  request_work();
  if (!completed_.is_empty()) return;  // their completions tell the host
  become_inactive();
  send_stop_notice();
}

void DmaEndpoint::become_inactive() {
  state_ = kStateInactive;
  ep_deactivate(this);
}

void DmaEndpoint::collect_pages() {
  while (PageRecord* const page = completed_pages_.pop()) {
    page->owner->completed += page->length;
    page->owner->times.completed = page->completed_at;
    ep_dma_release_page(this, page);
  }
}

void DmaEndpoint::service() {
  collect_pages();
  retire_buffers();
}

void DmaEndpoint::retire_buffers() {
  while (!completed_.is_full()) {
    if (!retiring_) retiring_ = segmented_.pop();
    if (!retiring_ || !retiring_->is_done()) return;
    if (retiring_->repeat) {
      retiring_->restart();
      pending_.push(retiring_);
      request_work();
    } else {
      completed_.push(retiring_);
    }
    retiring_ = nullptr;
  }
  request_work();
}

void DmaEndpoint::post_service() {
  segment();
  retire();
}

bool DmaEndpoint::start_buffer() {
  segmenting_ = pending_.pop();
  if (!segmenting_) return false;
  const u32 line = KSQ_cache_get_line_size();
  const u64 size = segmenting_->page_count * sizeof(PageEntry);
  KSQ_cache_clean_invalidate(segmenting_->pages, size + 2 * line);
  page_index_ = cut_ = 0;
  page_ = segmenting_->pages[0];
  segmenting_->completed = segmenting_->length = 0;
  for (u32 i = 0; i < segmenting_->page_count; ++i) segmenting_->length += segmenting_->pages[i].length;
  return true;
}

void DmaEndpoint::cut_piece() {
  const Piece piece = next_piece(page_.address, page_.length, KSQ_cache_get_line_size(), channel_.direction);
  PageRecord& page = *free_pages_.pop();
  page.owner = segmenting_;
  page.attribute = piece.attribute;
  page.physical = page_.address;
  page.moved = 0;
  page.length = piece.length;
  page.address = page.slot + page_.address % kHostPage;
  const KSQ_status status = KSQ_mmu_map(physical_page(page_.address), window_page(page), 1, piece.attribute);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  page.mapped = true;
  if (channel_.direction == kMemoryToDevice) {
    const auto* const bytes = reinterpret_cast<const u8*>(page.address);
    KSQ_cache_clean_invalidate(bytes, page.length);
    if (channel_.type == kSpi || channel_.type == kUart)
      for (u32 at = 0; at < page.length; at += 64) __builtin_prefetch(bytes + at, 0, 0);
  }
  {
    const InterruptsOff masked;
    shim_queue_.push(&page);
    if (state_ != kStatePaused) shim_channel_kick(&channel_);
  }
  page_.address += piece.length;
  page_.length -= piece.length;
  cut_ += piece.length;
}

void DmaEndpoint::segment() {
  while (!free_pages_.is_empty() && !segmented_.is_full()) {
    if (!segmenting_ && !start_buffer()) return;
    if (page_.length) cut_piece();
    if (page_.length) continue;
    if (++page_index_ < segmenting_->page_count) {
      page_ = segmenting_->pages[page_index_];
      continue;
    }
    segmenting_->length = cut_;
    segmented_.push(segmenting_);
    segmenting_ = nullptr;
  }
}

void DmaEndpoint::retire() {
  while (!completed_.is_empty()) {
    if (!host_outbox_has_room()) return request_work();
    complete(*completed_.pop());
  }
}

void DmaEndpoint::complete(BufferRecord& buffer) {
  HostMessage message;
  message.endpoint = index;
  message.tag = buffer.tag;
  message.opcode = kComplete;
  message.parameter = kBufferComplete;
  message.data = buffer.completed;
  if (buffer.response) {
    *buffer.response = buffer.times;
    KSQ_cache_clean_invalidate(buffer.response, sizeof *buffer.response);
  }
  free_.push(&buffer);
  if (free_.is_full()) {
    become_inactive();
    request_work();
  }
  ep_send_message(this, message);
}
