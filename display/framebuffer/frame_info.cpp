#include "display/framebuffer/frame_info.h"

#include <algorithm>
#include <cstring>

#include "display/library/log.h"
#include "display/link/link.h"

namespace GXV {

void FrameInfoBuffer::add(const FrameInfo& info) {
  if (ring_) ring_[written_++ % kMaxRecords] = info;
}

GXVStatus FrameInfoBuffer::on_property_changed(RuntimeProperty, bool) {
  return upload_trace(is_wanted_, kFilePath) == IoStatus::ok ? GXV_OK : GXV_ERROR;
}

// Starts the trace, or ends it and sends the records to the host. The host may call this again while it receives the
// records.
IoStatus FrameInfoBuffer::upload_trace(bool on, const char* name) {
  if (is_uploading_) return on ? IoStatus::not_ready : IoStatus::ok;
  if (on == static_cast<bool>(ring_)) return IoStatus::ok;
  if (on) {
    ring_ = std::make_unique<FrameInfo[]>(kMaxRecords);
    written_ = 0;
    return IoStatus::ok;
  }
  is_uploading_ = true;
  const bool is_done = !name || !written_ || send_file_to_host(name);
  is_uploading_ = false;
  if (!is_done) return IoStatus::error;
  ring_ = nullptr;
  return IoStatus::ok;
}

// Sends the records in chunks. The last chunk is always shorter than the others, and may be empty. This tells the host
// that the trace is complete.
bool FrameInfoBuffer::send_file_to_host(const char* name) const {
  constexpr u32 kRecordsPerChunk = 74;
  const u64 first = written_ - std::min<u64>(written_, kMaxRecords);
  if (!call_host(driver_calls::frame_info_start, 0, 0, 0)) {
    log_error("%s: Couldn't start trace upload\n", "upload_trace");
    return false;
  }
  for (u64 next = first; next <= written_; next += kRecordsPerChunk)
    if (!upload_frame_info_chunk(next, static_cast<u32>(std::min<u64>(kRecordsPerChunk, written_ - next)))) {
      log_error("%s: Couldn't upload trace chunk\n", "upload_trace");
      return false;
    }
  FrameInfoFile file{};
  strncpy(file.path, name, sizeof file.path - 1);
  if (call_host(driver_calls::frame_info_end, file)) return true;
  log_error("%s: Couldn't finish trace upload\n", "upload_trace");
  return false;
}

bool FrameInfoBuffer::upload_frame_info_chunk(u64 first, u32 count) const {
  const auto chunk = std::make_unique<FrameInfoChunk>();
  for (u32 i = 0; i < count; ++i) chunk->records[i] = ring_[(first + i) % kMaxRecords];
  chunk->size = count * sizeof(FrameInfo);
  chunk->count = count;
  return call_host(driver_calls::frame_info_chunk, *chunk);
}

}  // namespace GXV
