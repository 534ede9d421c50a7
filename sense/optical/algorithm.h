// An algorithm that lives on optical frames. It stands in a table, says which measurements and how much motion it needs,
// and is called with each frame while it runs:
//
//   constinit optical_alg_desc drossel{.alg_id = 19, .process = process, .configure = configure,
//                                      .start = start, .stop = stop};
//   optical_alg_register(kHeartRateGroup, kPrimaryList, &drossel);
//
// The arithmetic stays in modules of its own, which know no frames: `process` hands them samples and sends their results.
//
// Which algorithms run at the same time
//
// Each group runs one primary algorithm, which depends on the mode that the host has chosen for the group's device. The
// groups are independent, so any algorithm of one group can run together with any algorithm of the others:
//
//   Group        Primary algorithms, one at a time          Companion
//   heart rate   Variance Arbiter, Tachogram, band-pass     with the Variance Arbiter: the scheduler, which replaces it
//                stream, Drossel, only gain control         by one of the others for a while (an episode)
//   ferrane      detector of skin contact                   none
//   vandrel      slow measurement, or a rest before it      with the rest: the scheduler of slow episodes
//
// Pimbo runs with every frame. The measurement that the host describes itself (quolla) excludes the other groups.
//
// What they share, and what decides about it
//
//   Frames         The arbiter (arbiter.h) combines the requests of all algorithms into one configuration of the front
//                  end, which is as fast as the fastest algorithm needs. Slower ones get only some of the frames.
//   Lamps, gains   Gain control (gain_control.h), with a client for each algorithm. The client with the lowest priority
//                  number decides about a measurement. A measurement without a client is made without light.
//   Motion         The accelerometer measures while an algorithm requests it. Frames wait for the motion at their time
//                  (frame_queue.h), except before a switch.
//   Memory         The arena (alg_arena.h) is for the primary algorithm of the heart rate.
//
// What restarts which algorithms
//
//   The host chooses another mode     The group's algorithms: the old ones stop, and the new ones start with the first
//                                     frame of the new configuration. A FrameStatus like kFrameBeginsHeartRate marks it.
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

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/gain_control.h"

// What an algorithm sees of a frame, whichever chip it comes from.
struct AlgorithmInput {
  const FrameSection& head;  // time and number
  std::span<const OpticalSample> samples;
  std::span<const u16> codes;            // of each of them
  std::span<const MotionSample> motion;  // the latest is the last one
  u64 requests;
  FrameContext& context;
  const LightPower* power = nullptr;  // what the lamps took; null: nobody knows

  u16 status() const { return samples[0].status; }  // FrameStatus
};

constexpr u16 sample_code(u32 measurement, u32 photodiode) {
  return static_cast<u16>(4 * measurement + photodiode);
}

// The sample with this code; null where the frame has none.
const OpticalSample* optical_slot_find(const AlgorithmInput& input, u16 code);
u16 optical_slot_value(const AlgorithmInput& input, u16 code);  // its rate; 0: there is none
struct SampleValues {
  float lit, dark;  // with our light and without, scaled to what the photodiode has seen
  u16 flags;        // SampleStatus
};
SampleValues optical_slot_timing(const AlgorithmInput& input, u16 code);

// What an algorithm needs.
struct optical_alg_requirement {
  u32 accelerometer_period = 0;  // microseconds; 0: no motion
  u8 accelerometer_option = 4;
  u64 requests = 0;  // bits by which the arbiter finds a pattern that serves everybody
};

enum OpticalGroup : u8 { kHeartRateGroup, kFerraneGroup, kVandrelGroup, kOpticalGroups };
enum OpticalList : u8 {
  kPrimaryList,    // one of them runs, as the group's mode says
  kCompanionList,  // runs beside a primary one
  kAuxiliaryList,  // runs beside everything
  kOpticalLists
};
enum OpticalState : u8 { kAlgorithmIdle, kAlgorithmPending, kAlgorithmRuns };
constexpr u8 kNoAlgorithm = 255;

struct optical_alg_desc {
  u8 list = 0;
  OpticalState state = kAlgorithmIdle;  // changed by optical_alg_set_state
  u8 alg_id;
  u8 param = 0;           // the algorithm that runs beside it, or how it is to work
  u32 resource = 0;       // of the front end: the second generation's has two
  u16 frame_seq = 0;      // of the frames that it gets
  u32 pending_flags = 0;  // of those that it did not get
  u32 frames_to_skip = 0, last_rate = 0;

  u64 next_frame = 0;  // the time of the next frame that the algorithm gets, in the first generation

  // Absent ones do nothing. The first is for the primary list, the second for the others.
  u32 (*process)(const AlgorithmInput& input) = nullptr;
  u32 (*process_companion)(const AlgorithmInput& input) = nullptr;
  u32 (*configure)(optical_alg_requirement* needs, u8 mode_key) = nullptr;
  u32 (*start)() = nullptr;
  u32 (*stop)() = nullptr;

  u64 requests = 0;  // what the arbiter has granted it
};

// The table. A group without the list has none of its algorithms.
u32 optical_alg_register(u8 group, u8 list, optical_alg_desc* algorithm);  // how many there are
struct OpticalAlgorithmList {
  u32 count, running;  // a bit for each place
  optical_alg_desc* algorithms[8];
};
extern OpticalAlgorithmList optical_lists[kOpticalGroups][kOpticalLists];
inline std::span<optical_alg_desc* const> optical_algs(u8 group, u8 list) {
  if (group >= kOpticalGroups || list >= kOpticalLists) return {};
  return std::span(optical_lists[group][list].algorithms).first(optical_lists[group][list].count);
}
void optical_alg_set_state(optical_alg_desc& algorithm, OpticalState state);
template <typename Function>
void for_each_running(u8 group, u8 list, Function function) {
  const OpticalAlgorithmList& all = optical_lists[group][list];
  for (u32 place = 0; const u32 rest = all.running >> place; ++place) {
    place += static_cast<u32>(std::countr_zero(rest));
    function(*all.algorithms[place]);
  }
}
u32 optical_alg_count(u8 group, u8 list);
u32 optical_alg_get(u8 group, u8 list, optical_alg_desc** algorithm, u32 index);         // 1: none
u32 optical_alg_find_by_id(u8 group, u8 list, optical_alg_desc** algorithm, u8 alg_id);  // 1: none
void optical_alg_set_param(u8 group, u8 list, u8 alg_id, u8 param);                      // if it is there
void optical_alg_start_pending(u8 group, u8 list);
u32 optical_alg_running_mask(u8 group, u8 list);
u32 optical_alg_running_mask_all();
u32 optical_alg_enabled_mask_all();

// A group's modes, by the key that its device is told.
struct optical_alg_mode {
  u8 key, enabled, primary_id, companion_id = kNoAlgorithm;
};
std::span<optical_alg_mode> optical_alg_modes(u8 group);
void optical_alg_mode_find(u8 group, optical_alg_mode** mode, u8 key);  // null: none

void optical_alg_stop(optical_alg_desc* algorithm);

// Asks for another algorithm in the place of one that runs; kNoAlgorithm for either. 0: accepted, 4: the host drives the
// front end itself, 5: another switch is under way.
u32 optical_alg_switch_request(u8 group, u8 enable_id, u8 disable_id);
