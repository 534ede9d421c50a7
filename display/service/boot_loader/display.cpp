// Reports the state and the modes of the display in the format of the boot loader, and selects a mode.
#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

namespace {
constexpr u32 kFixedPointOne = 0x1'0000;
constexpr u32 kDefaultBootColourCode = 1;
constexpr const char* kLogName = "operator()";

struct BootColourCodeMapping {
  u32 link, boot_loader;
};
constexpr BootColourCodeMapping kColorimetries[] = {{1, 1},  {4, 1},  {6, 3},  {7, 3},  {9, 3}, {10, 1},
                                                    {11, 1}, {12, 1}, {14, 2}, {15, 2}, {16, 1}};
constexpr BootColourCodeMapping kTransferFunctions[] = {{0, 1}, {2, 2}};
constexpr BootColourCodeMapping kPixelEncodings[] = {{0, 1}, {1, 5}, {2, 4},  {3, 3},
                                                     {6, 4}, {7, 4}, {13, 2}, {14, 2}};

template <std::size_t size>
u32 map_code(const BootColourCodeMapping (&table)[size], u32 code, const char* what) {
  const BootColourCodeMapping* const found = std::ranges::find(table, code, &BootColourCodeMapping::link);
  if (found != std::end(table)) return found->boot_loader;
  log_error("GXV: unsupported %s: %u\n", what, code);
  return kDefaultBootColourCode;
}

BootColourMode to_boot_mode(const VideoColourMode& colour) {
  constexpr u32 kComponents = 4, kDefaultBits = 32;
  const u32 bits = colour.bits_per_component * kComponents;
  return {.is_valid = 1,
          .colour_space = map_code(kColorimetries, colour.colorimetry, "colorimetry"),
          .transfer_function = map_code(kTransferFunctions, colour.transfer_function, "EOTF"),
          .encoding = map_code(kPixelEncodings, colour.encoding, "color encoding"),
          .bits_per_pixel = bits ? bits : kDefaultBits,
          .id = colour.id};
}
BootTimingMode to_boot_mode(const VideoTiming& timing) {
  const u32 rate = timing.rate < kFixedPointOne ? timing.rate * kFixedPointOne : timing.rate;
  return {.is_valid = 1, .width = timing.width, .height = timing.height, .rate = rate};
}

bool is_same_mode(const BootColourMode& mode, const BootColourMode& wanted) {
  return mode.colour_space == wanted.colour_space && mode.transfer_function == wanted.transfer_function &&
         mode.encoding == wanted.encoding && mode.bits_per_pixel == wanted.bits_per_pixel;
}
bool is_same_mode(const BootTimingMode& mode, const BootTimingMode& wanted) {
  return mode.width == wanted.width && mode.height == wanted.height && mode.rate == wanted.rate;
}

// Exchanges the wanted mode with the first one of the list, if the list contains the wanted mode.
template <typename Mode>
void move_to_front(std::vector<Mode>& modes, const Mode& wanted) {
  const auto found =
      std::ranges::find_if(modes, [&](const Mode& mode) { return is_same_mode(mode, wanted); });
  if (found != modes.end()) std::swap(*found, modes.front());
}

// Stores the identifier of the wanted mode in `id`, or 0 if the boot loader has not specified a mode. Returns false if
// the display does not have the wanted mode.
template <typename Element, typename Mode>
bool find_mode(const std::vector<Element>& elements, const Mode& wanted, u32& id, const char* what) {
  id = 0;
  if (!wanted.is_valid) return true;
  for (const Element& element : elements)
    if (is_same_mode(to_boot_mode(element), wanted)) {
      id = element.id;
      return true;
    }
  log_error("%s: %s mode not found\n", kLogName, what);
  return false;
}
}  // namespace

GXVStatus BootDisplay::display_power_set(const BootPowerSetting& power) {
  if (!framebuffer_.start_ignix()) return GXV_ERROR;
  if (framebuffer_.has_timings() == (power.is_on != 0)) return GXV_OK;
  return framebuffer_.set_power_state_gated(power.is_on != 0, false, {});
}

