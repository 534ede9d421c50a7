// The names of what is numbered in records of links, as the host and the log show them.
#pragma once
#include "common/types.h"

enum AVKind : u32 { kAvAudio = 0, kAvVideo = 1 };
enum AVDirection : u32 { kAvUpstream = 0, kAvIntermediate = 1, kAvDownstream = 2, kAvAllDirections = 3 };
constexpr u32 kAvDirections = 3;  // that have a link
enum AVLocation : u32 { kAvExternal = 0, kAvEmbedded = 1 };
enum AVTransport : u32 { kAvDisplayPort = 0, kAvVga = 1, kAvDvi = 2, kAvHdmi = 3, kAvMipi = 4 };
enum AVLinkMode : u8 { kAvMaster = 0, kAvCapture = 1, kAvSlave = 3 };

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
const char* linkCommandName(u32 command);
const char* audioFormatName(u32 format);
const char* pixelEncodingName(u32 encoding);
const char* colorimetryName(u32 colorimetry);
const char* infoFrameName(u32 type);
const char* linkTypeName(u32 transport);
const char* elementKindName(u32 kind);
const char* locationName(u32 location);
const char* directionName(u32 direction);
const char* roleName(u32 mode);
const char* axisName(u32 axis);
}  // namespace PYXAV
