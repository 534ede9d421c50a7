// When the writer of a ring tells the reader of his records: each time the ring was empty, or once for several records;
// and when it begins to fill up.
#pragma once
#include "common/link/iop_ringbuffer.h"

class RingDoorbell {
 public:
  static constexpr u16 kNever = 0xFFFF;

  struct Reasons {
    bool new_records, fills_up;
  };

  constexpr explicit RingDoorbell(u32 threshold = 0) : threshold_(threshold) {}

  // What to ring for after a record.
  [[nodiscard]] Reasons note(const RingWrite& write) {
    Reasons reasons{};
    if (!(write.flags & kRingSilently) && coalesced != kNever) {
      ++untold_;
      reasons.new_records =
          coalesced >= 2 ? write.flags & kRingAtOnce || untold_ >= coalesced : write.was_empty();
    }
    const bool was_above = is_above_;
    is_above_ = threshold_ && write.used() > threshold_;
    reasons.fills_up = is_above_ && !was_above;
    if (reasons.new_records || reasons.fills_up) untold_ = 0;
    return reasons;
  }

  // Whether there are records that the reader has not been told of. Now he is.
  [[nodiscard]] bool flush() {
    const bool is_due = untold_;
    untold_ = 0;
    return is_due;
  }

  u16 coalesced = 0;  // records for one ring of the bell

 private:
  u32 threshold_;  // bytes; 0: none
  u16 untold_ = 0;
  bool is_above_ = false;
};
