// Commands about the brightness. The host sends them in the session "ltqroot-service" of endpoint 42
// (kit/endpoints/packet_types.h), the always-on processor in its session "alsxtalk". The comment behind a command
// describes its payload.
//
// To change the brightness gradually, send kLTQCommandSetTargetNits and then kLTQCommandTransitionRamp, which starts
// the change and contains its duration. The change continues even if the host sets another brightness in the meantime;
// kLTQCommandClearAODRamps ends it. To read the present brightness in nits, with 16 fractional bits, send
// kGetPropertyObject (kit/endpoints/commands.h) with the name "CurrentBrightness". It ignores limits such as
// `blNitsCap`. Commands with a known type succeed even if they have no effect, for example because their payload has a
// wrong size.
//
// While the display controls its brightness itself, it ignores small changes of the perceived brightness. The always-on
// processor does not report the smallest changes of the light either. If the light falls in several steps, the display
// can therefore stay up to nine times as bright as its curve demands: at 500 instead of 59 nits if the light falls from
// 5000 to 720 and then to 340 lux, or at 145 instead of 17 nits if it falls from 1074 to 135 and then to 33 lux. To
// avoid this, send kLTQCommandHostALSSample with `is_forced`, which always adjusts the brightness. Send it only once
// after the light has changed, because each such sample starts the adjustment again. If there is one every 200 ms, an
// adjustment that usually takes one second lasts more than five seconds.
//
// The always-on processor begins to report the light when the host writes 1 to property 232 of its service "als". Send
// kLTQCommandAOTState with 1 before: constant light is reported only once, and the display ignores reports while it
// does not control its brightness. If the first report came too early, for example after a restart of the display's
// coprocessor, write the property again.
//
// After kLTQCommandALSSConfig and kLTQCommandALSSEnable, the display reports its own light to the always-on processor
// with each frame, and when the panel becomes dark. The always-on processor subtracts this light from the measured
// ambient light.
//
// A change to a darker brightness can take five seconds. It has 10 to 60 steps a second, and each step wakes the
// coprocessor two to four times, even if the display is off. kLTQCommandAOTState with 0 avoids this.
//
// If the host switches the light sensor off together with the display, the display later begins with its previous
// brightness. In a dark room, it can then be much too bright for up to five seconds. To avoid this, the host switches
// the sensor on as soon as it wakes, waits for the first report, and sends kLTQCommandSetCurrentNits with the
// brightness for this light before it switches the display on.
#pragma once
#include "common/types.h"

namespace LTQ {

enum CommandType : u32 {
  kLTQCommandPing = 0,  // answered with the same data
  kLTQCommandDump = 2682,
  kLTQCommandSetCurrentNits = 2683,  // nits with 16 fractional bits; takes effect immediately
  kLTQCommandSetTargetNits = 2684,   // nits with 16 fractional bits; has no effect before the next transition
  kLTQCommandAOTState = 2685,        // u32; 1: the display controls its brightness itself
  kLTQCommandCurveParams = 2686,     // CurveRecord[3]
  kLTQCommandClearAODRamps = 2687,   // u8; must not be 0
  kLTQCommandTransitionRamp = 2688,  // seconds with 16 fractional bits
  kLTQCommandALSSConfig = 2689,      // LightStatisticsRecord
  kLTQCommandALSSEnable = 2690,
  kLTQCommandALSSDisable = 2691,
  kLTQCommandHostALSSample = 5414,      // HostLightSample
  kLTQCommandBEVALSSample = 5415,       // LightSample
  kLTQCommandSetAutoBrightness = 5513,  // u8; 0: light samples and transitions have no effect
  kLTQCommandXTalkResult = 5514,        // CrosstalkRecord; only sent to the always-on processor
};
constexpr u32 kFirstCommand = kLTQCommandDump, kLastCommand = kLTQCommandSetAutoBrightness;

constexpr float fixed_to_float(s32 value) { return static_cast<float>(value) / 65536; }

struct CurveRecord {
  s32 lux[6], nits[6];  // the points of the curve, with 16 fractional bits
  u64 count;
};
static_assert(sizeof(CurveRecord) == 56);

struct [[gnu::packed]] HostLightSample {
  s32 lux;  // ambient light in lux, with 16 fractional bits; at most 32767 lux, also in sunlight
  u8 is_forced;
};

struct LightSample {
  u16 channels[2], lux;
};

struct Rectangle {
  u32 x, y, width, height;
};
constexpr u32 kMaxContentRectangles = 16;

struct LightStatisticsRecord {
  u32 rectangles_used;
  u32 calibration_dbv;                 // brightness value of the panel when the weights were measured
  s32 weights[kMaxContentRectangles];  // weight of each rectangle, with 16 fractional bits
  u32 colours[3];
  Rectangle rectangles[kMaxContentRectangles];
};
static_assert(sizeof(LightStatisticsRecord) == 340);

// The part of the sensor's measurement that is caused by the display itself
struct [[gnu::packed]] CrosstalkRecord {
  s32 estimate;  // with 16 fractional bits
  u64 time;
};

}  // namespace LTQ
