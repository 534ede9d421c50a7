#include "soc/gpu/pixel.h"

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kSelect = 0x100E0, kKick = 0x10040, kStop = 0x16020, kStatus = 0x16058, kBuffer = 0x14440;
constexpr u64 kMode = 0x10038, kWithoutBuffer = 1 << 1, kResumes = 1 << 4;
// The work's remaining time and identifier: the model stores them in kStored when the work ends, and reads them from
// kRestored when the work continues.
constexpr u64 kStored[] = {0x16300, 0x16308}, kRestored[] = {0x16100, 0x16108};
constexpr u64 kGeometry = 0x14528;  // register in which the model stores the number of pages to return

// Registers from which the model takes the description of the work.
constexpr u64 kDuration = 0x10008, kIdentifier = 0x10018;

constexpr u32 kIsFinished = 1;
constexpr u32 kDone = 1 << 4;  // interrupt of instance 0; those of the others follow
constexpr u32 kNumber = 1;
}  // namespace

GpuPixel::Instance::Instance(GpuPixel& pixel, u32 number)
    : begin(pixel.gpu_.chip, pixel.gpu_, kKick, kBuffer,
            [&pixel, number] {
              Instance& it = *pixel.instances_[number];
              it.job.run(it.identifier, it.duration);
            }),
      retry(pixel.gpu_.chip, [&pixel, number] { pixel.return_pages(number); }),
      job(pixel.gpu_, kNumber, number, [&pixel, number] { pixel.return_pages(number); }) {}

GpuPixel::GpuPixel(Gpu& gpu)
    : gpu_(gpu), bank_(gpu, {kKick, kStatus, kBuffer, kStored[0], kStored[1], kContext}) {
  for (u32 i = 0; i < 3; ++i) instances_[i] = std::make_unique<Instance>(*this, i);
}

void GpuPixel::on_register_written(u64 offset, u64 value) {
  if (offset == kSelect) {
    bank_.select_instance(static_cast<u32>(value % 3));
    return;
  }
  Instance& it = *instances_[bank_.selected()];
  if (it.begin.handle_write(offset, value)) return;
  if (offset == kKick && value & 1) kick(it);
  if (offset == kStop && value & 1 && it.job.is_running() && !it.job.hangs()) end(bank_.selected(), true);
}

void GpuPixel::reset() {
  for (const auto& it : instances_) {
    it->begin.cancel();
    it->retry.cancel();
    if (it->job.is_running()) it->job.halt();
  }
}

void GpuPixel::kick(Instance& it) {
  const u64 mode = gpu_.get(kMode);
  const bool is_resumed = mode & kResumes;
  it.duration = gpu_.get(is_resumed ? kRestored[0] : kDuration, 8);
  it.identifier = gpu_.get(is_resumed ? kRestored[1] : kIdentifier, 8);
  it.slot = static_cast<u32>(gpu_.get(kBuffer) & 0xFF);
  it.pages = mode & kWithoutBuffer ? 0 : static_cast<u32>(gpu_.get(kGeometry));
  if (!is_resumed && gpu_.on_start) gpu_.on_start({kNumber, it.duration, it.identifier});
  it.begin.set(gpu_.start_up);
}

void GpuPixel::return_pages(u32 number) {
  constexpr Time kPauseTime = 200;
  Instance& it = *instances_[number];
  if (it.pages && gpu_.buffers.is_held(it.slot)) {
    it.retry.set(kPauseTime);
    return;
  }
  gpu_.buffers.free_pages(it.slot, it.pages);
  end(number, false);
}

void GpuPixel::end(u32 number, bool is_stopped) {
  Instance& it = *instances_[number];
  bank_.set(number, kStored[0], is_stopped ? it.job.halt() : 0);
  bank_.set(number, kStored[1], it.identifier);
  bank_.set(number, kStatus, is_stopped ? 0 : kIsFinished);
  gpu_.raise(kDone << number);
}

}  // namespace soc
