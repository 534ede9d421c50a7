// The detector of skin contact in the optical table.
#include <cmath>
#include <utility>

#include "common/writer.h"
#include "sense/optical/algorithm.h"
#include "sense/optical/modes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/light_check.h"

u32 hw_arbiter_slot_bit(u32 measurement, u32 on);  // of the front end's generation

FerraneSettings ferrane_settings;

namespace {
constexpr u32 kGainClient = 8, kLightGainClient = 6;
constexpr u32 kBlank = 0, kSignal = 22;

ContactDetector detector(ferrane_settings.contact,
                         {.tune = [] { agc_client_enable(kGainClient, 1); },
                          .modulate = [](bool on) { hw_arbiter_slot_bit(kSignal, on); }});
LightCheck light_check;

// Samples

struct Photodiodes {
  u32 first, second;
};
Photodiodes photodiodes() {
  const ContactSettings& settings = ferrane_settings.contact;
  return settings.first_photodiode == settings.second_photodiode ? Photodiodes{1, 3} : Photodiodes{3, 1};
}

bool is_modulated(const OpticalSample& sample) { return sample.type == 7; }

// Modulated light comes as two parts of a wave, whose height is that of the light.
s32 wave_height(s32 first, s32 second) {
  const double square = static_cast<double>(s64{first} * first + s64{second} * second);
  return static_cast<s32>(std::sqrt(square));
}

struct Measured {
  ContactFrame::Quality quality = ContactFrame::kNothing;
  ContactLight light;
  ContactChecks::Drive drive{};
  bool is_clipped = false;
};

Measured measure(const AlgorithmInput& input, u32 photodiode) {
  Measured result;
  if (const OpticalSample* const blank = optical_slot_find(input, sample_code(kBlank, photodiode))) {
    result.light.blank_lit = blank->second_value;
    result.light.blank_dark = blank->value;
  }
  const OpticalSample* const sample = optical_slot_find(input, sample_code(kSignal, photodiode));
  if (!sample) return result;
  const bool is_doubtful =
      sample->flags & kSampleDoubtful && !(sample->flags & (kSampleSaturated | kSampleClipped));
  result.quality = is_doubtful ? ContactFrame::kConfigured : ContactFrame::kMeasured;
  result.is_clipped = is_modulated(*sample) && sample->flags & kSampleClipped;
  result.drive = {static_cast<u8>(sample->current), sample->gain};
  if (is_modulated(*sample)) {
    result.light.lit = wave_height(sample->second_value, sample->value);
  } else {
    result.light.lit = sample->second_value;
    result.light.dark = sample->value;
  }
  return result;
}

ContactFrame frame_of(const AlgorithmInput& input) {
  const auto [first, second] = photodiodes();
  Measured a = measure(input, first);
  if (input.status() & kFrameRestarted) a.quality = ContactFrame::kConfigured;
  const Measured b = ferrane_settings.contact.uses_second ? measure(input, second) : Measured();
  return {a.quality, a.light, a.drive, a.is_clipped, (input.context.gain_state & kGainSettles) != 0,
          b.quality, b.light, b.drive, b.is_clipped};
}

// What both have found out together

void combine(u8 light_code) {
  const u8 force = ferrane_settings.contact.force, reason = detector.reason();
  const bool lights_end_it = light_code == LightComparison::kLightsDiffer;
  if (!lights_end_it && detector.result() != ContactDetector::kOff) return;
  if (force == ContactSettings::kAlways || (force == ContactSettings::kOnce && reason == kNoReason) ||
      (force == ContactSettings::kUnlessLightsDiffer && light_code == LightComparison::kNothing))
    return detector.go_on();
  const bool lights_count =
      force == ContactSettings::kNotForced || force == ContactSettings::kUnlessLightsDiffer;
  detector.end(ContactDetector::kOff, lights_end_it && lights_count ? light_code : reason);
}

void obey_host() {
  switch (std::exchange(ferrane_settings.contact.wanted_result, u8{0})) {
    case 1: return detector.end(ContactDetector::kOn, kNoReason);
    case 2: return detector.end(ContactDetector::kOff, kOverridden);
  }
}

// Reports

#pragma pack(push, 1)
struct ResultReport {
  u8 id = 0x80;
  u16 sequence;
  u8 tag;
  u64 time;
  u8 result, reason, last_state;
};
static_assert(sizeof(ResultReport) == 15);

struct SummaryReport {
  u8 id = 0x70;
  u16 sequence;
  u8 tag;
  u64 time;
  s32 signal, dark;
  u8 gain, current;
  s32 lit_variance, dark_variance, variance;
  u64 ones = ~u64{0};
  u8 more_ones = 0xFF;
  u16 last_ones = 0xFFFF;
  struct Lights {
    float ratios[2];
    s32 differences[4];
    u32 dark[4];
    u8 gains[4];
    u16 current;
    struct {
      float most, least;
    } extremes[2];
  } lights[LightComparison::kSets];
  s32 activity, motion[3];
};
static_assert(sizeof(SummaryReport) == 185);
#pragma pack(pop)

void report_result(u64 time) {
  static u16 sequence;
  const ResultReport report{.sequence = sequence++,
                            .tag = ferrane_settings.report_tag,
                            .time = time,
                            .result = detector.result(),
                            .reason = detector.reason(),
                            .last_state = detector.last_state()};
  comm_iface_send(kFerrane, &report, sizeof report, kSendPlain);
}

SummaryReport::Lights summary_of(const LightComparison::Set& set) {
  SummaryReport::Lights result{.current = set.lights[0].current};
  for (u32 i = 0; i < 2; ++i) {
    result.ratios[i] = set.ratios[i];
    result.extremes[i] = {set.most[i], set.least[i]};
  }
  for (u32 i = 0; i < LightComparison::kLights; ++i) {
    result.differences[i] = set.lights[i].lit - set.lights[i].dark;
    result.dark[i] = static_cast<u32>(set.lights[i].dark);
    result.gains[i] = set.lights[i].gain;
  }
  return result;
}

struct MotionSummary {
  s32 activity = 0x7FFF'0000, motion[3] = {0x7FFF, 0x7FFF'0000, 0x7FFF};
};
MotionSummary motion_of(const AlgorithmInput& input) {
  MotionSummary result;
  if (input.motion.size() < 2) return result;
  if (input.status() & (kFrameIsSampled | kFrameIsMotionSample)) result.activity = input.motion[0].x;
  if (!(input.status() & kFrameHasMotion)) return result;
  const MotionSample& motion = input.motion[1];
  result.motion[0] = motion.x;
  result.motion[1] = motion.y;
  result.motion[2] = motion.z;
  return result;
}

