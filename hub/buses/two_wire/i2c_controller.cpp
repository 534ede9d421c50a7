#include "hub/buses/two_wire/i2c_controller.h"

#include <algorithm>

#include "common/two_wire_word.h"
#include "hub/framework/log.h"
#include "kernel/crash.h"
#include "kernel/host/io_reporting.h"
#include "kernel/power/power.h"

namespace {
constexpr u32 kBusStuckEventMask = 7 << 24, kErrorEventMask = 0x07A0'0040;  // events of the controller

RunLoop& worker_run_loop() {
  constexpr u64 kStack = 2048;
  constexpr u32 kPriority = 21;
  static RunLoop* const run_loop = RunLoop::create("i2c_worker", nullptr, kStack, kPriority);
  return *run_loop;
}

// Returns whether the words are complete transfers that read at most `expected` bytes.
bool are_commands_valid(std::span<const u32> commands, std::size_t expected) {
  constexpr u32 kNoCommand = 0xFF00'0000;
  bool begins = true;
  std::size_t bytes = 0;
  for (const u32 command : commands) {
    const TwoWireWord word{command};
    if (command & kNoCommand || (begins && !word.start)) return false;
    if (word.read) bytes += word.byte;
    begins = word.stop;
  }
  return begins && !commands.empty() && bytes <= expected;
}
}  // namespace

void I2CController::start(bool stops_after_timeout) {
  stops_after_timeout_ = stops_after_timeout;
  for (TransferSlot& slot : slots_) ignore(KSQ_semaphore_init(&slot.ended));
  has_work_.init<&I2CController::process_transfers>(this);
  worker_run_loop().addEventSource(has_work_);
  _hmx_state_time_reset(power_);
  ignore(power_.report("I2C Power", reinterpret_cast<u64>(&power_), name_));
  report_counters();
}

void I2CController::report_counters() {
  constexpr static const char* kNames[] = {"transCnt", "success", "errorCnt", "bytesCnt", "intrCnt",
                                           "eAbort",   "eNoDev",  "eJammed",  "eTimeout", "eOther"};
  static_assert(std::size(kNames) == kCounterCount);
  const KSQ_ioreport_channel channel{.id = reinterpret_cast<u64>(this),
                                     .name = name_,
                                     .group = "I2C traffic",
                                     .category = 2,
                                     .unit = 0,
                                     .count = kCounterCount,
                                     .kind = kIoReportArray,
                                     .provider = {},
                                     .context = nullptr,
                                     .element_names = kNames,
                                     .element_name_count = kCounterCount};
  const auto read = [](void* controller, u32 counter) -> u64 {
    return static_cast<I2CController*>(controller)->counters_[counter];
  };
  ignore(_ksq_ioreport_add_array(&channel, read, this));
}

// Reserves a slot. kAnyFreeSlot reserves the last free slot.
I2CController::TransferSlot* I2CController::reserve_slot(u32 number) {
  const LockGuard guard(lock_);
  if (number != kAnyFreeSlot && number >= kSlotCount) HMX_assert_fail(number);
  const auto last_free = std::ranges::find_if_not(slots_.rbegin(), slots_.rend(), &TransferSlot::is_taken);
  if (number == kAnyFreeSlot && last_free == slots_.rend()) HMX_assert_fail_str("no free slot");
  TransferSlot& slot = number == kAnyFreeSlot ? *last_free : slots_[number];
  return std::exchange(slot.is_taken, true) ? nullptr : &slot;
}

IoStatus I2CController::submit(std::span<const u32> commands, std::span<std::byte> result, u32 number) {
  if (result.size() > kMaxBytes || !are_commands_valid(commands, result.size()))
    return IoStatus::bad_argument;
  TransferSlot* const slot = reserve_slot(number);
  if (!slot) return IoStatus::error;
  {
    const LockGuard guard(lock_);
    slot->commands = commands;
    slot->result = result;
    slot->is_ready = true;
  }
  has_work_.signal();
  ignore(KSQ_semaphore_wait(&slot->ended));
  const IoStatus status = slot->status;
  const LockGuard guard(lock_);
  slot->is_taken = false;
  return status;
}

I2CController::TransferSlot* I2CController::next_ready_slot() {
  const LockGuard guard(lock_);
  const auto slot = std::ranges::find_if(slots_, &TransferSlot::is_ready);
  if (slot == slots_.end()) return nullptr;
  slot->is_ready = false;
  return &*slot;
}

void I2CController::switch_power(bool on) {
  const KSQ_status status = on ? bus_.wake() : bus_.idle();
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status);
  _hmx_state_time_accumulate(power_, on);
}

void I2CController::process_transfers() {
  TransferSlot* slot = next_ready_slot();
  if (!slot) return;
  const PowerHold awake;
  switch_power(true);
  for (; slot; slot = next_ready_slot()) {
    slot->status = execute(*slot);
    ignore(KSQ_semaphore_signal(&slot->ended));
  }
  switch_power(false);
}

IoStatus I2CController::execute(const TransferSlot& slot) {
  u32 expected = 0;
  for (const u32 command : slot.commands)
    if (const TwoWireWord word{command}; word.read) expected += word.byte;
  const u32 interrupt_count = bus_.interrupt_count();
  const KSQ_status status = bus_.transfer(slot.commands, reinterpret_cast<u8*>(slot.result.data()), expected);
  ++counters_[kTransactions];
  counters_[kInterrupts] += bus_.interrupt_count() - interrupt_count;
  if (KSQ_ST_IS_ERROR(status)) {
    ++counters_[kErrors];
    return convert_status(status);
  }
  ++counters_[kSuccesses];
  counters_[kBytes] += expected;
  return IoStatus::ok;
}

IoStatus I2CController::convert_status(KSQ_status status) {
  const u32 events = bus_.events();
  if (status == KSQ_ST_NOT_FOUND) {
    ++counters_[kNoDevice];
    return IoStatus::no_device;
  }
  if (status == KSQ_ST_TIMED_OUT) {
    ++counters_[kTimeouts];
    if (stops_after_timeout_) KSQ_abort("unexpected i2c timeout");
    return IoStatus::incomplete;
  }
  if (events & kBusStuckEventMask) {
    ++counters_[kBusStuck];
    return IoStatus::io_error;
  }
  if (events & kErrorEventMask) {
    ++counters_[kOtherErrors];
    return IoStatus::device_error;
  }
  return IoStatus::incomplete;
}
