// Touches and swipes that wake the display: a single finger, clearly inside the glass.
#pragma once
#include "sense/touch/screening/frame.h"

enum class Gesture : u8 {
  none,
  touching,
  tapped,
  moving,
  swiped,
  refused,
  held,
  told,  // the host knows of it
  ending,
  over,
};
enum class SwipeDirection : u8 { down, up, left, right };

class Gestures {
 public:
  struct Mode {
    bool are_sought;       // else only a gesture under way goes on
    bool takes_held_back;  // contacts that are held back may make gestures, too
  };

  void tulvo_gesture_clear(TouchContacts& contacts);
  void update(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts);

  const TouchTrack* selected(const TouchContacts& contacts) const {
    return selected_ ? &contacts.tracks[selected_] : nullptr;
  }

 private:
  void seek(const ScreeningFrame& frame, Mode mode, TouchContacts& contacts);

  u8 selected_ = 0;  // track; 0: none
};
