// A UART. Its bytes are transferred by the caller, or by a DMA shim at the UART's request.
#pragma once
#include <span>

#include "kernel/devices/device.h"
#include "kernel/devices/interrupt_lines.h"

struct UartSettings {
  u32 clock = 24'000'000;    // in Hz
  u32 samples_per_bit = 13;  // for rates below 1 Mbit/s; higher rates use fixed numbers
  bool option = false;       // bit 10 of the control register
  u32 line = 0;              // interrupt line
};

class Uart : public KSQ_dev_handle, public UartSettings {
 public:
  // Called in interrupt context.
  struct Callback {
    KSQ_interrupt_handler function = nullptr;
    void* context = nullptr;

    void operator()() const {
      if (function) function(context);
    }
  };
  enum Event : u32 {
    overrun,
    parity_error,
    framing_error,
    line_break,
    modem_lines_changed,
    transmit,
    receive,
    kEventCount
  };

  constexpr Uart(const RegisterWindow& window, const UartSettings& settings);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  KSQ_status wake();  // called after a power loss
  KSQ_status idle();

  KSQ_status setBaudRate(u32 rate);
  u32 writeByte(u32 waits, u32 byte);  // returns 1 if the byte was written
  // `mode` is 0, 4, 8 or 12: the number of remaining bytes at which the transmitter requests more.
  KSQ_status setMode(u32 mode, u32* previous);
  KSQ_status setReceiveCallback(KSQ_interrupt_handler callback, void* context);
  void set_callback(Event event, Callback callback);

  u32 read(std::span<u8> bytes);  // copies the received bytes and returns their number
  KSQ_status transfer(u32 direction, u8* buffer, u64* size);
  KSQ_status drain(u32 milliseconds);  // waits until all bytes are sent

 private:
  void handle_interrupt();
  void update_interrupt_mask();

  u32 rate_ = 0, transmit_level_ = 0;
  Callback callbacks_[kEventCount];
};

enum KSQ_uart_selector : u32 {  // unless noted otherwise, the argument switches a function on or off
  KSQ_UART_RATE = 20,           // sets the baud rate to `argument`
  KSQ_UART_RECEIVE_INTERRUPT = 21,
  KSQ_UART_RECEIVER = 23,
  KSQ_UART_TRANSMITTER = 24,
  KSQ_UART_OPTION = 25,
  KSQ_UART_RECEIVE_REQUESTS = 27,  // requests to the DMA shim
  KSQ_UART_TRANSMIT_REQUESTS = 28,
  // `argument` is the callback; `result` is not a result here, but the callback's context.
  KSQ_UART_RECEIVE_CALLBACK = 31,
  KSQ_UART_LINE_STATUS_INTERRUPT = 34,
  KSQ_UART_DRAIN = 36,  // waits up to `argument` milliseconds until all bytes are sent
};
extern const KSQ_dev_method kUartMethods[6];
constexpr Uart::Uart(const RegisterWindow& window, const UartSettings& settings)
    : KSQ_dev_handle(window, kUartMethods), UartSettings(settings) {}
