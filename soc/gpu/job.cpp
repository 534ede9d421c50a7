#include "soc/gpu/job.h"

#include <algorithm>
#include <stdexcept>

#include "soc/gpu/gpu.h"

namespace soc {

GpuJob::GpuJob(Gpu& gpu, u32 data_master, u32 instance, std::function<void()> on_end)
    : gpu_(gpu),
      data_master_(data_master),
      instance_(instance),
      end_(gpu.chip, [this, on_end] { end(on_end); }) {
  gpu.jobs[{data_master, instance}] = this;
}

void GpuJob::end(const std::function<void()>& on_end) {
  last_progress_ = gpu_.chip.now();
  if (faults_) {
    hangs_ = true;
    gpu_.fault(data_master_, instance_);
    return;
  }
  record_finished_run(false);
  on_end();
}

void GpuJob::run(u64 identifier, Time duration) {
  if (is_running()) throw std::runtime_error("the GPU is to begin work while it still does other work");
  identifier_ = identifier;
  begun_ = gpu_.chip.now();
  last_progress_ = begun_;
  busy_since_ = begun_;
  ends_ = begun_ + duration;
  const Gpu::Outcome outcome = gpu_.outcome(identifier);
  hangs_ = outcome == Gpu::Outcome::kHung;
  faults_ = outcome == Gpu::Outcome::kFaulted;
  if (!hangs_) end_.set(duration);
}

u64 GpuJob::progress() const {
  constexpr Time kProgressUnit = 10 * kMicrosecond;
  const Time last = end_.is_set() ? gpu_.chip.now() : std::max(last_progress_, gpu_.on_since);
  return (last - gpu_.on_since) / kProgressUnit;
}

Time GpuJob::remaining() const { return ends_ - gpu_.chip.now(); }

Time GpuJob::halt() {
  if (end_.is_set()) last_progress_ = gpu_.chip.now();
  end_.cancel();
  hangs_ = false;
  record_finished_run(true);
  return remaining();
}

u64 GpuJob::consume_busy_time() {
  if (is_running()) count_busy_time();
  const u64 units = busy_cycles_ / kCyclesPerBusyTimeUnit;
  busy_cycles_ %= kCyclesPerBusyTimeUnit;
  return units;
}

void GpuJob::count_busy_time() {
  const Time now = gpu_.chip.now();
  busy_cycles_ += (now - busy_since_) * gpu_.megahertz / 1000;
  busy_since_ = now;
}

void GpuJob::record_finished_run(bool was_stopped) {
  count_busy_time();
  gpu_.store_work_times(data_master_, begun_, gpu_.chip.now());
  gpu_.runs.push_back({data_master_, instance_, identifier_, begun_, gpu_.chip.now(), was_stopped});
}

}  // namespace soc
