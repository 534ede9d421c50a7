#include "sense/optical/modes.h"

#include <algorithm>
#include <iterator>

#include "kernel/crash.h"
#include "sense/optical/arbiter.h"
#include "sense/optical/events.h"
#include "sense/optical/front_end.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/optical/switching/algorithm_switch.h"

OpticalClientState optical_clients[kOpticalClientCount] = {{0, 14, 14}, {0, 2, 2}, {0, 3, 3}};

namespace {
struct ClientMode {
  u32 client, mode;
  bool operator==(const ClientMode&) const = default;
};
// The index of a mode in this array is the key that identifies the mode in the table of algorithms.
constexpr ClientMode kClientModes[] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {0, 4},  {0, 5}, {0, 6}, {0, 7},
                                       {0, 8}, {1, 0}, {1, 1}, {2, 0}, {0, 12}, {2, 1}, {2, 2}, {0, 13}};
constexpr u32 kNoMode = std::size(kClientModes);

struct {
  u32 index = kNoMode;
  u32 client = kOpticalClientCount;
  bool is_in_progress, waits;
} current;

OpticalModeHook hooks[4];
u32 hook_count;

u32 find(u32 client, u32 mode) {
  return static_cast<u32>(std::ranges::find(kClientModes, ClientMode{client, mode}) - kClientModes);
}

u8 algorithm_group(u32 client) { return static_cast<u8>(client); }

// Returns the client whose requested mode begins next. Skin contact has precedence.
u32 next_requesting_client() {
  for (const u32 client : {kFerraneClient, kHeartRateClient, kVandrelClient})
    if (optical_clients[client].requested != optical_clients[client].none) return client;
  return kOpticalClientCount;
}

bool start_algorithm(u8 group, u8 list, u8 alg_id, u8 key) {
  // If the host has controlled the chip directly, the list's previous algorithm may not have started yet. It is started
  // here, although it is stopped right afterwards, since only an algorithm that was started releases its configuration.
  optical_alg_start_pending(group, list);
  for (optical_alg_desc* algorithm : optical_algorithms(group, list))
    if (algorithm->state == kAlgorithmRunning) optical_alg_stop(algorithm);
  optical_alg_desc* algorithm;
  if (alg_id == kNoAlgorithm || optical_alg_find_by_id(group, list, &algorithm, alg_id)) return false;
  optical_alg_set_state(*algorithm, kAlgorithmPending);
  return list == kPrimaryAlgorithmList && hw_arbiter_pattern_update(algorithm, key);
}

void set_companion_algorithm_parameters(u32 client, u32 key) {
  if (key == kContinuousKey)
    optical_alg_set_param(kHeartRateGroup, kCompanionAlgorithmList, kHeartRateScheduler, kVarianceArbiter);
  if (key == kVandrelEpisodesKey)
    optical_alg_set_param(kVandrelGroup, kCompanionAlgorithmList, kVandrelScheduler, kVandrelPauseAlgorithm);
  optical_alg_mode* mode;
  optical_alg_mode_find(algorithm_group(client), &mode, static_cast<u8>(key));
  if (mode) optical_alg_set_param(kHeartRateGroup, kAuxiliaryAlgorithmList, kPimbo, mode->primary_id);
}
}  // namespace

u32 optical_mode_index(u32 client, u32 mode) {
  const u32 index = find(client, mode);
  if (index == kNoMode) KSQ_abort("[optical mode switch] Invalid client or client mode");
  return index;
}
bool optical_mode_valid(u32 client, u32 mode) { return find(client, mode) != kNoMode; }
u32 optical_mode_of(u32 client) {
  return current.client == client ? kClientModes[current.index].mode : optical_clients[client].none;
}

void optical_add_mode_hook(const OpticalModeHook& hook) {
  if (hook_count < std::size(hooks)) hooks[hook_count++] = hook;
}

bool optical_is_streaming() {
  return std::ranges::any_of(optical_clients, [](const auto& client) { return client.current != 0; });
}
bool optical_is_mode_change_pending() {
  return current.is_in_progress || std::ranges::any_of(optical_clients, [](const auto& client) {
           return client.requested != client.none;
         });
}

namespace {
// The measurement that the host defines cannot run together with other clients' measurements, since it needs a
// configuration of the front end that contains no others.
CommStatus check_host_measurement(u32 client) {
  const auto& [mode, requested, none] = optical_clients[kHeartRateClient];
  if (client == kHeartRateClient) return CommStatus::ok;
  u32 next = requested != none ? requested : mode;
  if (current.client == kHeartRateClient) next = kClientModes[current.index].mode;
  if (next == kQuollaKey) return CommStatus::wrong_state;
  return mode == kQuollaKey ? CommStatus::not_ready : CommStatus::ok;
}
}  // namespace

