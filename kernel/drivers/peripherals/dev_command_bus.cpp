#include "kernel/drivers/peripherals/dev_command_bus.h"

#include <algorithm>
#include <cstdio>

#include "common/writer.h"
#include "kernel/crash.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/drivers/peripherals/command_bus_registers.h"
#include "kernel/threads/wait.h"

using namespace command_bus;

KSQ_METHODS kCommandBusMethods[1] = {method<&CommandBus::control>};

namespace {
constexpr u32 kErrorsWhileBusIdle = 6 << 24;  // two of the bits in kBusErrors
// Between transfers, only errors cause interrupts.
constexpr u32 kErrorEvents = kClockTimeout | kBusTimeout | kNoAcknowledge | kErrorsWhileBusIdle;

KSQ_status status_of_write(u32 events) {
  if (events & (kClockTimeout | kBusTimeout)) return KSQ_ST_TIMED_OUT;
  if (events & kBusErrors) return KSQ_ST_TRANSFER_FAILED;
  return events & kNoAcknowledge ? KSQ_ST_NOT_FOUND : KSQ_ST_OK;
}
}  // namespace

KSQ_status CommandBus::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP: return KSQ_ST_OK;
    case KSQ_DEV_RESET: {
      const Reservation reservation(*this);
      if (reservation.status == KSQ_ST_OK) reset_fifos();
      return reservation.status;
    }
    case KSQ_DEV_IDLE: return idle();
    case KSQ_DEV_WAKE: return wake();
    default: return _ksq_dev_common_control(kCommandBusMethods, selector, argument, result);
  }
}

KSQ_status CommandBus::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  write_limit_.callback = [](void* bus) { static_cast<CommandBus*>(bus)->finish_write(KSQ_ST_TIMED_OUT); };
  write_limit_.argument = this;
  if (!poll_interval) {
    KSQ_interrupt_attach(
        line, [](void* bus) { static_cast<CommandBus*>(bus)->handle_interrupt(); }, this);
    ignore(KSQ_interrupt_enable(line));
  }
  if (!power_manager) restore_registers();
  return KSQ_ST_OK;
}

KSQ_status CommandBus::wake() {
  const LockGuard guard(lock_);
  return add_user();
}
KSQ_status CommandBus::idle() {
  const LockGuard guard(lock_);
  return remove_user();
}

KSQ_status CommandBus::add_user() {
  if (users_++ || !power_manager) return KSQ_ST_OK;
  const KSQ_status status = power_manager->set_state(power_device, KSQ_DEVICE_ON);
  if (status == KSQ_ST_OK)
    restore_registers();
  else
    --users_;
  return status;
}

KSQ_status CommandBus::remove_user() {
  if (!users_) return KSQ_ST_NOT_READY;
  if (--users_ || !power_manager) return KSQ_ST_OK;
  wait_for_write();
  return power_manager->set_state(power_device, KSQ_DEVICE_OFF);
}

void CommandBus::restore_registers() {
  const Registers registers(*this);
  Control settings = control_bits ? Control{.word = control_bits} : read<Control>(registers);
  settings.release_bus = settings.reset_commands = settings.reset_received = settings.on = 1;
  write(registers, settings);
  for (u32 i = 0; i < kTimingWordCount; ++i)
    if (timing[i]) write(registers, Timing{timing[i]}, sizeof(u32) * i);
  Enable enable;
  enable.on = 1;
  write(registers, enable);
  set_enabled_events(completion_ ? kErrorEvents : 0);
}

void CommandBus::set_enabled_events(u32 events) { write(*this, InterruptMask{poll_interval ? 0 : events}); }

void CommandBus::wait_for_write() {
  while (is_writing_) ignore(KSQ_semaphore_wait(&ended_));
}

KSQ_status CommandBus::begin() {
  if (powers_each_transfer) {
    if (const KSQ_status status = add_user()) return status;
  } else if (power_manager && !users_) {
    return KSQ_ST_NOT_READY;
  }
  wait_for_write();
  const Registers registers(*this);
  set_enabled_events(0);
  is_between_transfers_ = false;
  write(registers, read<Status>(registers));
  ignore(KSQ_semaphore_try(&ended_));
  set_enabled_events(kDone);
  return KSQ_ST_OK;
}

void CommandBus::end() {
  if (!is_writing_) {
    is_between_transfers_ = true;
    set_enabled_events(completion_ ? kErrorEvents : 0);
  }
  if (powers_each_transfer) ignore(remove_user());
}

void CommandBus::set_completion(Completion function, void* context) {
  const Reservation reservation(*this);
  completion_ = function;
  context_ = context;
}

KSQ_status CommandBus::complete(u32 expected) {
  KSQ_status status = wait_for_transfer_end();
  if (status == KSQ_ST_OK)
    status = result(block_ == BlockReadState::reading_data ? remaining_block_bytes() : expected);
  if (status) {
    set_enabled_events(0);
    reset_fifos();
  }
  return status;
}

