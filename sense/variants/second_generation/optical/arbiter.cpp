#include "sense/variants/second_generation/optical/arbiter.h"

#include <algorithm>
#include <iterator>

#include "kernel/crash.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/gain_control/model.h"
#include "sense/optical/gain_control/settings.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/optical/hal.h"
#include "sense/variants/second_generation/optical/measurements.h"

ResourceState hw_arbiter_in_force[kBexiteResourceCount];
bool hw_arbiter_is_suspended;

namespace {
constexpr u32 kSettingsAppliedStatus = 0, kFrontEndBusyStatus = 1;
constexpr u8 kMeasuringAlgorithmGroups[] = {kHeartRateGroup, kFerraneGroup};

struct ProgrammedResource {
  FrontEndResourceRequest request;
  u32 pattern;
} programmed[kBexiteResourceCount];

template <typename Function>
void for_each_algorithm(Function function) {
  for (const u8 group : kMeasuringAlgorithmGroups)
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      for (optical_alg_desc* algorithm : optical_algorithms(group, list)) function(*algorithm);
}

u32 pattern_for_key(u32 resource, u64 key) {
  const u32 pattern = resource ? skin_measurement_pattern_of(key) : hw_arbiter_pattern_of(key);
  if (pattern && hal_pattern_measurements(resource, pattern).empty())
    KSQ_abort("[Hw Arbiter] Telurix Pattern Request Failed");
  return pattern;
}

bool has_gain_control(u32 measurement) {
  for (u32 client = 0; client < kAgcClientCount; ++client)
    if (agc_client_uses_measurement(client, measurement)) return true;
  return false;
}

// Gain control sets the light of the measurements that its clients use. All other measurements are made without light.
// Their level must be set to 0, because the slot may still have the level of the measurement that used it before.
void select_leds(u32 resource, u32 pattern) {
  constexpr u32 kNoLight = 0, kGain = 3;
  const auto measurements = hal_pattern_measurements(resource, pattern);
  for (u32 slot = 0; slot < measurements.size(); ++slot) {
    const u32 measurement = measurements[slot];
    hal_set_led(resource, slot, hal_measurement_led(measurement));
    if (has_gain_control(measurement)) continue;
    hal_set_level(measurement, kNoLight);
    for (u32 half = 0; half < kBexitePhotodiodeHalvesCount; ++half) hal_set_gain(measurement, half, kGain);
  }
}

// Lights the skin with usual values until gain control has found its own.
void set_default_light_settings(u32 pattern) {
  constexpr u32 kLevel = 19, kGain = 3;
  for (const u8 measurement : hal_pattern_measurements(1, pattern)) {
    hal_set_level(measurement, kLevel);
    for (u32 half = 0; half < kBexitePhotodiodeHalvesCount; ++half) hal_set_gain(measurement, half, kGain);
  }
}
}  // namespace

u32 resource_of(const optical_alg_desc& algorithm) { return algorithm.resource; }

void hw_arbiter_collect_keys(FrontEndResourceRequest* request, u32 resource) {
  for_each_algorithm([&](const optical_alg_desc& each) {
    if (each.state != kAlgorithmIdle && resource_of(each) == resource) request->key |= each.requests;
  });
}

void hw_arbiter_collect_max(u8 group, FrontEndResourceRequest* request, u32 resource, u8 list) {
  for (const optical_alg_desc* each : optical_algorithms(group, list)) {
    if (each->state == kAlgorithmIdle || resource_of(*each) != resource) continue;
    FrontEndResourceRequest own;
    hw_arbiter_key_decode(&own, each->requests);
    request->frequency = std::max(request->frequency, own.frequency);
    request->slots = std::max(request->slots, own.slots);
  }
}

