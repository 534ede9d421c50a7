// An I2C controller that the firmware drives without a sequencer. Any thread can submit transfers; the caller waits
// while a worker thread executes them one at a time. The controller is powered while there are transfers.
#pragma once
#include "common/io_status.h"
#include "hub/framework/power/state_time.h"
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/drivers/peripherals/dev_command_bus.h"

class I2CController {
 public:
  static constexpr u32 kSlotCount = 16, kAnyFreeSlot = 0xFF;
  static constexpr u32 kMaxBytes = 64;  // maximum number of bytes in a read

  constexpr I2CController(CommandBus& bus, const char* name) : bus_(bus), name_(name) {}

  void start(bool stops_after_timeout);  // true: a time-out stops the image, for diagnosis

  // Executes a transfer and returns when it has ended. `commands` are words as in common/two_wire_word.h. They are a
  // single transfer with one stop condition, at its end, and read as many bytes as `result` has. Waiting transfers in
  // lower slots are executed first.
  IoStatus submit(std::span<const u32> commands, std::span<std::byte> result, u32 slot = kAnyFreeSlot);

 private:
  struct TransferSlot {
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
    kBusStuck,
    kTimeouts,
    kOtherErrors,
    kCounterCount
  };

  void report_counters();
  TransferSlot* reserve_slot(u32 number);
  TransferSlot* next_ready_slot();
  void process_transfers();
  void switch_power(bool on);
  IoStatus execute(const TransferSlot& slot);
  IoStatus convert_status(
      KSQ_status status);  // converts a status of the kernel to an IoStatus, and counts errors

  CommandBus& bus_;
  const char* const name_;
  bool stops_after_timeout_ = false;
  RunLoopEventSource has_work_{};
  _ksq_lock lock_;  // protects the slots
  std::array<TransferSlot, kSlotCount> slots_{};
  std::array<u32, kCounterCount> counters_{};
  HMXStateTime power_{};
};
