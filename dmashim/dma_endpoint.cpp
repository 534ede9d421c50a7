// Handles the host's requests to a DMA endpoint.
#include "dmashim/dma_endpoint.h"

#include <algorithm>
#include <cstring>

#include "dmashim/work.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"

constinit HostMemory segment_list{kSegmentUnitSize, kMaxSegmentListUnits,
                                  HostMemory::Mapping::keep_cached_lines};
constinit HostMemory response_buffer{sizeof(BufferTimestamps), kMaxResponseSlots,
                                     HostMemory::Mapping::keep_cached_lines};

namespace {
const void* segment_list_unit(u32 unit) { return &segment_list.bytes()[u64{unit} * kSegmentUnitSize]; }
bool fits_in_segment_list(u32 unit, u64 units) { return unit + units <= segment_list.count(); }

BufferTimestamps* response_slot(u32 endpoint, u32 tag) {
  auto* const slots = reinterpret_cast<BufferTimestamps*>(response_buffer.bytes().data());
  return slots ? &slots[response_slot_index(endpoint, tag)] : nullptr;
}
bool has_response_slot(u32 endpoint, u32 tag) {
  return !response_buffer.is_mapped() ||
         (tag <= kMaxTag && response_slot_index(endpoint, tag) < response_buffer.count());
}
}  // namespace

DmaEndpoint::DmaEndpoint(u32 number, ShimChannel& channel, u64 window)
    : HostEndpoint(number), channel_(channel) {
  for (BufferRecord& buffer : buffers_) free_.push(&buffer);
  for (PageRecord& page : pages_) {
    page.slot = window;
    window += kHostPageSize;
    free_pages_.push(&page);
  }
}

void BufferRecord::restart() {
  completed = length = 0;
  times = {_ksq_timebase_now(), kStillOpen};
}

void DmaEndpoint::handle_message(HostMessage request) {
  ep_log_message(this, request);
  u32 error = 0;
  switch (request.opcode) {
    case kPing: ep_reply(this, request, kAcknowledge); break;
    case kGetValue:
    case kSetParameter: break;
    case kConfigure: error = configure(request); break;
    case kEnqueue: error = enqueue(request); break;
    case kQuery: error = query_position(request); break;
    case kStop: stop(request); break;
    case kPause: error = pause(request); break;
    case kResume: error = resume(request); break;
    default: error = kUnsupported;
  }
  if (error) ep_reply_error(this, request, error, state_);
}

u32 DmaEndpoint::configure(HostMessage request) {
  if (state_ == kStateActive) return kWrongState;
  if (!segment_list.is_mapped()) return kNoSegmentList;
  const u32 unit = request.data;
  if (!fits_in_segment_list(unit, FifoConfiguration::kSizeInUnits)) return kBadParameter;
  const void* const record = segment_list_unit(unit);
  KSQ_cache_clean_invalidate(record, sizeof(FifoConfiguration));
  FifoConfiguration wanted;
  std::memcpy(&wanted, record, sizeof wanted);
  if (wanted.limit == 0 || !channel_.map_registers() || !channel_.accepts(wanted)) return kBadParameter;

  configuration_ = wanted;
  must_configure_ = true;
  ep_reply(this, request, kAcknowledge);
  // A paused channel holds data that a new configuration would discard. An always-on shim is set up only when a stream
  // starts.
  if (state_ != kStatePaused && !is_always_on(channel_.shim_number())) apply_configuration();
  if (state_ == kStateException) state_ = kStateInactive;
  return 0;
}

void DmaEndpoint::apply_configuration() {
  shim_fifo_configure(&channel_, configuration_);
  must_configure_ = is_always_on(channel_.shim_number());
}

// Fills in `buffer` from the descriptor that the host's request refers to. Returns false if the descriptor is invalid.
// The page count is copied, so that the host cannot change it after the check.
bool DmaEndpoint::load_buffer(BufferRecord& buffer, HostMessage request) const {
  const u32 unit = request.data, tag = request.tag;
  if (!has_response_slot(index, tag) || !fits_in_segment_list(unit, BufferDescriptor::kSizeInUnits))
    return false;
  const auto* const descriptor = static_cast<const BufferDescriptor*>(segment_list_unit(unit));
  KSQ_cache_clean_invalidate(descriptor, sizeof *descriptor);
  buffer.page_count = descriptor->page_count;
  buffer.pages = reinterpret_cast<const PageEntry*>(descriptor + 1);
  buffer.response = response_slot(index, tag);
  buffer.tag = tag;
  buffer.repeat = request.repeat;
  return buffer.page_count &&
         fits_in_segment_list(unit, u64{BufferDescriptor::kSizeInUnits} + buffer.page_count) &&
         !(descriptor->flags & BufferDescriptor::kNoMappingFlag);
}

