// Sets single fields of the video links, such as the frame rate or the colour depth, for callers that don't select a
// timing or colour mode of the display.
#include "display/av/interface/video_interface.h"

void PYXAVAbstractVideoInterface::set(TimingAxisField field, u32 axis, u32 value, u32 direction) {
  constexpr const char* kFormats[] = {"Setting %s total = %u",        "Setting %s active = %u",
                                      "Setting %s frontPorch = %u",   "Setting %s syncWidth = %u",
                                      "Setting %s backPorch = %u",    "Setting %s syncRate = %d.%02u",
                                      "Setting %s syncPolarity = %u", "Setting %s pixelRepetition = %u"};
  const bool is_rate = field == TimingAxisField::rate;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  AV_DETAIL(kAvSetters, "setTiming", kFormats[static_cast<u8>(field)], PYXAV::axis_name(axis),
            is_rate ? value >> 16 : value, (value & 0xFFFF) * 100 >> 16);
#pragma GCC diagnostic pop
  links_.set(field, axis, value, direction);
}

void PYXAVAbstractVideoInterface::set(ColourField field, u32 value, u32 direction) {
  constexpr const char* kFormats[] = {"Setting color depth = %u", "Setting pixel encoding = %d [%s]",
                                      "Setting color range = %d", "Setting colorimetry = %d"};
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  AV_DETAIL(kAvSetters, "setColor", kFormats[static_cast<u8>(field)], value,
            PYXAV::pixel_encoding_name(value));
#pragma GCC diagnostic pop
  links_.set(field, value, direction);
}

bool PYXAVAbstractVideoInterface::isInterlaced(u32 direction) const {
  return direction < kAvDirectionCount && links_.record(direction).video.timing.is_interlaced();
}
u8 PYXAVAbstractVideoInterface::getLinkMode(u32 direction) const {
  return direction < kAvDirectionCount ? links_.record(direction).video.mode : u8{0};
}
bool PYXAVAbstractVideoInterface::requiresDSC(u32 direction) const {
  return direction < kAvDirectionCount && links_.record(direction).video.flags & VideoLinkData::kCompressed;
}
u16 PYXAVAbstractVideoInterface::dscBitsPerPixel(u32 direction) const {
  return direction < kAvDirectionCount ? links_.record(direction).video.bits_per_pixel : u16{0};
}
std::array<u8, 128> PYXAVAbstractVideoInterface::dscParameters(u32 direction) const {
  return direction < kAvDirectionCount ? links_.record(direction).video.compression : std::array<u8, 128>{};
}

IoStatus PYXAVAbstractVideoInterface::setLinkMode(u8 mode, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  AV_DETAIL(kAvSetters, "setLinkMode", "Setting link mode = %s", PYXAV::link_mode_name(mode));
  links_.record(direction).video.mode = mode;
  return IoStatus::ok;
}
IoStatus PYXAVAbstractVideoInterface::setTestMode(u32 mode, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  AV_DETAIL(kAvSetters, "setTestMode", "Setting test mode = %d", mode);
  links_.record(direction).video.test_mode = mode;
  links_.mark_specified(kTestModeField, direction);
  return IoStatus::ok;
}
IoStatus PYXAVAbstractVideoInterface::setRequiresDSC(bool on, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  AV_DETAIL(kAvSetters, "setRequiresDSC", "Setting options.dsc = %s", on ? "YES" : "NO");
  links_.set_flag(VideoLinkData::kCompressed, on, direction);
  return IoStatus::ok;
}
IoStatus PYXAVAbstractVideoInterface::setRequiresVariableRefreshRate(bool on, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  AV_DETAIL(kAvSetters, "setRequiresVariableRefreshRate", "Setting options.vrr = %s", on ? "YES" : "NO");
  links_.set_flag(VideoLinkData::kVariableRefreshRate, on, direction);
  return IoStatus::ok;
}
IoStatus PYXAVAbstractVideoInterface::setDSCBitsPerPixel(u16 sixteenths, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  AV_DETAIL(kAvSetters, "setDSCBitsPerPixel", "Setting dsc.bpp = %u.%03u", sixteenths >> 4,
            (sixteenths & 15) * 1000 >> 4);
  links_.record(direction).video.bits_per_pixel = sixteenths;
  links_.mark_specified(kBitsPerPixelField, direction);
  return IoStatus::ok;
}
IoStatus PYXAVAbstractVideoInterface::setDSCParameters(const std::array<u8, 128>& parameters, u32 direction) {
  if (direction >= kAvDirectionCount) return IoStatus::bad_argument;
  if (log_.logs_details(kAvSetters))
    __PYXAVLogMessage(this, "setDSCParameters", parameters.data(), sizeof parameters, "Setting DSC PPS:");
  links_.record(direction).video.compression = parameters;
  links_.mark_specified(kCompressionSettingsField, direction);
  return IoStatus::ok;
}
void PYXAVAbstractVideoInterface::setScanInformation(u32 code, u32 direction) {
  constexpr const char* kNames[] = {"None", "Overscan", "Underscan", "Selectable"};
  if (direction >= kAvDirectionCount) return;
  AV_DETAIL(kAvSetters, "setScanInformation", "Setting scan = %s",
            code < std::size(kNames) ? kNames[code] : "Unknown");
  links_.record(direction).video.timing.scan = code;
}
