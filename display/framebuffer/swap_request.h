// A swap on its way to the glass, and the surfaces that it shows.
#pragma once
#include <array>

#include "common/list.h"
#include "display/library/ref_counted.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace GXV {

struct Surface : RefCounted, HostSurface {
  explicit Surface(const HostSurface& description) : HostSurface(description) {}
  u32 type_tag() const override { return 'SURF'; }
};

// What a layer shows, in a request as on the glass.
struct Layer {
  Ref<Surface> surface;
  u64 address = 0;  // as the display sees it
  Rectangle source{}, destination{};
  u32 rotation = 0;

  bool is_shown() const { return surface && !source.is_empty() && !destination.is_empty(); }
};
using Layers = std::array<Layer, kSwapLayers>;

struct SwapRequest : RefCounted, Link<SwapRequest> {
  u32 type_tag() const override { return 'SWRQ'; }

  enum Stage : u32 { started, queued, begun = 2, programmed = 3, shown = 4, given_up = 7 };

  bool has(u32 layer) const { return swap.enabled >> layer & 1; }
  bool is_ready() const { return (swap.enabled & ~swap.completed & kSwapLayerMask) == 0; }

  GXVSwap swap{};  // as the host has submitted it; `completed` grows
  Layers layers;
  Stage stage = started;
  bool is_submitted = false;
  u32 frame_index = 0, failures = 0;
};

// Requests in order, with a reference on each. A request is in one queue at most.
class SwapQueue {
 public:
  void append(Ref<SwapRequest> request) {
    request->retain();
    requests_.append(request.get());
  }
  void prepend(Ref<SwapRequest> request) {
    if (requests_.is_empty()) return append(std::move(request));
    request->retain();
    requests_.insert_before(requests_.first(), request.get());
  }
  Ref<SwapRequest> take(SwapRequest& request) {
    Ref<SwapRequest> taken(&request);
    requests_.remove(&request);
    request.release();
    return taken;
  }
  SwapRequest* first() const { return requests_.first_or_null(); }
  SwapRequest* find(u32 swap_id) const {
    for (SwapRequest& request : requests_)
      if (request.swap.swap_id == swap_id) return &request;
    return nullptr;
  }

 private:
  List<SwapRequest, SwapRequest> requests_;
};

}  // namespace GXV
