// Settings of the whole pipe that depend only on the panel. They are written before all others, at the start and
// whenever the display is powered on.
#pragma once
#include <string_view>

#include "display/stream/register_stream.h"

namespace GXV {

constexpr u32 kConfigurationTunable = 0x1210;  // value of register 0x46040

class UPBlock_Tunables_v1 {
 public:
  static constexpr u32 kPanels = 7;

  explicit UPBlock_Tunables_v1(VelkoRegisterStream& stream) : stream_(stream) {}

  // Finds the panel by the beginning of its name; returns false if it is not supported.
  bool select(std::string_view panel);
  u32 panel() const { return panel_ + 1; }  // returns the panel's number in the hardware documentation

  void did_boot() { write_tunables(); }
  void did_power_on();
  void will_power_off() { write_pending_ = true; }
  u32 write_tunables();  // returns the number of registers written

 private:
  VelkoRegisterStream& stream_;
  u32 panel_ = 0;
  bool write_pending_ = false;
};

}  // namespace GXV
