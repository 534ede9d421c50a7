// The layers and the background colour that are currently displayed
#pragma once
#include <optional>

#include "display/surfaces/swap_request.h"

namespace GXV {

class DisplayedData {
 public:
  const Layer& layer(u32 index) const { return layers_[index]; }
  // Returns the ID of the swap that has set the layer, or 0 if the layer is empty.
  u32 last_swap_id(u32 index) const { return layers_[index].surface ? swap_ids_[index] : 0; }
  // Returns the background colour behind the layers. It is empty until a swap has set it.
  std::optional<u32> colour() const { return colour_; }

  bool swap_changes_display(const SwapRequest& request) const;
  // Returns whether the request is based on the displayed content: for each layer that it replaces,
  // SwapRequest::base_swaps must name the swap that has set the displayed layer. Otherwise, the request's active region
  // might not contain everything that changes.
  bool is_base_of_request(const SwapRequest& request) const;
  // Takes over the surfaces of a request that is now displayed, and releases the previous ones.
  void apply_swap(SwapRequest& request);
  void clear() { *this = {}; }

 private:
  Layers layers_;
  std::array<u32, kSwapLayerCount> swap_ids_{};  // ID of the swap that has set or removed each layer
  std::optional<u32> colour_;
};

}  // namespace GXV
