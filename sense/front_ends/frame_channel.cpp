#include "sense/front_ends/frame_channel.h"

#include <algorithm>

#include "kernel/memory/cache.h"
#include "kernel/trace/pulvo.h"
#include "sense/front_ends/command_words.h"

bool FrameChannel::start(u32 max_queued_frames) {
  const u32 units = static_cast<u32>(commands_.size() / 2);
  scm_channel_config config = settings_.channel.configuration();
  config.timestamps = 1;
  KSQ_cache_clean(commands_.data(), commands_.size_bytes());
  checksum_ = chip_checksum(commands_.first(commands_.size() - 2));
  const auto succeeds = [](KSQ_status status) { return status == KSQ_ST_OK; };
  return succeeds(KSQ_queue_init(&frames_, max_queued_frames, static_cast<u32>(ring_.size_bytes()))) &&
         succeeds(_ksq_scm_configure_channel(&sequencer_, channel_, &config)) &&
         succeeds(_ksq_dev_attach_buffer(&sequencer_, channel_, reinterpret_cast<u32*>(commands_.data()),
                                         units)) &&
         succeeds(_ksq_scm_set_result_ring(&sequencer_, channel_, ring_.data(),
                                           static_cast<u32>(ring_.size()), units, 1, 0)) &&
         succeeds(
             _ksq_scm_attach_handler(&sequencer_, channel_, KSQ_SCM_THRESHOLD, 1, on_transfer_done, this)) &&
         succeeds(_ksq_scm_set_trigger_mode(&sequencer_, channel_, true, false));
}

void FrameChannel::on_frame_fetched() {
  KSQ_pulvo_trace_buffer_add_user_string(settings_.name);
  const auto entry = scm_next_result(&sequencer_, channel_);
  if (settings_.is_time_sync_lost && settings_.is_time_sync_lost()) {
    entry[0] |= kTimeSyncLostFlag;
    // Writes the mark to memory now, since the cache could write it back later, over the next frame.
    KSQ_cache_clean(entry.data(), sizeof entry[0]);
  }
  if (KSQ_queue_try_add(&frames_, entry.data()) != KSQ_ST_OK && !has_overflowed_) {
    ++overflows_;
    has_overflowed_ = settings_.stops_when_full;
    if (has_overflowed_) enable(false);
  }
  max_queued_frames_ = std::max(u32{max_queued_frames_}, KSQ_queue_count(&frames_));
  ignore(_ksq_scm_result_consume(&sequencer_, channel_, 1));
  ignore(_ksq_scm_arm_interrupt(&sequencer_, channel_, KSQ_SCM_THRESHOLD));
}

bool FrameChannel::wait(_ksq_semaphore& request) {
  _ksq_semaphore* const events[] = {&request, &frames_.entries, nullptr};
  _ksq_semaphore* event;
  return KSQ_semaphore_wait_multiple(&event, events) == KSQ_ST_OK && event == &request;
}

bool FrameChannel::has_valid_checksums(std::span<const u16> frame) const {
  const std::size_t last = frame.size() - 1;
  return frame[last - 1] == checksum_ && frame[last] == chip_checksum(frame.first(last));
}

void FrameChannel::drain() {
  while (pop(nullptr)) {
  }
}

void FrameChannel::recover() {
  drain();
  has_overflowed_ = false;
  enable(true);
}
