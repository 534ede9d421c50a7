#include "soc/gpu/compute.h"

#include <stdexcept>

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kKickRegister = 0x10180, kResumeRegister = 0x10188, kStopRegister = 0x14038,
              kStatusRegister = 0x14040;
constexpr u64 kTimeSliceRegister = 0x11F00,
              kTimeSliceExpiredBit =
                  1 << 5;  // writing kTimeSliceExpiredBit to kTimeSliceRegister ends work that ignores a stop
constexpr u64 kDurationRegister = 0x14020, kWorkIdentifierRegister = 0x14000;
constexpr u32 kStoppedStatus = 2;  // bit in the status register
constexpr u32 kDoneInterrupt = 1;  // interrupt for completed work
constexpr u32 kDataMasterIndex = 2;
}  // namespace

GpuComputeMaster::GpuComputeMaster(Gpu& gpu)
    : gpu_(gpu),
      job_(gpu, kDataMasterIndex, 0, [this] { end(false); }),
      stop_(gpu.chip, [this] { end(true); }) {}

void GpuComputeMaster::on_register_written(u64 offset, u64 value) {
  if (offset == kTimeSliceRegister && value & kTimeSliceExpiredBit && job_.hangs() && can_be_ended) {
    job_.halt();
    end(false);
    return;
  }
  if (!(value & 1)) return;
  if (offset == kKickRegister) start(false);
  if (offset == kResumeRegister) start(true);
  if (offset == kStopRegister && job_.is_running() && !job_.hangs()) stop_.set(stopping_time);
}

void GpuComputeMaster::reset() {
  stop_.cancel();
  if (job_.is_running()) job_.halt();
}

void GpuComputeMaster::start(bool is_resumed) {
  const u64 identifier = gpu_.get(kWorkIdentifierRegister, 8);
  Time duration = gpu_.get(kDurationRegister, 8);
  if (is_resumed) {
    const auto remaining = remaining_times_.extract(identifier);
    if (!remaining) throw std::runtime_error("compute work is resumed that was never stopped");
    duration = remaining.mapped();
  } else if (gpu_.on_start) {
    gpu_.on_start({kDataMasterIndex, duration, identifier});
  }
  job_.run(identifier, duration);
}

void GpuComputeMaster::end(bool is_stopped) {
  stop_.cancel();
  if (is_stopped) remaining_times_[job_.identifier()] = job_.halt();
  gpu_.set(kStatusRegister, is_stopped ? kStoppedStatus : 0);
  gpu_.raise(kDoneInterrupt);
}

}  // namespace soc
