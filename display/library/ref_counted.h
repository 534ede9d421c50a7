// Objects of the display library. Each class has a tag of four characters, and for a debugger there is an account of how
// many objects of each are alive.
//
//   class Surface : public RefCounted {
//     u32 type_tag() const override { return 'SURF'; }
#pragma once
#include "kit/objects/counted.h"

class RefCounted : public Counted {
 public:
  virtual u32 type_tag() const = 0;

  static constexpr u32 kTypes = 63;  // that can be told apart
  static void track_type(u32 tag, bool increment);

 private:
  void account(bool is_alive) override { track_type(type_tag(), is_alive); }
};
