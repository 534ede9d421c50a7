// An algorithm that evaluates optical frames. Its descriptor says which measurements and how much motion it needs.
// While the algorithm runs, it is called with each frame:
//
//   constinit optical_alg_desc drossel{.alg_id = kDrossel, .process = process, .configure = configure,
//                                      .start = start, .stop = stop};
//   optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &drossel);
//
// The arithmetic is in separate modules that do not depend on frames: `process` passes samples to them and sends their
// results.
//
// Which algorithms run at the same time
//
// Each group runs one primary algorithm, which depends on the mode that the host has chosen for the group's device. The
// groups are independent, so any algorithm of one group can run together with any algorithm of the others:
//
//   Group        Primary algorithms, one at a time          Companion
//   heart rate   Variance Arbiter, Tachogram, band-pass     with the Variance Arbiter: the scheduler, which replaces it
//                stream, Drossel, only gain control         by another primary algorithm for a while (an episode)
//   ferrane      detector of skin contact                   none
//   vandrel      slow measurement, or a rest before it      during the rest: the scheduler of slow episodes
//
// Pimbo runs with every frame. The measurement that the host describes itself (quolla) excludes the other groups.
//
// What they share, and what decides about it
//
//   Frames         The arbiter (arbiter.h) combines the requests of all algorithms into one configuration of the front
//                  end, which is as fast as the fastest algorithm needs. Slower ones get only some of the frames.
//   LEDs, gains    Gain control (gain_control.h), with a client for each algorithm. The client with the lowest priority
//                  number decides about a measurement. A measurement without a client is made without light.
//   Motion         The accelerometer measures while an algorithm requests it. Frames wait for the motion at their time
//                  (frame_queue.h), except before a change of modes or algorithms.
//   Memory         The arena (alg_arena.h) is for the primary algorithm of the heart rate.
//   Time           The front end's thread runs the algorithms. Requests of the host wait until it has processed the
//                  current frame (turns.h).
//
// What restarts which algorithms
//
//   The host chooses another mode     The group's algorithms: the old ones stop, and the new ones start with the first
//                                     frame of the new configuration. A FrameStatus like kFrameStartsHeartRateMode marks
//                                     it.
//   An episode begins or ends         The group's primary algorithm.
//   Another group switches            Nothing. Gain control tunes the measurements whose clients have changed.
//   The chip restarts                 It gets its settings again, and kFrameRestarted marks the next frame. This ends
//                                     the detection of skin contact. All other algorithms go on.
//   The host drives the chip itself   Everything: afterwards all modes are requested again.
//
// An algorithm keeps the state of a measurement in one object, which it assigns as a whole in `start` and `stop`.
#pragma once
// needs: sense/optical/samples.cpp
#include <bit>
#include <span>

#include "sense/optical/algorithm_id.h"
#include "sense/optical/frame.h"
#include "sense/optical/gain_control/gain_control.h"

// The data of a frame for an algorithm, independent of the chip.
struct AlgorithmInput {
  const FrameSection& head;  // time and number
  std::span<const OpticalSample> samples;
  std::span<const u16> codes;            // sample_code() of each sample
  std::span<const MotionSample> motion;  // in order of time
  u64 requests;
  FrameContext& context;
  const LightPower* power = nullptr;  // power consumption of the LEDs; null: unknown

  u16 status() const { return samples[0].status; }  // FrameStatus
};

constexpr u16 sample_code(u32 measurement, u32 photodiode) {
  return static_cast<u16>(4 * measurement + photodiode);
}

// Returns the sample with this code, or null if the frame does not contain it.
const OpticalSample* optical_slot_find(const AlgorithmInput& input, u16 code);
// Returns how many times per second this sample is measured; 0: the frame does not contain it.
u16 optical_slot_value(const AlgorithmInput& input, u16 code);
struct SampleValues {
  float lit, dark;  // light at the photodiode with and without the LED; independent of the gain
  u16 flags;        // SampleStatus
  u16 current;      // code of the LED's current
};
SampleValues optical_slot_timing(const AlgorithmInput& input, u16 code);

// The requirements of an algorithm.
struct optical_alg_requirement {
  u32 accelerometer_period = 0;  // in microseconds; 0: no movement data
  u8 accelerometer_option = 4;
  u64 requests = 0;  // a combination of measurements for the arbiter
};

