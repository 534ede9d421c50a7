// The two-wire bus master: sends the words from its command FIFO to a bus in the time that the bus needs, and collects
// the chips' answers. A sequencer can also send words through the master, bypassing the FIFOs. If such a transfer
// fails, the master reports the error to its own driver.
#pragma once
#include <deque>
#include <vector>

#include "soc/alarm.h"
#include "soc/sequencer_link.h"
#include "soc/storage.h"
#include "soc/two_wire_bus.h"

namespace soc {

class CommandBus : public RegisterStorage, public SequencerLink {
 public:
  static constexpr u64 kRegisterWindowSize = 0x1000;
  static constexpr std::size_t kCommandFifoDepth = 256, kReceiveFifoDepth = 128;  // capacity of the FIFOs
  // A chip may hold the clock line low to pause a transfer. The sequencer gives up after this time.
  static constexpr Time kMaxWaitTime = 25 * kMillisecond;

  CommandBus(ChipInterface& chip, TwoWireBus& bus, u32 line)
      : chip_(chip), bus_(bus), line_(line), word_done_(chip, [this] { finish_word(); }) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  Result execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  bool on_nack() override;

  // Simulate faults on the bus.
  void hold_clock_low(bool on);    // stops the master until the clock is released
  void fail_transfer(u32 events);  // ends the current transfer with these events

 private:
  void continue_transfer();
  void finish_word();
  void write_control(u32 word);
  void raise_events(u32 events);
  u32 status() const;
  bool is_on() const;

  ChipInterface& chip_;
  TwoWireBus& bus_;
  const u32 line_;
  std::deque<u32> commands_;
  std::deque<u8> received_;
  Alarm word_done_;
  bool acknowledged_ = false;  // whether a chip has acknowledged the current word
  std::vector<u8> word_bytes_;
  bool clock_held_ = false, is_waiting_ = false;
  bool is_busy_ = false;     // between start and stop condition
  bool has_failed_ = false;  // after a failed transfer, until the firmware resets the command FIFO
  u32 events_ = 0;
  u32 sequencer_error_ = 0;  // error that the sequencer's last word has caused
};

}  // namespace soc
