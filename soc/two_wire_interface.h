// The controller of a two-wire bus as a sequencer uses it: the sequencer's words go to the bus, and each byte read is a
// result. The controller's own driver hears of errors.
#pragma once
#include "soc/sequencer_link.h"
#include "soc/storage.h"
#include "soc/surroundings.h"
#include "soc/two_wire_bus.h"

namespace soc {

class TwoWireInterface : public Storage, public SequencerLink {
 public:
  static constexpr u64 kSize = 0x1000;
  static constexpr Time kLongestWait = 25 * kMillisecond;  // for a chip that holds the clock

  TwoWireInterface(Surroundings& chip, u32 line, TwoWireBus& bus) : chip_(chip), line_(line), bus_(bus) {}

  Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override;
  bool fail() override;

  void write(u64 offset, int width, u64 value) override;

 private:
  void update_line();

  Surroundings& chip_;
  const u32 line_;
  TwoWireBus& bus_;
  u32 error_ = 0;  // of the last word, a bit of the status
};

}  // namespace soc
