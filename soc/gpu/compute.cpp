#include "soc/gpu/compute.h"

#include <stdexcept>

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kKick = 0x10180, kResume = 0x10188, kStop = 0x14038, kStatus = 0x14040;
constexpr u64 kSlice = 0x11F00, kIsOver = 1 << 5;  // writing kIsOver to kSlice ends work that ignores a stop
constexpr u64 kDuration = 0x14020, kIdentifier = 0x14000;
constexpr u32 kHasStopped = 2;  // bit in the status register
constexpr u32 kDone = 1;        // interrupt for completed work
constexpr u32 kNumber = 2;
}  // namespace

GpuCompute::GpuCompute(Gpu& gpu)
    : gpu_(gpu), job_(gpu, kNumber, 0, [this] { end(false); }), stop_(gpu.chip, [this] { end(true); }) {}

void GpuCompute::on_register_written(u64 offset, u64 value) {
  if (offset == kSlice && value & kIsOver && job_.hangs() && can_be_ended) {
    job_.halt();
    end(false);
    return;
  }
  if (!(value & 1)) return;
  if (offset == kKick) start(false);
  if (offset == kResume) start(true);
  if (offset == kStop && job_.is_running() && !job_.hangs()) stop_.set(stopping_time);
}

void GpuCompute::reset() {
  stop_.cancel();
  if (job_.is_running()) job_.halt();
}

void GpuCompute::start(bool is_resumed) {
  const u64 identifier = gpu_.get(kIdentifier, 8);
  Time duration = gpu_.get(kDuration, 8);
  if (is_resumed) {
    const auto remaining = remaining_times_.extract(identifier);
    if (!remaining) throw std::runtime_error("compute work is resumed that was never stopped");
    duration = remaining.mapped();
  } else if (gpu_.on_start) {
    gpu_.on_start({kNumber, duration, identifier});
  }
  job_.run(identifier, duration);
}

void GpuCompute::end(bool is_stopped) {
  stop_.cancel();
  if (is_stopped) remaining_times_[job_.identifier()] = job_.halt();
  gpu_.set(kStatus, is_stopped ? kHasStopped : 0);
  gpu_.raise(kDone);
}

}  // namespace soc
