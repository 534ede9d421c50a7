#include "soc/neural/engine.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <stdexcept>

#include "chip/neural.h"
#include "soc/neural/timer.h"

namespace soc {
namespace {
constexpr u64 kTaskManagerRegisters =
    0x1'D000;  // the registers below this offset belong to the engine's core
constexpr u64 kTaskListAddressRegister = 0x1'D000, kTaskListSizeRegister = 0x1'D004,
              kEnqueueRegister = 0x1'D008, kControlRegister = 0x1'D00C;
// Upper bits of the register kEventCountRegister, which are always set and not part of the number.
constexpr u64 kReservedEventCountBits = 0xFF80;
constexpr u64 kEventCountRegister = 0x1'D014, kEventRegister = 0x1'D018;
constexpr u64 kDebugEventCountRegister = 0x1'D024, kDebugEventRegister = 0x1'D028,
              kDebugTimeRegister = 0x1'D02C, kDebugTimeHighRegister = 0x1'D030;
constexpr u64 kLastCommittedTaskRegister = 0x1'D03C, kTaskManagerStatusRegister = 0x1'D054,
              kStatusRegister = 0x1'D068, kAbortRegister = 0x1'D0F0;
constexpr u64 kQueueRegisters = 0x1'E000, kQueueRegistersSize = 0xC0, kPendingNetworkOffset = 0x0C,
              kPriorityOffset = 0x10;
constexpr struct { u64 bars, network, address; } kSlotRegisters[] = {{0x20, 0x40, 0x74}, {0x4C, 0x6C, 0x48}};
constexpr u32 kEnabledBit = 1 << 13, kAbortingBit = 1 << 4;
constexpr u32 kEventsPendingStatus = 2, kDebugEventsPendingStatus = 4;
constexpr Time kAcceptDelay = 100, kAbortDelay = 2 * kMicrosecond;

u32 event_word(u32 type, u32 network, u32 task, u32 previous_queue = 0) {
  EngineEvent event;
  event.type = type;
  event.network = network;
  event.task = task;
  event.previous_queue = previous_queue;
  return event.word;
}
}  // namespace

NeuralEngine::NeuralEngine(ChipInterface& chip) : chip_(chip) { set(kControlRegister, kEnabledBit); }

u64 NeuralEngine::read(u64 offset, int width) {
  if (offset < kTaskManagerRegisters) {
    if (!has_power_) throw std::runtime_error("the neural engine is read without power");
    return core_.read(offset, width);
  }
  if (offset >= kQueueRegisters && (offset - kQueueRegisters) % kQueueRegistersSize == kPendingNetworkOffset)
    return pending(static_cast<u32>((offset - kQueueRegisters) / kQueueRegistersSize));
  switch (offset) {
    case kEventCountRegister: return kReservedEventCountBits | events_.size();
    case kEventRegister: return read_event();
    case kDebugEventCountRegister: return debug_events_.size();
    case kDebugEventRegister:
    case kDebugTimeRegister:
    case kDebugTimeHighRegister: return read_debug_event(offset);
    case kTaskManagerStatusRegister: return !is_running_;
    case kStatusRegister: return status_;
    case kAbortRegister: return is_aborting_ ? kAbortingBit : 0;
    default: return RegisterStorage::read(offset, width);
  }
}

void NeuralEngine::write(u64 offset, int width, u64 value) {
  if (offset < kTaskManagerRegisters) {
    if (!has_power_) throw std::runtime_error("the neural engine is written without power");
    core_.write(offset, width, value);
    return;
  }
  if (offset == kStatusRegister) {
    set_status(status_ & ~static_cast<u32>(value));
    return;
  }
  RegisterStorage::write(offset, width, value);
  if (offset == kEnqueueRegister) enqueue(value >> 8 & 7);
  if (offset == kAbortRegister && value & kAbortingBit) abort(value & 7);
  if (offset == kControlRegister) run_next_task();
}

void NeuralEngine::enqueue(u32 queue) {
  if (!has_power_) throw std::runtime_error("the neural engine is given a network without power");
  const u64 block = kQueueRegisters + queue * kQueueRegistersSize;
  // The firmware writes the network's address to one of the queue's two slots, and 0 to the other one.
  const u32 slot = get(block + kSlotRegisters[0].address) == 0;
  for (const Network& network : queues_[queue])
    if (network.run.slot == slot) throw std::runtime_error("a slot of the neural engine is taken twice");
  const auto& registers = kSlotRegisters[slot];
  const u64 size = get(kTaskListSizeRegister);
  EngineRun run{.queue = queue,
                .slot = slot,
                .network = static_cast<u32>(get(block + registers.network) >> 8 & 0xFF),
                .descriptor = static_cast<u32>(get(kTaskListAddressRegister)),
                .first_size = static_cast<u32>((size >> 16 & 0xFF) + 1) * 4,
                .descriptor_count = static_cast<u32>(size & 0xFFFF),
                .bars = {},
                .queued = chip_.now(),
                .started = 0,
                .ended = 0,
                .accesses = {}};
  for (u32 i = 0; i < run.bars.size(); ++i)
    run.bars[i] = static_cast<u32>(get(block + registers.bars + 4 * i));
  queues_[queue].push_back({.run = run, .next = run.descriptor, .next_size = run.first_size});
  accept_time_[queue] = chip_.now() + kAcceptDelay;
  run_next_task();
}

u32 NeuralEngine::pending(u32 queue) const {
  return chip_.now() < accept_time_[queue] ? queues_[queue].back().run.descriptor_count : 0;
}

void NeuralEngine::abort(u32 queue) {
  if (is_running_ && current_ == queue) throw std::runtime_error("a queue is aborted while its task runs");
  is_aborting_ = true;
  chip_.schedule_after(kAbortDelay, [this, queue] {
    is_aborting_ = false;
    aborted += static_cast<u32>(queues_[queue].size());
    queues_[queue].clear();
    accept_time_[queue] = 0;
    if (current_ == queue) current_ = kQueueCount;
  });
}

u32 NeuralEngine::highest_priority_queue() const {
  u32 found = kQueueCount;
  u64 priority = 0;
  for (u32 queue = 0; queue < kQueueCount; ++queue) {
    const u64 own = get(kQueueRegisters + queue * kQueueRegistersSize + kPriorityOffset);
    if (queues_[queue].empty() || (found < kQueueCount && own <= priority)) continue;
    found = queue;
    priority = own;
  }
  return found;
}

void NeuralEngine::run_next_task() {
  while (!is_running_) {
    const bool is_enabled = get(kControlRegister) & kEnabledBit;
    const u32 previous = current_;
    const Network* const last =
        previous < kQueueCount && !queues_[previous].empty() ? &queues_[previous].front() : nullptr;
    const bool has_begun = last && last->tasks;
    if (!is_enabled && !(ends_networks && has_begun)) return;
    const bool must_continue = has_begun && (!last->task.flags.may_switch || !is_enabled);
    if (!must_continue) current_ = highest_priority_queue();
    if (current_ == kQueueCount) return;
    Network& network = queues_[current_].front();
    if (!begin_task(network)) {
      finish_network_run(current_);
      continue;
    }
    const u32 task = network.task.identity.task;
    const auto is_requested = [&](u32 type) { return network.task.debug.debug_events >> type & 1; };
    if (network.tasks == 1)
      network.run.started = chip_.now();
    else if (current_ != previous && is_requested(kTaskSwitched))
      push_debug_event(kTaskSwitched, network.run.network, task, previous % kQueueCount);
    if (is_requested(kStarted)) push_debug_event(kStarted, network.run.network, task);
    is_running_ = true;
    if (!hangs || !hangs(network.run)) task_ends_.set(task_time);
  }
}

namespace {
constexpr u32 kHasBaseAddressFlag = DescriptorHeader::kHasBaseAddressFlag;
u64 base_address(const EngineRun& run, u32 selector) {  // returns 0 if there is no base address
  return selector & kHasBaseAddressFlag ? run.bars[selector % kHasBaseAddressFlag] : 0;
}
}  // namespace

bool NeuralEngine::begin_task(Network& network) {
  u64 address = network.next;
  // The first descriptor has an absolute address, the others are relative to a base address.
  if (network.tasks++) {
    const u64 base = base_address(network.run, network.task.engine.next);
    if (!base) {
      push_event(kAddressError, network.run.network, network.tasks - 1);
      return false;
    }
    address += base;
  }
  network.run.accesses.push_back({EngineAccess::kFetched, address, network.next_size});
  std::vector<u32> words(std::max<std::size_t>(network.next_size, sizeof(qtx_TD_HEADER_t)) / 4);
  chip_.read_memory(address, std::as_writable_bytes(std::span(words)));
  std::memcpy(static_cast<void*>(&network.task), words.data(), sizeof network.task);
  load_registers(network, std::span(words).subspan(network.task.flags.is_long ? 8 : 7));
  const u32 task = network.task.identity.task;
  if (!transfer(network)) {
    push_event(kAddressError, network.run.network, task);
    return false;
  }
  set(kLastCommittedTaskRegister, network.run.network << 16 | task);
  if (network.task.events.log_events >> kCommitted & 1) push_event(kCommitted, network.run.network, task);
  network.next = network.task.next;
  network.next_size = (network.task.chain.next_size + 1) * 4;
  return true;
}

void NeuralEngine::load_registers(Network& network, std::span<const u32> words) {
  while (!words.empty()) {
    const RegisterGroup group{words.front()};
    words = words.subspan(1);
    for (u32 i = 0; i <= group.others && !words.empty(); ++i, words = words.subspan(1)) {
      for (u32 number = 0; number < EngineTransfer::kTransferCount; ++number) {
        EngineTransfer& to = network.transfers[number];
        u32* const values[] = {&to.control, &to.offset, &to.size};
        const u32 word = group.first + i - EngineTransfer::register_offset(number) / 4;
        if (word < std::size(values)) *values[word] = words.front();
      }
    }
  }
}

// Executes the memory transfers of a task. A transfer without a base address stays inside the engine.
bool NeuralEngine::transfer(Network& network) {
  const auto& engine = network.task.engine;
  for (u32 number = 0; number < EngineTransfer::kTransferCount; ++number) {
    const auto& [control, offset, size] = network.transfers[number];
    const bool writes = number == EngineTransfer::kTileDestination;
    u32 selector = engine.kernel;
    if (writes) selector = engine.destination;
    if (number == EngineTransfer::kTileSource) selector = engine.source;
    if (!(control & 1) || !(selector & kHasBaseAddressFlag)) continue;
    const u64 base = base_address(network.run, selector);
    if (!base) return false;
    network.run.accesses.push_back(
        {writes ? EngineAccess::kWritten : EngineAccess::kRead, base + offset, size});
  }
  return true;
}

void NeuralEngine::end_task() {
  is_running_ = false;
  const Network& network = queues_[current_].front();
  const u32 task = network.task.identity.task;
  if (network.task.debug.debug_events >> kFinished & 1)
    push_debug_event(kFinished, network.run.network, task);
  if (network.task.events.log_events >> kFinished & 1) push_event(kFinished, network.run.network, task);
  if (network.task.identity.is_last || network.tasks == network.run.descriptor_count)
    finish_network_run(current_);
  run_next_task();
}

void NeuralEngine::finish_network_run(u32 queue) {
  Network network = std::move(queues_[queue].front());
  queues_[queue].pop_front();
  network.run.ended = chip_.now();
  if (compute) compute(network.run);
  runs.push_back(std::move(network.run));
}

void NeuralEngine::push_event(Event type, u32 network, u32 task) {
  if (events_.size() < kMaxEvents) events_.push_back(event_word(type, network, task));
  set_status(status_ | kEventsPendingStatus);
}

void NeuralEngine::push_debug_event(u32 type, u32 network, u32 task, u32 previous_queue) {
  debug_events_.push_back(
      {event_word(type, network, task, previous_queue), NeuralTimer::ticks_at(chip_.now())});
  set_status(status_ | kDebugEventsPendingStatus);
}

u64 NeuralEngine::read_event() {
  if (events_.empty()) return 0;
  const u32 event = events_.front();
  events_.pop_front();
  return event;
}

// Reading the last word removes the event.
u64 NeuralEngine::read_debug_event(u64 offset) {
  if (debug_events_.empty()) return 0;
  const DebugEvent event = debug_events_.front();
  if (offset == kDebugEventRegister) return event.word;
  if (offset == kDebugTimeRegister) return static_cast<u32>(event.time);
  debug_events_.pop_front();
  return event.time >> 32;
}

// Clearing a status bit acknowledges all events so far, including those that were not read.
void NeuralEngine::set_status(u32 status) {
  status_ = status;
  chip_.set_interrupt_line(chip::kNeuralEngineInterrupt, status & kEventsPendingStatus);
  chip_.set_interrupt_line(chip::kNeuralDebugInterrupt, status & kDebugEventsPendingStatus);
}

void NeuralEngine::reset_core() {
  if (!is_running_) return;
  task_ends_.cancel();
  is_running_ = false;
  queues_[current_].pop_front();
  ++aborted;
  run_next_task();
}

void NeuralEngine::set_power(bool on) {
  if (!on && is_running_) throw std::runtime_error("the neural engine loses its power at work");
  has_power_ = on;
  if (!on) core_ = RegisterStorage();
}

}  // namespace soc
