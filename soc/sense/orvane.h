// Model of the primary optical front end in the first generation. It executes a sequence of patterns. Each pattern is a
// list of slots, in which up to four groups of photodiodes measure.
#pragma once
#include "soc/sense/front_end_chip.h"

namespace soc {

class OrvanePrimary : public FrontEndChip {
 public:
  using FrontEndChip::FrontEndChip;

  u16 revision = 2;

 private:
  Registers reset_values() override;
  void write(u16& stored, u32 number, u16 value) override;
  bool is_register_latched_per_frame(u32 number) const override;
  bool is_run_requested() const override;
  Time period() const override;
  void on_frame_measured() override;
  std::vector<u16> measure(bool is_configured) override;

  u32 position_ = 0;  // index of the current measurement in the configured sequence
};

}  // namespace soc
