// What all stages of screening know about a frame.
#pragma once
#include "sense/touch/contacts/records.h"

// What is done with a frame. The host may watch it.
enum TouchStages : u32 {
  kLargeObjectStage = 1 << 0,
  kKindStages = 0x28,  // in every frame
  kDropStage = 1 << 7,
  kGestureStage = 1 << 8,
  kContactStages = 0x256,
};

// Over the nodes of the first image.
struct TouchFigures {
  s16 largest, largest_inside;
  s32 mean_inside;
  s32 touched, touched_on_border;  // nodes
  s32 border_difference;           // what the border shows more than the nodes beside it
  bool touches_left, touches_right, has_large_contact;
};
TouchFigures figures_of(const TouchGrid& grid, const TouchImage& image);

struct ScreeningFrame {
  const TouchGrid& grid;
  const TouchTiming& timing;
  TouchFigures figures;
  bool is_touch_active;
  u8 frames_until_large;  // that something covers the glass before it counts as one object
  bool is_wide;           // the whole hand may lie on the glass,
  bool allows_hand;       // as far as the host is concerned
  bool is_held;           // the host expects a hand there
  bool is_released;       // and has not for long
  bool watches_released;  // what a palm shows while it is lifted tells of it, too
  u8 swipe_side;          // 1 or 2: where swipes begin; 0: nowhere

  u32 now() const { return timing.time; }
  u32 interval() const { return timing.time - timing.previous_time; }
};

// Still there, or gone for a moment.
inline bool is_present(const TouchTrack& track) {
  return track.status != ContactStatus::unused && (track.frames || track.age < 4);
}