u32 hw_arbiter_apply(u32 resource) {
  constexpr u32 kUnitsPerSecond = 32768;
  if (hw_arbiter_is_suspended) return kSettingsAppliedStatus;
  FrontEndResourceRequest wanted;
  hw_arbiter_collect_keys(&wanted, resource);
  ProgrammedResource& now = programmed[resource];
  if (wanted.key == now.request.key) return kSettingsAppliedStatus;
  if (!front_end_may_be_programmed()) return kFrontEndBusyStatus;
  for (const u8 group : kMeasuringAlgorithmGroups)
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      hw_arbiter_collect_max(group, &wanted, resource, list);

  const u32 pattern = pattern_for_key(resource, wanted.key);
  ignore(bexite_pri_set_period(resource, wanted.frequency ? kUnitsPerSecond / wanted.frequency : 0));
  if (!bexite_pri_set_slot_count(resource, wanted.slots, !bexite_pri.is_direct)) return kFrontEndBusyStatus;
  select_leds(resource, pattern);
  if (resource && pattern != now.pattern) set_default_light_settings(pattern);
  now = {wanted, pattern};
  const bool is_idle = !wanted.frequency && bexite_pri.state() == BexiteFrontEnd::kIdle;
  // An idle chip sends no frame that would confirm these settings.
  if (is_idle) hw_arbiter_in_force[resource] = {wanted.key, pattern};
  return kSettingsAppliedStatus;
}

void hw_arbiter_apply_all() {
  u64 keys[kBexiteResourceCount] = {};
  for_each_algorithm([&](const optical_alg_desc& each) {
    if (each.state != kAlgorithmIdle) keys[resource_of(each)] |= each.requests;
  });
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource)
    if (keys[resource] != programmed[resource].request.key) hw_arbiter_apply(resource);
}

void hw_arbiter_confirm_configuration() {
  for (u32 i = 0; i < kBexiteResourceCount; ++i)
    hw_arbiter_in_force[i] = {programmed[i].request.key, programmed[i].pattern};
}

bool hw_arbiter_pattern_update(optical_alg_desc* algorithm, u8 mode_key) {
  return hw_arbiter_request_apply(algorithm, mode_key);
}

// Programs the front end for the algorithm's new requests. Returns true if the new settings are in force only after a
// frame has reported them. If the chip is idle and stays idle, they are in force immediately.
bool hw_arbiter_request_apply(optical_alg_desc* algorithm, u8 mode_key) {
  optical_alg_requirement needs;
  if (algorithm->configure) algorithm->configure(&needs, mode_key);
  accel_svc_request_start(algorithm->alg_id, needs.accelerometer_period, needs.accelerometer_option);
  algorithm->requests = needs.requests;
  const u32 resource = resource_of(*algorithm);
  hw_arbiter_apply(resource);
  const ProgrammedResource& now = programmed[resource];
  // The low half of a request contains the frequency; 0: nothing is measured.
  const bool needs_light = static_cast<u32>(needs.requests);
  if (needs_light) {
    // The detection of skin contact begins with steady light (0) and modulates it later. In the direct mode, the host
    // controls the light.
    if (resource && !bexite_pri.is_direct) hal_set_mode_preset(0);
    bexite_pri.request_start(resource);
  } else {
    bexite_pri.request_stop(resource);
    if (bexite_pri.state() == BexiteFrontEnd::kIdle) hw_arbiter_confirm_configuration();
  }
  return now.request.key != hw_arbiter_in_force[resource].key;
}

void hw_arbiter_release(optical_alg_desc* algorithm) {
  algorithm->requests = 0;
  hw_arbiter_apply(resource_of(*algorithm));
}

void hw_arbiter_discard_configuration() {
  std::ranges::fill(programmed, ProgrammedResource{});
  hw_arbiter_confirm_configuration();
}

void hw_arbiter_switch_failed() { KSQ_abort("[HW Arbiter] Invalid resolution"); }

void hw_arbiter_reset(u32 mode_key) {
  constexpr u32 kIdleModes[kBexiteResourceCount] = {kHeartRateIdleKey, kFerraneIdleKey};
  const auto found = std::ranges::find(kIdleModes, mode_key);
  if (found == std::end(kIdleModes)) return;
  const u32 resource = static_cast<u32>(found - kIdleModes);
  for_each_algorithm([resource](optical_alg_desc& each) {
    if (resource_of(each) == resource) each.requests = 0;
  });
}

// Functions with which gain control changes the chip's settings
u32 hw_arbiter_slot_flag(u32 measurement, u32 current) {
  hal_set_level(measurement, current);
  return kSettingsAppliedStatus;
}
u32 hw_arbiter_set_gain(u32 measurement, u32 sub, u32 code) {
  hal_set_gain(measurement, sub, agc_gain_from_code(code));
  return kSettingsAppliedStatus;
}
