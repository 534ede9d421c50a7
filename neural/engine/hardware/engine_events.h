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

  // Calls `handle` for each event. Counts the events again after each acknowledgement, so that it also handles those
  // that have arrived meanwhile.
  template <typename Handler>
  void drain(Handler handle) const {
    while (u32 count = read<EventCount>(engine_).count) {
      while (count--) handle(EngineEvent{read<Event>(engine_).word});
      write(engine_, Status{kEventsBit});
    }
  }
  template <typename Handler>
  void drain_debug(Handler handle) const {
    while (u32 count = read<DebugCount>(engine_).count) {
      while (count--) {
        const EngineEvent event{read<Debug>(engine_).word};
        const u64 low = read<DebugTime>(engine_).word;
        handle(EngineDebugEvent{event, u64{read<DebugTimeHigh>(engine_).word} << 32 | low});
      }
      write(engine_, Status{kDebugEventsBit});
    }
  }

 private:
  static constexpr u32 kEventsBit = 2, kDebugEventsBit = 4;  // bits in the engine's status register
  template <u32 at, unsigned last>
  union Count {
    static constexpr u32 offset = at;
    u32 word = 0;
    Field32<0, last> count;
  };
  using EventCount = Count<0x1D014, 6>;
  // Reading this register removes the event. A debug event is removed when the last of its registers is read.
  using Event = WordRegister<0x1D018>;
  using DebugCount = Count<0x1D024, 11>;
  using Debug = WordRegister<0x1D028>;
  using DebugTime = WordRegister<0x1D02C>;
  using DebugTimeHigh = WordRegister<0x1D030>;
  using Status = WordRegister<0x1D068>;

  const Registers engine_;
};
