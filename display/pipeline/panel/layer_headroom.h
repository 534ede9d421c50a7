// Calculates the headroom of each layer: how much brighter than the layer's brightest content the panel could be.
// Content that is brighter than white, by itself or because of the picture's colour matrix, reduces the headroom.
#pragma once
#include "display/colour/colour_state.h"
#include "display/colour/matrix_handler.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

class LayerHeadroom final : MatrixHandler::Listener {
 public:
  struct Panel {
    float white_point_gain;  // the part of the panel's light that remains after the white point's correction
    float nits;              // brightness of white
  };
  struct HeadroomValues {
    float headroom = 0;  // white of the panel divided by the brightest signal; 0: the layer is not visible
    // Brightness of the panel's white in nits, divided by the gain of the picture's colour matrix, which can make
    // colours brighter than white.
    float reference = 0;
    bool operator==(const HeadroomValues&) const = default;
  };
  class Listener {  // a class that adapts colours to the headroom
   public:
    virtual void on_headroom_changed() = 0;

   protected:
    ~Listener() = default;
  };

  LayerHeadroom(MatrixHandler& picture, const DisplayColorState& curves) : matrix_(picture), curves_(curves) {
    picture.add_listener(*this);
  }

  void attach(Listener& client) { clients_.push_back(&client); }
  void program_swap(const SwapRequest& request, const Panel& panel);
  const HeadroomValues& of(u32 layer) const { return figures_[layer]; }

 private:
  void matrix_changed(u32) override;
  HeadroomValues compute_headroom_values(const Surface& surface, const Panel& panel) const;

  float light_to_signal(float light) const;

  const MatrixHandler& matrix_;
  const DisplayColorState& curves_;  // curves of the picture
  float gain_ = 1;                   // gain of the matrix; above 1 if it makes colours brighter
  std::array<HeadroomValues, kSwapLayerCount> figures_{};
  std::vector<Listener*> clients_;
};

}  // namespace GXV
