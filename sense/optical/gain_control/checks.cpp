#include "sense/optical/gain_control/checks.h"

#include <cmath>

#include "sense/optical/gain_control/model.h"

// Compares the light with the value that is expected from skin, which reflects most light near the LED.
u32 agc_pd_check(const AgcChannel& channel, u32 photodiode, float* ratio, float light) {
  const float limit = channel.settings[photodiode].photodiode_limit;
  *ratio = 1;
  if (limit > 0) {
    const bool is_near = te_quolla_pd_near_led(channel.measurement, photodiode);
    const float share = light * 0.001f;
    float expected = 0;
    const u32 sort = te_quolla_get_optical_led_wl(channel.measurement);
    if (sort == kInfraredLight)
      expected = (share / 90 * (is_near ? 0.75f : 0.2f) + 0.1f) * (is_near ? 76 : 3.3f);
    if (sort == kRedLight) expected = (share / 160 * (is_near ? 0.75f : 0.2f) + 0.1f) * (is_near ? 33 : 1.2f);
    *ratio = expected ? light / (expected * 0.001f) / limit : INFINITY;
  }
  return *ratio >= 1;
}

// Compares the light with its shot noise and the thermal noise of the amplifier's resistor. The noise is in amperes.
u32 te_quolla_get_pd_sum_bf(const AgcChannel& channel, u32 photodiode, u32 rate_class, u32 gain_code,
                            float* ratio, float light, float dark) {
  constexpr float kThermalEnergy = 1.66e-20f;    // 4 k T at 300 K
  constexpr float kResistance = 10'000 * 1.21f;  // for gain 1
  constexpr float kBandwidth = 13'620, kLitBandwidth = 9200;
  const float limit = noise_limit(channel.settings[photodiode], rate_class);
  *ratio = 1;
  if (!std::isinf(limit)) {
    const float resistance = kResistance * static_cast<float>(agc_gain_from_code(gain_code));
    const float thermal = resistance ? kThermalEnergy / resistance : 0;
    const float noise =
        std::sqrt((light * kLitBandwidth + dark * kBandwidth) * 3.204e-25f + thermal * kBandwidth);
    *ratio = light * 1e-6f / noise / limit;
  }
  return *ratio >= 1;
}

u32 agc_noise_test(const AgcChannel& channel, u32 photodiode, u32 rate_class, float* ratio, float light,
                   float dark) {
  const float limit = daylight_limit(channel.settings[photodiode], rate_class);
  *ratio = 1;
  if (!std::isinf(limit)) *ratio = dark ? light / (dark * 0.001f) / limit : INFINITY;
  return *ratio >= 1;
}
