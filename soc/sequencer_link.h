// Interface of the links over which a sequencer sends its words.
#pragma once
#include <vector>

#include "soc/core/time.h"
#include "soc/spi_chip.h"

namespace soc {

// A sequencer has several channels, each with its own settings. These are the settings of the channel that is running.
struct SerialSettings {
  u32 bits = 8;  // number of bits in a word
  Time bit = 0;  // duration of a bit
  bool is_select_inverted = false;
};

class SequencerLink {
 public:
  virtual ~SequencerLink() = default;

  struct Result {
    bool answered;
    Time duration;
  };
  virtual void begin() {}
  virtual Result execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) = 0;
  virtual void end() {}

  // Called when no chip has answered the sequencer. Returns true if the link has raised an interrupt of its own, whose
  // driver must then recover the sequencer. If the result is false, the sequencer reports the error itself.
  virtual bool on_nack() { return false; }
};

class SpiLink : public SequencerLink {
 public:
  explicit SpiLink(SpiChip& chip, bool is_select_inverted = false)
      : chip_(chip), is_select_inverted_(is_select_inverted) {}

  void begin() override { chip_.select(); }
  Result execute(u32 word, const SerialSettings& settings, std::vector<u32>& received) override {
    constexpr u32 kNotSelected = ~0u;  // the level of an open line
    const bool is_selected = settings.is_select_inverted == is_select_inverted_;
    received.push_back(is_selected ? chip_.exchange(word, settings.bits) : kNotSelected);
    return {true, settings.bits * settings.bit};
  }
  void end() override { chip_.deselect(); }

 private:
  SpiChip& chip_;
  const bool is_select_inverted_;
};

}  // namespace soc
