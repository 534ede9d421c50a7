#include "neural/engine/hardware/task_queues.h"

namespace {
constexpr u8 kPriorities[kTaskQueues] = {1, 2, 3, 4, 5, 6, 30, 31};

template <u32 at>
union Word {
  static constexpr u32 offset = at;
  u32 word = 0;
};

// For the network that is handed over; writing the last one starts it.
using ListAddress = Word<0x1D000>;
union ListSize {
  static constexpr u32 offset = 0x1D004;
  u32 word = 0;
  Field32<0, 15> count;
  Field32<16, 23> first_size;  // words, less one
};
union Enqueue {
  static constexpr u32 offset = 0x1D008;
  u32 word = 0;
  Field32<0, 5> priority;
  Field32<8, 10> queue;
};
using EventCount = Word<0x1D014>;
using InterruptStatus = Word<0x1D068>;
constexpr u32 kEvents = 2;  // in the status

// Of each queue.
constexpr u32 kQueueSize = 0xC0;
using Prepare = Word<0x1E000>;
using Pending = Word<0x1E00C>;
using Priority = Word<0x1E010>;

// Of its slots.
struct Slot {
  u32 bars, network, size, address;
};
constexpr Slot kSlots[kQueueSlots] = {{0x20, 0x40, 0x70, 0x74}, {0x4C, 0x6C, 0x44, 0x48}};
union NetworkRegister {
  u32 word = 0;
  Bit32<0> valid;
  Field32<8, 15> network;
};
constexpr u32 kWord = sizeof(u32), kSizeShift = 24;
}  // namespace

TaskQueues::TaskQueues(Registers engine) : engine_(engine) {
  for (u32 queue = 0; queue < kTaskQueues; ++queue)
    write(engine_, Priority{kPriorities[queue]}, queue * kQueueSize);
  write(engine_, Word<0x1D064>{0x0400'0000});
  write(engine_, Word<0x1D06C>{6});
}

u32 TaskQueues::pending(u32 queue) const { return read<Pending>(engine_, queue * kQueueSize).word & 0xFFFF; }

void TaskQueues::enqueue(const sQtxEngineRequest& request, u32 queue, u32 slot, u32 network) {
  const u64 block = engine_.base + Prepare::offset + queue * kQueueSize;
  const auto set = [&](u32 offset, u32 value) { write_register32(block + offset, value); };
  const u32 first_size = request.tdSize / kWord - 1, address = static_cast<u32>(request.tdAddress);
  const Slot &own = kSlots[slot], &other = kSlots[slot ^ 1];

  NetworkRegister in_slot;
  in_slot.valid = 1;
  in_slot.network = network;
  set(0, 1);
  set(own.network, in_slot.word);
  for (u32 i = 0; i < Operation::kMostBars; ++i) set(own.bars + i * kWord, request.bar[i]);
  set(own.size, first_size << kSizeShift);
  set(own.address, address);
  set(other.size, 0);
  set(other.address, 0);

  ListSize size;
  size.count = request.totTdNbr;
  size.first_size = first_size;
  Enqueue start;
  start.priority = kPriorities[queue];
  start.queue = queue;
  write(engine_, ListAddress{address});
  write(engine_, size);
  write(engine_, start);
}

void TaskQueues::clear(u32 queue, u32 slot) {
  write_register32(engine_.base + Prepare::offset + queue * kQueueSize + kSlots[slot].network, 0);
}

std::optional<EngineEvent> TaskQueues::take_event() {
  if (!read<EventCount>(engine_).word) return {};
  return read<EngineEvent>(engine_);
}

void TaskQueues::acknowledge_events() { write(engine_, InterruptStatus{kEvents}); }