GXVStatus BootDisplay::brightness_set(const BootBrightness& brightness) {
  constexpr double kMax = 0xFFFF'FFFF;
  const double level = brightness.nits * double{kFixedPointOne};
  return framebuffer_.set_brightness_level(level > 0 ? static_cast<u32>(std::min(level, kMax)) : 0);
}
GXVStatus BootDisplay::brightness_config_set(const BootBrightnessSetting& setting) {
  if (setting.version == 1) return framebuffer_.set_brightness_correction(setting.value);
  log_error("%s: unsupported brightness config version\n", kLogName);
  return GXV_ERROR;
}

GXVStatus BootDisplay::display_detect(BootDisplayDetectionAnswer& answer) {
  answer.is_connected = framebuffer_.video_interface().is_display_connected();
  if (!answer.is_connected) return GXV_OK;
  const BootModeLists lists = get_mode_lists();
  answer.timing_modes = static_cast<u32>(lists.timings.size());
  answer.colour_modes = static_cast<u32>(lists.colours.size());
  return GXV_OK;
}

bool BootDisplay::has_modes() {
  VideoInterface& video = framebuffer_.video_interface();
  if (!video.colours().empty() && !video.timings().empty()) return true;
  log_error("%s: WARNING: no color or timing modes from the link.Faking, since we have non-null VI.\n",
            kLogName);
  return false;
}

// Returns the modes of the display. If the link does not report its modes, the lists contain the default ones. Before
// the display has started, they are empty.
BootModeLists BootDisplay::get_mode_lists() {
  constexpr u32 kDefaultRate = 60 * kFixedPointOne;
  if (!framebuffer_.is_started()) return {};
  if (!has_modes())
    return {{{1, framebuffer_.find_display_width(), framebuffer_.find_display_height(), kDefaultRate, {}}},
            {{1, kDefaultBootColourCode, kDefaultBootColourCode, kDefaultBootColourCode, 32, 0}}};
  BootModeLists lists;
  for (const VideoTiming& timing : framebuffer_.video_interface().timings())
    lists.timings.push_back(to_boot_mode(timing));
  for (const VideoColourMode& colour : framebuffer_.video_interface().colours())
    lists.colours.push_back(to_boot_mode(colour));
  if (const auto last = preset(); last && last->mode) {
    const auto& [colorimetry, transfer_function, encoding, bits, width, height, rate] = *last->mode;
    move_to_front(lists.timings, to_boot_mode(VideoTiming{0, width, height, rate}));
    move_to_front(lists.colours,
                  to_boot_mode(VideoColourMode{0, colorimetry, transfer_function, encoding, bits / 4}));
  }
  return lists;
}

// Selects a mode of the link. While the link of the built-in panel is running, its mode cannot be changed.
GXVStatus BootDisplay::set_panel_mode(u32 colour, u32 timing) {
  VideoInterface& video = framebuffer_.video_interface();
  const auto mode = video.mode();
  if (video.is_link_ready()) {
    if (mode && mode->colour.id == colour && mode->timing.id == timing) return GXV_OK;
    if (framebuffer_.pipe().system_type != GXV::kSecondaryDisplaySystem) return GXV_ERROR;
  }
  return video.set_mode(colour, timing) ? GXV_OK : GXV_ERROR;
}

GXVStatus BootDisplay::mode_set(const BootDisplayModes& modes) {
  if (!framebuffer_.is_started()) return GXV_NOT_READY;
  u32 colour = 0, timing = 0;
  if (has_modes() && (!find_mode(framebuffer_.video_interface().colours(), modes.colour, colour, "Color") ||
                      !find_mode(framebuffer_.video_interface().timings(), modes.timing, timing, "Timing")))
    return GXV_NOT_FOUND;
  if (framebuffer_.pipe().is_external_link) {
    const GXVStatus status = framebuffer_.set_digital_out_mode(colour, timing);
    framebuffer_.find_display_width();
    return status;
  }
  const GXVStatus status = set_panel_mode(colour, timing);
  if (const auto last = preset())
    for (const auto& [type, parameters, record] : last->blocks)
      static_cast<void>(framebuffer_.pipe().block_data.set_block_data(type, parameters, record));
  return status;
}
