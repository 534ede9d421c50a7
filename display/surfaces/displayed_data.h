// What is on the glass.
#pragma once
#include <optional>

#include "display/surfaces/swap_request.h"

namespace GXV {

class DisplayedData {
 public:
  const Layer& layer(u32 index) const { return layers_[index]; }
  // That has put something there; 0: nothing is there.
  u32 last_swap(u32 index) const { return layers_[index].surface ? swap_ids_[index] : 0; }
  std::optional<u32> colour() const { return colour_; }  // behind the layers; none: no swap has brought one

  bool swap_changes_display(const SwapRequest& request) const;
  bool is_followed_by(
      const SwapRequest& request) const;  // so what it says to differ does so from this picture
  void show(SwapRequest& request);        // and takes its surfaces; what was there is given back
  void clear() { *this = {}; }

 private:
  Layers layers_;
  std::array<u32, kSwapLayers> swap_ids_{};  // that have brought what is there, or taken it away
  std::optional<u32> colour_;
};

}  // namespace GXV
