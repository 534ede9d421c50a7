// A colour matrix that the host sets and can also switch off for a while. Whoever uses it is told when it changes.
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
  bool is_active() const;  // otherwise colours stay as they are
  void listen(Listener& listener) { listeners_.push_back(&listener); }
  void set(const MatrixRecord& matrix);
  MatrixRecord get() const;         // as it works: as strong as it is wanted
  void set_strength(u32 strength);  // 16.16, up to 1.0
  void set_enabled(bool on);
  void hold(bool on);  // what is set meanwhile is forgotten

  // What the factory has measured: 40 bytes, the first word is a version. False: the default matrix is used.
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
