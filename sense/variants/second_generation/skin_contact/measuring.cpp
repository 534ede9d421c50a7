// The second generation measures the skin with and without its LED, or with modulated light, which needs no
// measurement without the LED. A sample has two values, and a type for each that shows how it was measured.
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"
#include "sense/variants/second_generation/bexite/registers.h"
#include "sense/variants/second_generation/heart_rate/faults.h"
#include "sense/variants/second_generation/skin_contact/quick_check.h"
#include "sense/variants/second_generation/skin_contact/ratio.h"

u8 contact_ratio = 85;

namespace {
// The samples that find() accepts, by the halves of the photodiodes that they were taken with.
// `kFirstPhotodiodeHalfFilter`: only the first half; `kSecondPhotodiodeHalfFilter`: the second half, with or without
// the first one.
constexpr u16 kFirstPhotodiodeHalfFilter = 1, kSecondPhotodiodeHalfFilter = 2 | 3;
constexpr u16 kQuickCheckSampleCodes[] = {22, 23};

enum SampleType : u8 { kMinSampleType = 9, kLit = 10, kDark = 11, kModulated = 12, kMaxSampleType = 14 };

const OpticalSample* find(const AlgorithmInput& input, u16 halves, bool is_quick) {
  for (std::size_t i = 0; i < input.samples.size(); ++i) {
    const OpticalSample& sample = input.samples[i];
    const bool is_ours = sample.type >= kMinSampleType && sample.type <= kMaxSampleType && !sample.mark;
    const u16 half = photodiode_mask(sample);
    const bool is_wanted =
        halves == kFirstPhotodiodeHalfFilter ? half == kFirstPhotodiodeHalfFilter : half & 2;
    if (is_ours && is_wanted &&
        (!is_quick ||
         std::ranges::find(kQuickCheckSampleCodes, input.codes[i]) != std::end(kQuickCheckSampleCodes)))
      return &sample;
  }
  return nullptr;
}

bool is_modulated(const OpticalSample& sample) { return sample.type != kLit && sample.type != kDark; }

// Adds up the sample's values with the LED (lit) and without it (dark). Either of its two values can be lit or dark.
ContactLightLevels light_of(const OpticalSample& sample) {
  ContactLightLevels light;
  if (sample.type == kModulated) light.lit = sample.value * 4;
  if (is_modulated(sample)) return light;
  const auto add = [&](u8 type, s32 value) {
    if (type == kLit) light.lit += value;
    if (type == kDark) light.dark += value;
  };
  add(sample.type, sample.value);
  add(sample.second_type, sample.second_value);
  return light;
}

ContactFrame::Content content_of(const OpticalSample* sample) {
  if (!sample) return ContactFrame::kNothing;
  const u16 flags = sample->flags;
  if (sample->status & kFrameRestarted) return ContactFrame::kSettingsChanged;
  if (!flags || flags & (kSampleClipped | kSampleSaturated)) return ContactFrame::kMeasured;
  return flags & kSampleUnreliable ? ContactFrame::kSettingsChanged : ContactFrame::kNothing;
}

ContactChecks::LightSettings light_settings_of(const OpticalSample& sample) {
  return {static_cast<u8>(sample.current), sample.gain};
}
bool is_clipped(const OpticalSample& sample) { return is_modulated(sample) && sample.flags & kSampleClipped; }

constinit QuickContactCheck quick_check([] { agc_client_enable(kAgcQuickContactCheckClient, 1); });
QuickContactCheckLight last_light;

QuickContactCheckLight read_quick_contact_check_light(const AlgorithmInput& input) {
  const OpticalSample* const sample = find(input, kFirstPhotodiodeHalfFilter, true);
  if (!sample) return {};
  const ContactLightLevels light = light_of(*sample);
  const bool is_usable = content_of(sample) == ContactFrame::kMeasured;
  return {.state = is_usable ? QuickContactCheckLight::kUsable : QuickContactCheckLight::kUnusable,
          .is_flagged = sample->flags != 0,
          .lit = light.lit,
          .dark = light.dark,
          .drive = light_settings_of(*sample)};
}

void report_quick_check(u64 time, bool is_moving) {
  struct [[gnu::packed]] {
    u8 id = 0x91, five = 5;
    u16 sequence, length = 184;
    u64 time;
    u8 tag;
    QuickContactCheck::Record record;
    u8 zeros[86] = {};
  } report;
  static_assert(sizeof report == 199);
  static u16 sequence;
  report.sequence = sequence++;
  report.time = time;
  report.tag = ferrane_settings.report_tag;
  report.record = quick_check.record(time, last_light, is_moving, contact_ratio);
  comm_iface_send(kFerrane, &report, sizeof report, kSendAndWakeHost);
}
}  // namespace

