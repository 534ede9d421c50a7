// Model of the kelsund chip in the second generation. It sends blocks of 16 samples to its coprocessor.
#pragma once
#include "soc/sense/front_end_chip.h"

namespace soc {

class Kelsund : public FrontEndChip {
 public:
  using FrontEndChip::FrontEndChip;

  std::function<s16()> level = [] { return s16{100}; };  // returns the value of the next sample

 private:
  Registers reset_values() override;
  void write(u16& stored, u32 number, u16 value) override;
  bool is_register_latched_per_frame(u32 number) const override;
  bool is_run_requested() const override;
  Time period() const override;
  void on_frame_measured() override;
  std::vector<u16> measure(bool is_configured) override;
};

}  // namespace soc
