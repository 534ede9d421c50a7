// What room the panel has above each layer: how much brighter than its brightest content it could still be. Content may be
// brighter than white by itself, and the picture's colour matrix may make it so.
#pragma once
#include "display/colour/colour_state.h"
#include "display/colour/matrix_handler.h"
#include "display/surfaces/swap_request.h"

namespace GXV {

class LayerHeadroom final : MatrixHandler::Listener {
 public:
  struct Panel {
    float white;  // part of its light that is left for white
    float nits;   // of white
  };
  struct Figures {
    float headroom = 0;   // the panel's white for the brightest signal; 0: the layer shows nothing
    float reference = 0;  // nits of white, if the matrix is to make nothing brighter
    bool operator==(const Figures&) const = default;
  };
  class Client {  // who makes colours by it
   public:
    virtual void headroom_changed() = 0;

   protected:
    ~Client() = default;
  };

  LayerHeadroom(MatrixHandler& picture, const DisplayColorState& curves) : matrix_(picture), curves_(curves) {
    picture.listen(*this);
  }

  void attach(Client& client) { clients_.push_back(&client); }
  void program_swap(const SwapRequest& request, const Panel& panel);
  const Figures& of(u32 layer) const { return figures_[layer]; }

 private:
  void matrix_changed(u32) override;
  Figures measure(const Surface& surface, const Panel& panel) const;

  float signal_of(float light) const;

  const MatrixHandler& matrix_;
  const DisplayColorState& curves_;  // of the picture
  float gain_ = 1;                   // of the matrix, where that makes something brighter
  std::array<Figures, kSwapLayers> figures_{};
  std::vector<Client*> clients_;
};

}  // namespace GXV
