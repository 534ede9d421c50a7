// Reasons for the display to stay as it is: frames that follow a pause, and a brightness that the panel is still to show. They
// are objects, so the account of all objects alive says whether there are some.
#pragma once
#include "display/library/ref_counted.h"
#include "display/library/trace.h"

namespace GXV {

class ActivityHolds {
 public:
  enum Reason : u32 { kBrightness, kNearFrames };

  void take_activity_hold(Reason reason) {
    if (holds_[reason]) return;
    trace(0x3180'01C0, 0x3000'0AE5u | reason << 24);
    holds_[reason] = make<Hold>();
  }
  void release_activity_hold(Reason reason) {
    if (!holds_[reason]) return;
    trace(0x3180'01C0, 0x3000'0AF0u | reason << 24);
    holds_[reason] = nullptr;
  }

 private:
  struct Hold final : RefCounted {
    u32 type_tag() const override { return 'PWAS'; }
  };
  std::array<Ref<Hold>, 2> holds_;
};

}  // namespace GXV
