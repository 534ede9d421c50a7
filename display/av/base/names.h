// Names for the numbers in link records, for the host and the log.
#pragma once
#include "common/types.h"

enum PYXAVElementKind : u32 { kAvAudio = 0, kAvVideo = 1 };
enum PYXAVDirection : u32 { kAvUpstream = 0, kAvIntermediate = 1, kAvDownstream = 2, kAvAllDirections = 3 };
// Number of directions with a link record of their own: all except kAvAllDirections.
constexpr u32 kAvDirectionCount = 3;
enum PYXAVLocation : u32 { kAvExternal = 0, kAvEmbedded = 1 };
enum PYXAVLinkType : u32 { kAvDisplayPort = 0, kAvVga = 1, kAvDvi = 2, kAvHdmi = 3, kAvMipi = 4 };
enum PYXAVRole : u8 { kAvMaster = 0, kAvCapture = 1, kAvSlave = 3 };

enum AVLinkCommand : u32 {
  kAvPrepareLink = 3,
  kAvStartLink = 4,
  kAvDidStartLink = 5,
  kAvUpdateLink = 6,
  kAvWillStopLink = 7,
  kAvStopLink = 8,
  kAvCompleteLink = 9,
  kAvStartInfoFrame = 13,
  kAvStopInfoFrame = 14,
  kAvSetPower = 15,
  kAvSleepDisplayCommand = 16,
  kAvWakeDisplayCommand = 17,
  kAvRestartInterfaces = 18,
};

namespace PYXAV {
const char* link_command_name(u32 command);
const char* audio_format_name(u32 format);
const char* pixel_encoding_name(u32 encoding);
const char* colorimetry_name(u32 colorimetry);
const char* info_frame_name(u32 type);
const char* link_type_name(u32 transport);
const char* element_kind_name(u32 kind);
const char* location_name(u32 location);
const char* direction_name(u32 direction);
const char* link_mode_name(u32 mode);
const char* axis_name(u32 axis);
}  // namespace PYXAV
