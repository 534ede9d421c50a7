#include "display/blocks/tunables.h"

#include <algorithm>

#include "display/blocks/dimming/luma_curve.h"
#include "display/blocks/dimming/registers.h"
#include "display/library/log.h"

namespace GXV {
namespace {
// Register values that depend on the panel.
enum PanelRegisterValue : u8 { kNone, kPanelSize, kBlanking, kProcessedFrameSize, kPriorityControl };

constexpr u32 panel_register_value(const PanelType& panel, PanelRegisterValue value) {
  switch (value) {
    case kPanelSize: return panel.height << 16 | panel.width;
    case kBlanking: return panel.blank_height << 16 | panel.blank_width;
    case kProcessedFrameSize: return panel.width << 16 | panel.height;
    case kPriorityControl: return panel.priorities;
    default: return 0;
  }
}

// Returns a mask of panel generations.
constexpr u8 generation_mask(auto... numbers) { return static_cast<u8>(((1 << numbers) | ...)); }

struct Tunable {
  u32 offset;
  u32 value = 0;
  PanelRegisterValue panel_value = kNone;  // replaces `value`
  u8 unused_by = 0;  // mask of the panel generations for which the register is not written

  constexpr bool applies_to(const PanelType& panel) const { return !(unused_by >> panel.generation & 1); }
};
constexpr Tunable make_panel_tunable(u32 offset, PanelRegisterValue value, u8 unused_by = 0) {
  return {.offset = offset, .panel_value = value, .unused_by = unused_by};
}

// Registers whose values come from the boot loader are missing here. These values are read at the start, and written
// again whenever the pipe has lost its power, by the registers' blocks or by this class (`kBootLoaderRegisters`).
constexpr Tunable kTunables[] = {
    // General registers of the pipe
    {0x40000},
    {0x40010, 0xFFF2},
    {0x40018, 0x13F2},
    {0x45010, 0x15},
    {0x4585C, 0x15},
    // Configuration block
    make_panel_tunable(0x4603C, kProcessedFrameSize),
    {0x46040, kRegister46040Value},
    make_panel_tunable(0x46090, kPriorityControl),
    // Timing generator
    make_panel_tunable(0x4802C, kPanelSize),
    make_panel_tunable(0x48030, kBlanking),
    {0x48034, 0x10008},
    {0x48038, 0x10008},
    {0x48828},
    // White point and curves
    {0x78008},
    make_panel_tunable(0x7800C, kPanelSize, generation_mask(3, 4)),
    {0x7804C},
    {0x78418},
    {0x7C004, 8},
    make_panel_tunable(0x7C00C, kPanelSize),
    {0x7C124},
    // Dither
    {0x80004, 2},
    make_panel_tunable(0x8000C, kPanelSize),
    {0x80018},
    {0x8247C, 24},
    {0x82480, 1},
    {0x8347C, 24},
    {0x83480, 1},
    // Burn-in and ambient light
    {0x90100},
    make_panel_tunable(0x90104, kPanelSize),
    {0x90700},
    make_panel_tunable(0x90704, kPanelSize),
    {0x94004, 4},
    // Pixel compensation
    {0xB0004},
    make_panel_tunable(0xB0014, kPanelSize),
    {0xB0028, 0x3800},
    make_panel_tunable(0xB0204, kPanelSize),
    make_panel_tunable(0xB0208, kPanelSize),
    {0xB020C},
    make_panel_tunable(0xB0304, kPanelSize),
    make_panel_tunable(0xB0308, kPanelSize),
    make_panel_tunable(0xB1804, kPanelSize, generation_mask(2, 3, 4)),
};
static_assert(std::ranges::is_sorted(kTunables, {}, &Tunable::offset));
}  // namespace

bool UPBlock_Tunables_v1::select_panel(std::string_view name) {
  const auto* const found =
      std::ranges::find_if(kPanelTypes, [&](const PanelType& panel) { return panel.name.starts_with(name); });
  if (found == std::end(kPanelTypes)) return false;
  panel_ = found;
  return true;
}

void UPBlock_Tunables_v1::did_power_on() {
  if (write_pending_) write_tunables();
}

void UPBlock_Tunables_v1::did_boot() {
  for (u32 i = 0; i < boot_loader_values_.size(); ++i)
    stream_.read(kBootLoaderRegisters[i], {&boot_loader_values_[i], 1});
  write_tunables();
}

u32 UPBlock_Tunables_v1::write_tunables() {
  log_error("GXV: Writing tunables with target %d\n", panel_number());
  u32 count = 0;
  const auto write = [&](u32 offset, u32 value) {
    stream_.writeWordDirect(offset, value);
    ++count;
  };
  for (const Tunable& tunable : kTunables)
    if (tunable.applies_to(panel()))
      write(tunable.offset,
            tunable.panel_value ? panel_register_value(panel(), tunable.panel_value) : tunable.value);
  for (u32 i = 0; i < boot_loader_values_.size(); ++i) write(kBootLoaderRegisters[i], boot_loader_values_[i]);
  // The pixel compensation always applies its luma curve. This one changes no pixel.
  static const LumaCurve unchanged = luma_curve(1);
  stream_.writeDirect(CompensationRegisters::kLumaTableRegister, unchanged);
  return count + static_cast<u32>(unchanged.size());
}

}  // namespace GXV
