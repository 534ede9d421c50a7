// For unit tests: a glass on which fingers can be drawn, with the search for contacts and their screening.
#pragma once
#include "sense/touch/contacts/kernel.h"
#include "sense/touch/gestures/gestures.h"
#include "sense/touch/screening/large_object.h"
#include "sense/touch/screening/screening.h"
#include "soc/sense/touch_glass.h"

struct SimulatedTouchScreen {
  static constexpr ContactRules kContactRules{
      .min_peak = 120,
      .min_edge_peak = 120,
      .score = nullptr,
      .is_settled = [](const TouchTrack& track) { return track.strength > 11; },
      .is_fading = [](const TouchTrack&) { return false; }};

  SimulatedTouchScreen() {
    for (s32 row = 0; row < static_cast<s32>(kGridRows); ++row)
      for (s32 column = 0; column < static_cast<s32>(kGridColumns); ++column)
        grid.positions[row][column] = {static_cast<s16>(452 * (column - 1)),
                                       static_cast<s16>(452 * (row - 1))};
    grid.min_position = {-150, -150};
    grid.max_position = {5 * 452 + 150, 7 * 452 + 150};
    tulvo_state_reset(memory);
    TouchKindEstimator::tulvo_class_estimate_reset(contacts.screening.estimate);
  }

  void process_fingers(const std::vector<soc::Finger>& fingers) {
    TouchFrame frame{image_of(grid, glass.measure(fingers).data()), {}, is_touch_active};
    begin_frame(time += 16, memory.record.timing, contacts);
    const ScreeningFrame screened{.grid = grid,
                                  .timing = memory.record.timing,
                                  .figures = image_statistics(grid, frame.signal),
                                  .is_touch_active = is_touch_active,
                                  .frames_until_large = static_cast<u8>(is_touch_active ? 6 : 3),
                                  .may_contain_hand = may_contain_hand,
                                  .allows_whole_hand_touch = may_contain_hand,
                                  .is_held = false,
                                  .is_released = false,
                                  .includes_released_frames = includes_released_frames,
                                  .swipe_start_edge = swipe_start_edge};
    update_large_object(screened, frame.signal, contacts, object);
    if (!object.hides_contacts) tulvo_signal_kernel(grid, kContactRules, frame, memory);
    screening.filter_contacts(screened, object.hides_contacts, contacts);
    gestures.update(screened, {.may_begin = !object.hides_contacts, .allows_held_back = false}, contacts);
  }
  void process_fingers_for(u32 milliseconds, const std::vector<soc::Finger>& fingers) {
    for (const u32 end = time + milliseconds; time < end;) process_fingers(fingers);
  }

  TouchGrid grid{.rows = 8, .columns = 6};
  soc::TouchGlass glass{.rows = 8, .columns = 6};
  ContactSearchState<10> memory;
  TouchContacts& contacts = memory.record.contacts;
  ContactScreening screening;
  GestureRecogniser gestures;
  LargeObject object;
  bool is_touch_active = false, may_contain_hand = false, includes_released_frames = true;
  u8 swipe_start_edge = 0;
  u32 time = 1000;
};
