#include "display/av/base/names.h"

#include <cstddef>

namespace {
template <std::size_t kCount>
const char* name_of(const char* const (&names)[kCount], u32 value, const char* default_value = "Unknown") {
  return value < kCount && names[value] ? names[value] : default_value;
}
}  // namespace

const char* PYXAV::link_command_name(u32 command) {
  constexpr const char* kNames[] = {
      nullptr,        "Open",         "Close",        "PrepareLink",      "StartLink",
      "DidStartLink", "UpdateLink",   "WillStopLink", "StopLink",         "CompleteLink",
      nullptr,        nullptr,        nullptr,        "StartInfoFrame",   "StopInfoFrame",
      "SetPower",     "SleepDisplay", "WakeDisplay",  "RestartInterfaces"};
  return name_of(kNames, command);
}

const char* PYXAV::audio_format_name(u32 format) {
  constexpr const char* kNames[] = {"Reserved",
                                    "LinearPCM",
                                    "AC3",
                                    "MPEG1",
                                    "MP3",
                                    "MPEG2",
                                    "AAC",
                                    "DTS",
                                    "ATRAC",
                                    "OneBitAudio",
                                    "DTSHD",
                                    "DST",
                                    "WMAPro",
                                    "EAC3",
                                    "Dolby Atmos (EAC3)",
                                    "Dolby Atmos (EAC3 7.1)",
                                    "Dolby TrueHD (MAT1.0)",
                                    "Dolby TrueHD (MAT2.0)",
                                    "Dolby Atmos (MAT2.0)",
                                    "Dolby TrueHD (MAT2.1)",
                                    "Dolby Atmos (MAT2.1)"};
  return name_of(kNames, format);
}

const char* PYXAV::pixel_encoding_name(u32 encoding) {
  constexpr const char* kNames[] = {"RGB 4:4:4",
                                    "YCbCr 4:2:0",
                                    "YCbCr 4:2:2",
                                    "YCbCr 4:4:4",
                                    "DolbyVision (native)",
                                    "DolbyVision (HDMI tunneling)",
                                    "YCbCr 4:2:2 (DP tunneling)",
                                    "YCbCr 4:2:2 (HDMI tunneling)",
                                    "DolbyVision LL YCbCr 4:2:2",
                                    "DolbyVision LL YCbCr 4:2:2 (DP tunneling)",
                                    "DolbyVision LL YCbCr 4:2:2 (HDMI tunneling)",
                                    "DolbyVision LL YCbCr 4:4:4",
                                    "DolbyVision LL RGB 4:4:4",
                                    "GRGB Tunneled as YCbCr422 (Even line blue)",
                                    "GRGB Tunneled as YCbCr422 (Even line red)"};
  return name_of(kNames, encoding);
}

const char* PYXAV::colorimetry_name(u32 colorimetry) {
  constexpr const char* kNames[] = {"SMPTE 170M/BT.601",
                                    "BT.709",
                                    "xvYCC601",
                                    "xvYCC709",
                                    "sYCC601",
                                    "AdobeYCC601",
                                    "BT.2020 (YcCbcCrc)",
                                    "BT.2020 (YCbCr)",
                                    "DolbyVision VSVDB",
                                    "BT.2020 (RGB)",
                                    "sRGB",
                                    "scRGB",
                                    "scRGBfixed",
                                    "AdobeRGB",
                                    "DCI-P3 (D65)",
                                    "DCI-P3 (Theater)",
                                    "Default RGB"};
  return name_of(kNames, colorimetry);
}

const char* PYXAV::info_frame_name(u32 type) {
  constexpr u32 kFirst = 0x80;
  constexpr const char* kNames[] = {
      "Reserved", "Vendor Specific",          "AVI", "Product Description", "Audio", "MPEG",
      "NTSC",     "Dynamic Range & Mastering"};
  return name_of(kNames, type - kFirst);
}

const char* PYXAV::link_type_name(u32 transport) {
  constexpr const char* kNames[] = {"DP", "VGA", "DVI", "HDMI", "MIPI"};
  return name_of(kNames, transport, "Other");
}

const char* PYXAV::element_kind_name(u32 kind) {
  constexpr const char* kNames[] = {"Audio", "Video"};
  return name_of(kNames, kind);
}
const char* PYXAV::location_name(u32 location) {
  constexpr const char* kNames[] = {"External", "Embedded"};
  return name_of(kNames, location);
}
const char* PYXAV::direction_name(u32 direction) {
  constexpr const char* kNames[] = {"Upstream", "Intermediate", "Downstream", "All"};
  return name_of(kNames, direction);
}
const char* PYXAV::link_mode_name(u32 mode) {
  constexpr const char* kNames[] = {"Master", "Capture", nullptr, "Slave"};
  return name_of(kNames, mode);
}
const char* PYXAV::axis_name(u32 axis) {
  constexpr const char* kNames[] = {"Horizontal", "Vertical"};
  return name_of(kNames, axis);
}
