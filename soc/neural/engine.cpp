#include "soc/neural/engine.h"

#include "soc/neural/map.h"

namespace soc {
namespace {
constexpr u64 kListAddress = 0x1D000, kListSize = 0x1D004, kEnqueue = 0x1D008;
constexpr u64 kEventCount = 0x1D014, kEvent = 0x1D018;
constexpr u64 kQueue = 0x1E000, kQueueSize = 0xC0, kPending = 0x0C;
constexpr struct { u64 bars, network, address; } kSlotRegisters[] = {{0x20, 0x40, 0x74}, {0x4C, 0x6C, 0x48}};
constexpr u32 kFinished = 5;
}  // namespace

u64 NeuralEngine::read(u64 offset, int width) {
  if (offset == kEventCount) return events_.size();
  if (offset == kEvent && !events_.empty()) {
    const u32 event = events_.front();
    events_.pop_front();
    update_line();
    return event;
  }
  if (offset >= kQueue && (offset - kQueue) % kQueueSize == kPending) return 0;  // all are fetched at once
  return Storage::read(offset, width);
}

void NeuralEngine::write(u64 offset, int width, u64 value) {
  Storage::write(offset, width, value);
  if (offset == kEnqueue) enqueue(value >> 8 & 7);
}

void NeuralEngine::enqueue(u32 queue) {
  const u64 block = kQueue + queue * kQueueSize;
  const u32 slot = get(block + kSlotRegisters[0].address) == 0;  // the other one is cleared
  const auto& registers = kSlotRegisters[slot];
  EngineRun run{.queue = queue,
                .slot = slot,
                .network = static_cast<u32>(get(block + registers.network) >> 8 & 0xFF),
                .descriptor = static_cast<u32>(get(kListAddress)),
                .descriptor_count = static_cast<u32>(get(kListSize) & 0xFFFF),
                .bars = {},
                .queued = core_.now(),
                .started = 0,
                .ended = 0};
  for (u32 i = 0; i < run.bars.size(); ++i)
    run.bars[i] = static_cast<u32>(get(block + registers.bars + 4 * i));
  waiting_[queue].push_back(run);
  run_next();
}

void NeuralEngine::run_next() {
  for (u32 queue = kQueues; !running_ && queue-- > 0;) {
    if (waiting_[queue].empty()) continue;
    running_ = waiting_[queue].front();
    waiting_[queue].pop_front();
    running_->started = core_.now();
    core_.after(running_->descriptor_count * kDescriptorTime, [this] { finish(); });
  }
}

void NeuralEngine::finish() {
  running_->ended = core_.now();
  if (compute) compute(*running_);
  events_.push_back(kFinished << 24 | running_->network << 16 | (running_->descriptor_count - 1));
  update_line();
  runs.push_back(*running_);
  running_.reset();
  run_next();
}

void NeuralEngine::update_line() { interrupts_.set_line(map::kNeuralEngineLine, !events_.empty()); }

}  // namespace soc
