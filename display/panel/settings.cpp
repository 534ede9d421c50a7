#include "display/panel/settings.h"

#include "kit/log.h"
#include "kit/services/data_property.h"

namespace {
std::optional<PanelWindow> find_window(const ZLKService& service, const DisplayTiming& timing) {
  constexpr const char* kKey = "sram-addresses";
  if (service.searchProperty(ZLKString(kKey))) return find_record<PanelWindow>(service, kKey);
  return PanelWindow{0, round_to_even(timing.columns) - 1, 0, round_to_even(timing.rows) - 1};
}
}  // namespace

std::optional<PanelSettings> read_panel_settings(const ZLKService& service, const DisplayTiming& timing,
                                                 u64 control_window_size) {
  const auto window = find_window(service, timing);
  if (!window) return std::nullopt;
  const auto word = [&](const char* key, u32 default_value) { return find_u32(service, key, default_value); };
  const auto flag = [&](const char* key) { return is_flag_set(service, key); };
  PanelSettings settings{.delays = {.sleep_out_to_display_on = word("sleepout-to-displayon-delay", 53),
                                    .display_on_to_backlight = word("dispon-to-backlight-delay", 16),
                                    .display_off_to_sleep_in = word("displayoff-to-sleepin-delay", 18),
                                    .sleep_in_to_reset = word("sleepin-to-reset-delay", 90)},
                         .brightness_encoding = word("backlight-level-encoding", 10),
                         .window = *window,
                         .needs_more_identity = flag("target-need-extend-id"),
                         .needs_glass_serial = flag("target-need-cgsn"),
                         .needs_voltages = flag("target-need-dbvvp"),
                         .glass_serial_length = word("cgsn-len", 0),
                         .glass_serial_offset = word("cgsn-offset", 0),
                         .needs_refresh_workaround = flag("target-require-1hzdtx-wa"),
                         .refresh_workaround_builds = find_records<u32>(service, "target-1hzdtx-build-id"),
                         .open_registers = find_record<PanelRegister>(service, "mcs-unlock-sequence"),
                         .close_registers = find_record<PanelRegister>(service, "mcs-lock-sequence"),
                         .supports_deep_low_power = flag("target-supports-dlpm")};
  if (settings.needs_glass_serial && settings.glass_serial_offset >= settings.glass_serial_length)
    ZLKPanic("CGSN offset cannot be larger than CGSN length");
  if (!settings.close_registers || !settings.open_registers)
    settings.close_registers = settings.open_registers = std::nullopt;
  const auto control_register = [&](const char* key) {
    const auto offset = find_u32(service, key);
    const bool exists = offset && *offset < control_window_size && *offset % sizeof(u32) == 0;
    return exists ? offset : std::nullopt;
  };
  settings.power_down_offset = control_register("host-pwrdn-offset");
  settings.multiplexer_offset = control_register("mipi-mux-offset");
  return settings;
}
