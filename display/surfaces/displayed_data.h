// The content that is currently displayed
#pragma once
#include <optional>

#include "display/surfaces/swap_request.h"

namespace GXV {

class DisplayedData {
 public:
  const Layer& layer(u32 index) const { return layers_[index]; }
  // Returns the ID of the swap that has set the layer; 0: the layer is empty.
  u32 last_swap(u32 index) const { return layers_[index].surface ? swap_ids_[index] : 0; }
  // Returns the colour behind the layers; empty until a swap has set one.
  std::optional<u32> colour() const { return colour_; }

  bool swap_changes_display(const SwapRequest& request) const;
  // Returns whether the region that the request specifies as changed refers to this content.
  bool is_followed_by(const SwapRequest& request) const;
  // Keeps the request's surfaces, and releases those that were displayed before.
  void show(SwapRequest& request);
  void clear() { *this = {}; }

 private:
  Layers layers_;
  std::array<u32, kSwapLayers> swap_ids_{};  // ID of the swap that has set or removed each layer
  std::optional<u32> colour_;
};

}  // namespace GXV
