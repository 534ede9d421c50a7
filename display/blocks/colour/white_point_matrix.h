// The colour matrix for the panel's white. It combines the calibration of the factory, the host's matrix and the
// brightness. It also calculates how much the host's matrix reduces the luminance of white.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/colour_state.h"
#include "display/colour/matrix_handler.h"

namespace GXV {

class WPMatrixHandler final : MatrixHandler::Listener {
 public:
  // Every change of the matrix sets `is_noticed` to true, so that the block can write the matrix with the next frame.
  WPMatrixHandler(PipeServices& pipe, bool& is_noticed) : pipe_(pipe), is_noticed_(is_noticed) {}

  void register_matrix_handler(MatrixHandler& handler);  // only handlers with index 0 or 1 are accepted
  void set_scale(const u32* scale) { scale_ = scale; }   // a 16.16 factor for all colours
  void scale_changed() { changed(); }
  void set_use_ilk1(bool on) {
    if (std::exchange(uses_white_point_, on) != on) changed();
  }
  bool use_ilk1() const { return uses_white_point_; }

  // Sets the description of a picture whose colours are not sRGB (colour_state.h). It is used while `state->is_active`.
  void set_reference(const DisplayColorState* state) { reference_ = state; }
  void reference_changed() { has_changed_ = is_noticed_ = true; }  // applied with the next frame

  bool is_needed() const;  // returns false if the colours stay unchanged
  bool has_changed() const { return has_changed_; }
  const ColourMatrix& compute();

 private:
  void matrix_changed(u32) override { changed(); }
  void changed();
  bool is_colour_manager_last_stage() const {
    return reference_ && reference_->is_colour_manager_last_stage();
  }
  bool has_scale() const { return scale_ && *scale_ != 0x1'0000; }
  bool has_white_point_matrix() const {
    return uses_white_point_ && white_point_ && white_point_->is_active();
  }
  bool has_calibration_matrix() const { return calibration_ && calibration_->is_active(); }
  void update_white_brightness();

  PipeServices& pipe_;
  bool& is_noticed_;
  const MatrixHandler *calibration_ = nullptr, *white_point_ = nullptr;
  const u32* scale_ = nullptr;
  const DisplayColorState* reference_ = nullptr;
  ColourMatrix matrix_;
  bool uses_white_point_ = true;
  bool has_changed_ = true;
};

}  // namespace GXV
