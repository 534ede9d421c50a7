// What a display reports about itself, as numbers. All parsers store their results here, regardless of the format of
// the description.
#pragma once
#include <array>

#include "display/av/base/names.h"
#include "display/av/link/colours.h"
#include "display/av/link/topology.h"
#include "display/av/sink/limits.h"

struct ColourCapabilities {  // sets of the numbers in link/colours.h
  u32 encodings = 0, ranges = 0, colorimetries = 0;
  u32 depths = 0, depths_420 = 0;
  u32 transfer_functions = 0;
  u32 scan = 0;  // display of the borders: 0 unknown, 1 cut off, 2 visible
};

struct Chromaticity {  // with 16 fractional bits
  u32 x = 0, y = 0;
};

struct DolbyVision {
  u8 version = 0;  // version of the display mapping: major and minor
  bool dims_globally = false, has_422 = false, controls_backlight = false;
  u8 supports_2160p60 = 0;
  bool has_own_info_frame = false;  // otherwise the info frame of HDMI is used
  Chromaticity red, green, blue, white;
  u32 min_luminance = 0, max_luminance = 0, min_backlight = 0;  // nits with 16 fractional bits
  u32 encodings = 0, depths = 0;
  u32 colorimetry = kDolbyColorimetry;  // kDolbyColorimetry: defined by the primaries
};

struct SinkDescription {
  static constexpr u16 kNoPhysicalAddress = 0xFFFF;

  u32 port_type = kAvDisplayPort, sink_type = kAvDisplayPort;  // see PYXAVLinkType
  bool is_dual_link = false;

  // Abilities for monitor timings and for television timings; a display can support both.
  ColourCapabilities base, cea;
  u32 scan_it = 0;  // `ColourCapabilities::scan` for preferred timings; 0: same as for other timings
  DolbyVision dolby;
  SinkLimits limits;

  // The formula for timings that the display supports without listing them, see TimingTable; 0: none.
  u32 continuous_frequencies = 0;
  struct SyncRateRange {
    u32 min = 0, max = 0;
  } refresh_rates, line_rates;  // frame rates in Hz, line rates in kHz
  u32 native_width = 0, native_height = 0;
  bool prefers_native = false;
  u32 native_timings = 0, cea_extensions = 0, display_id_timings = 0;

  u8 edid_version = 0, edid_revision = 0;
  bool is_display_port = false, has_hdmi_block = false, has_hdmi_forum_block = false;
  bool selects_rgb_range = false, selects_ycc_range = false;
  bool scrambles_slow_links = false, can_request_reads = false, has_scdc = false;

  u32 speakers = 0;  // see `speakers_of_channel_allocation`
  u32 min_luminance = 0, max_luminance = 0, max_average_luminance = 0;
  u16 physical_address = kNoPhysicalAddress;
  bool has_physical_address = false;
};
