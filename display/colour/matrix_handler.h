// A colour matrix that the host sets and can also switch off for a while. Whoever uses it is told when it changes.
#pragma once
#include "display/colour/matrix.h"

namespace GXV {

class MatrixHandler {
 public:
  class Listener {
   public:
    virtual void matrix_changed(u32 index) = 0;

   protected:
    ~Listener() = default;

   private:
    friend class MatrixHandler;
    Listener* next_ = nullptr;
  };

  explicit MatrixHandler(u32 index) : index_(index) {}

  void listen(Listener& listener);
  void set(const MatrixRecord& matrix);
  MatrixRecord get() const;         // as it works: as strong as it is wanted
  void set_strength(u32 strength);  // 16.16, up to 1.0
  void hold(bool on);               // what is set meanwhile is forgotten

  // What the factory has measured: 40 bytes, the first word is a version. False: the default matrix is used.
  bool load_calibration(std::span<const u8> data);

 private:
  void notify();

  const u32 index_;
  MatrixRecord matrix_{}, saved_{};
  bool is_set_ = false, was_set_ = false, is_held_ = false;
  u32 strength_ = 0x1'0000;
  Listener* listeners_ = nullptr;
};

}  // namespace GXV
