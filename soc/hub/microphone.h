// What the always-on processor hears: a microphone with its clock, the interface that takes its bits and the decimator
// that makes samples of them. They wait in the DMA shim until they are fetched.
//
//   machine.board.microphone.sound = soc::tone(440);
//
// It hears only while everything on the way is powered, clocked and set up, and as fast as its clock says.
#pragma once
#include "soc/chip.h"
#include "soc/hub/decimator.h"
#include "soc/pins.h"
#include "soc/shim.h"

namespace soc {

using Sound = std::function<double(double seconds)>;  // 1 is the loudest
Sound tone(double frequency, double loudness = 1);

class Microphone {
 public:
  Microphone(Chip& chip, Shim& shim, const Pins& pins);
  Microphone(const Microphone&) = delete;

  Sound sound;                   // none: silence
  std::function<s16()> samples;  // instead, for whoever wants to know each one again: none is filtered
  std::vector<s16> heard;        // all samples so far
  u64 lost() const { return output_.lost; }  // bytes that nobody fetched in time

  bool is_stuck = false;                      // the interface does not start any more
  Device& interface() { return interface_; }  // for whoever stands between

  u64 clock() const;  // Hz; 0 while it is off
  u64 sample_rate() const;
  bool uses_crystal() const;
  bool has_crystal = true;  // it sleeps with the host

 private:
  class Interface : public Storage {
   public:
    explicit Interface(Microphone& microphone);
    void write(u64 offset, int width, u64 value) override;

   private:
    Microphone& microphone_;
  };

  u64 power(u64 offset) const;
  bool is_connected() const;
  s16 next_sample();
  bool give_sample(std::span<u8> unit);

  Chip& chip_;
  Shim& shim_;
  const Pins& pins_;
  Interface interface_{*this};
  Decimator decimator_;
  Peripheral output_;
  double started_ = 0;  // seconds
  u64 heard_ = 0;       // clocks since then
};

}  // namespace soc
