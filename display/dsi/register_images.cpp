#include "display/dsi/register_images.h"

#include "display/av/base/log.h"
#include "kit/log.h"

namespace {
constexpr u64 kNanosecondsPerSecond = 1'000'000'000;

constexpr u64 divide_rounding_up(u64 dividend, u64 divisor) { return (dividend + divisor - 1) / divisor; }

u32 colour_coding(u32 bits_per_pixel) {
  switch (bits_per_pixel) {
    case 16: return 0;
    case 18: return 3;
    case 24: return 5;
    case 30: return 9;
    default: ZLKPanic("unexpected display depth");
  }
}

struct DerivedTiming {
  DerivedTiming(const DisplayTiming& timing, const LinkSettings& settings)
      : columns(round_to_even(timing.columns + timing.more_columns)),
        all_columns(timing.front_porch + columns + timing.sync + timing.back_porch),
        pixel_rate(timing.pixel_clock / timing.pixels_per_clock),
        byte_clock(divide_rounding_up(lane_rate(settings), 8)) {}

  u32 byte_clocks(u32 pixels) const {
    return static_cast<u32>(divide_rounding_up(byte_clock * pixels, pixel_rate));
  }

  // Returns how many lines it takes to send the longest command (256 bytes). In that many lines at the end of a frame,
  // no command may begin.
  u32 max_command_lines(const LinkSettings& settings) const {
    const u64 byte_time = divide_rounding_up(kNanosecondsPerSecond, byte_clock);
    // Duration of a pixel in picoseconds.
    const u64 pixel_time = divide_rounding_up(kNanosecondsPerSecond, divide_rounding_up(pixel_rate, 1000));
    const u64 line_time = divide_rounding_up(pixel_time * all_columns, 1000);
    const u64 slow_byte = byte_time * settings.escape_divider;
    const u64 lost = 24 * slow_byte + (4 + settings.data_to_fast + settings.data_to_slow) * byte_time;
    const u64 bytes_per_line = divide_rounding_up(line_time - lost, 16 * slow_byte);
    return static_cast<u32>(divide_rounding_up(256, bytes_per_line));
  }

  const u32 columns, all_columns, pixel_rate;
  const u64 byte_clock;
};

void set_timing(RegisterImage<kDsiRegistersSize>& host, const DisplayTiming& timing,
                const LinkSettings& settings) {
  const DerivedTiming derived(timing, settings);
  host[kDsiLineSize] = derived.columns;
  host[kDsiSyncTime] = derived.byte_clocks(timing.sync);
  host[kDsiBackPorchTime] = derived.byte_clocks(timing.back_porch);
  host[kDsiLineTime] = derived.byte_clocks(derived.all_columns);
  host[kDsiSyncLines] = timing.rows_sync;
  host[kDsiBackPorchLines] = timing.rows_back_porch;
  host[kDsiFrontPorchLines] = timing.rows_front_porch - derived.max_command_lines(settings);
  host[kDsiActiveLines] = round_to_even(timing.rows);
  host[0xF4] = 2 * host[kDsiLineTime];
  if (timing.is_command_mode == 1) host[kDsiCommandSize] = derived.columns;
}

void set_automatic_clock(RegisterImage<kDsiRegistersSize>& host, const LinkSettings& settings,
                         const DsiRegisters& now) {
  DsiClockLane lane{now.host[kDsiClockLane]};
  lane.is_automatic = true;
  host[kDsiClockLane] = lane.word;
  host[0xE0] = 0x10001;
  host[0xE4] = settings.host_0xE4;
  host[0xE8] = (settings.host_0xE8[1] & 0xFFFF) | settings.host_0xE8[0] << 16;
}

u32 pll_word(const LinkSettings& settings) {
  PhyPll pll;
  pll.set_dividers(settings.pll_n, settings.pll_m, settings.pll_p);
  pll.field0 = settings.pll_fields[0];
  pll.field1 = settings.pll_fields[1];
  pll.field2 = settings.pll_fields[2];
  pll.field3 = settings.pll_fields[3];
  return pll.word;
}
}  // namespace

u64 lane_rate(const LinkSettings& settings) {
  constexpr u32 kDividers[] = {2, 4, 1, 1};
  if (settings.pll_output >> 4 & 1)
    AV_LOG_FOR(AVClass::controller, kAvWarning, "_initRegisters", "Unknown pll configuration");
  return u64{settings.reference_clock} * settings.pll_m / (settings.pll_n + 1) /
         kDividers[settings.pll_output >> 3 & 3];
}

DsiRegisters make_registers(const DisplayTiming& timing, const LinkSettings& settings,
                            const DsiRegisters& now) {
  const bool is_command_mode = timing.is_command_mode == 1;
  const u32 coding = settings.pixel_format ? settings.pixel_format : colour_coding(timing.bits_per_pixel);
  DsiRegisters image;

  auto& host = image.host;
  host[kDsiClocks] = 0x100 | (settings.escape_divider & 0xFF);
  host[kDsiPixelFormat] = coding;
  host[kDsiPacketSettings] = 0x1C | (settings.ends_transmissions != 0);
  host[kDsiVideo] = 0x0100'BF03;
  host[kDsiCommandMode] = 0x010F'7F00;
  set_timing(host, timing, settings);
  host[kDsiLowPowerReadTimeout] = settings.read_timeout;
  host[kDsiTurnaroundTimeout] = settings.turnaround_timeout;
  host[kDsiClockLaneTiming] = settings.clock_to_fast | settings.clock_to_slow << 16;
  host[kDsiDataLaneTiming] = (settings.data_to_fast & 0xFF) | (settings.data_to_slow & 0xFF) << 16;
  host[kDsiLanes] = ((settings.lanes - 1) & 3) | (settings.stop_wait & 0xFF) << 8;
  host[0xD0] = now.host[0xD0];
  host[0xD4] = now.host[0xD4];
  if (is_command_mode && settings.has_automatic_clock) set_automatic_clock(host, settings, now);
  if (is_command_mode) host[0xEC] = 0x101;
  host[0x108] = settings.host_0x108;
  host[0x114] = timing.pixels_per_clock == 2;

  auto& phy = image.phy;
  if (settings.maps_lanes)
    for (u32 lane = 0; lane < 4; ++lane) phy[kPhyLaneMap] |= (settings.lane_map[lane] & 3) << 2 * lane;
  phy[kPhyPixelFormat] = coding;
  phy[0x10] = now.phy[0x10];
  if (is_command_mode && settings.overrides_pixel_format) {
    host[kDsiPixelFormat] = settings.pixel_format;
    phy[kPhyPixelFormat] = settings.phy_pixel_format[0];
    phy[0x10] = settings.phy_pixel_format[1];
  }
  phy[0x28] = settings.phy_0x28 & 0xFFFF;
  phy[kPhyStartControl] =
      (now.phy[kPhyStartControl] & ~PllStartValue::kMask) | PllStartValue::word(settings.pll_start);
  phy[kPhyPll] = pll_word(settings);
  phy[kPhyDividers] = (settings.pll_output & 0x3F) | (settings.pll_dividers[0] & 3) << 6 |
                      (settings.pll_dividers[1] & 0x7F) << 8 | (settings.pll_dividers[2] & 0x3F) << 16 |
                      (settings.pll_dividers[3] & 0x3F) << 24;
  return image;
}
