// The first generation's auxiliary front end. It streams blocks of 16 samples, or measures singly.
#pragma once
#include "soc/sense/front_end_chip.h"

namespace soc {

class OrvaneAuxiliary : public FrontEndChip {
 public:
  using FrontEndChip::FrontEndChip;

 private:
  Registers first_registers() override;
  void write(u16& stored, u32 place, u16 value) override;
  bool is_setting(u32 place) const override;
  bool is_told_to_run() const override;
  Time period() const override;
  void has_measured() override;
  std::vector<u16> measure(bool is_configured) override;
  std::vector<u16> port(u32 number) const override;

  u32 mode() const { return get(0, 0x10) & 3; }

  u32 measured_mode_ = 0;  // what the latest frame was measured in
  bool is_last_ = false;   // the frame, before it rests
};

}  // namespace soc
