#include "sense/variants/first_generation/skin_contact/light_check.h"

#include <utility>

#include "common/numeric.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/variants/first_generation/skin_contact/light_calibration.h"

namespace {
constexpr u16 kFirstSampleCode = 96, kSlowFrameRate = 4;
constexpr float kFrameSeconds = 0.125f;

#pragma pack(push, 1)
struct LightReport {
  u8 id = 0x91, four = 4;
  u16 sequence, length = 114;
  u64 time;
  u8 zero = 0;
  u8 state, kind, flags, clipped_seconds;
  struct Set {
    u8 mark = 0xFD, flags[2];
    s32 ratios[2];  // in 1/65536; in the reverse order of ReflectedLightComparison's `ratios`
    u8 seconds_outside[4], gains[4], currents[4];
    s32 models[4], coefficients[4];
  } sets[ReflectedLightComparison::kLightSetCount];
  u8 padding[70] = {};
};
static_assert(sizeof(LightReport) == 199);
#pragma pack(pop)

LightReport::Set make_report_of_light_set(const ReflectedLightComparison::Set& set) {
  const u8 first = set.lights[0].gain, second = set.lights[1].gain;
  LightReport::Set result{.flags = {set.flags[0], set.flags[1]},
                          .ratios = {float_to_q_sat(16, set.ratios[1]), float_to_q_sat(16, set.ratios[0])},
                          .gains = {second, first, second, first}};
  for (u32 i = 0; i < ReflectedLightComparison::kReflectedLightCount; ++i) {
    result.models[i] = float_to_q_sat(16, set.lights[i].model);
    result.coefficients[i] = float_to_q_sat(16, set.lights[i].coefficient);
    result.seconds_outside[i] = static_cast<u8>(set.seconds_outside[i] + 0.5f);
    result.currents[i] =
        static_cast<u8>(set.lights[ReflectedLightComparison::kReflectedLightCount - 1 - i].current);
  }
  return result;
}
}  // namespace

void fr_druv_light_agc(u32 on) { agc_client_enable(kAgcLightCheckClient, on); }

void ReflectedLightCheck::retune_gain() {
  constexpr float kSeconds = 5;
  fr_druv_light_agc(1);
  is_tuning_requested = false;
  tuning_seconds_ = kSeconds;
  clipped_seconds_ = 0;
  must_restart_ = true;
}

void ReflectedLightCheck::discard_light_samples() {
  comparison_.fr_druv_light_clear();
  has_collected_ = 0;
  must_restart_ = false;
}

void ReflectedLightCheck::ferrane_agc_reset() {
  retune_gain();
  discard_light_samples();
}

// Collects the samples of the two sets of lights that ReflectedLightComparison needs. Both sets arrive in the same
// frame, or each in a frame of its own. Returns whether both are complete.
bool ReflectedLightCheck::collect_light_samples(const AlgorithmInput& input) {
  constexpr u8 kAll = 0xFF;
  bool has_any = false;
  for (u32 i = 0; i < kLightSetCount * kReflectedLightCount; ++i) {
    const u16 code = static_cast<u16>(kFirstSampleCode + i);
    const OpticalSample* const sample = optical_slot_find(input, code);
    if (!sample) continue;
    if (!std::exchange(has_any, true)) flags_ = 0;
    flags_ |= static_cast<u8>(sample->flags);
    if (flags_ & ~kSampleClipped) return false;
    rate_ = sample->rate;
    const u32 measurement = code / 4u, photodiode = code % 4u;
    comparison_.store_reflected_light(
        i, {.lit = sample->second_value,
            .dark = sample->value,
            .current = sample->current,
            .photodiodes = sample->pair,
            .gain = sample->gain,
            .model = led_brightness(measurement, sample->gain),
            .coefficient = quolla_get_kDCE_hw_cal_led_idx(measurement, photodiode)});
    has_collected_ |= static_cast<u8>(1 << i);
  }
  if (has_collected_ != kAll) return false;
  has_collected_ = 0;
  return true;
}

