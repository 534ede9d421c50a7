// The whole pipe's settings that depend on the panel alone. They come before all others, after the start and after every
// power-on.
#pragma once
#include <string_view>

#include "display/stream/register_stream.h"

namespace GXV {

constexpr u32 kConfigurationTunable = 0x1210;  // what they write to 0x46040

class UPBlock_Tunables_v1 {
 public:
  static constexpr u32 kPanels = 7;

  explicit UPBlock_Tunables_v1(VelkoRegisterStream& stream) : stream_(stream) {}

  bool select(std::string_view panel);      // by the beginning of its name. False: not supported
  u32 panel() const { return panel_ + 1; }  // as the hardware's documents number them

  void did_boot() { write_tunables(); }
  void did_power_on();
  void will_power_off() { write_pending_ = true; }
  u32 write_tunables();  // gives the number of registers

 private:
  VelkoRegisterStream& stream_;
  u32 panel_ = 0;
  bool write_pending_ = false;
};

}  // namespace GXV
