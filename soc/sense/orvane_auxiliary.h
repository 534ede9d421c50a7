// Model of the auxiliary optical front end in the first generation. It sends blocks of 16 samples or single
// measurements.
#pragma once
#include "soc/sense/front_end_chip.h"

namespace soc {

class OrvaneAuxiliary : public FrontEndChip {
 public:
  using FrontEndChip::FrontEndChip;

 private:
  Registers reset_values() override;
  void write(u16& stored, u32 number, u16 value) override;
  bool is_register_latched_per_frame(u32 number) const override;
  bool is_run_requested() const override;
  Time period() const override;
  void on_frame_measured() override;
  std::vector<u16> measure(bool is_configured) override;
  std::vector<u16> port(u32 number) const override;

  u32 mode() const { return get(0, 0x10) & 3; }

  u32 measured_mode_ = 0;   // mode of the latest frame
  u64 measured_value_ = 0;  // light in the latest frame, in the format of AuxSample::value
  bool is_last_ = false;    // whether this is the last frame before the chip stops
};

}  // namespace soc
