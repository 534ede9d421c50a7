// A colour matrix that the host sets and can temporarily disable. Listeners are notified of changes.
#pragma once
#include <vector>

#include "display/colour/matrix.h"

namespace GXV {

class MatrixHandler {
 public:
  class Listener {
   public:
    virtual void matrix_changed(u32 index) = 0;

   protected:
    ~Listener() = default;
  };

  explicit MatrixHandler(u32 index) : index_(index) {}

  u32 index() const { return index_; }
  bool is_active() const;  // returns false if the matrix has no effect on the colours
  void add_listener(Listener& listener) { listeners_.push_back(&listener); }
  void set(const MatrixRecord& matrix);
  MatrixRecord get() const;         // returns the matrix with the current strength applied
  void set_strength(u32 strength);  // `strength` is a 16.16 number, at most 1.0
  void set_enabled(bool on);
  void hold(bool on);  // while held, new matrices are ignored

  // Loads a matrix that was measured at the factory: 40 bytes that begin with a version. Returns false if the data are
  // invalid, and then uses the default matrix. Without any data, also returns false, but keeps the current matrix.
  bool load_calibration(std::span<const u8> data);

 private:
  void notify();

  const u32 index_;
  MatrixRecord matrix_{}, saved_{};
  bool is_enabled_ = true, is_set_ = false, was_set_ = false, is_held_ = false;
  u32 strength_ = 0x1'0000;
  std::vector<Listener*> listeners_;
};

}  // namespace GXV
