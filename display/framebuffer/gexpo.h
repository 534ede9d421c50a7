// The framebuffer as the host's display driver knows it: swaps that are started, submitted, wait their turn, and are
// reported when they have been shown. How they get onto the glass is the derived class's business.
//
// All of it happens inside the gate of `workloop`, except where a function says that it enters the gate itself.
#pragma once
#include "display/framebuffer/swap_request.h"
#include "display/library/workloop.h"
#include "display/protocol/call.h"
#include "display/protocol/status.h"

class Gexpo {
 public:
  Gexpo(const Gexpo&) = delete;

  UPWorkloop workloop;

  // For the host
  GXVStatus swap_start(u32* swap_id, const ClientContext* context);
  GXVStatus swap_submit_pyx(const GXVSwap* swap, const HostSurface* layer0, const HostSurface* layer1,
                            const HostSurface* layer2, const HostSurface* layer3,
                            const std::array<u64, kSwapLayers>& addresses, bool sets_fraction,
                            double fraction, u32 options, Out<bool> completed);  // enters the gate
  GXVStatus swap_signal(u32 swap_id, u32 layer);
  u32 display_width() const { return width_; }
  u32 display_height() const { return height_; }

  // What a layer will show after a request: its own content, or what it shows already.
  const GXV::Layer& layer_after(const GXV::SwapRequest& request, u32 layer) const {
    return request.has(layer) ? request.layers[layer] : displayed_[layer];
  }

 protected:
  Gexpo() = default;
  ~Gexpo() = default;

  void set_display_size(u32 width, u32 height) { width_ = width, height_ = height; }
  void surface_complete(bool is_shown);   // the pending swap is over
  void submit_internal_swap(u32 intent);  // changes no layer

  // May the pipe be asked to show it? Outside the gate; may change the request.
  virtual bool verify_swap(GXV::SwapRequest& request) = 0;
  virtual void kick_swap_begin() = 0;  // there may be a swap to begin

  bool is_on_ = false;         // while the display is off, swaps are over as soon as they are submitted
  GXV::SwapQueue swap_queue_;  // accepted
  Ref<GXV::SwapRequest> pending_swap_;

 private:
  bool check_layers(const GXV::SwapRequest& request) const;
  GXVStatus queue_swap_gated(GXV::SwapRequest& request);

  GXV::SwapQueue temp_queue_;  // started
  GXV::Layers displayed_;
  u32 last_swap_id_ = 0;
  u32 width_ = 0, height_ = 0;
  SwapDone done_{};  // too large for a stack
};