// Four times an hour. The motion in it is that of the time before.
void report_summary(const AlgorithmInput& input, const ContactFrame& frame) {
  constexpr u64 kInterval = 900'000'000;
  static u64 last;
  static u16 sequence;
  static MotionSummary motion;
  const u64 now = microseconds_now();
  if (now - last < kInterval) return;
  last = now;
  const auto narrow = [](s64 value) { return static_cast<s32>(std::min<s64>(value, 0x7FFF'FFFF)); };
  const ContactFilter& filter = detector.filter();
  SummaryReport report{.sequence = sequence++,
                       .tag = ferrane_settings.report_tag,
                       .time = input.head.time,
                       .signal = frame.light.lit - frame.light.dark,
                       .dark = frame.light.dark,
                       .gain = frame.drive.gain,
                       .current = frame.drive.current,
                       .lit_variance = narrow(filter.lit_variance()),
                       .dark_variance = narrow(filter.dark_variance()),
                       .variance = narrow(filter.variance()),
                       .activity = motion.activity};
  for (u32 i = 0; i < LightComparison::kSets; ++i) report.lights[i] = summary_of(light_check.lights().set(i));
  for (u32 i = 0; i < 3; ++i) report.motion[i] = motion.motion[i];
  comm_iface_send(kFerrane, &report, sizeof report, kSendWithWake);
  motion = motion_of(input);
  light_check.forget_extremes();
}

// The values of a frame and all that the detector has decided by
void report_snapshot(const AlgorithmInput& input, const ContactFrame& frame) {
  constexpr u32 kHead = 15, kBody = 1291;
  static u8 report[kHead + kBody];
  static u16 sequence;
  Writer writer(report);
  writer.write(u8{0x92});
  writer.write(u8{0});
  writer.write(sequence++);
  writer.write(static_cast<u16>(kBody));
  writer.write(input.head.time);
  writer.write(ferrane_settings.report_tag);

  const OpticalSample* const sample = optical_slot_find(input, sample_code(kSignal, photodiodes().first));
  const auto index_of = [](u16 bits) { return static_cast<u8>(bits ? __builtin_ctz(bits) : 0); };
  writer.write(index_of(sample ? sample->light : 0));
  writer.write(index_of(sample ? sample->photodiodes : 0));
  writer.write(static_cast<u8>(sample && is_modulated(*sample)));
  writer.write(static_cast<u8>(frame.is_clipped));
  writer.write(frame.light.lit);
  writer.write(frame.light.dark);
  writer.write(frame.drive.gain);
  writer.write(frame.drive.current);
  writer.write(u32{input.status()});
  writer.write(frame.quality);
  writer.write(frame.second.lit);
  writer.write(frame.second.dark);
  writer.write(frame.second_drive.gain);
  writer.write(static_cast<u8>(frame.is_second_clipped));
  writer.write(frame.second_quality);
  detector.write_snapshot(writer);
  comm_iface_send(kFerrane, report, static_cast<u32>(writer.used()), kSendWithWake);
}

// The table's entries

u32 fr_druv_configure(optical_alg_requirement* needs, u8) {
  *needs = {.requests = 0x20'0000'4001};
  return 0;
}

u32 fr_druv_start() {
  agc_client_enable(kGainClient, 1);
  light_check.tune();
  return 0;
}

u32 fr_druv_stop() {
  agc_client_enable(kGainClient, 0);
  agc_client_enable(kLightGainClient, 0);
  return 0;
}

u32 fr_druv_process(const AlgorithmInput& input) {
  if (input.status() & kFrameBeginsFerrane) detector.arm();
  if (input.status() & kFrameEndsFerrane) detector.disarm();
  const ContactFrame frame = frame_of(input);
  if (frame.quality == ContactFrame::kNothing)
    detector.end(ContactDetector::kUndecided, kNoReason);
  else
    detector.step(frame);
  enum SnapshotMode : u8 { kEachFrame = 1, kWithResults = 2 };
  const u8 snapshots = ferrane_settings.contact.snapshot_mode;
  if (snapshots == kEachFrame ||
      (snapshots == kWithResults && detector.result() != ContactDetector::kUndecided))
    report_snapshot(input, frame);
  combine(light_check.step(input));
  obey_host();
  if (detector.result() != ContactDetector::kUndecided || ferrane_settings.contact.always_reports)
    report_result(input.head.time);
  if (detector.result() == ContactDetector::kOff) optical_client_request(kFerraneClient, 0);
  report_summary(input, frame);
  return 0;
}
}  // namespace

constinit optical_alg_desc fr_druv{.alg_id = 10,
                                   .flags = 1,
                                   .process = fr_druv_process,
                                   .configure = fr_druv_configure,
                                   .start = fr_druv_start,
                                   .stop = fr_druv_stop};
