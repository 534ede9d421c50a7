/*
 * Runs the screening stages for a frame in a fixed order. The side states come first because
 * reject_palms reads them, and the kind of touch is estimated before hold_back_edge_contacts uses
 * it. With hidden contacts, the sides and the kind are still tracked, so that both are up to date
 * when the contacts return.
 */
#include "sense/touch/screening/screening.h"

#include "sense/touch/contacts/kernel.h"
#include "sense/touch/screening/edge_hold.h"
#include "sense/touch/screening/palms.h"
#include "sense/touch/screening/rejections.h"

namespace {
void update_touched_glass_sides(const ScreeningFrame& frame, ScreeningRecord& record) {
  if (frame.may_contain_hand) {
    tulvo_hysteresis_update(frame.timing, frame.figures.touches_left, record.left_edge);
    tulvo_hysteresis_update(frame.timing, frame.figures.touches_right, record.right_edge);
  } else {
    // Forgets the sides, so that an old state cannot count when may_contain_hand is set again.
    record.left_edge = record.right_edge = {};
  }
}
}  // namespace

void ContactScreening::filter_contacts(const ScreeningFrame& frame, bool hides_contacts,
                                       TouchContacts& contacts) {
  constexpr u8 kNone = 3;
  update_touched_glass_sides(frame, contacts.screening);
  if (frame.may_contain_hand && !hides_contacts) reject_palms(frame, contacts);
  touch_kind_.update(frame,
                     find_test_override(contacts.screening.options, TouchTestOverride::kind).value_or(kNone),
                     contacts.screening);
  if (hides_contacts) return;
  hold_back_edge_contacts(frame, touch_kind_, contacts);
  reject_weak_contacts(contacts);
  reject_resting_contacts(frame, contacts);
}