u32 DmaEndpoint::enqueue(HostMessage request) {
  if (state_ == kStateException) return kWrongState;
  if (request.tag == 0) return kMissingTag;
  if (!segment_list.is_mapped()) return kNoSegmentList;
  if (request.accept_again) refuses_buffers_ = false;
  if (free_.is_empty() || refuses_buffers_) {
    refuses_buffers_ = true;
    return kNoFreeBuffer;
  }
  BufferRecord& buffer = *free_.first();
  const bool configures = state_ == kStateInactive && must_configure_;
  if (!load_buffer(buffer, request) || (configures && !channel_.accepts(configuration_)))
    return kBadParameter;

  free_.pop();
  ep_reply(this, request, kAcknowledge);
  buffer.restart();
  if (configures) apply_configuration();
  pending_.push(&buffer);
  ep_activate(this);
  if (state_ == kStatePaused) shim_channel_kick(&channel_);
  state_ = kStateActive;
  return 0;
}

u32 DmaEndpoint::pause(HostMessage request) {
  if (state_ != kStateActive) return kWrongState;
  ep_reply(this, request, kAcknowledge);
  state_ = kStatePaused;
  shim_channel_disable(&channel_);
  return 0;
}

u32 DmaEndpoint::resume(HostMessage request) {
  if (state_ != kStatePaused) return kWrongState;
  ep_reply(this, request, kAcknowledge);
  state_ = kStateActive;
  shim_channel_kick(&channel_);
  return 0;
}

// Returns the oldest buffer that the channel has not transferred completely.
const BufferRecord* DmaEndpoint::buffer_in_progress() const {
  for (u32 i = 0; i < segmented_.count(); ++i)
    if (!segmented_[i]->is_done()) return segmented_[i];
  return segmenting_;  // the buffer that is not completely cut into pieces yet
}

u32 DmaEndpoint::query_position(HostMessage request) {
  if (state_ == kStateException) return kWrongState;
  HostMessage reply = host_message(request.endpoint, request.tag, kBufferPositionReply);
  if (state_ == kStateInactive) {
    ep_send_message(this, reply);
    return 0;
  }

  const bool was_enabled = shim_channel_disable(&channel_);
  // A buffer must not become complete while its end is still in the FIFO: the host's next request could discard it.
  const bool is_draining = channel_.is_draining();
  if (!is_draining) shim_channel_flush(&channel_);
  const s64 position = shim_channel_position(&channel_);
  collect_completed_pages();
  if (was_enabled) shim_channel_enable(&channel_);

  // The position is unknown while the FIFO still contains bytes of the previous piece. `position` is then negative, but
  // becomes 0 if the FIFO drains during this query.
  if (!is_draining && position >= 0) {
    const BufferRecord* buffer = buffer_in_progress();
    if (!buffer && position)
      KSQ_abort("Endpoint: %d Query - Page Offset should be zero but is %08x!", index,
                static_cast<u32>(position));
    if (!buffer) buffer = pending_.first();
    if (buffer) {
      reply.parameter = buffer->tag;
      reply.data = buffer->completed + static_cast<u32>(position);
    }
  }
  ep_send_message(this, reply);
  return 0;
}

void DmaEndpoint::stop(HostMessage request) {
  ep_reply(this, request, kAcknowledge);
  if (!active) {
    shim_channel_reset(&channel_);
    ep_send_message(this, host_message(index, 0, kComplete));
    return;
  }
  const s64 position = shim_channel_halt(&channel_);
  collect_completed_pages();
  if (position > 0) channel_.current->owner->completed += static_cast<u32>(position);
  shim_channel_reset(&channel_);
  while (PageRecord* const page = shim_queue_.pop()) ep_dma_release_page(this, page);
  complete_all_buffers(static_cast<u32>(std::max<s64>(0, -position)));
}

// Ends all buffers of the endpoint. `untransferred` bytes never left the FIFO, so they are subtracted from the buffers'
// completed bytes, beginning with the newest buffer. Buffers that were already reported as complete are not corrected.
void DmaEndpoint::complete_all_buffers(u32 untransferred) {
  const u64 now = _ksq_timebase_now();
  while (BufferRecord* const buffer = segmented_.pop()) completed_.push(buffer);
  if (segmenting_) completed_.push(segmenting_);
  segmenting_ = nullptr;
  for (u32 i = completed_.count(); i--;) {
    BufferRecord& buffer = *completed_[i];
    const u32 taken_back = std::min(untransferred, buffer.completed);
    buffer.completed -= taken_back;
    untransferred -= taken_back;
    if (!buffer.is_done()) buffer.times.completed = now;
  }
  while (BufferRecord* const buffer = pending_.pop()) {
    buffer->times.completed = now;
    completed_.push(buffer);
  }
}
