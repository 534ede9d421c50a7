// Model of the cellular baseband, which is connected to the always-on processor's UART. Both sides sleep between
// transfers. The side that wants to send first wakes the other side.
//
//   baseband.switch_on();
//   baseband.on_frame = [&](u8 type, Payload payload) { ... baseband.send_packet(type | 0x80, answer); };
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

  Baseband(ChipInterface& chip, Pins& pins, Uart& uart);

  void switch_on(bool on = true);
  // Wakes the other side first if it is asleep.
  void send_packet(u8 type, const Payload& payload, u8 flags = 0);
  void send_invalid_bytes(const Payload& bytes) { send(bytes); }  // sends bytes that are not a frame

  // Called for all received frames except link commands.
  std::function<void(u8 type, const Payload& payload)> on_frame;
  std::vector<u8> link_commands;  // received link commands; 0: wake up, 1: sleep
  Time first_byte_at = 0;         // when the first byte of the last frame arrived
  bool is_silent = false;         // the baseband does not answer link commands
  Time answer_delay = 100 * kMicrosecond;
  u32 damaged = 0;  // number of unreadable frames that the baseband has received

  bool is_awake() const { return is_awake_; }

 private:
  // Delay before the baseband tries again to wake the other side.
  static constexpr Time kWakeRetryDelay = 10 * kMillisecond;

  void receive_byte(u8 byte);
  void handle_frame(const Payload& frame);
  void handle_command(u8 command);
  void send(const Payload& bytes);
  void send_frame(u8 type, const Payload& payload, u8 flags = 0);
  void send_queued_frames();

  ChipInterface& chip_;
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
