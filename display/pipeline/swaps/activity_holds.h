// Reasons to keep the display active: frames that follow soon, and a new brightness that the panel does not show yet.
// Each reason is a counted object, so the debugging table of objects (display/library/ref_counted.h) shows it.
#pragma once
#include "display/library/ref_counted.h"
#include "display/library/trace.h"

namespace GXV {

class ActivityHolds {
 public:
  enum Reason : u32 { kBrightness, kUpcomingFrames };

  void take_activity_hold(Reason reason) {
    if (holds_[reason]) return;
    trace(TraceCode::activity_hold, 0x3000'0AE5u | reason << 24);
    holds_[reason] = make<ActivityHold>();
  }
  void release_activity_hold(Reason reason) {
    if (!holds_[reason]) return;
    trace(TraceCode::activity_hold, 0x3000'0AF0u | reason << 24);
    holds_[reason] = nullptr;
  }

 private:
  struct ActivityHold final : RefCounted {
    u32 type_tag() const override { return 'PWAS'; }
  };
  std::array<Ref<ActivityHold>, 2> holds_;
};

}  // namespace GXV
