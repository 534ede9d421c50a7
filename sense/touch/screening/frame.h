// The data about a frame that all screening stages use.
#pragma once
#include "sense/touch/contacts/records.h"

// The stages that have processed a frame. The host can trace them.
enum ScreeningStages : u32 {
  kLargeObjectStage = 1 << 0,
  kTouchKindStages = 0x28,  // estimate the kind of touch (TouchKindEstimator), in every frame
  kDropContactsStage = 1 << 7,
  kGestureStage = 1 << 8,
  kContactStages = 0x256,
};

// Statistics of the nodes' values in the signal image.
struct ImageStatistics {
  s16 largest, largest_inside;
  s32 mean_inside;
  s32 touched, touched_on_border;  // numbers of nodes
  s32 border_difference;           // sum by which the border nodes exceed their neighbours
  bool touches_left, touches_right, has_large_contact;
};
ImageStatistics image_statistics(const TouchGrid& grid, const TouchImage& image);

struct ScreeningFrame {
  const TouchGrid& grid;
  const TouchTiming& timing;
  ImageStatistics figures;
  bool is_touch_active;
  // Number of successive frames in which something must cover the glass before it counts as a large object.
  u8 frames_until_large;
  // Whether contacts are screened as if a whole hand may be on the glass. For the clean glass, the controller decides
  // this in each frame; for the raw glass, it is the same as `allows_whole_hand_touch`.
  bool may_contain_hand;
  bool allows_whole_hand_touch;  // the host allows a whole hand on the glass
  bool is_held;                  // the host expects a hand on the glass
  bool is_released;              // the host stopped expecting a hand long ago
  // Whether palm detection also evaluates the frames in which a contact is released.
  bool includes_released_frames;
  u8 swipe_start_edge;  // the edge where swipes begin; 1: bottom, 2: top, 0: no swipes are expected

  u32 now() const { return timing.time; }
  u32 interval() const { return timing.time - timing.previous_time; }
};

// Returns whether the contact exists, or has only disappeared for a moment.
inline bool is_present(const TouchTrack& track) {
  return track.status != ContactStatus::unused && (track.frames || track.age < 4);
}
