// Events that the engine reports about its networks: log events, and debug events that a network has enabled.
#pragma once
#include "neural/engine/hardware/task_manager.h"
#include "neural/protocol/task_descriptor.h"

struct EngineDebugEvent {
  EngineEvent event;
  u64 time;
};

class EngineEvents {
 public:
  explicit EngineEvents(Registers engine) : engine_(engine) {}

  u32 status() const { return read<Status>(engine_).word; }  // the interrupts that were not acknowledged yet

  // Calls `handle` for each event. Counts the events again after each acknowledgement, so that it also handles those
  // that have arrived meanwhile. Acknowledges even if there is no event: the engine may raise the interrupt of an event
  // that was already read, and it would never end otherwise.
  template <typename Handler>
  void drain(Handler handle) const {
    u32 count = read<EventCountRegister>(engine_).count;
    do {
      while (count--) handle(EngineEvent{read<EventRegister>(engine_).word});
      write(engine_, Status{kEventsPendingBit});
      count = read<EventCountRegister>(engine_).count;
    } while (count);
  }
  template <typename Handler>
  void drain_debug_events(Handler handle) const {
    u32 count = read<DebugEventCountRegister>(engine_).count;
    do {
      while (count--) {
        const EngineEvent event{read<DebugEventRegister>(engine_).word};
        const u64 low = read<DebugTimeRegister>(engine_).word;
        handle(EngineDebugEvent{event, u64{read<DebugTimeHighRegister>(engine_).word} << 32 | low});
      }
      write(engine_, Status{kDebugEventsPendingBit});
      count = read<DebugEventCountRegister>(engine_).count;
    } while (count);
  }

 private:
  static constexpr u32 kEventsPendingBit = 2,
                       kDebugEventsPendingBit = 4;  // bits in the engine's status register
  template <u32 at, unsigned last>
  union CountRegister {
    static constexpr u32 offset = at;
    u32 word = 0;
    Field32<0, last> count;
  };
  using EventCountRegister = CountRegister<0x1D014, 6>;
  // Reading this register removes the event. A debug event is removed when the last of its registers is read.
  using EventRegister = WordRegister<0x1D018>;
  using DebugEventCountRegister = CountRegister<0x1D024, 11>;
  using DebugEventRegister = WordRegister<0x1D028>;
  using DebugTimeRegister = WordRegister<0x1D02C>;
  using DebugTimeHighRegister = WordRegister<0x1D030>;
  using Status = WordRegister<0x1D068>;

  const Registers engine_;
};
