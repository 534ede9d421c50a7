// The cellular baseband at the other end of the always-on processor's UART. It sleeps between bursts as that one does:
// whoever speaks first wakes the other.
//
//   baseband.switch_on();
//   baseband.on_frame = [&](u8 type, Payload payload) { ... baseband.say(type | 0x80, answer); };
#pragma once
#include <deque>
#include <functional>
#include <vector>

#include "hub/links/baseband/protocol.h"
#include "soc/pins.h"
#include "soc/uart.h"

namespace soc {

class Baseband {
 public:
  using Payload = std::vector<u8>;

  Baseband(Surroundings& chip, Pins& pins, Uart& uart);

  void switch_on(bool on = true);
  void say(u8 type, const Payload& payload, u8 flags = 0);  // and wakes the other side before, if it sleeps
  void disturb(const Payload& bytes) { send(bytes); }       // what is no frame

  std::function<void(u8 type, const Payload& payload)> on_frame;  // but for link commands
  std::vector<u8> link_commands;                                  // that it got: 0 wakes, 1 sends to sleep
  Time first_byte_at = 0;                                         // of the last frame
  bool is_silent = false;                                         // answers no link command
  Time answer_delay = 100 * kMicrosecond;
  u32 damaged = 0;  // frames that it could not read

  bool is_awake() const { return is_awake_; }

 private:
  static constexpr Time kPatience = 10 * kMillisecond;  // until it tries to wake the other side again

  void take(u8 byte);
  void take_frame(const Payload& frame);
  void take_command(u8 command);
  void send(const Payload& bytes);
  void send_frame(u8 type, const Payload& payload, u8 flags = 0);
  void send_waiting();

  Surroundings& chip_;
  Pins& pins_;
  Uart& uart_;
  bool is_on_ = false, is_awake_ = false;
  u8 sequence_ = 0;
  Payload received_;
  struct Message {
    u8 type;
    Payload payload;
    u8 flags;
  };
  std::deque<Message> waiting_;
  std::deque<u8> answers_;
  Alarm answer_, retry_;
};

}  // namespace soc