CommStatus optical_request_mode(u32 client, u32 mode) {
  if (optical_modes_are_suspended()) return CommStatus::wrong_state;
  if (!optical_mode_valid(client, mode)) return CommStatus::failed;
  if (const CommStatus result = check_host_measurement(client); !result) return result;
  OpticalClientState& state = optical_clients[client];
  // While a request is pending, even a request for the running mode is refused.
  if (state.requested != state.none) return CommStatus::not_ready;
  if (mode == (current.client == client ? optical_mode_of(client) : state.current)) return CommStatus::ok;
  if (!front_end_accepts_mode(mode)) return CommStatus::not_ready;
  state.requested = mode;
  // An idle or silent front end sends no frames, so its thread is woken to begin the mode.
  if (front_end_state() != FrontEndState::busy) front_end_wake();
  return CommStatus::ok;
}

void optical_vote_for_activity_level(u32 client, ActivityLevel level) {
  constexpr ActivityLevelClient kLevels[] = {kHeartRateActivityLevelClient, kFerraneActivityLevelClient,
                                             kVandrelActivityLevelClient};
  client_level_vote(kLevels[client], level);
}

namespace {
void start_next_mode(u32* flags) {
  const u32 client = next_requesting_client();
  if (client == kOpticalClientCount) return;
  const u32 mode = optical_clients[client].requested, key = optical_mode_index(client, mode);
  if (client == kHeartRateClient && key != kContinuousKey) optical_mode_release(kContinuousKey);
  if (client == kVandrelClient && key != kVandrelEpisodesKey) optical_mode_release(kVandrelEpisodesKey);

  optical_alg_mode* wanted;
  optical_alg_mode_find(algorithm_group(client), &wanted, static_cast<u8>(key));
  const u8 primary = wanted ? wanted->primary_id : kNoAlgorithm,
           companion = wanted ? wanted->companion_id : kNoAlgorithm;
  current = {.index = key, .client = client, .is_in_progress = true, .waits = false};
  const bool changes =
      start_algorithm(algorithm_group(client), kPrimaryAlgorithmList, primary, static_cast<u8>(key));
  start_algorithm(algorithm_group(client), kCompanionAlgorithmList, companion, static_cast<u8>(key));
  current.waits = changes;
  set_companion_algorithm_parameters(client, key);
  optical_clients[client].requested = optical_clients[client].none;
  for (const OpticalModeHook& hook : std::span(hooks).first(hook_count))
    if (hook.on_begin) hook.on_begin(client, mode);
  optical_vote_for_activity_level(client, ActivityLevel::high);
  if (!changes) optical_mode_switch_end(flags);
}
}  // namespace

void optical_restart_modes() {
  hw_arbiter_discard_configuration();
  optical_switch = {};
  const auto request_again = [](OpticalClientState& client, u32 mode) {
    if (client.requested == client.none) client.requested = mode;
  };
  if (current.is_in_progress)
    request_again(optical_clients[current.client], kClientModes[current.index].mode);
  current = {};
  for (OpticalClientState& client : optical_clients)
    if (client.current) request_again(client, client.current);
  // Episodes, in which another algorithm temporarily replaces a mode's usual one, are not resumed. Their algorithms
  // therefore no longer need exclusive use of the LEDs.
  optical_mode_release(kContinuousKey);
  optical_mode_release(kVandrelEpisodesKey);
  // While the host controlled the front end directly, it may have changed the acquisition mode. The calls above have
  // set the usual mode again, but not a mode that the host forces.
  if (optical_acquisition.forced != kNoAcquisitionMode) optical_mode_apply();
}

u32 optical_flags_of_ending_modes() {
  constexpr u32 kEnds[] = {kFrameEndsHeartRateMode, kFrameEndsFerraneMode, kFrameEndsVandrelMode, 0};
  if (current.is_in_progress) return 0;
  return kEnds[next_requesting_client()] | (optical_switch.is_requested ? kEnds[optical_switch.group] : 0);
}

void optical_mode_switch_start(u32* flags) {
  if (current.is_in_progress) return;
  // A change to a mode without light is complete immediately. The next requested mode must then begin at once, because
  // an idle or silent front end sends no further frame that could start it.
  do {
    start_next_mode(flags);
  } while (!current.is_in_progress && next_requesting_client() != kOpticalClientCount &&
           front_end_state() != FrontEndState::busy);
}

bool optical_is_mode_switch_waiting() { return current.is_in_progress && current.waits; }

// The mode's algorithms start with the first frame of the new configuration.
void optical_mode_switch_end(u32* flags) {
  constexpr u32 kBegins[] = {kFrameStartsHeartRateMode, kFrameStartsFerraneMode, kFrameStartsVandrelMode};
  if (!current.is_in_progress) return;
  const u32 client = current.client, key = current.index, mode = kClientModes[key].mode;
  if (mode) *flags |= kBegins[client];
  const u8 group = algorithm_group(client);
  optical_alg_start_pending(group, kPrimaryAlgorithmList);
  optical_alg_start_pending(group, kCompanionAlgorithmList);
  for (optical_alg_mode& each : optical_alg_modes(group)) each.enabled = each.key == key;
  optical_clients[client].current = mode;
  optical_mode_report();
  if (mode == 0) {
    optical_vote_for_activity_level(client, ActivityLevel::idle);
    hw_arbiter_reset(key);
  }
  for (const OpticalModeHook& hook : std::span(hooks).first(hook_count))
    if (hook.on_end) hook.on_end(client, mode);
  current = {};
}
