// Objects that live as long as somebody holds them (common/ref.h). Any thread may hold and release. Each kind of object
// keeps an account of how many there are of each class: those that the host knows by name (object.h), and the display
// library's (display/library/ref_counted.h).
#pragma once
#include "common/ref.h"
#include "common/types.h"

class Counted {
 public:
  constexpr Counted() = default;
  virtual ~Counted() = default;
  Counted(const Counted&) = delete;

  void retain() { retainRelease(1); }
  void release() { retainRelease(-1); }
  u32 retainRelease(s32 delta) {  // gives the count before; the last release deletes the object
    const u32 before = __atomic_fetch_add(&holders_, static_cast<u32>(delta), __ATOMIC_ACQ_REL);
    if (before == 0 || (delta < 0 && before == 1)) [[unlikely]]
      end(before);
    return before;
  }
  u32 holders() const { return holders_; }

  void count_as_alive() { account(true); }  // `make` does it

 protected:
  constexpr void keep_for_ever() { holders_ = 1u << 31; }  // more holders than will ever let go

 private:
  virtual void account(bool is_alive) = 0;  // one more object of its class, or one less
  [[gnu::cold]] void end(u32 holders);

  u32 holders_ = 1;
};
