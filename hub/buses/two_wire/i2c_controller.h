// A master of two wires that firmware drives itself. Any thread may have it exchange words with chips; one at a time, its
// worker does so, and the caller waits. The master has power while somebody needs it.
#pragma once
#include "common/io_status.h"
#include "hub/framework/power/state_time.h"
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/devices/peripherals/dev_command_bus.h"

class I2CController {
 public:
  static constexpr u32 kSlots = 16, kAnySlot = 0xFF;
  static constexpr u32 kMostBytes = 64;  // that may be read at once

  constexpr I2CController(CommandBus& bus, const char* name) : bus_(bus), name_(name) {}

  void start(bool stops_after_timeout);  // the image, to see why

  // Words as in common/two_wire_word.h: complete transfers, which together read as many bytes as there is room for. Who
  // waits in a lower slot comes first.
  IoStatus submit(std::span<const u32> commands, std::span<std::byte> result, u32 slot = kAnySlot);

 private:
  struct Slot {
    std::span<const u32> commands;
    std::span<std::byte> result;
    IoStatus status = IoStatus::ok;
    bool is_taken = false, is_ready = false;
    _ksq_semaphore ended;
  };
  enum Counter : u32 {
    kTransactions,
    kSuccesses,
    kErrors,
    kBytes,
    kInterrupts,
    kAborted,
    kNoDevice,
    kJammed,
    kTimeouts,
    kOthers,
    kCounters
  };

  void report_counters();
  Slot* take(u32 number);
  Slot* next_ready();
  void serve();
  void switch_power(bool on);
  IoStatus execute(const Slot& slot);
  IoStatus explain(KSQ_status status);  // and counts

  CommandBus& bus_;
  const char* const name_;
  bool stops_after_timeout_ = false;
  RunLoopEventSource has_work_{};
  _ksq_lock lock_;  // guards who has which slot, and who is ready
  std::array<Slot, kSlots> slots_{};
  std::array<u32, kCounters> counters_{};
  HMXStateTime power_{};
};
