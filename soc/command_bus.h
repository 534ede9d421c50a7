// The two-wire master: it executes the words of its command FIFO on a bus, as long as the bus takes, and collects what chips
// answer. A sequencer in front of it has its words executed without the FIFOs; the master's own driver hears of errors.
#pragma once
#include <deque>
#include <vector>

#include "soc/alarm.h"
#include "soc/sequencer_link.h"
#include "soc/storage.h"
#include "soc/two_wire_bus.h"

namespace soc {

class CommandBus : public Storage, public SequencerLink {
 public:
  static constexpr u64 kSize = 0x1000;
  static constexpr std::size_t kCommands = 256, kReceived = 128;  // that the FIFOs hold
  static constexpr Time kLongestWait = 25 * kMillisecond;  // of a sequencer, for a chip that holds the clock

  CommandBus(Surroundings& chip, TwoWireBus& wires, u32 line)
      : chip_(chip), wires_(wires), line_(line), word_done_(chip, [this] { finish_word(); }) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  bool fail() override;

  // What can go wrong on the wires.
  void hold_clock(bool on);  // the master waits until it is let go
  void fail(u32 events);     // the transfer under way ends with these

 private:
  void go_on();
  void finish_word();
  void control(u32 word);
  void raise(u32 events);
  u32 status() const;
  bool is_on() const;

  Surroundings& chip_;
  TwoWireBus& wires_;
  const u32 line_;
  std::deque<u32> commands_;
  std::deque<u8> received_;
  Alarm word_done_;
  bool acknowledged_ = false;  // the word under way
  std::vector<u8> arriving_;
  bool clock_held_ = false, is_waiting_ = false;
  bool is_busy_ = false;     // between start and stop
  bool has_failed_ = false;  // until the FIFO is reset
  u32 events_ = 0;
  u32 sequencer_error_ = 0;  // of its last word
};

}  // namespace soc
