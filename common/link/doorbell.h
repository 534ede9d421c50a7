// Decides when the writer of a ring notifies the reader. Normally, it does so after each record that it writes to an
// empty ring. If `coalesced` is 2 or more, it does so after this number of records instead, whether the ring was empty
// or not. In both cases, it also notifies the reader when the ring begins to fill up.
#pragma once
#include "common/link/iop_ringbuffer.h"

class RingBufferDoorbell {
 public:
  static constexpr u16 kNever = 0xFFFF;

  struct Reasons {
    bool new_records, nearly_full;
  };

  constexpr explicit RingBufferDoorbell(u32 threshold = 0) : threshold_(threshold) {}

  // Returns the reasons to notify the reader after a record was written.
  [[nodiscard]] Reasons on_record_written(const RingWrite& write) {
    Reasons reasons{};
    if (!(write.flags & kRingWithoutDoorbell) && coalesced != kNever) {
      ++unannounced_;
      reasons.new_records =
          coalesced >= 2 ? write.flags & kRingDoorbellNow || unannounced_ >= coalesced : write.was_empty();
    }
    const bool was_above = is_above_;
    is_above_ = threshold_ && write.used() > threshold_;
    reasons.nearly_full = is_above_ && !was_above;
    if (reasons.new_records || reasons.nearly_full) unannounced_ = 0;
    return reasons;
  }

  // Returns whether there are records that the reader was not notified of, and counts them as notified.
  [[nodiscard]] bool flush() {
    const bool is_due = unannounced_;
    unannounced_ = 0;
    return is_due;
  }

  u16 coalesced = 0;  // number of records for one notification

 private:
  u32 threshold_;  // fill level in bytes above which the reader is notified; 0: the fill level is ignored
  u16 unannounced_ = 0;
  bool is_above_ = false;
};
