#include "sense/touch/raw/device/capture.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/raw/device/blobs.h"
#include "sense/touch/raw/device/controller_mode.h"
#include "sense/touch/raw/device/frames.h"
#include "sense/touch/raw/device/state.h"

u8 capture_state;

namespace {
enum CaptureCommand : u8 {
  kStopCapture = 0,
  kStartCapture = 1,
  kSendStateThenStream = 2,
  kStreamWithoutState = 3,
  kWriteStateBlob = 0x54,
  kInjectFrame = kRawFramePacketType
};

struct InjectedFrame {
  static constexpr u32 kMaxSize = 597;

  u8 bytes[kMaxSize];
  u32 length = 0;
  bool is_partial = false;  // the next request contains the rest

  bool append(std::span<const u8> data) {
    if (length + data.size() >= kMaxSize) return false;
    std::ranges::copy(data, bytes + length);
    length += static_cast<u32>(data.size());
    return true;
  }
  bool is_complete() const {
    if (length < sizeof(RawFrameHeader)) return false;
    u32 end = sizeof(RawFrameHeader);
    for (u32 i = 0; i < bytes[offsetof(RawFrameHeader, images)]; ++i) {
      if (end + sizeof(RawImageHeader) > length) return false;
      end += static_cast<u32>(sizeof(RawImageHeader) +
                              bytes[end + offsetof(RawImageHeader, count)] * sizeof(s16));
    }
    return end <= length;
  }
} injected;
volatile bool is_to_dump, is_to_replay;

void request_capture_job(volatile bool& job) {
  job = true;
  ignore(KSQ_semaphore_signal(&tulvo_host_job_sem));
}

IoStatus stop() {
  if (capture_state == kCapturing) tulvo_mode_write(false);
  tulvo_mode_update();
  const LockGuard guard(touch_state_lock);
  touch_state.reset_contacts();
  reset_capture();
  return IoStatus::ok;
}

IoStatus start() {
  constexpr u32 kCapture = 0x40;
  if (!tulvo_mode_write(true, kCapture)) return IoStatus::error;
  capture_state = kCapturing;
  return IoStatus::ok;
}

IoStatus inject_frame(std::span<const u8> data) {
  if (is_to_replay || !touch_state.grid.rows) return IoStatus::not_ready;
  const bool continues = std::exchange(injected.is_partial, false);
  if (!continues) injected.length = 0;
  if (!injected.append(data.subspan(continues))) return IoStatus::not_permitted;
  injected.is_partial = !continues && !injected.is_complete();
  if (!injected.is_partial) request_capture_job(is_to_replay);
  return IoStatus::ok;
}

IoStatus write_state_blob(std::span<const u8> data) {
  constexpr std::size_t kHead = 6;
  if (data.size() < kHead || data[3] > kLastBlob) return IoStatus::error;
  const u16 offset = static_cast<u16>(data[4] | data[5] << 8);
  const auto content = data.subspan(kHead);
  if (data[3] != kTouchModeBlob) return write_blob(data[3], data[2], offset, content);
  ModeRecord mode;
  if (content.size() < sizeof mode) return IoStatus::error;
  std::memcpy(&mode, content.data(), sizeof mode);
  return tulvo_stage_mode_record(mode) ? IoStatus::ok : IoStatus::error;
}

IoStatus control(std::span<const u8> data) {
  switch (data[0]) {
    case kStopCapture: return stop();
    case kStartCapture:
    case kSendStateThenStream:
    case kStreamWithoutState:
      if (capture_state != kNoCapture) return IoStatus::error;
      if (data[0] == kStartCapture) return start();
      if (data[0] == kSendStateThenStream) request_capture_job(is_to_dump);
      capture_state = kStreaming;
      return IoStatus::ok;
    case kWriteStateBlob: return write_state_blob(data);
    case kInjectFrame: return inject_frame(data);
    default: return IoStatus::ok;
  }
}

bool is_for_controller(std::span<const u8> data) {
  constexpr u8 kFirstOwnBlob = 2;
  return data.size() >= 6 && data[0] == kWriteStateBlob && data[3] < kFirstOwnBlob;
}
}  // namespace

void reset_capture() {
  injected.length = 0;
  injected.is_partial = false;
  is_to_dump = false;
  is_to_replay = false;
  capture_state = kNoCapture;
}

u32 handle_capture_command(std::span<u8> message, u32 length) {
  HidHeader header = hid_header(message);
  const auto data = message.subspan(sizeof header + 1, header.length - 1u);
  if (is_for_controller(data)) {
    tulvo_ctl_request(message, length);
    header = hid_header(message);
    if (header.status != IoStatus::ok) header.status = IoStatus::error;
  } else {
    header.status = data.empty() ? IoStatus::bad_argument : control(data);
  }
  return finish_answer(message, header, header.status);
}

// Does all requested jobs, since a semaphore that is signalled twice wakes the thread only once.
void run_jobs_requested_by_host() {
  if (is_to_dump) {
    send_all_blobs();
    is_to_dump = false;
  }
  if (is_to_replay) {
    tulvo_frame_process(std::span(injected.bytes).first(injected.length), kFrameSendFlags);
    is_to_replay = false;  // the host may send the next frame at once
  }
}
