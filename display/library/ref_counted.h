// Objects of the display library, which live as long as somebody holds them (common/ref.h). Each class has a tag of four
// characters, and for a debugger there is an account of how many objects of each are alive.
//
//   class Surface : public RefCounted {
//     u32 type_tag() const override { return 'SURF'; }
#pragma once
#include "common/ref.h"
#include "common/types.h"

class RefCounted {
 public:
  RefCounted() = default;
  RefCounted(const RefCounted&) = delete;

  void retain() { __atomic_add_fetch(&references_, 1, __ATOMIC_SEQ_CST); }
  void release();  // the last one deletes the object
  virtual u32 type_tag() const = 0;

  void count_as_alive();  // `make` does it

  static constexpr u32 kTypes = 63;  // that can be told apart
  static void track_type(u32 tag, bool increment);

 protected:
  virtual ~RefCounted();

 private:
  u32 references_ = 1;
  u32 counted_tag_ = 0;  // 0: not yet
};
