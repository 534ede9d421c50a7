#include <algorithm>

#include "sense/optical/algorithm.h"

OpticalAlgorithmList optical_lists[kOpticalAlgorithmGroupCount][kOpticalAlgorithmListCount];

namespace {
constinit optical_alg_mode heart_rate_modes[] = {{kContinuousKey, 0, kVarianceArbiter, kHeartRateScheduler},
                                                 {3, 0, 0},
                                                 {kFastGainControlKey, 0, kFastGainControl},
                                                 {kTachogramKey, 0, kTachogram},
                                                 {kBandPassKey, 0, kBandPass},
                                                 {kHeartRateIdleKey, 1, kHeartRateIdleAlgorithm},
                                                 {kSlowGainControlKey, 0, kSlowGainControl},
                                                 {kQuollaKey, 0, kQuollaMeasurement},
                                                 {kDrosselKey, 0, kDrossel}};
constinit optical_alg_mode ferrane_modes[] = {{kFerraneIdleKey, 1, kFerraneIdleAlgorithm},
                                              {kFerraneKey, 0, kFerraneDetector}};
constinit optical_alg_mode vandrel_modes[] = {
    {kVandrelIdleKey, 1, kVandrelIdleAlgorithm},
    {kVandrelKey, 0, kVandrelMeasurement},
    {kVandrelEpisodesKey, 0, kVandrelPauseAlgorithm, kVandrelScheduler}};

bool algorithm_list_exists(u8 group, u8 list) {
  return group < kOpticalAlgorithmGroupCount &&
         list < (group == kHeartRateGroup ? kOpticalAlgorithmListCount : kAuxiliaryAlgorithmList);
}
}  // namespace

u32 optical_alg_register(u8 group, u8 list, optical_alg_desc* algorithm) {
  if (!algorithm_list_exists(group, list)) return 0;
  algorithm->list = list;
  OpticalAlgorithmList& to = optical_lists[group][list];
  if (to.count < std::size(to.algorithms)) to.algorithms[to.count++] = algorithm;
  optical_alg_set_state(*algorithm, algorithm->state);
  return to.count;
}

void optical_alg_set_state(optical_alg_desc& algorithm, OpticalAlgorithmState state) {
  algorithm.state = state;
  for (auto& group : optical_lists)
    for (OpticalAlgorithmList& list : group)
      for (u32 position = 0; position < list.count; ++position) {
        if (list.algorithms[position] != &algorithm) continue;
        const u32 bit = 1u << position;
        list.running = state == kAlgorithmRunning ? list.running | bit : list.running & ~bit;
      }
}

u32 optical_alg_count(u8 group, u8 list) { return static_cast<u32>(optical_algorithms(group, list).size()); }

u32 optical_alg_get(u8 group, u8 list, optical_alg_desc** algorithm, u32 index) {
  const auto all = optical_algorithms(group, list);
  *algorithm = index < all.size() ? all[index] : nullptr;
  return !*algorithm;
}

u32 optical_alg_find_by_id(u8 group, u8 list, optical_alg_desc** algorithm, u8 alg_id) {
  const auto all = optical_algorithms(group, list);
  const auto found = std::ranges::find(all, alg_id, &optical_alg_desc::alg_id);
  *algorithm = found == all.end() ? nullptr : *found;
  return !*algorithm;
}

void optical_alg_set_param(u8 group, u8 list, u8 alg_id, u8 param) {
  optical_alg_desc* algorithm;
  if (optical_alg_find_by_id(group, list, &algorithm, alg_id) == 0) algorithm->param = param;
}

u32 optical_alg_running_mask(u8 group, u8 list) {
  u32 mask = 0;
  for_each_running_algorithm(group, list,
                             [&](const optical_alg_desc& algorithm) { mask |= 1u << algorithm.alg_id; });
  return mask;
}

u32 optical_alg_running_mask_all() {
  u32 mask = 0;
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group)
    for (u8 list = 0; list < kOpticalAlgorithmListCount; ++list)
      mask |= optical_alg_running_mask(group, list);
  return mask;
}

u32 optical_alg_enabled_mask_all() {
  u32 mask = 0;
  for (u8 group = 0; group < kOpticalAlgorithmGroupCount; ++group) {
    // Some generations do not have the group's device.
    if (!optical_alg_count(group, kPrimaryAlgorithmList)) continue;
    for (const optical_alg_mode& mode : optical_alg_modes(group))
      if (mode.enabled) mask |= 1u << mode.key;
  }
  return mask;
}

std::span<optical_alg_mode> optical_alg_modes(u8 group) {
  switch (group) {
    case kHeartRateGroup: return heart_rate_modes;
    case kFerraneGroup: return ferrane_modes;
    case kVandrelGroup: return vandrel_modes;
    default: return {};
  }
}

void optical_alg_mode_find(u8 group, optical_alg_mode** mode, u8 key) {
  *mode = nullptr;
  for (optical_alg_mode& each : optical_alg_modes(group))
    if (each.key == key) *mode = &each;
}

void optical_alg_start_pending(u8 group, u8 list) {
  for (optical_alg_desc* algorithm : optical_algorithms(group, list)) {
    if (algorithm->state != kAlgorithmPending) continue;
    if (algorithm->start) algorithm->start();
    optical_alg_set_state(*algorithm, kAlgorithmRunning);
  }
}
