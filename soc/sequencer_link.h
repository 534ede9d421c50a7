// What a sequencer sends its words to, one after the other.
#pragma once
#include <vector>

#include "soc/core/time.h"
#include "soc/spi_chip.h"

namespace soc {

// Of the channel that runs.
struct SerialSettings {
  u32 bits = 8;  // of a word
  Time bit = 0;  // how long one takes
};

class SequencerLink {
 public:
  virtual ~SequencerLink() = default;

  struct Outcome {
    bool answered;
    Time duration;
  };
  virtual void begin() {}
  virtual Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) = 0;
  virtual void end() {}

  // Called when nobody has answered. A link that has a driver of its own tells it, which then recovers the sequencer,
  // and answers true; otherwise the sequencer reports the error itself.
  virtual bool fail() { return false; }
};

class SpiLink : public SequencerLink {
 public:
  explicit SpiLink(SpiChip& chip) : chip_(chip) {}

  void begin() override { chip_.select(); }
  Outcome execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override {
    received.push_back(chip_.exchange(word, settings.bits));
    return {true, settings.bits * settings.bit};
  }
  void end() override { chip_.deselect(); }

 private:
  SpiChip& chip_;
};

}  // namespace soc
