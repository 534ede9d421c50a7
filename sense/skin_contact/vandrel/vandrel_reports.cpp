#include "common/numeric.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/record_reports.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/skin_contact/vandrel/vandrel.h"

namespace {
#pragma pack(push, 1)
struct MotionReport {
  u8 id = 0x96;
  u16 sequence;
  u8 tag;
  u32 motion;
  s32 means[3];
};
static_assert(sizeof(MotionReport) == 20);
#pragma pack(pop)

// Reports wake the host, except for debugging records and during the continuous measurement.
u32 sending_flags_of(const void* report) {
  const u8 id = *static_cast<const u8*>(report);
  return vandrel_mode() == kVandrelMeasuringContinuously || id == 0x90 || id == 0x91 ? kSendImmediately
                                                                                     : kSendAndWakeHost;
}
}  // namespace

u32 vandrel_report_send(const void* report, u32 length) {
  return comm_iface_send(kVandrel, report, length, sending_flags_of(report));
}

bool vandrel_send_episode_report(const void* report, u32 length) {
  static constinit StateReport state_report(kVandrel);
  return state_report.send(report, length, sending_flags_of(report));
}

u32 vandrel_diag_send(u32 kind, u64 time, const void* data, u32 length) {
  static u16 short_sequence, piece_sequence;
  return send_record({kind, time, vandrel_settings.report_tag, {static_cast<const u8*>(data), length}},
                     short_sequence, piece_sequence, vandrel_report_send);
}

void vandrel_report_motion(const WristMotion& wrist_motion) {
  static u16 sequence;
  MotionReport report{.sequence = sequence++,
                      .tag = vandrel_settings.report_tag,
                      .motion = float_to_uq_sat(24, wrist_motion.motion())};
  for (u32 i = 0; i < 3; ++i) report.means[i] = float_to_q_sat(16, wrist_motion.mean(i));
  vandrel_report_send(&report, sizeof report);
}
