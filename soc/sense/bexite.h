// Model of the optical front end in the second generation. Two resources measure in parallel, each at its own rate. In
// each slot, the two halves of the photodiodes measure the light with the chip's LEDs on and then off.
#pragma once
#include "soc/sense/front_end_chip.h"

namespace soc {

class Bexite : public FrontEndChip {
 public:
  using FrontEndChip::FrontEndChip;

 private:
  u32 sample_port_number() const override;
  u32 status_register_number() const override;
  Registers reset_values() override;
  void write(u16& stored, u32 number, u16 value) override;
  bool is_register_latched_per_frame(u32 number) const override;
  bool is_run_requested() const override;
  Time period() const override;
  void on_frame_measured() override;
  std::vector<u16> measure(bool is_configured) override;
  bool accepts_commands_while_answering() const override { return false; }

  void complete_start_step(u16 step);
  bool is_measured_now(u32 resource) const;
  void measure_slot(u32 resource, u32 slot, u32 channel, std::vector<u64>& samples);
  u32 frames_ = 0;  // number of frames since the last change of the settings
};

}  // namespace soc