constinit const ContactHardwareTraits kContactHardwareTraits{
    .requests = 0x4000'0000'0010,
    .snapshot = 0x90,
    .snapshot_size = 681,
    .has_flicker_measurement = false,
    .summary_interval = 37'500'000,
    .no_motion = {0x7FFF'0000, {0x7FFF'0000, 0x7FFF'0000, 0x7FFF'0000}},
    .settings = {
        .cycle_frames = 1, .first_photodiode = 1, .checks_modulated = 1, .uses_second_photodiode = 1}};

ContactFrame contact_extract_frame(const AlgorithmInput& input, bool uses_second_photodiode) {
  const OpticalSample* const first = find(input, kFirstPhotodiodeHalfFilter, false);
  const OpticalSample* const second =
      uses_second_photodiode ? find(input, kSecondPhotodiodeHalfFilter, false) : nullptr;
  ContactFrame frame{.content = content_of(first),
                     .gain_settles = !optical_mode_fault_free(input.context.gain_flags, kAgcContactClient),
                     .second_content = content_of(second)};
  if (input.status() & kFrameRestarted) frame.content = ContactFrame::kSettingsChanged;
  if (first) {
    frame.light = light_of(*first);
    frame.drive = light_settings_of(*first);
    frame.is_modulated = is_modulated(*first);
    frame.is_clipped = is_clipped(*first);
    frame.origin = {led_mask(*first), photodiode_mask(*first)};
  }
  if (second) {
    frame.second = light_of(*second);
    frame.second_drive = light_settings_of(*second);
    frame.is_second_clipped = is_clipped(*second);
  }
  return frame;
}

void contact_enable_gain_control(bool on) {
  agc_client_enable(kAgcQuickContactCheckClient, on);
  if (on) quick_check.begin();
}

void contact_enable_modulation(bool on) { ignore(bexite_pri_set_mode_preset(kSkinResource, on)); }

u8 contact_run_additional_check(const AlgorithmInput& input) {
  enum ReportMode : u8 { kAlways = 1, kWithReasons = 2 };
  // No algorithm has this number, so movements never shorten the time until the first check.
  constexpr u32 kMoves = 1 << 11;
  const bool is_moving = input.context.running & kMoves;
  last_light = read_quick_contact_check_light(input);
  const u8 reason = quick_check.step(last_light, is_moving, contact_ratio);
  const u8 mode = ferrane_settings.contact.light_debug_mode;
  const bool is_wanted = mode == kAlways || (mode == kWithReasons && reason != QuickContactCheck::kNoReason);
  if (quick_check.has_reportable_record() && is_wanted) report_quick_check(input.head.time, is_moving);
  return reason;
}

void contact_request_light_check_tuning() { quick_check.is_tuning_requested = true; }
void contact_set_tuning_only_on_request(bool on) { quick_check.tunes_on_request_only = on; }

void contact_fill_summary(ContactSummary& summary) {
  constexpr float kNone = 1e8f;
  summary.quick = {last_light.lit - last_light.dark, last_light.dark, last_light.drive.gain,
                   last_light.drive.current};
  for (ContactSummary::LightComparison& lights : summary.lights)
    lights = {.ratios = {kNone, kNone},
              .differences = {-1, -1, -1, -1},
              .dark = {~0u, ~0u, ~0u, ~0u},
              .gains = {0xFF, 0xFF, 0xFF, 0xFF},
              .current = 0xFFFF,
              .extremes = {{kNone, kNone}, {kNone, kNone}}};
}
