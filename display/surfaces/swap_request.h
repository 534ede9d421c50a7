// A swap that is waiting or being displayed, and the surfaces that it shows
#pragma once
#include <array>
#include <memory>

#include "common/list.h"
#include "display/library/ref_counted.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace GXV {

struct Surface : RefCounted, HostSurface {
  // Replaces the addresses of the host's additional records by flags: 1 if the record exists. The addresses would
  // differ between buffers that are otherwise equal.
  explicit Surface(const HostSurface& description) : HostSurface(description) {
    has_record_a = has_record_a != 0;
    has_planes = has_planes != 0;
    has_compression = has_compression != 0;
  }
  u32 type_tag() const override { return 'SURF'; }
};

// The content of a layer, either requested by a swap or already displayed
struct Layer {
  enum Kind : u32 { kEmpty, kNormal, kPassthrough };

  Ref<Surface> surface;
  u64 address = 0;  // address of the pixels, as seen by the display
  Rectangle source{}, destination{};
  u32 rotation = 0;  // odd: rotated by a quarter turn
  u32 option = 0;
  float value = 0;
  u32 region_count = 0;
  std::array<Rectangle, 4> regions{};
  std::array<u16, 8> edges{};

  Kind kind() const {
    if (!surface || source.is_empty() || destination.is_empty()) return kEmpty;
    return is_passthrough(surface->format) ? kPassthrough : kNormal;
  }
  bool is_shown() const { return kind() != kEmpty; }
  // Returns whether two layers are equal except for the content and the address of their pixels.
  bool has_same_layout(const Layer& other) const {
    return source == other.source && destination == other.destination && rotation == other.rotation &&
           region_count == other.region_count && regions == other.regions && edges == other.edges &&
           (surface.get() == other.surface.get() || surface->differs_only_in_id(*other.surface));
  }
};
using Layers = std::array<Layer, kSwapLayerCount>;
using Surfaces = std::array<Ref<Surface>, kSwapLayerCount>;
using LayerAddresses = std::array<u64, kSwapLayerCount>;

// The progress of a swap, with the numbers that the host uses
enum SwapStage : u32 {
  kStarted = 0,
  kQueued = 1,
  kBegun = 2,
  kProgrammed = 3,
  kShown = 4,
  kTimed = 5,
  kDropped = 7,
  kRetired = 8,  // completed without having been programmed
  kTimingGeneratorOn = 11,
  kTimingGeneratorOff = 12,
  kSuperseded = 13,
};

struct SwapRequest : RefCounted, Link<SwapRequest> {
  u32 type_tag() const override { return 'SWRQ'; }

  bool has_layer(u32 layer) const { return swap.enabled >> layer & 1; }
  bool has_background_colour() const { return swap.enabled & kSwapHasBackgroundColour; }
  bool is_ready() const { return (swap.enabled & ~swap.completed & kSwapLayerMask) == 0; }

  GXVSwap swap{};  // the swap as the host has submitted it; only `completed` changes
  Layers layers;
  u64 submit_time = 0;
  u64 client = 0;  // the host's identifier of its client that started the swap
  // For each layer, the ID of the last earlier swap that contained it. `swap.active_region` describes what has changed
  // since that earlier swap.
  std::array<u32, kSwapLayerCount> base_swaps{};
  SwapStage stage = kStarted;
  enum : u8 { kNotSubmitted, kSubmitted, kRefused } submission = kNotSubmitted;
  bool is_cancelled = false;  // whether the next function that handles the swap must discard it
  u32 frame_index = 0, failures = 0;
  u32 written_registers = 0;
  std::unique_ptr<SwapParameters> parameters;  // null if the host has sent no parameters
};

inline bool layer_is_shown(const SwapRequest& request, u32 index) {
  return request.has_layer(index) && request.layers[index].is_shown();
}

// A list of requests that holds a reference to each of them. A request can only be in one list.
class SwapList {
 public:
  void append(const Ref<SwapRequest>& request) {
    request->retain();
    requests_.append(request.get());
  }
  void prepend(const Ref<SwapRequest>& request) {
    if (requests_.is_empty()) {
      append(request);
      return;
    }
    request->retain();
    requests_.insert_before(requests_.first(), request.get());
  }
  Ref<SwapRequest> remove(SwapRequest& request) {
    Ref<SwapRequest> removed(&request);
    requests_.remove(&request);
    request.release();
    return removed;
  }
  bool is_empty() const { return requests_.is_empty(); }
  SwapRequest* first() const { return requests_.first_or_null(); }
  SwapRequest* last() const { return requests_.last_or_null(); }
  SwapRequest* before(const SwapRequest& request) const { return requests_.before(&request); }
  SwapRequest* after(const SwapRequest& request) const { return requests_.after(&request); }
  SwapRequest* find(u32 swap_id) const {
    for (SwapRequest& request : requests_)
      if (request.swap.swap_id == swap_id) return &request;
    return nullptr;
  }
  auto begin() const { return requests_.begin(); }  // a loop may remove the current request
  auto end() const { return requests_.end(); }

 private:
  List<SwapRequest, SwapRequest> requests_;
};

}  // namespace GXV
