// The settings of the built-in panel besides its timing, read from the properties of the link's controller
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "display/dsi/settings.h"
#include "kit/services/service.h"

struct PanelWindow {
  u32 first_column, last_column, first_page, last_page;
};
struct PanelRegister {
  u32 command, parameter;
};

struct PanelSettings {
  struct {  // delays in milliseconds
    u32 sleep_out_to_display_on, display_on_to_backlight, display_off_to_sleep_in, sleep_in_to_reset;
  } delays;
  u32 brightness_encoding;
  PanelWindow window;
  bool needs_more_identity, needs_glass_serial, needs_voltages;
  u32 glass_serial_length, glass_serial_offset;
  bool needs_refresh_workaround;
  std::vector<u32> refresh_workaround_builds;
  // Commands that unlock and lock the manufacturer's registers. Either both are set or none.
  std::optional<PanelRegister> open_registers, close_registers;
  // Offsets of registers in the panel control window.
  std::optional<u32> power_down_offset, multiplexer_offset;
  bool supports_deep_low_power;
};

// Returns nothing if the property that defines the used area of the panel ("sram-addresses") is not valid.
// `control_window_size` is 0 if the chip has no panel control window.
std::optional<PanelSettings> read_panel_settings(const ZLKService& service, const DisplayTiming& timing,
                                                 u64 control_window_size);
