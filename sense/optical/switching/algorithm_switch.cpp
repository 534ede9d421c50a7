#include "sense/optical/switching/algorithm_switch.h"

#include "kernel/crash.h"
#include "sense/accelerometer/accelerometer.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/events.h"
#include "sense/optical/front_end.h"
#include "sense/optical/modes.h"
#include "sense/optical/switching/acquisition_mode.h"

OpticalAlgorithmSwitch optical_switch;
OpticalAlgorithmOverride optical_override;

namespace {
// For each group of algorithms, the one that runs while the group measures nothing.
constexpr u8 kIdleAlgorithms[] = {kHeartRateIdleAlgorithm, kFerraneIdleAlgorithm, kVandrelPauseAlgorithm};

u32 overridden;  // a bit for each algorithm that the host has started

optical_alg_desc* find(u8 group, u8 alg_id) {
  optical_alg_desc* algorithm = nullptr;
  if (alg_id != kNoAlgorithm) optical_alg_find_by_id(group, kPrimaryAlgorithmList, &algorithm, alg_id);
  return algorithm;
}

u8 enabled_mode_key(u8 group) {
  for (const optical_alg_mode& mode : optical_alg_modes(group))
    if (mode.enabled) return mode.key;
  return 0;
}
}  // namespace

void optical_alg_stop(optical_alg_desc* algorithm) {
  hw_arbiter_release(algorithm);
  if (algorithm->stop) algorithm->stop();
  optical_alg_set_state(*algorithm, kAlgorithmIdle);
  accel_svc_request_stop(algorithm->alg_id);
}

u32 optical_alg_switch_request(u8 group, u8 enable_id, u8 disable_id) {
  constexpr u32 kAccepted = 0, kDirect = 4, kBusy = 5;
  if (optical_override.is_active) return kAccepted;
  if (front_end_is_in_direct_mode()) return kDirect;
  if (optical_switch.is_requested || optical_switch.waits) return kBusy;
  optical_switch = {.enable_id = enable_id, .disable_id = disable_id, .group = group};
  optical_update_exclusive_led_use(enable_id, disable_id);
  optical_switch.is_requested = true;
  return kAccepted;
}

void optical_alg_switch_begin(u32* flags) {
  OpticalAlgorithmSwitch& wanted = optical_switch;
  if (!wanted.is_requested || !front_end_may_be_programmed()) return;
  if (wanted.enable_id == wanted.disable_id)
    KSQ_abort("[optical]: Alg switch enable alg ID = %d disable alg ID = %d", wanted.enable_id,
              wanted.disable_id);
  if (wanted.group >= kOpticalAlgorithmGroupCount) KSQ_abort("[optical mode switch] Invalid client");
  optical_alg_desc *const disabled = find(wanted.group, wanted.disable_id), *const enabled =
                                                                                find(wanted.group,
                                                                                     wanted.enable_id);
  if (!disabled && !enabled) hw_arbiter_switch_failed();
  if (disabled) optical_alg_stop(disabled);
  bool changes = false;
  if (enabled) {
    optical_alg_set_state(*enabled, kAlgorithmPending);
    changes = hw_arbiter_pattern_update(enabled, enabled_mode_key(wanted.group));
  }
  optical_vote_for_activity_level(wanted.group,
                                  wanted.group == kFerraneGroup ? ActivityLevel::low : ActivityLevel::high);
  wanted.is_requested = false;
  wanted.waits = changes;
  if (!changes) optical_alg_switch(flags);
}

void optical_alg_switch(u32* flags) {
  const auto [enable_id, disable_id, group, is_requested, waits] = optical_switch;
  optical_alg_start_pending(group, kPrimaryAlgorithmList);
  optical_mode_report();
  if (enable_id == kIdleAlgorithms[group]) optical_vote_for_activity_level(group, ActivityLevel::idle);
  if (!flags) KSQ_abort("[Optical] switch_flags NULL");
  if (group == kVandrelGroup) *flags |= kFrameStartsVandrelMode;
  if (group == kHeartRateGroup) *flags |= kFrameStartsHeartRateMode;
  if (enable_id != kNoAlgorithm) {
    if (group == kVandrelGroup)
      optical_alg_set_param(kVandrelGroup, kCompanionAlgorithmList, kVandrelScheduler, enable_id);
    if (group == kHeartRateGroup)
      optical_alg_set_param(kHeartRateGroup, kCompanionAlgorithmList, kHeartRateScheduler, enable_id);
    optical_alg_set_param(kHeartRateGroup, kAuxiliaryAlgorithmList, kPimbo, enable_id);
  }
  optical_alg_switch_finish(group);
}

void optical_alg_switch_finish(u8 group) {
  if (optical_switch.group == group) {
    optical_switch = {};
  } else if (optical_switch.group != kOpticalAlgorithmGroupCount) {
    optical_switch.is_requested = true;
    optical_switch.waits = false;
  }
}

u32 optical_alg_override_start(u8 group, u8 key, u8 alg_id, u8 value) {
  optical_alg_mode* mode;
  optical_alg_mode_find(group, &mode, key);
  const auto run = [](optical_alg_desc& algorithm) {
    if (algorithm.start) algorithm.start();
    optical_alg_set_state(algorithm, kAlgorithmRunning);
    overridden |= 1u << algorithm.alg_id;
  };
  for (optical_alg_desc* companion : optical_algorithms(group, kCompanionAlgorithmList)) {
    if (!mode || mode->companion_id != companion->alg_id) continue;
    run(*companion);
    companion->param = alg_id;
  }
  if (optical_override_hook) optical_override_hook(value);
  optical_alg_desc* const algorithm = find(group, alg_id);
  if (!algorithm) return 1;
  optical_alg_requirement unused;
  if (algorithm->configure) algorithm->configure(&unused, key);
  run(*algorithm);
  hw_arbiter_clear_all();
  return 0;
}

void optical_alg_override_stop() {
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      for (optical_alg_desc* algorithm : optical_algorithms(group, list))
        if (algorithm->state == kAlgorithmRunning && overridden & 1u << algorithm->alg_id)
          optical_alg_stop(algorithm);
  overridden = 0;
  // Auxiliary algorithms also process the frames of a test, and may have begun episodes. `stop` ends these episodes,
  // since no further frame may come that could end them. The algorithms themselves remain active.
  for_each_running_algorithm(kHeartRateGroup, kAuxiliaryAlgorithmList, [](const optical_alg_desc& algorithm) {
    if (algorithm.stop) algorithm.stop();
  });
}
