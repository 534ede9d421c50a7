#include "sense/variants/second_generation/optical/hal.h"

#include <algorithm>
#include <iterator>

#include "sense/optical/arbiter.h"
#include "sense/optical/frame.h"
#include "sense/optical/front_end.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/optical/gain_control/model.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/optical/measurements.h"

bool hal_frame_is_stable;
constinit const float kLightPerAdcCount = 2.576e-5f;

bool front_end_may_be_programmed() {
  return bexite_pri.state() == BexiteFrontEnd::kIdle || hal_frame_is_stable ||
         front_end_state() == FrontEndState::unresponsive;
}

void hal_set_led(u32 resource, u32 slot, u32 led) {
  if (!front_end_may_be_programmed()) return;
  ignore(resource ? bexite_pri_set_gain_field(slot, led) : bexite_pri_set_selector_field(slot, led));
}

void hal_set_mode_preset(u32 mode) {
  if (front_end_may_be_programmed() && mode <= 1) ignore(bexite_pri_set_mode_preset(1, mode));
}

void hal_set_gain(u32 measurement, u32 half, u32 gain) {
  if (!front_end_may_be_programmed()) return;
  const u32 resource = hal_res(measurement), slot = hal_tslot(measurement);
  if (slot >= bexite_regs.get(kBexiteSlotCount[resource])) return;
  // The channel registers of the second resource, which measures the skin contact, directly follow those of the first
  // one.
  const u32 channel = resource ? bexite_regs.get(kBexiteSlotCount[0]) + slot : slot;
  if (bexite_pri_set_channel_field(channel, half, agc_gain_code(gain)) == CommStatus::ok)
    bexite_resource_changed[resource] = true;
}

void hal_set_level(u32 measurement, u32 level) {
  if (!front_end_may_be_programmed()) return;
  const u32 slot = hal_tslot(measurement);
  ignore(hal_res(measurement) ? bexite_pri_set_slot_level1(slot, level)
                              : bexite_pri_set_slot_level0(slot, level));
}

bool hal_gain_valid(u32 gain) { return hw_arbiter_freq_known(gain); }
u8 hal_gain_code(u32 gain) { return static_cast<u8>(hw_arbiter_freq_index(gain)); }

void hal_trims_load() { bexite_pri.trims = {}; }

float hal_counts_scale(s32 counts, u32 first_gain, u32 second_gain) {
  return hw_arbiter_scale_adc(counts, first_gain, second_gain);
}

// Returns a measure of the LED's light. For green LEDs, each further milliampere adds less light.
float hal_led_power(u32 level, u32 measurement) {
  constexpr u32 kGreen = 0x7'E0F0;
  constexpr float kMilliamperes = 0.7f, kScale = 19.656f / 0.702f;
  const float current = static_cast<float>(level) * kMilliamperes;
  if (measurement > 18 || !(kGreen >> measurement & 1)) return static_cast<float>(level);
  return std::max(0.0f, (-5.6763238e-5f * current + 0.039134506f) * current + 0.24001516f) * kScale;
}