// Returns whether the comparison must wait because lights are clipped, which makes their colours meaningless. After
// three seconds of clipping, gain control tunes their gains.
bool ReflectedLightCheck::must_wait_for_unclipped_lights(float seconds) {
  constexpr float kTimeout = 3;
  if (!(flags_ & kSampleClipped)) clipped_seconds_ = 0;
  if (tunes_on_request_only || !(flags_ & kSampleClipped)) return false;
  clipped_seconds_ += seconds;
  if (clipped_seconds_ > kTimeout) retune_gain();
  must_restart_ = true;
  return true;
}

u8 ReflectedLightCheck::evaluate(const AlgorithmInput& input, float seconds) {
  if (is_tuning_requested) {
    retune_gain();
    return ReflectedLightComparison::kNoResult;
  }
  is_busy_ = (input.context.gain_flags & kLightCheckBusy) != 0;
  if (is_busy_) {
    tuning_seconds_ = 0;
    must_restart_ = true;
    return ReflectedLightComparison::kNoResult;
  }
  const bool is_complete = collect_light_samples(input);
  if (tuning_seconds_ > 0) {
    tuning_seconds_ -= seconds;
    must_restart_ = tuning_seconds_ <= 0;
    return ReflectedLightComparison::kNoResult;
  }
  if (must_wait_for_unclipped_lights(seconds) || !is_complete) return ReflectedLightComparison::kNoResult;
  const float seconds_between = rate_ == kSlowFrameRate ? 2 * kFrameSeconds : kFrameSeconds;
  if (comparison_.compare(seconds_between, light_limits, !tunes_on_request_only)) {
    retune_gain();
    return ReflectedLightComparison::kNoResult;
  }
  return comparison_.code();
}

u8 ReflectedLightCheck::step(const AlgorithmInput& input, bool is_remainder) {
  enum ReportMode : u8 { kEachFrame = 1, kFramesWithResult = 2 };
  const u8 code = evaluate(input, is_remainder ? 0 : kFrameSeconds),
           mode = ferrane_settings.contact.light_debug_mode;
  const bool is_still_tuning = tuning_seconds_ > 0 && !must_restart_;
  if (!is_still_tuning &&
      (mode == kEachFrame || (mode == kFramesWithResult && code != ReflectedLightComparison::kNoResult)))
    fr_druv_light_report(input.head.time, code);
  if (must_restart_) discard_light_samples();
  return code;
}

void ReflectedLightCheck::fr_druv_light_report(u64 time, u8 code) const {
  constexpr u8 kKinds[] = {3, 0, 1, 2};  // kind of result for each code, beginning with kInvalid
  static u16 sequence;
  const auto is_flagged = [&](u32 set) {
    return comparison_.set(set).flags[0] || comparison_.set(set).flags[1];
  };
  const auto bit = [](u32 number, bool on) { return static_cast<u8>(on << number); };
  const u32 kind = code - u32{ReflectedLightComparison::kInvalid};
  LightReport report{.sequence = sequence++,
                     .time = time,
                     .state = static_cast<u8>(
                         1 | bit(1, flags_) | bit(2, is_busy_) | bit(3, tuning_seconds_ > 0) |
                         bit(4, is_flagged(0) && is_flagged(1)) |
                         bit(6, !comparison_.set(kLightSetCount - 1).is_calibrated) | bit(7, rate_ == 8)),
                     .kind = kind < std::size(kKinds) ? kKinds[kind] : u8{0},
                     .flags = flags_,
                     .clipped_seconds = static_cast<u8>(clipped_seconds_)};
  for (u32 i = 0; i < kLightSetCount; ++i) report.sets[i] = make_report_of_light_set(comparison_.set(i));
  comm_iface_send(kFerrane, &report, sizeof report, kSendAndWakeHost);
}
