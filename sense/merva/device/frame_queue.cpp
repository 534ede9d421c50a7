#include "sense/merva/device/frame_queue.h"

#include <algorithm>

#include "common/saturating.h"
#include "kernel/threads/queue.h"
#include "sense/merva/device/counters.h"

namespace {
constexpr u32 kQueueCapacity = 40;
_ksq_queue frames;
_ksq_semaphore fault;
SaturatingCounter max_waiting;  // maximum number of waiting frames since the image started

void add(const merva_frame& frame) {
  if (KSQ_queue_try_add(&frames, &frame) != KSQ_ST_OK) merva_increment_counter(kMervaDroppedFrames);
}
}  // namespace

bool merva_start_frame_queue() {
  return KSQ_queue_init(&frames, kQueueCapacity, sizeof(merva_frame)) == KSQ_ST_OK;
}

void merva_frame_enqueue(const merva_frame* frame, u32) {
  add(*frame);
  const u32 waiting = KSQ_queue_count(&frames);
  merva_counters[kMervaMaxQueuedFrames].raise_to(waiting);
  merva_statistics.queue_growth += max_waiting.raise_to(waiting);
}

void merva_frames_enqueue(const merva_frame* first, u32 count) { std::for_each_n(first, count, add); }

void merva_queue_drain() {
  while (KSQ_queue_try_remove(&frames, nullptr) == KSQ_ST_OK) {
  }
  ignore(KSQ_semaphore_try(&fault));
}

void merva_report_fault() { ignore(KSQ_semaphore_signal(&fault)); }

bool merva_queue_pop(merva_frame& frame) {
  while (KSQ_queue_try_remove(&frames, &frame) != KSQ_ST_OK) {
    _ksq_semaphore* const events[] = {&fault, &frames.entries, nullptr};
    _ksq_semaphore* event;
    if (KSQ_semaphore_wait_multiple(&event, events) == KSQ_ST_OK && event == &fault) return false;
  }
  return true;
}
