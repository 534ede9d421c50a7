#include "kernel/drivers/peripherals/dev_uart.h"

#include <algorithm>
#include <bit>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/drivers/peripherals/uart_registers.h"
#include "kernel/threads/wait.h"

using namespace uart;

KSQ_METHODS kUartMethods[6] = {method<&Uart::control>,     method<&Uart::transfer>,
                               method<&Uart::setBaudRate>, method<&Uart::writeByte>,
                               method<&Uart::setMode>,     method<&Uart::setReceiveCallback>};

KSQ_status Uart::control(u32 selector, u64 argument, void* result) {
  const u32 value = static_cast<u32>(argument);
  const auto change = [&]<typename Register>(Register, auto setting) {
    const UnmeasuredInterruptGuard off;
    modify<Register>(*this, setting);
    return KSQ_ST_OK;
  };
  const bool on = argument;
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE: return idle();
    case KSQ_DEV_RESET:
    case KSQ_DEV_WAKE: return wake();
    case KSQ_UART_RATE: return setBaudRate(value);
    case KSQ_UART_RECEIVE_INTERRUPT:
      return change(Control{},
                    [&](Control& to) { to.receive_interrupt = to.receive_timeout_interrupt = on; });
    case KSQ_UART_RECEIVER: return change(Enable{}, [&](Enable& to) { to.receiver = on; });
    case KSQ_UART_TRANSMITTER: return change(Enable{}, [&](Enable& to) { to.transmitter = on; });
    case KSQ_UART_OPTION: option = on; return change(Control{}, [&](Control& to) { to.option = on; });
    case KSQ_UART_RECEIVE_REQUESTS: return change(Control{}, [&](Control& to) { to.receive_requests = on; });
    case KSQ_UART_TRANSMIT_REQUESTS:
      return change(Control{}, [&](Control& to) { to.transmit_requests = on; });
    case KSQ_UART_RECEIVE_CALLBACK:
      return setReceiveCallback(reinterpret_cast<KSQ_interrupt_handler>(argument), result);
    case KSQ_UART_LINE_STATUS_INTERRUPT:
      return change(Control{}, [&](Control& to) { to.line_status_interrupt = on; });
    case KSQ_UART_DRAIN: return drain(value);
    default: return _ksq_dev_common_control(kUartMethods, selector, argument, result);
  }
}

KSQ_status Uart::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  KSQ_interrupt_attach(
      line, [](void* uart) { static_cast<Uart*>(uart)->handle_interrupt(); }, this);
  ignore(KSQ_interrupt_enable(line));
  return wake();
}

KSQ_status Uart::wake() {
  const Registers registers(*this);
  modify<FifoControl>(registers, [&](FifoControl& fifo) {
    fifo.enabled = fifo.reset_receiver = fifo.reset_transmitter = 1;
    fifo.transmit_level = transmit_level_;
  });
  modify<ModemControl>(registers, [](ModemControl& modem) { modem.request_to_send = modem.automatic = 0; });
  modify<Control>(registers, [&](Control& control) {
    control.mode = 1;
    control.option = option;
  });
  update_interrupt_mask();
  modify<Enable>(registers, [](Enable& enable) { enable.receiver = enable.transmitter = 1; });
  return rate_ ? setBaudRate(rate_) : KSQ_ST_OK;
}

KSQ_status Uart::idle() {
  modify<Enable>(*this, [](Enable& enable) { enable.receiver = enable.transmitter = 0; });
  return KSQ_ST_OK;
}

namespace {
// Returns the divider with the smallest relative error of the rate.
u32 divider_for(u32 clock, u32 samples) {
  const u32 divider = std::clamp(clock / samples, 1u, u32{decltype(BaudRate::divider)::mask});
  const u64 too_fast = clock - std::min(u64{clock}, u64{samples} * divider);
  const u64 too_slow = u64{samples} * (divider + 1) - clock;
  // Compares the relative errors of both rates, too_fast / divider and too_slow / (divider + 1), without a division.
  return too_fast * (divider + 1) <= too_slow * divider ? divider : divider + 1;
}
}  // namespace

