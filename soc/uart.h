// Model of a UART and the other end of its line. Each byte takes as long as the baud rate requires, in both directions.
//
//   soc::Uart uart(chip, line);
//   uart.on_byte = [&](u8 byte) { ... uart.send(answer); };
#pragma once
#include <deque>
#include <functional>
#include <vector>

#include "soc/alarm.h"
#include "soc/shim.h"
#include "soc/storage.h"

namespace soc {

class Uart : public RegisterStorage {
 public:
  static constexpr std::size_t kFifoDepth = 16;
  enum LineStatus : u32 { overrun_error = 1, parity_error = 2, framing_error = 4, line_break = 8 };

  Uart(ChipInterface& chip, u32 line)
      : chip_(chip),
        line_(line),
        sent_byte_(chip, [this] { finish_byte(); }),
        received_byte_(chip, [this] { finish_receiving(); }),
        receive_timeout_(chip, [this] { signal_receive_timeout(); }) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  void power_off() override;
  void connect(Shim& shim, u32 channel);  // the shim transfers the data if the control register requests it

  // The other end of the line
  std::function<void(u8 byte)> on_byte;
  void send(std::span<const u8> bytes);
  void inject_line_error(u32 line_status);  // replaces the next byte by this line error
  void simulate_modem_line_change();

  u32 baud_rate() const;

 private:
  Time byte_time() const;
  bool next_byte(u8& byte);
  void transmit();
  void finish_byte();
  void start_receiving();
  void finish_receiving();
  void store_byte(u8 byte);
  void signal_receive_timeout();
  bool uses_shim() const;
  void raise_events(u32 events);

  ChipInterface& chip_;
  const u32 line_;
  std::deque<u8> to_send_, received_, incoming_;
  u8 outgoing_byte_ = 0;
  // Alarms for the end of the sent byte, for the end of the received byte, and for the timeout.
  Alarm sent_byte_, received_byte_, receive_timeout_;
  u32 events_ = 0, line_status_ = 0, injected_error_ = 0;
  Shim* shim_ = nullptr;
  u32 channel_ = 0;
};

}  // namespace soc
