// Base class of reference-counted objects (common/ref.h). Any thread may add and release references. Derived classes
// keep statistics of how many objects of each class exist: object.h for the classes that are reported to the host,
// display/library/ref_counted.h for those of the display library.
#pragma once
#include "common/ref.h"
#include "common/types.h"

class ReferenceCounted {
 public:
  constexpr ReferenceCounted() = default;
  virtual ~ReferenceCounted() = default;
  ReferenceCounted(const ReferenceCounted&) = delete;

  void retain() { retainRelease(1); }
  void release() { retainRelease(-1); }
  u32 retainRelease(s32 delta) {  // returns the previous count; the last release deletes the object
    const u32 before = __atomic_fetch_add(&reference_count_, static_cast<u32>(delta), __ATOMIC_ACQ_REL);
    if (before == 0 || (delta < 0 && before == 1)) [[unlikely]]
      end(before);
    return before;
  }
  u32 reference_count() const { return reference_count_; }

  void count_creation() { update_instance_count(true); }  // called by `make`

 protected:
  // Makes the object permanent: the count becomes larger than the number of possible releases.
  constexpr void make_permanent() { reference_count_ = 1u << 31; }

 private:
  virtual void update_instance_count(
      bool is_alive) = 0;  // called when an object of the class was created or deleted
  [[gnu::cold]] void end(u32 reference_count);

  u32 reference_count_ = 1;
};
