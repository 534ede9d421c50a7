// Detection of skin contact in the first generation: two photodiodes measure the light that the skin reflects, with the
// LED on and off. In addition, ReflectedLightCheck compares the reflected light of different colours.
#include <cmath>

#include "kernel/crash.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"
#include "sense/variants/first_generation/optical/frame_builder.h"
#include "sense/variants/first_generation/skin_contact/light_check.h"

u32 hw_arbiter_slot_bit(u32 measurement, u32 on);

LightLimits light_limits;
ReflectedLightCheck light_check;

namespace {
constexpr u32 kFlickerMeasurementIndex = 0, kSignalMeasurementIndex = 22;

// The host's choice of photodiodes applies from the next detection on: during a detection, a change would look as if
// the watch had been taken off.
struct Photodiodes {
  u32 first, second;
} photodiodes{1, 3};
void choose_photodiodes() {
  const ContactSettings& settings = ferrane_settings.contact;
  photodiodes =
      settings.first_photodiode == settings.second_photodiode ? Photodiodes{1, 3} : Photodiodes{3, 1};
}

bool is_modulated(const OpticalSample& sample) { return sample.type == kModulatedSample; }

// Returns the amplitude of modulated light, which is measured as two components of a wave.
s32 fr_druv_amplitude(s32 first, s32 second) {
  const double square = static_cast<double>(s64{first} * first + s64{second} * second);
  return static_cast<s32>(std::sqrt(square));
}

struct LightMeasurement {
  s32 lit, dark;
};

// Returns the values with and without the LED. Stops the image with the message `failure` if the sample has a type
// that the chip never sends.
LightMeasurement measure_light(const OpticalSample& sample, u32 photodiode, const char* failure) {
  const u8 code = sample.second_type;
  const bool is_valid = is_modulated(sample) ? code >= kFirstModulation && code <= kLastModulation
                                             : sample.type != kUnmodulatedSample || code == kNoModulation;
  if (!is_valid) KSQ_abort("%s", failure);
  if (!is_modulated(sample)) return {sample.second_value, sample.value};
  const s32 height = fr_druv_amplitude(sample.second_value, sample.value);
  return {hw_arbiter_led_angle(photodiode, sample.gain, height), 0};
}

struct FailureMessages {
  const char *blank, *signal;
};
constexpr FailureMessages kFirstPhotodiodeFailureMessages{"[FR_DRUV_PARSE_BLANK]: invalid modtype",
                                                          "[FR_DRUV_PARSE]: invalid modtype"},
    kSecondPhotodiodeFailureMessages{"[FR_DRUV_PARSE_BLANK_2]: invalid modtype",
                                     "[FR_DRUV_PARSE_2]: invalid modtype"};

struct PhotodiodeMeasurement {
  ContactFrame::Content content = ContactFrame::kNothing;
  ContactFrame::MeasurementSource origin{};
  ContactLightLevels light;
  ContactChecks::LightSettings drive{};
  bool is_modulated = false, is_clipped = false;
};

// Saturated samples are marked as doubtful, but they are evaluated nevertheless: the detector tolerates them for two
// seconds, and gain control may adapt to the light.
PhotodiodeMeasurement measure_photodiode(const AlgorithmInput& input, u32 photodiode,
                                         const FailureMessages& failures) {
  PhotodiodeMeasurement result;
  if (const OpticalSample* const blank =
          optical_slot_find(input, sample_code(kFlickerMeasurementIndex, photodiode))) {
    const auto [lit, dark] = measure_light(*blank, photodiode, failures.blank);
    result.light.flicker_lit = lit;
    result.light.flicker_dark = dark;
  }
  const OpticalSample* const sample =
      optical_slot_find(input, sample_code(kSignalMeasurementIndex, photodiode));
  if (!sample) return result;
  result.content = ContactFrame::kMeasured;
  result.origin = {led_mask(*sample), photodiode_mask(*sample)};
  result.is_modulated = is_modulated(*sample);
  result.is_clipped = result.is_modulated && sample->flags & kSampleClipped;
  result.drive = {static_cast<u8>(sample->current), sample->gain};
  const auto [lit, dark] = measure_light(*sample, photodiode, failures.signal);
  result.light.lit = lit;
  result.light.dark = dark;
  return result;
}

ContactSummary::LightComparison make_summary(const ReflectedLightComparison::Set& set) {
  ContactSummary::LightComparison result{.current = set.lights[0].current};
  for (u32 i = 0; i < 2; ++i) {
    result.ratios[i] = set.ratios[i];
    result.extremes[i] = {set.max_ratios[i], set.min_ratios[i]};
  }
  for (u32 i = 0; i < ReflectedLightComparison::kReflectedLightCount; ++i) {
    result.differences[i] = set.lights[i].lit - set.lights[i].dark;
    result.dark[i] = static_cast<u32>(set.lights[i].dark);
    result.gains[i] = set.lights[i].gain;
  }
  return result;
}
}  // namespace

constinit const ContactHardwareTraits kContactHardwareTraits{
    .requests = 0x20'0000'4001,
    .snapshot = 0x92,
    .snapshot_size = 1291,
    .has_flicker_measurement = true,
    .summary_interval = 900'000'000,
    .no_motion = {0x7FFF'0000, {0x7FFF, 0x7FFF'0000, 0x7FFF}}};

ContactFrame contact_extract_frame(const AlgorithmInput& input, bool uses_second_photodiode) {
  if (input.status() & kFrameStartsFerraneMode) {
    choose_photodiodes();
    light_check.fr_druv_light_minmax_reset();
  }
  const auto [first, second] = photodiodes;
  PhotodiodeMeasurement a = measure_photodiode(input, first, kFirstPhotodiodeFailureMessages);
  if (input.status() & kFrameRestarted) a.content = ContactFrame::kSettingsChanged;
  const PhotodiodeMeasurement b = uses_second_photodiode
                                      ? measure_photodiode(input, second, kSecondPhotodiodeFailureMessages)
                                      : PhotodiodeMeasurement();
  return {.content = a.content,
          .light = a.light,
          .drive = a.drive,
          .is_modulated = a.is_modulated,
          .is_clipped = a.is_clipped,
          .gain_settles = (input.context.gain_flags & kGainSettling) != 0,
          .second_content = b.content,
          .second = b.light,
          .second_drive = b.drive,
          .is_second_clipped = b.is_clipped,
          .origin = a.origin};
}

void contact_enable_modulation(bool on) { hw_arbiter_slot_bit(kSignalMeasurementIndex, on); }

void contact_enable_gain_control(bool on) {
  if (on)
    light_check.ferrane_agc_reset();
  else
    fr_druv_light_agc(0);
}

u8 contact_run_additional_check(const AlgorithmInput& input) {
  const bool has_signal = optical_slot_find(input, sample_code(kSignalMeasurementIndex, photodiodes.first));
  return light_check.step(input, !has_signal);
}

void contact_request_light_check_tuning() { light_check.is_tuning_requested = true; }
void contact_set_tuning_only_on_request(bool on) { light_check.tunes_on_request_only = on; }

void contact_fill_summary(ContactSummary& summary) {
  for (u32 i = 0; i < ReflectedLightComparison::kLightSetCount; ++i)
    summary.lights[i] = make_summary(light_check.comparison().set(i));
  light_check.fr_druv_light_minmax_reset();
}