KSQ_status Uart::setBaudRate(u32 rate) {
  constexpr u32 kSpecialRate = 1'250'000, kSpecialAdjustment = 209'100, kFiq = 1'000'000;
  if (!rate) return KSQ_ST_INVALID;
  rate_ = rate;
  const bool is_special = samples_per_bit == 13 && rate == kSpecialRate;
  u32 oversampling = samples_per_bit;
  if (is_special)
    oversampling = 10;
  else if (rate >= kFiq)
    oversampling = 4;
  const u32 samples = static_cast<u32>(std::min<u64>(u64{rate} * oversampling, ~0u));
  BaudRate baud_rate;
  baud_rate.divider = divider_for(clock, samples) - 1;
  baud_rate.oversampling = 16 - oversampling;
  const u32 adjustment = is_special ? kSpecialAdjustment : 0;
  write(*this, FirstBaudRateAdjustment{adjustment});
  write(*this, SecondBaudRateAdjustment{adjustment});
  write(*this, baud_rate);
  return KSQ_ST_OK;
}

u32 Uart::writeByte(u32 waits, u32 byte) {
  const Registers registers(*this);
  if (::read<FifoControl>(registers).enabled) {
    while (::read<FifoStatus>(registers).is_full)
      if (!waits) return 0;
  } else {
    while (!::read<Events>(registers).can_transmit) continue;
  }
  write(registers, TransmitData{byte});
  return 1;
}

KSQ_status Uart::setMode(u32 mode, u32* previous) {
  constexpr u32 kUnit = 4, kMaxMode = 12;
  if (mode % kUnit || mode > kMaxMode) return KSQ_ST_INVALID;
  *previous = transmit_level_ * kUnit;
  transmit_level_ = mode / kUnit;
  modify<FifoControl>(*this, [&](FifoControl& fifo) { fifo.transmit_level = transmit_level_; });
  return KSQ_ST_OK;
}

void Uart::set_callback(Event event, Callback callback) {
  const UnmeasuredInterruptGuard off;
  callbacks_[event] = callback;
  if (rdi_mapped) update_interrupt_mask();
}
KSQ_status Uart::setReceiveCallback(KSQ_interrupt_handler callback, void* context) {
  set_callback(receive, {callback, context});
  return KSQ_ST_OK;
}

// Enables the interrupts that have callbacks.
void Uart::update_interrupt_mask() {
  modify<Control>(*this, [&](Control& control) {
    control.receive_interrupt = control.receive_timeout_interrupt = callbacks_[receive].function != nullptr;
    control.transmit_interrupt = callbacks_[transmit].function != nullptr;
    control.line_status_interrupt =
        std::ranges::any_of(std::span(callbacks_).first(line_break + 1),
                            [](const Callback& callback) { return callback.function; });
  });
}

void Uart::handle_interrupt() {
  const Registers registers(*this);
  const auto events = ::read<Events>(registers);
  write(registers, events);
  if (events.line_status) {
    const u32 line_status = ::read<LineErrors>(registers).word;
    for (const Event event : {overrun, parity_error, framing_error, line_break})
      if (line_status >> event & 1) callbacks_[event]();
  }
  if (events.modem) callbacks_[modem_lines_changed]();
  if (events.transmitted) callbacks_[transmit]();
  if (events.received) {
    callbacks_[receive]();
    update_interrupt_mask();
  }
}

u32 Uart::read(std::span<u8> bytes) {
  const Registers registers(*this);
  u32 count = 0;
  while (count < bytes.size() && ::read<Events>(registers).has_data)
    bytes[count++] = static_cast<u8>(::read<ReceiveData>(registers).word);
  return count;
}

KSQ_status Uart::transfer(u32 direction, u8* buffer, u64* size) {
  if (direction == KSQ_XFER_DEV_TO_MEM) {
    *size = read({buffer, *size});
    return KSQ_ST_OK;
  }
  if (direction != KSQ_XFER_MEM_TO_DEV) return KSQ_ST_INVALID;
  u64 written = 0;
  while (written < *size && writeByte(false, buffer[written])) ++written;
  *size = written;
  return KSQ_ST_OK;
}

KSQ_status Uart::drain(u32 milliseconds) {
  constexpr u32 kInterval = 50;
  for (u64 left = u64{milliseconds} * 1000 / kInterval; !::read<Events>(*this).is_idle; --left) {
    if (!left) return KSQ_ST_TIMED_OUT;
    sleep_for(kInterval);
  }
  return KSQ_ST_OK;
}
