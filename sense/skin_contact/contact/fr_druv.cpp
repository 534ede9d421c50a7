// The skin contact detector, registered in the table of optical algorithms.
#include <utility>

#include "common/writer.h"
#include "sense/optical/modes.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/service_device/device_operations.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"
#include "sense/skin_contact/protocol.h"

FerraneSettings ferrane_settings;

namespace {
ContactDetector detector(ferrane_settings.contact,
                         {.adjust_gain = [] { agc_client_enable(kAgcContactClient, 1); },
                          .modulate = contact_enable_modulation});

// Combines the detector's result with that of contact_run_additional_check(), an additional check that depends on the
// chip generation.
void apply_additional_contact_check(u8 additional_reason) {
  // After the end of the contact, frames still arrive until the mode has ended. They must not report the end again.
  if (detector.state() == ContactDetector::kIdle && detector.result() == ContactDetector::kUndecided) return;
  const u8 force = ferrane_settings.contact.force, reason = detector.reason();
  const bool other_ends_contact = additional_reason >= kFirstHardwareReason && additional_reason != kNoReason;
  if (!other_ends_contact && detector.result() != ContactDetector::kOffSkin) return;
  if (force == ContactSettings::kAlways || (force == ContactSettings::kOnce && reason == kNoReason) ||
      (force == ContactSettings::kUnlessLightCheckFails && additional_reason == kNoReason)) {
    detector.discard_result();
    return;
  }
  const bool other_counts =
      force == ContactSettings::kNotForced || force == ContactSettings::kUnlessLightCheckFails;
  detector.end(ContactDetector::kOffSkin, other_ends_contact && other_counts ? additional_reason : reason);
}

void apply_forced_result() {
  const u8 result =
      std::exchange(ferrane_settings.contact.forced_result, u8{ContactSettings::kNoForcedResult});
  if (result == ContactSettings::kForcedContact) detector.end(ContactDetector::kOnSkin, kNoReason);
  if (result == ContactSettings::kForcedNoContact) detector.end(ContactDetector::kOffSkin, kOverridden);
}

// Reports of the detector to the host

void report_result(u64 time) {
  static constinit StateReport reported(kFerrane);
  static u16 sequence;
  const SkinContactReport report{.sequence = sequence++,
                                 .tag = ferrane_settings.report_tag,
                                 .time = time,
                                 .result = detector.result(),
                                 .reason = detector.reason(),
                                 .final_state = detector.final_state()};
  // If there is no space for the report, an undecided result is dropped, since it contains nothing new. Other
  // results are sent later.
  if (detector.result() == ContactDetector::kUndecided)
    ferrane_iface_send(&report, sizeof report);
  else
    reported.send(&report, sizeof report, kSendImmediately);
}

WristMotionSummary motion_of(const AlgorithmInput& input) {
  WristMotionSummary result = kContactHardwareTraits.no_motion;
  if (input.motion.size() < 2) return result;
  if (input.status() & kFrameHasMotionVariance) result.activity = input.motion[0].x;
  if (!(input.status() & kFrameHasMotion)) return result;
  const MotionSample& motion = input.motion[1];
  return {result.activity, {motion.x, motion.y, motion.z}};
}

// Sends a regular summary, which contains the movement at the time of the previous one.
void report_summary(const AlgorithmInput& input, const ContactFrame& frame) {
  static u64 last;
  static u16 sequence;
  static WristMotionSummary motion;
  const u64 now = microseconds_now();
  if (now - last < kContactHardwareTraits.summary_interval) return;
  const bool is_first = std::exchange(last, now) == 0;
  if (is_first) motion = kContactHardwareTraits.no_motion;
  const auto narrow = [](s64 value) { return static_cast<s32>(std::min<s64>(value, 0x7FFF'FFFF)); };
  const ContactFilter& filter = detector.filter();
  ContactSummary report{.sequence = sequence++,
                        .tag = ferrane_settings.report_tag,
                        .time = input.head.time,
                        .signal = frame.light.lit - frame.light.dark,
                        .dark = frame.light.dark,
                        .gain = frame.drive.gain,
                        .current = frame.drive.current,
                        .lit_sample_variance = narrow(filter.lit_sample_variance()),
                        .dark_sample_variance = narrow(filter.dark_sample_variance()),
                        .variance = narrow(filter.variance()),
                        .motion = motion};
  contact_fill_summary(report);
  ferrane_iface_send_wake(&report, sizeof report);
  motion = motion_of(input);
}

// Reports the values of a frame and all data on which the detector's decision is based.
void report_snapshot(const AlgorithmInput& input, const ContactFrame& frame) {
  constexpr u32 kHead = 15, kMaxBodySize = 1291;
  static u8 report[kHead + kMaxBodySize];
  static u16 sequence;
  const u16 size = kContactHardwareTraits.snapshot_size;
  Writer writer(report);
  writer.write(kContactHardwareTraits.snapshot);
  writer.write(u8{0});
  writer.write(sequence++);
  writer.write(size);
  writer.write(input.head.time);
  writer.write(ferrane_settings.report_tag);

  const auto index_of = [](u16 bits) { return static_cast<u8>(bits ? __builtin_ctz(bits) : 0); };
  writer.write(index_of(frame.origin.light));
  writer.write(index_of(frame.origin.photodiode));
  writer.write(static_cast<u8>(frame.is_modulated));
  writer.write(static_cast<u8>(frame.is_clipped));
  writer.write(frame.light.lit);
  writer.write(frame.light.dark);
  writer.write(frame.drive.gain);
  writer.write(frame.drive.current);
  writer.write(u32{input.status()});
  writer.write(frame.content);
  writer.write(frame.second.lit);
  writer.write(frame.second.dark);
  writer.write(frame.second_drive.gain);
  writer.write(static_cast<u8>(frame.is_second_clipped));
  writer.write(frame.second_content);
  detector.write_snapshot(writer, kContactHardwareTraits.has_flicker_measurement);
  ferrane_iface_send_wake(report, kHead + size);
}

// Functions for the table of optical algorithms.

u32 fr_druv_configure(optical_alg_requirement* needs, u8) {
  *needs = {.requests = kContactHardwareTraits.requests};
  return 0;
}

u32 fr_druv_start() {
  detector.start();
  agc_client_enable(kAgcContactClient, 1);
  contact_enable_gain_control(true);
  return 0;
}

u32 fr_druv_stop() {
  agc_client_enable(kAgcContactClient, 0);
  contact_enable_gain_control(false);
  return 0;
}

void fr_druv_frame_flags(u16 status) {
  if (status & kFrameStartsFerraneMode) detector.arm();
  if (status & kFrameEndsFerraneMode) detector.disarm();
}

u32 fr_druv_process(const AlgorithmInput& input) {
  fr_druv_frame_flags(input.status());
  const ContactFrame frame = contact_extract_frame(input, detector.uses_second_photodiode());
  if (frame.content == ContactFrame::kNothing)
    detector.end(ContactDetector::kUndecided, kNoReason);
  else
    detector.step(frame);
  enum SnapshotMode : u8 { kEachFrame = 1, kWithResults = 2 };
  const u8 snapshots = ferrane_settings.contact.snapshot_mode;
  if (frame.content != ContactFrame::kNothing &&
      (snapshots == kEachFrame ||
       (snapshots == kWithResults && detector.result() != ContactDetector::kUndecided)))
    report_snapshot(input, frame);
  apply_additional_contact_check(contact_run_additional_check(input));
  apply_forced_result();
  const bool is_always_reported =
      ferrane_settings.contact.always_reports && frame.content != ContactFrame::kNothing;
  if (detector.result() != ContactDetector::kUndecided || is_always_reported) report_result(input.head.time);
  if (detector.result() == ContactDetector::kOffSkin) {
    // Another frame arrives before the mode ends. It must not report contact again.
    detector.abort();
    ignore(ferrane_mode_request(0));
  }
  report_summary(input, frame);
  return 0;
}
}  // namespace

constinit optical_alg_desc fr_druv{.alg_id = kFerraneDetector,
                                   .resource = 1,
                                   .process = fr_druv_process,
                                   .configure = fr_druv_configure,
                                   .start = fr_druv_start,
                                   .stop = fr_druv_stop};

void contact_request_gain_tuning() { detector.is_tuning_requested = true; }
void contact_keep_undecided_result(bool on) { detector.keeps_undecided_result = on; }
ContactCounters& contact_counters() { return detector.counters; }
