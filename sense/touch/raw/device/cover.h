// Detects objects that cover the glass for a long time, such as a sleeve. The baseline (the values of the untouched
// glass) then adapts to the cover.
#pragma once
#include "sense/touch/contacts/records.h"
#include "sense/touch/raw/glass/frame.h"

class CoverDetector {
 public:
  enum State : u8 { none, suspected, covered, permanent };
  struct Frame {
    u32 time;
    u32 nodes;
    bool allows_whole_hand_touch;  // the host allows a whole hand on the glass
    bool has_discarded_baseline;   // the baseline was discarded in this frame
    u32 pressed_for;               // in milliseconds
  };

  void reset() { *this = {}; }
  void update(const Frame& frame, const NodeImage& reference, std::span<const s16> position,
              const TouchContacts& contacts);

  State state = none;
  // Values for the host's trace.
  u8 images = 0;
  u16 changed = kNodeCountUnknown;
  u32 last_sum = 0, touched_for = 0, pressed_for = 0;  // the last two are in seconds

 private:
  static constexpr u16 kNodeCountUnknown = 0xFFFF;
  struct Changes {
    u32 fallen = 0, fallen_far = 0, stable = 0;  // how many nodes have changed in this way
  };

  Changes compare(const Frame& frame);
  void update_state(const Frame& frame, const Changes& changes, std::span<const s16> position,
                    const TouchContacts& contacts);
  void measure_contact_durations(const Frame& frame, const TouchContacts& contacts);

  NodeImage sum_ = {}, previous_ = {};
  u32 since_ = 0;  // when the current state began
  u8 quiet_ = 0, stable_ = 0;
};
