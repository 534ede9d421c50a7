#include "soc/gpu/job.h"

#include <stdexcept>

#include "soc/gpu/gpu.h"

namespace soc {

GpuJob::GpuJob(Gpu& gpu, u32 data_master, u32 instance, std::function<void()> on_end)
    : gpu_(gpu), data_master_(data_master), instance_(instance), end_(gpu.chip, [this, on_end] {
        note(false);
        on_end();
      }) {}

void GpuJob::run(u64 identifier, Time duration) {
  if (is_running()) throw std::runtime_error("the GPU is to begin work while it still does other work");
  identifier_ = identifier;
  begun_ = gpu_.chip.now();
  ends_ = begun_ + duration;
  end_.set(duration);
}

Time GpuJob::left() const { return ends_ - gpu_.chip.now(); }

Time GpuJob::halt() {
  end_.cancel();
  note(true);
  return left();
}

void GpuJob::note(bool was_stopped) {
  gpu_.runs.push_back({data_master_, instance_, identifier_, begun_, gpu_.chip.now(), was_stopped});
}

}  // namespace soc
