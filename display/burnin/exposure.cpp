#include "display/burnin/exposure.h"

#include "display/burnin/trace_ring.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "kernel/time/timer.h"

void BicExposure::init() { worker_ = UPAsynchronousScheduler::create("gxv_bics", 4096, 10); }

bool BicExposure::alloc_frame_captures(const std::array<u32, 3>& widths, u32 height,
                                       MemBlockAllocator* block) {
  constexpr u32 kAlignment = 128;
  widths_ = widths;
  height_ = height;
  for (u32 channel = 0; channel < captures.size(); ++channel) {
    const u32 size = (widths[channel] * height + kAlignment - 1) / kAlignment * kAlignment;
    if (iomem_alloc(captures[channel], size, block) != GXV_OK) return false;
  }
  return true;
}

GXVStatus BicExposure::alloc_main_exposure_sums(bool is_wide) {
  return main.accum_alloc(BicAccumulator::kMain, is_wide ? 32 : 16, widths_, height_);
}

GXVStatus BicExposure::start_bis_accum(double seconds) {
  if (!main.is_allocated()) return GXV_NOT_READY;
  if (__atomic_exchange_n(&is_busy_, true, __ATOMIC_ACQ_REL)) {
    if (owner_.state_for_trace())
      log_error("GXV BICS %s: BIS buffer lost (overlapping BIS processing)\n", __func__);
    return GXV_NOT_READY;
  }
  // The brightness may change before the worker runs, so the current weights are passed on.
  const auto add = [this, seconds, weights = weights_] { add_frame(seconds, weights); };
  const GXVStatus status = worker_->startThreadWithAction(add);
  if (status != GXV_OK) is_busy_ = false;
  return status;
}

// Adds a captured frame to the sums. If frames are lost, the time for which they were displayed is added to the next
// frame.
void BicExposure::add_frame(double seconds, const Weights& weights) {
  const bool is_free = owner_.accepts_frames();
  missed_ += seconds;
  if (is_free && !main.is_full(max_exposure_per_frame_)) {
    const TracedScope traced(TraceCode::panel_wear_begin, main.count, static_cast<u64>(missed_));
    main.add(captures, weights, std::exchange(missed_, 0));
  } else if (owner_.state_for_trace()) {
    log_error("GXV BICS %s: BIS buffer lost (accum buffer %s)\n", __func__, is_free ? "full" : "busy");
  }
  add_to_sbim(seconds, weights);
  __atomic_store_n(&is_busy_, false, __ATOMIC_RELEASE);
  owner_.on_frame_exposure_added();
}

void BicExposure::add_to_sbim(double seconds, const Weights& weights) {
  const LockGuard guard(sbim_lock_);
  if (!sbim_.is_allocated() || sbim_.is_full(max_exposure_per_frame_)) return;
  last_sbim_time_ = _ksq_timebase_now();
  sbim_.add(captures, weights, seconds);
  if (sbim_.is_full(max_exposure_per_frame_)) log_error("GXV BICS accumulate: sbim buffer full.\n");
}

// Returns whether the processor (processor/processor.h) should add the sums to the panel's history: when 80 % of their
// range is used, after 30 frames, or after an hour with fewer frames. Frames that were displayed for less than a second
// count less. If the processor refuses the sums, they are kept, but only frames that are added later count for the next
// attempt.
bool BicExposure::is_due_for_update() const {
  constexpr double kMax = 30, kHour = 3600;
  const u32 frames = main.count - last_update_frames_;
  const double seconds = main.seconds - last_update_seconds_;
  const double enough = std::min(kMax, 0.8 * static_cast<double>(main.capacity(max_exposure_per_frame_)));
  return frames && (seconds >= kHour || used_capacity_in_frames(frames, seconds) >= enough);
}

void BicExposure::on_update_done(bool is_accepted) {
  if (is_accepted) main.reset();
  last_update_frames_ = main.count;
  last_update_seconds_ = main.seconds;
}

GXVStatus BicExposure::set_sbim_enabled(bool on) {
  const LockGuard guard(sbim_lock_);
  if (on == sbim_.is_allocated()) return GXV_OK;
  if (!on) {
    sbim_.free();
    return GXV_OK;
  }
  if (sbim_.accum_alloc(BicAccumulator::kSbim, 16, widths_, height_) != GXV_OK) {
    log_error("GXV %s: Could not allocate SBIM accum\n", __func__);
    return GXV_NO_MEMORY;
  }
  first_sbim_time_ = last_sbim_time_ = _ksq_timebase_now();
  return GXV_OK;
}

GXVStatus BicExposure::get_sbim_ungated(SbimRecord& record, bool resets) {
  const LockGuard guard(sbim_lock_);
  bic_trace(BicTrace::kSbimRequest, owner_.state_for_trace(), sbim_.is_allocated(), sbim_.count);
  const GXVStatus status = sbim_.is_allocated() ? GXV_OK : GXV_TOO_LATE;
  bic_trace(BicTrace::kSbimDone, owner_.state_for_trace(), status);
  if (status != GXV_OK) {
    log_error("GXV %s: SBIM not enabled\n", __func__);
    return status;
  }
  record = {};
  for (u32 channel = 0; channel < record.highest.size(); ++channel)
    record.highest[channel] = sbim_.highest_sum(channel);
  record.duration = _ksq_timer_ticks_to_us(last_sbim_time_ - first_sbim_time_);
  if (resets) {
    sbim_.reset();
    first_sbim_time_ = last_sbim_time_ = _ksq_timebase_now();
  }
  return GXV_OK;
}