enum OpticalAlgorithmGroup : u8 {
  kHeartRateGroup,
  kFerraneGroup,
  kVandrelGroup,
  kOpticalAlgorithmGroupCount
};
enum OpticalAlgorithmListKind : u8 {
  kPrimaryAlgorithmList,    // one of them runs, depending on the group's mode
  kCompanionAlgorithmList,  // runs together with a primary algorithm
  // Only in kHeartRateGroup: run with every frame (second generation: every frame for the heart rate).
  kAuxiliaryAlgorithmList,
  kOpticalAlgorithmListCount
};
enum OpticalAlgorithmState : u8 { kAlgorithmIdle, kAlgorithmPending, kAlgorithmRunning };
constexpr u8 kNoAlgorithm = 255;

struct optical_alg_desc {
  u8 list = 0;
  OpticalAlgorithmState state = kAlgorithmIdle;  // only changed by optical_alg_set_state
  u8 alg_id;                                     // an AlgorithmId
  // For companion and auxiliary algorithms: the ID of the primary algorithm that was started last.
  u8 param = 0;
  // The front end's resource (a unit with its own slots and rate) that the algorithm uses. The second generation has
  // two.
  u32 resource = 0;
  u32 frame_seq = 0;      // counts the frames that the algorithm receives
  u32 pending_flags = 0;  // FrameStatus bits of skipped frames, added to the next one
  u32 frames_to_skip = 0, last_rate = 0;

  u64 next_frame = 0;  // time of the next frame for the algorithm; only used by the first generation

  // Functions can be null. Frames are passed to `process` for algorithms in kPrimaryAlgorithmList, and to
  // `process_companion` for those in the other lists.
  u32 (*process)(const AlgorithmInput& input) = nullptr;
  u32 (*process_companion)(const AlgorithmInput& input) = nullptr;
  u32 (*configure)(optical_alg_requirement* needs, u8 mode_key) = nullptr;
  u32 (*start)() = nullptr;
  u32 (*stop)() = nullptr;

  u64 requests = 0;  // requests that the arbiter has granted
};

// The table of algorithms: each OpticalAlgorithmGroup has one or more lists (see OpticalAlgorithmListKind) of up to
// eight algorithms. Adds an algorithm to a list unless it is full, and returns how many the list then contains; 0: the
// group has no such list.
u32 optical_alg_register(u8 group, u8 list, optical_alg_desc* algorithm);
struct OpticalAlgorithmList {
  u32 count, running;  // `running` has a bit for each position
  optical_alg_desc* algorithms[8];
};
extern OpticalAlgorithmList optical_lists[kOpticalAlgorithmGroupCount][kOpticalAlgorithmListCount];
inline std::span<optical_alg_desc* const> optical_algorithms(u8 group, u8 list) {
  if (group >= kOpticalAlgorithmGroupCount || list >= kOpticalAlgorithmListCount) return {};
  return std::span(optical_lists[group][list].algorithms).first(optical_lists[group][list].count);
}
void optical_alg_set_state(optical_alg_desc& algorithm, OpticalAlgorithmState state);
template <typename Function>
void for_each_running_algorithm(u8 group, u8 list, Function function) {
  const OpticalAlgorithmList& all = optical_lists[group][list];
  for (u32 position = 0; const u32 remaining = all.running >> position; ++position) {
    position += static_cast<u32>(std::countr_zero(remaining));
    function(*all.algorithms[position]);
  }
}
u32 optical_alg_count(u8 group, u8 list);
u32 optical_alg_get(u8 group, u8 list, optical_alg_desc** algorithm, u32 index);  // returns 1 if not found
// Returns 1 if not found.
u32 optical_alg_find_by_id(u8 group, u8 list, optical_alg_desc** algorithm, u8 alg_id);
// Does nothing if the algorithm does not exist.
void optical_alg_set_param(u8 group, u8 list, u8 alg_id, u8 param);
void optical_alg_start_pending(u8 group, u8 list);
u32 optical_alg_running_mask(u8 group, u8 list);
u32 optical_alg_running_mask_all();
u32 optical_alg_enabled_mask_all();

// The algorithms that run in one of a group's modes. `key` identifies the mode, see optical_mode_index().
struct optical_alg_mode {
  u8 key, enabled, primary_id, companion_id = kNoAlgorithm;
};
std::span<optical_alg_mode> optical_alg_modes(u8 group);
// `mode` becomes null if the key is unknown.
void optical_alg_mode_find(u8 group, optical_alg_mode** mode, u8 key);

void optical_alg_stop(optical_alg_desc* algorithm);

// Requests that an algorithm replaces a running one; either can be kNoAlgorithm. 0: accepted, 4: the host controls the
// front end directly, 5: another switch is in progress.
u32 optical_alg_switch_request(u8 group, u8 enable_id, u8 disable_id);
