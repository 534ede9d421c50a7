// Settings of the whole pipe that depend only on the panel. They are written before all others, at the start and
// whenever the display is powered on.
#pragma once
#include <array>

#include "display/block_base/panel_type.h"
#include "display/stream/register_stream.h"

namespace GXV {

constexpr u32 kRegister46040Value = 0x1210;  // value of register 0x46040

class UPBlock_Tunables_v1 {
 public:
  explicit UPBlock_Tunables_v1(VelkoRegisterStream& stream) : stream_(stream) {}

  // Finds the panel by the beginning of its name; returns false if it is not supported.
  bool select_panel(std::string_view name);
  const PanelType& panel() const { return *panel_; }
  // Returns the panel's number in the hardware documentation and in the log.
  u32 panel_number() const { return static_cast<u32>(panel_ - kPanelTypes) + 1; }

  void did_boot();
  void did_power_on();
  void will_power_off() { write_pending_ = true; }
  u32 write_tunables();  // returns the number of registers written

 private:
  // Registers whose values only the boot loader knows, except those that a block saves
  static constexpr u32 kBootLoaderRegisters[] = {0x4001C, 0x40020, 0x460C8, 0x462A0, 0x480E0, 0x940C8,
                                                 0x940CC, 0x940D0, 0x98098, 0x9809C, 0x980A0, 0x980C8,
                                                 0x980CC, 0x980D0, 0x980FC, 0x98100, 0x98104};
  std::array<u32, std::size(kBootLoaderRegisters)> boot_loader_values_{};

  VelkoRegisterStream& stream_;
  const PanelType* panel_ = kPanelTypes;
  bool write_pending_ = false;
};

}  // namespace GXV
