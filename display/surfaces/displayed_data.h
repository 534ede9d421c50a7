// What is on the glass.
#pragma once
#include <optional>

#include "display/surfaces/swap_request.h"

namespace GXV {

class DisplayedData {
 public:
  const Layer& layer(u32 index) const { return layers_[index]; }
  // That has put something there; 0: nothing is there.
  u32 last_swap(u32 index) const { return swap_ids_[index]; }
  std::optional<u32> colour() const { return colour_; }  // behind the layers; none: no swap has brought one

  bool would_change(const SwapRequest& request) const;
  bool is_followed_by(const SwapRequest& request) const;  // which may say what differs from this picture
  void show(SwapRequest& request);  // and takes its surfaces; what was there is given back
  void clear() { *this = {}; }

 private:
  Layers layers_;
  std::array<u32, kSwapLayers> swap_ids_{};
  std::array<u16, 4> edges_{};  // of the top layer
  std::optional<u32> colour_;
  u32 frame_ = 0;  // the host's frame that has brought the picture; 0: it is none of the host's
};

}  // namespace GXV