KSQ_status CommandBus::wait_for_transfer_end() {
  if (!poll_interval) {
    const KSQ_status status = time_limit ? KSQ_semaphore_wait_timeout(&ended_, static_cast<s64>(time_limit))
                                         : KSQ_semaphore_wait(&ended_);
    return KSQ_ST_IS_ERROR(status) ? KSQ_ST_TIMED_OUT : KSQ_ST_OK;
  }
  const u64 start = _ksq_timebase_now();
  const u64 limit = _ksq_timer_us_to_ticks(time_limit);
  while (!handle_events()) {
    if (time_limit && _ksq_timebase_now() - start >= limit) return KSQ_ST_TIMED_OUT;
    sleep_for(poll_interval);
  }
  return KSQ_ST_OK;
}

KSQ_status CommandBus::result(u32 expected) const {
  const FifoLevels levels{levels_};
  if (events_ & kNoAcknowledge) return KSQ_ST_NOT_FOUND;
  if (events_ & (kClockTimeout | kBusTimeout | kBusErrors | kBusy)) return KSQ_ST_TRANSFER_FAILED;
  return levels.commands || levels.received != expected ? KSQ_ST_TRANSFER_FAILED : KSQ_ST_OK;
}

void CommandBus::reset_fifos() {
  const Registers registers(*this);
  const auto reset = [&] {
    modify<Control>(registers, [](Control& control) { control.reset_commands = control.reset_received = 1; });
  };
  if (!masks_interrupt_for_reset) return reset();
  const auto mask = read<InterruptMask>(registers);
  set_enabled_events(0);
  reset();
  write(registers, read<Status>(registers));
  write(registers, mask);
}

// Returns the number of bytes to read after the length of a block. Even an empty block needs one more byte: the chip
// has already prepared the byte after the length, and only releases the bus when this byte was read.
u32 CommandBus::remaining_block_bytes() const { return std::clamp(block_size_ + checksum_size(), 1u, 0xFFu); }

void CommandBus::request_block_data() {
  block_size_ = receive();
  block_ = BlockReadState::reading_data;
  set_enabled_events(kDone);
  write(*this, Commands{kReadBit | kStopBit | remaining_block_bytes()});
}

// Handles the pending events and returns whether the transfer has ended.
bool CommandBus::handle_events() {
  const Registers registers(*this);
  const auto events = read<Status>(registers);
  write(registers, events);
  if (block_ == BlockReadState::awaiting_size && !(events.word & kDone)) {
    if (events.word & kByteReceived) request_block_data();
    return false;
  }
  events_ = events.word;
  levels_ = read<FifoLevels>(registers).word;
  return events_ & kDone;
}

void CommandBus::handle_interrupt() {
  ++interrupts_;
  const bool has_ended = handle_events();
  if (is_between_transfers_)
    finish_write(status_of_write(events_));
  else if (has_ended)
    ignore(KSQ_semaphore_signal(&ended_));
}

// Continues the write in the background. An interrupt occurs when the write has ended or exceeds its time limit.
void CommandBus::finish_write_in_background() {
  is_writing_ = true;
  is_between_transfers_ = true;
  set_enabled_events(kErrorEvents | kDone);
  if (time_limit) KSQ_timer_call_after(&write_limit_, time_limit);
}

void CommandBus::finish_write(KSQ_status status) {
  KSQ_timer_cancel(&write_limit_);
  reset_fifos();
  set_enabled_events(kErrorEvents);
  if (completion_) completion_(context_, status);
  is_writing_ = false;
  ignore(KSQ_semaphore_signal(&ended_));
}

KSQ_status CommandBus::busState(bool* data_held, bool* clock_held) {
  const Reservation reservation(*this);
  if (reservation.status) return reservation.status;
  const u32 status = read<Status>(*this).word;
  *data_held = status & kDataHeldLow;
  *clock_held = status & kClockHeldLow;
  return KSQ_ST_OK;
}

u32 CommandBus::write_crashlog(void* context, u8* output, u32 capacity) {
  const CommandBus& bus = *static_cast<const CommandBus*>(context);
  if (!bus.rdi_mapped || (bus.power_manager && !bus.users_)) return 0;
  char shown[16]{};
  if (bus.name)
    std::snprintf(shown, sizeof shown, "%s", bus.name);
  else
    std::snprintf(shown, sizeof shown, "%p", context);
  const Registers registers(bus);
  const u32 words[]{read<Status>(registers).word, read<FifoLevels>(registers).word,
                    read<ReservedRegister>(registers).word, read<InterruptMask>(registers).word};
  Writer writer({output, capacity});
  if (!writer.write(shown) || !writer.write(words)) _ksq_crashlog_truncated();
  return static_cast<u32>(writer.used());
}
