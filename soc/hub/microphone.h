// Model of a microphone with its clock, the interface that receives its bits and the decimator that converts them into
// samples. The samples wait in the DMA shim until the firmware reads them.
//
//   machine.board.microphone.sound = soc::tone(440);
//
// The microphone records only while its clock, its interface and the shim are powered and configured. The clock
// determines the sample rate.
#pragma once
#include "soc/chip.h"
#include "soc/hub/decimator.h"
#include "soc/pins.h"
#include "soc/shim.h"

namespace soc {

using Sound = std::function<double(double seconds)>;  // from -1 to 1
Sound tone(double frequency, double loudness = 1);

class Microphone {
 public:
  Microphone(Chip& chip, Shim& shim, const Pins& pins);
  Microphone(const Microphone&) = delete;

  Sound sound;                        // empty: silence
  std::function<s16()> samples;       // if set, replaces `sound`: exact samples, which are not filtered
  std::vector<s16> recorded_samples;  // all samples that were recorded so far
  u64 lost_bytes() const { return output_.lost; }  // number of bytes that were not read in time

  bool is_stuck = false;                      // the interface cannot be started anymore
  Device& interface() { return interface_; }  // for tests that intercept accesses to it

  u64 clock_frequency() const;  // in Hz; 0 while it is off
  u64 sample_rate() const;
  bool is_clocked_by_crystal() const;
  bool has_crystal = true;  // whether the crystal runs; it stops while the host sleeps

 private:
  class Interface : public RegisterStorage {
   public:
    explicit Interface(Microphone& microphone) : microphone_(microphone) { power_off(); }
    void write(u64 offset, int width, u64 value) override;
    void power_off() override;

   private:
    Microphone& microphone_;
  };

  u64 power(u64 offset) const;
  bool is_connected() const;
  s16 next_sample();
  bool write_sample(std::span<u8> unit);

  Chip& chip_;
  Shim& shim_;
  const Pins& pins_;
  Interface interface_{*this};
  Decimator decimator_;
  Peripheral output_;
  double started_ = 0;  // seconds
  u64 cycles_ = 0;      // clock cycles since `started_`
};

}  // namespace soc
