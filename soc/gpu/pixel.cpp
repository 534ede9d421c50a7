#include "soc/gpu/pixel.h"

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kInstanceSelectRegister = 0x100E0, kKickRegister = 0x10040, kStopRegister = 0x16020,
              kStatusRegister = 0x16058, kParameterBufferRegister = 0x14440;
constexpr u64 kModeRegister = 0x10038, kModeWithoutParameterBufferBit = 1 << 1, kModeResumeBit = 1 << 4;
// The work's remaining time and identifier: the model stores them in kStoredStateRegisters when the work ends, and
// reads them from kRestoredStateRegisters when the work continues.
constexpr u64 kStoredStateRegisters[] = {0x16300, 0x16308}, kRestoredStateRegisters[] = {0x16100, 0x16108};
// The number of pages that the next pixel work returns. Writing 1 to kReturnPagesRegister returns them without any
// work.
constexpr u64 kPageCountRegister = 0x14578, kReturnPagesRegister = 0x14688;

// Registers from which the model takes the description of the work.
constexpr u64 kDurationRegister = 0x10008, kWorkIdentifierRegister = 0x10018;

constexpr u32 kFinishedStatus = 1;
constexpr u32 kDoneInterrupt = 1 << 4;  // interrupt of instance 0; those of the others follow
constexpr u32 kDataMasterIndex = 1;
}  // namespace

GpuPixelMaster::Instance::Instance(GpuPixelMaster& pixel, u32 number)
    : begin(pixel.gpu_.chip, pixel.gpu_, kKickRegister, kParameterBufferRegister,
            [&pixel, number] {
              Instance& it = *pixel.instances_[number];
              it.job.run(it.identifier, it.duration);
            }),
      retry(pixel.gpu_.chip, [&pixel, number] { pixel.return_pages(number); }),
      job(pixel.gpu_, kDataMasterIndex, number, [&pixel, number] { pixel.return_pages(number); }) {}

GpuPixelMaster::GpuPixelMaster(Gpu& gpu)
    : gpu_(gpu),
      bank_(gpu, {kKickRegister, kStatusRegister, kParameterBufferRegister, kStoredStateRegisters[0],
                  kStoredStateRegisters[1], kContextRegister, kModeRegister}) {
  for (u32 i = 0; i < 3; ++i) instances_[i] = std::make_unique<Instance>(*this, i);
}

void GpuPixelMaster::on_register_written(u64 offset, u64 value) {
  if (offset == kInstanceSelectRegister) {
    bank_.select_instance(static_cast<u32>(value % 3));
    return;
  }
  Instance& it = *instances_[bank_.selected_instance()];
  if (it.begin.handle_write(offset, value)) return;
  if (offset == kKickRegister && value & 1) kick(it);
  if (offset == kReturnPagesRegister && value & 1)
    gpu_.buffers.free_pages(selected_slot(), take_page_count());
  if (offset == kStopRegister && value & 1 && it.job.is_running() && !it.job.hangs())
    end(bank_.selected_instance(), true);
}

void GpuPixelMaster::reset() {
  for (const auto& it : instances_) {
    it->begin.cancel();
    it->retry.cancel();
    if (it->job.is_running()) it->job.halt();
  }
}

u32 GpuPixelMaster::selected_slot() const {
  return static_cast<u32>(gpu_.get(kParameterBufferRegister) & 0xFF);
}

// Returns the number of pages that the work has to return, which is 0 from then on.
u32 GpuPixelMaster::take_page_count() {
  const u32 pages = static_cast<u32>(gpu_.get(kPageCountRegister));
  gpu_.set(kPageCountRegister, 0);
  return gpu_.get(kModeRegister) & kModeWithoutParameterBufferBit ? 0 : pages;
}

void GpuPixelMaster::kick(Instance& it) {
  const u64 mode = gpu_.get(kModeRegister);
  const bool is_resumed = mode & kModeResumeBit;
  it.duration = gpu_.get(is_resumed ? kRestoredStateRegisters[0] : kDurationRegister, 8);
  it.identifier = gpu_.get(is_resumed ? kRestoredStateRegisters[1] : kWorkIdentifierRegister, 8);
  it.slot = selected_slot();
  it.pages = take_page_count();
  if (!is_resumed && gpu_.on_start) gpu_.on_start({kDataMasterIndex, it.duration, it.identifier});
  it.begin.set(gpu_.start_up);
}

void GpuPixelMaster::return_pages(u32 number) {
  constexpr Time kPauseTime = 200;
  Instance& it = *instances_[number];
  if (it.pages && gpu_.buffers.is_held(it.slot)) {
    it.retry.set(kPauseTime);
    return;
  }
  gpu_.buffers.free_pages(it.slot, it.pages);
  end(number, false);
}

void GpuPixelMaster::end(u32 number, bool is_stopped) {
  Instance& it = *instances_[number];
  bank_.set(number, kStoredStateRegisters[0], is_stopped ? it.job.halt() : 0);
  bank_.set(number, kStoredStateRegisters[1], it.identifier);
  bank_.set(number, kStatusRegister, is_stopped ? 0 : kFinishedStatus);
  gpu_.raise(kDoneInterrupt << number);
}

}  // namespace soc
