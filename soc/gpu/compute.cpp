#include "soc/gpu/compute.h"

#include <stdexcept>

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kKick = 0x10180, kResume = 0x10188, kStop = 0x14038, kStatus = 0x14040;
constexpr u64 kDuration = 0x14020, kIdentifier = 0x14000;
constexpr u32 kHasStopped = 2;  // in the status
constexpr u32 kDone = 1;        // interrupt
constexpr u32 kNumber = 2;
}  // namespace

void GpuCompute::written(u64 offset, u64 value) {
  if (!(value & 1)) return;
  if (offset == kKick) start(false);
  if (offset == kResume) start(true);
  if (offset == kStop && is_busy_) end(true);
}

void GpuCompute::reset() {
  if (is_busy_) gpu_.runs.push_back({kNumber, identifier_, begin_, gpu_.core.now(), true});
  is_busy_ = false;
}

void GpuCompute::start(bool goes_on) {
  if (is_busy_) throw std::runtime_error("compute work is started while other work still runs");
  identifier_ = gpu_.get(kIdentifier, 8);
  Time duration = gpu_.get(kDuration, 8);
  if (goes_on) {
    const auto rest = rests_.extract(identifier_);
    if (!rest) throw std::runtime_error("compute work is to go on that was never stopped");
    duration = rest.mapped();
  } else if (gpu_.on_start) {
    gpu_.on_start({duration, identifier_});
  }
  is_busy_ = true;
  begin_ = gpu_.core.now();
  end_ = begin_ + duration;
  gpu_.core.after(duration, [this, start = ++starts_] {
    if (is_busy_ && start == starts_) end(false);
  });
}

void GpuCompute::end(bool is_stopped) {
  const Time now = gpu_.core.now();
  is_busy_ = false;
  if (is_stopped) rests_[identifier_] = end_ - now;
  gpu_.runs.push_back({kNumber, identifier_, begin_, now, is_stopped});
  gpu_.set(kStatus, is_stopped ? kHasStopped : 0);
  gpu_.raise(kDone);
}

}  // namespace soc
