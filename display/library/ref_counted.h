// Base class of the display library's objects. Each class has a tag of four characters. For debugging, a table contains
// the number of existing objects for each tag.
//
//   class Surface : public RefCounted {
//     u32 type_tag() const override { return 'SURF'; }
#pragma once
#include "kit/objects/counted.h"

class RefCounted : public ReferenceCounted {
 public:
  virtual u32 type_tag() const = 0;

  static constexpr u32 kMaxTypes = 63;  // number of types that are counted separately
  static void track_type(u32 tag, bool increment);

 private:
  void update_instance_count(bool is_alive) override { track_type(type_tag(), is_alive); }
};
