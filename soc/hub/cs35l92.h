// Model of the amplifier CS35L92, which is connected by a two-wire bus. It has two channels. A channel plays while the
// channel, the boost converter, the chip's top level and its audio port are all enabled.
#pragma once
#include <map>

#include "soc/chip_interface.h"
#include "soc/chip_with_registers.h"

namespace soc {

class Cs35l92 : public ChipWithRegisters {
 public:
  explicit Cs35l92(ChipInterface& chip);

  void set_reset_released(bool released);
  void reset() override;
  bool is_playing(u32 channel) const;

  bool is_stuck = false;  // the chip acknowledges no more accesses
  // A write to the global enable register starts a sequence of the chip. If this is set, the sequence never ends.
  bool is_sequence_stuck = false;
  bool has_clock = true;

  // After the next `after` accesses, the chip refuses to acknowledge `count` accesses.
  void refuse_accesses(u32 after, u32 count) {
    first_refused_ = accesses_ + after;
    refused_ = count;
  }
  u32 access_count() const { return accesses_; }

  // Signals faults by their event bits. After some of them, the boost converter stays off until it is restarted.
  void raise(u32 events);
  u32 events() const { return events_; }
  u32 run_sequence_count() const { return sequences_; }  // number of sequences that were run since the reset

  std::function<void(bool level)> interrupt = [](bool) {};
  std::function<void()> before_change = [] {};  // called before the output changes

  u32 get(u32 number) const;

  bool start(bool reading) override;

 private:
  static constexpr Time kStartupTime = kMillisecond;

  u32 read_register(u32 number) override;
  void write_register(u32 number, u32 value) override;
  u32 next_register(u32 number) const override { return number + 4; }

  ChipInterface& chip_;
  std::map<u32, u32> registers_;
  bool is_released_ = false;
  Time released_ = 0;
  u32 events_ = 0, sequences_ = 0;
  bool has_boost_fault_ = false;
  u32 accesses_ = 0, first_refused_ = 0, refused_ = 0;
};

}  // namespace soc
