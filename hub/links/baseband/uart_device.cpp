#include "hub/links/baseband/uart_device.h"

#include "hub/framework/log.h"
#include "hub/framework/power/power_state_manager.h"
#include "hub/links/baseband/trace.h"
#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"

void ShimUartDevice::init() {
  KSQ_require(transmit_.start());
  KSQ_require(receive_.start());
}

// Switches the UART's power. Its interrupt is disabled while it has no power.
void ShimUartDevice::setLinkPower(bool on) {
  if (on) {
    ignore(dma_power.setClientActive(PowerStateManager::uart, true));
    KSQ_require(_ksq_pmgr_set_target_state(power_device_, KSQ_DEVICE_ON));
    KSQ_require(uart_.control(std::exchange(was_powered_, true) ? KSQ_DEV_WAKE : KSQ_DEV_INIT, 0, nullptr));
    ignore(KSQ_interrupt_enable(uart_.line));
  } else {
    ignore(KSQ_interrupt_disable(uart_.line));
    KSQ_require(uart_.control(KSQ_DEV_IDLE, 0, nullptr));
    KSQ_require(_ksq_pmgr_set_target_state(power_device_, KSQ_DEVICE_OFF));
    ignore(dma_power.setClientActive(PowerStateManager::uart, false));
  }
}

void ShimUartDevice::setSubdomainPower(Pin pin, PinUse use, Pull pull) {
  constexpr u32 kConfigurations[] = {
      KSQ_PIN_OFF, 0, KSQ_PIN_RISES, KSQ_PIN_FALLS, KSQ_PIN_DRIVEN, KSQ_PIN_DRIVEN | 1 << 8};
  const auto& [number, function] = pins_[pin];
  KSQ_pin_configuration word{use == PinUse::uart ? function : kConfigurations[static_cast<u32>(use)]};
  word.pull = static_cast<u32>(pull) == 3 ? 4 : static_cast<u32>(pull);
  if (use != PinUse::interrupt_on_rising_edge && use != PinUse::interrupt_on_falling_edge)
    return KSQ_require(::pins.configure(number, word.word, nullptr));
  if (pin != kReceivePin) HMX_assert_fail_str("unsupported");
  const auto on_interrupt = [](void* context) {  // switches the pin's interrupts off, then calls the callback
    const ShimUartDevice& device = *static_cast<ShimUartDevice*>(context);
    ignore(::pins.set_interrupt_masked(device.pins_[kReceivePin].pin, true));
    device.callbacks_[kPeerWakes]();
  };
  const KSQ_pin_interrupt interrupt{.handler = on_interrupt, .context = this};
  KSQ_require(::pins.configure(number, word.word, &interrupt));
}

void ShimUartDevice::configure(u32 rate, u32 option) {
  KSQ_require(uart_.control(KSQ_UART_RATE, rate, nullptr));
  KSQ_require(uart_.control(KSQ_UART_OPTION, option, nullptr));
}

void ShimUartDevice::set(std::initializer_list<u32> selectors, bool on) {
  for (const u32 selector : selectors) KSQ_require(uart_.control(selector, on, nullptr));
}

void ShimUartDevice::startTransmit() {
  const auto& [function, context] = callbacks_[kDataTransmitted];
  transmit_.enable(function, context);
  set({KSQ_UART_TRANSMITTER, KSQ_UART_TRANSMIT_REQUESTS}, true);
}
void ShimUartDevice::stopTransmit() {
  constexpr u32 kTimeLimit = 100;  // in milliseconds
  u32 power = 0;
  ignore(KSQ_dev_pmgr.get_state(power_device_, &power));
  trace(BasebandStreamEvent::transmitter_stopped, power);
  ignore(uart_.drain(kTimeLimit));
  set({KSQ_UART_TRANSMIT_REQUESTS, KSQ_UART_TRANSMITTER}, false);
  transmit_.disable();
}
u64 ShimUartDevice::write(Bytes data, bool is_repeated) {
  const u8* const bytes = reinterpret_cast<const u8*>(data.data());
  return is_repeated ? transmit_.fill(*bytes, static_cast<u32>(data.size()))
                     : transmit_.write({bytes, data.size()});
}

void ShimUartDevice::startReceive() {
  if (const auto& [function, context] = callbacks_[kLineActivity]; function)
    KSQ_require(uart_.setReceiveCallback(function, context));
  const auto& [function, context] = callbacks_[kDataReceived];
  receive_.enable(function, context);
  set({KSQ_UART_RECEIVER, KSQ_UART_RECEIVE_REQUESTS}, true);
}
void ShimUartDevice::stopReceive() {
  KSQ_require(uart_.setReceiveCallback(nullptr, nullptr));
  set({KSQ_UART_RECEIVE_INTERRUPT, KSQ_UART_LINE_STATUS_INTERRUPT, KSQ_UART_RECEIVE_REQUESTS,
       KSQ_UART_RECEIVER},
      false);
  receive_.disable();
}
// Reads received data from the shim, or from the UART's own FIFO, which may contain bytes that the shim has not read.
u64 ShimUartDevice::read(std::span<std::byte> out) {
  const std::span bytes(reinterpret_cast<u8*>(out.data()), out.size());
  const u32 count = receive_.read(bytes);
  return count ? count : uart_.read(bytes);
}
