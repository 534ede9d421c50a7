#include "soc/gpu/vertex.h"

#include "soc/gpu/gpu.h"

namespace soc {
namespace {
constexpr u64 kInstanceSelectRegister = 0x100E8, kKickRegister = 0x10100, kStopRegister = 0x14C50,
              kStatusRegister = 0x14C60, kParameterBufferRegister = 0x14438;
constexpr u64 kOutOfMemoryAcknowledgeRegister = 0x146B8, kResumeRegister = 0x14CE8,
              kResumeWithoutPagesRegister = 0x14CD8, kRestoreStateRegister = 0x145E8;
// Registers in which the model stores the remaining time, the remaining pages and the identifier of stopped work.
constexpr u64 kStoredStateRegisters[] = {0x173E0, 0x17360, 0x172E0};
// Number of pages that the work has taken: the model writes `kPageCountRegister` when work stops, and reads
// `kPreviousPageCountRegister` when the work is restored.
constexpr u64 kPageCountRegister = 0x14580, kPreviousPageCountRegister = 0x14570;

// Registers from which the model takes the description of the work.
constexpr u64 kDurationRegister = 0x10140, kWorkIdentifierRegister = 0x14820,
              kNeededPageCountRegister = 0x14C98;

constexpr u32 kStoppedStatus = 2;
// Interrupt bits of instance 0. The next higher bit of each one belongs to instance 1.
constexpr u32 kDoneInterrupt = 1 << 12, kPausedInterrupt = 1 << 16, kOutOfMemoryInterrupt = 1 << 20;
constexpr Time kPauseTime = 200;
constexpr u32 kDataMasterIndex = 0;
}  // namespace

GpuVertexMaster::Instance::Instance(GpuVertexMaster& vertex, u32 number)
    : begin(vertex.gpu_.chip, vertex.gpu_, kKickRegister, kParameterBufferRegister,
            [&vertex, number] { vertex.begin(number); }),
      page(vertex.gpu_.chip, [&vertex, number] { vertex.allocate_next_page(number); }),
      job(vertex.gpu_, kDataMasterIndex, number, [&vertex, number] { vertex.end(number, false); }) {}

GpuVertexMaster::GpuVertexMaster(Gpu& gpu)
    : gpu_(gpu),
      bank_(gpu, {kKickRegister, kStatusRegister, kParameterBufferRegister, kStoredStateRegisters[0],
                  kStoredStateRegisters[1], kStoredStateRegisters[2], kPageCountRegister,
                  kPreviousPageCountRegister, kContextRegister}) {
  for (u32 i = 0; i < 2; ++i) instances_[i] = std::make_unique<Instance>(*this, i);
}

void GpuVertexMaster::on_register_written(u64 offset, u64 value) {
  if (offset == kInstanceSelectRegister) {
    bank_.select_instance(static_cast<u32>(value & 1));
    return;
  }
  const u32 number = bank_.selected_instance();
  Instance& it = *instances_[number];
  if (it.begin.handle_write(offset, value) || !(value & 1)) return;
  if (offset == kKickRegister) kick(it);
  if (offset == kRestoreStateRegister) it.state = Instance::kRestored;
  if (offset == kStopRegister && it.has_begun() && !it.job.hangs()) {
    if (it.job.is_running())
      end(number, true);
    else
      it.state = Instance::kStopping;
  }
  if (offset == kOutOfMemoryAcknowledgeRegister)
    gpu_.chip.schedule_after(kPauseTime, [=, this] { gpu_.raise(kPausedInterrupt << number); });
  if (offset == kResumeWithoutPagesRegister) it.allocated_pages = 0;
  if ((offset == kResumeRegister || offset == kResumeWithoutPagesRegister) && it.has_begun() &&
      !it.job.is_running())
    resume(number);
}

void GpuVertexMaster::reset() {
  for (const auto& it : instances_) {
    it->begin.cancel();
    it->page.cancel();
    if (it->job.is_running()) it->job.halt();
    it->state = Instance::kIdle;
  }
}

void GpuVertexMaster::kick(Instance& it) {
  const bool is_restored = it.state == Instance::kRestored;
  it.identifier = is_restored ? gpu_.get(kStoredStateRegisters[2], 8) : gpu_.get(kWorkIdentifierRegister, 8);
  it.remaining = gpu_.get(is_restored ? kStoredStateRegisters[0] : kDurationRegister, 8);
  it.remaining_pages =
      static_cast<u32>(gpu_.get(is_restored ? kStoredStateRegisters[1] : kNeededPageCountRegister, 8));
  it.allocated_pages = is_restored ? static_cast<u32>(gpu_.get(kPreviousPageCountRegister)) : 0;
  it.slot = static_cast<u32>(gpu_.get(kParameterBufferRegister) & 0xFF);
  if (!is_restored && gpu_.on_start) gpu_.on_start({kDataMasterIndex, it.remaining, it.identifier});
  it.state = Instance::kIdle;
  it.begin.set(gpu_.start_up);
}

void GpuVertexMaster::begin(u32 number) {
  Instance& it = *instances_[number];
  it.state = Instance::kRunning;
  it.begun = gpu_.chip.now();
  run(it);
}

void GpuVertexMaster::run(Instance& it) {
  it.job.run(it.identifier, it.remaining);
  if (it.remaining_pages) it.page.set(it.remaining / (u64{it.remaining_pages} + 1));
}

void GpuVertexMaster::allocate_next_page(u32 number) {
  Instance& it = *instances_[number];
  if (gpu_.buffers.is_held(it.slot)) {
    it.page.set(kPauseTime);
    return;
  }
  const bool is_running = it.job.is_running();
  if (gpu_.buffers.allocate_page(it.slot)) {
    ++it.allocated_pages;
    --it.remaining_pages;
    if (!is_running)
      run(it);
    else if (it.remaining_pages)
      it.page.set(it.job.remaining() / (u64{it.remaining_pages} + 1));
    return;
  }
  if (is_running) it.remaining = it.job.halt();
  bank_.set(number, kPageCountRegister, it.allocated_pages);
  gpu_.raise(kOutOfMemoryInterrupt << number);
}

void GpuVertexMaster::resume(u32 number) {
  if (instances_[number]->state == Instance::kStopping)
    end(number, true);
  else
    allocate_next_page(number);
}

bool GpuVertexMaster::uses_buffer(u32 slot) const {
  for (const auto& it : instances_)
    if (it->slot == slot && it->job.is_running()) return true;
  return false;
}

void GpuVertexMaster::end(u32 number, bool is_stopped) {
  Instance& it = *instances_[number];
  it.page.cancel();
  it.state = Instance::kIdle;
  if (it.job.is_running()) it.remaining = it.job.halt();
  gpu_.store_work_times(kDataMasterIndex, it.begun, gpu_.chip.now());  // including pauses for memory
  bank_.set(number, kStatusRegister, is_stopped ? kStoppedStatus : 0);
  bank_.set(number, kPageCountRegister, it.allocated_pages);
  bank_.set(number, kStoredStateRegisters[0], it.remaining);
  bank_.set(number, kStoredStateRegisters[1], it.remaining_pages);
  bank_.set(number, kStoredStateRegisters[2], it.identifier);
  gpu_.raise(kDoneInterrupt << number);
}

}  // namespace soc
