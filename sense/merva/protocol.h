// Reports of the crown's device to the host and to the always-on processor.
//
// When the host starts the device, the requests 0x11, 0x12 and 0x40 to 0x47 get new default values. So the host has to
// send its own values after the start: earlier ones are accepted, but lost.
//
// While turns are reported (mode 1), the firmware's core wakes up more than 1000 times a second, even if the crown
// rests. To save energy, the host can select mode 0 or 2 while it needs no turns.
#pragma once
#include "sense/merva/frame.h"

enum MervaReport : u8 {
  kMervaTurn = 0x01,
  kMervaOrientation = 0x31,
  kMervaAngles = 0x41,
  kMervaDetent = 0x42,
  kMervaImages = 0x81
};

#pragma pack(push, 1)
struct merva_report_header {
  u8 report;
  u16 sequence;
  u16 length;  // length without the header
  u64 time;    // in 1/32768 s, like all times unless noted otherwise
  u8 is_held;
  u8 exposure_profile;
  u8 tag;
};
static_assert(sizeof(merva_report_header) == 16);

// Sent at most once for each frame of the display. While the display sends no frames, the steps add up until the next
// one, unless the host lets a timer pace these reports (0x03).
struct MervaTurnReport {
  merva_report_header header;
  // Steps since the previous report. After a rest, the first four steps are lost, and after a change of direction up to
  // nine, so that a trembling finger has no effect. The host can choose another number (0x41) or let all steps count
  // (0x40 {0}). Steps while the crown is pressed are not counted.
  //
  // The sensor's frame rate follows the crown's speed. If the host selects a fixed rate (0x02) that is too low for the
  // speed, steps are lost or even counted backwards: with the lowest rate, at more than 5 turns a second.
  s16 steps;
  u64 elapsed;  // time since the previous report, including any rest before the first step
  u8 zero;
  u16 steps_per_turn;
  u16 exposure;
};
static_assert(sizeof(MervaTurnReport) == 31);

struct MervaOrientationReport {
  u8 report = kMervaOrientation;
  u64 time;
  // The firmware detects from a turn of the crown how the watch is worn. It sends a report as soon as the crown has
  // turned by a minimum number of steps (0x45, 25 by default) within half a second. Then it counts from zero again, so
  // a long turn causes several reports. `steps` is the number of steps counted for this report; its sign is the
  // direction.
  //
  // Only turns in the positive direction are reported, or only those in the negative one if the host has inverted the
  // direction (0x46). If the host lets both directions count (0x48), turns in both are reported. That request also
  // resets the minimum number of steps. Then at most two steps count in 16 ms, so turns shorter than about 0.22 seconds
  // are not reported unless the host switches this filter off (0x47).
  s8 steps;
  u16 duration;  // in milliseconds
};
static_assert(sizeof(MervaOrientationReport) == 12);

struct MervaAngleReport {
  static constexpr u32 kRecordCount = 32;
  merva_report_header header;
  struct Record {
    u8 rate;
    u16 exposure, angle, frame;
  } records[kRecordCount];
};
static_assert(sizeof(MervaAngleReport) == 240);

struct MervaDetentReport {
  u8 report = kMervaDetent;
  u16 sequence;
  u64 time;  // in microseconds, like `duration`
  s16 steps;
  u32 duration;
};
static_assert(sizeof(MervaDetentReport) == 17);

struct MervaSensorImageReport {
  static constexpr u32 kRecordCount = 4;
  merva_report_header header;
  struct Record {
    u16 exposure, frame, rate;
    u16 reference[kMervaPixelCount], signal[kMervaPixelCount];
  } records[kRecordCount];
};
static_assert(sizeof(MervaSensorImageReport) == 168);

// Reports detents of the crown to the always-on processor.
constexpr u16 kMervaDetentCommand = 0xF6;
struct MervaDetentMessage {
  u32 zero = 0;
  u64 time;  // in microseconds, like `duration`
  u32 duration;
  s16 steps;
};
static_assert(sizeof(MervaDetentMessage) == 18);
#pragma pack(pop)

// In addition to these reports, the turns are reported as those of a dial, for hosts that do not know the device.
inline constexpr u8 kMervaReportDescriptor[] = {
    0x06, 0x0B, 0xFF, 0x09, 0x01, 0x15, 0x00, 0x26, 0xFF, 0x00, 0x75, 0x08, 0x95, 0x01, 0xA1,
    0x01, 0x85, 0x31, 0x09, 0x31, 0x76, 0x58, 0x00, 0x82, 0x22, 0x01, 0x85, 0x41, 0x09, 0x41,
    0x76, 0x78, 0x07, 0x82, 0x22, 0x01, 0x85, 0x42, 0x09, 0x42, 0x76, 0x80, 0x00, 0x82, 0x22,
    0x01, 0x85, 0x81, 0x09, 0x81, 0x76, 0x38, 0x05, 0x82, 0x22, 0x01, 0x85, 0x01, 0x09, 0x01,
    0x76, 0x78, 0x00, 0x82, 0x22, 0x01, 0x0B, 0x37, 0x00, 0x01, 0x00, 0x75, 0x10, 0x16, 0x01,
    0x80, 0x26, 0xFF, 0x7F, 0x37, 0x12, 0x00, 0xF7, 0xFF, 0x47, 0xEE, 0xFF, 0x08, 0x00, 0x55,
    0x0F, 0x65, 0x44, 0x81, 0x66, 0x09, 0x01, 0x76, 0x68, 0x00, 0x82, 0x22, 0x01, 0xC0};
static_assert(sizeof kMervaReportDescriptor == 104);
