// Recognises taps, holds and swipes that wake the display. They require a single finger that is clearly inside the
// glass.
#pragma once
#include "sense/touch/screening/frame.h"

enum class Gesture : u8 {
  none,
  touching,
  tapped,
  moving,
  swiped,
  rejected,
  held,
  reported,  // to the host
  ending,
  ended,
};
enum class SwipeDirection : u8 { down, up, left, right };

class GestureRecogniser {
 public:
  struct Mode {
    bool may_begin;         // if false, only a gesture that has already begun continues
    bool allows_held_back;  // whether contacts with the status `held_back` may make gestures
  };

  void tulvo_gesture_clear(TouchContacts& contacts);
  void update(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts);

  const TouchTrack* selected_contact(const TouchContacts& contacts) const {
    return selected_ ? &contacts.tracks[selected_] : nullptr;
  }

 private:
  void detect(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts);

  u8 selected_ = 0;  // index of the gesture's track, or 0
  // Time of the first frame in which gestures may begin again. Contacts with this time make no gestures: they are
  // fingers that were already on the glass, or what remains of a palm that is being lifted.
  u32 old_touch_time_ = 0;
  bool could_begin_ = false;  // in the previous frame
};
