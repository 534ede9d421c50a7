// Requests to the ferrane device that only the first generation answers: they belong to a check that compares the
// reflected light of several colours.
#include "common/numeric.h"
#include "sense/skin_contact/contact/generation.h"
#include "sense/variants/first_generation/skin_contact/light_check.h"

namespace {
#pragma pack(push, 1)
struct LightLimitsMessage {  // in units of 1/256
  s32 ratio, calibrated_ratio;
  s8 levels[4];
  struct {
    s32 highest, lowest;
  } windows[2];
};
static_assert(sizeof(LightLimitsMessage) == 28);
#pragma pack(pop)

LightLimitsMessage make_light_limits_message() {
  const LightLimits& from = light_limits;
  const auto fixed = [](float value) { return float_to_q_sat(8, value); };
  LightLimitsMessage limits{.ratio = fixed(from.ratio), .calibrated_ratio = fixed(from.calibrated_ratio)};
  for (u32 i = 0; i < 4; ++i) limits.levels[i] = static_cast<s8>(from.levels[i]);
  for (u32 i = 0; i < 2; ++i)
    limits.windows[i] = {fixed(from.windows[2 * i]), fixed(from.windows[2 * i + 1])};
  return limits;
}
IoStatus set_light_limits(const LightLimitsMessage& request) {
  constexpr s32 kMaxRatio = 2 << 8, kMaxWindowSize = 1000 << 8;
  const auto is_between = [](s32 value, s32 largest) { return value >= 0 && value <= largest; };
  if (!is_between(request.ratio, kMaxRatio) || !is_between(request.calibrated_ratio, kMaxRatio))
    return IoStatus::error;
  for (const auto& [highest, lowest] : request.windows)
    if (!is_between(highest, kMaxWindowSize) || !is_between(lowest, kMaxWindowSize) || lowest >= highest)
      return IoStatus::error;
  LightLimits& limits = light_limits;
  const auto real = [](s32 value) { return static_cast<float>(value) / 256; };
  limits.ratio = real(request.ratio);
  limits.calibrated_ratio = real(request.calibrated_ratio);
  for (u32 i = 0; i < 4; ++i) limits.levels[i] = request.levels[i];
  for (u32 i = 0; i < 2; ++i) {
    limits.windows[2 * i] = real(request.windows[i].highest);
    limits.windows[2 * i + 1] = real(request.windows[i].lowest);
  }
  return IoStatus::ok;
}

constexpr HidRequest kRequestTable[] = {
    {0xE0, reads<make_light_limits_message>(), writes<set_light_limits>()}};
}  // namespace

constinit const HidRequests kFerraneRequests{kRequestTable, &kSharedFerraneRequests};
constinit const std::array<u8, kFerraneReportDescriptorSize> kFerraneReportDescriptor =
    ferrane_report_descriptor({0x92, 1305});
