// The part of the framebuffer that the host's display driver uses. The host starts and submits swaps. They wait in a
// queue, `presenter_` shows one after the other, and then they are reported to the host. The derived class controls the
// display.
//
//   swap_start -> swap_submit -> swap_queue_ -> presenter_ -> reports_
//
// Everything runs inside the gate of `workloop`, except functions that are documented to enter the gate themselves. If
// a function sleeps in the gate or calls the host, the state may have changed afterwards.
#pragma once
#include <optional>

#include "display/framebuffer/boot_options.h"
#include "display/framebuffer/debug_information.h"
#include "display/framebuffer/display_power.h"
#include "display/framebuffer/frame_counter.h"
#include "display/framebuffer/swap_presenter.h"
#include "display/framebuffer/swap_queue.h"
#include "display/library/scheduler.h"
#include "display/library/workloop.h"
#include "display/memory/memory.h"
#include "display/protocol/call.h"
#include "display/protocol/host_records.h"
#include "display/protocol/status.h"

class Gexpo {
 public:
  Gexpo(const Gexpo&) = delete;

  UPWorkloop workloop;
  static constexpr const char* get_name() { return "VelkoCLCD"; }  // name for log messages

  bool is_started() const { return is_ready_; }

  // --- For the host -------------------------------------------------------------------------------------------------
  GXVStatus swap_start(u32* swap_id, const SwapClient* context);

  struct Submission {
    GXV::LayerAddresses addresses{};
    // Part of the frame time that the host has left for the pipe; passed to set_swap_fraction().
    std::optional<double> fraction{};
    bool is_full_screen = false;  // whether the swap sets every layer
  };
  // swap_submit() and swap_submit_pyx() must be called outside the gate, because the pipe checks the swap outside it.
  // Where they need the gate, they enter it themselves.
  GXVStatus swap_submit(const GXVSwap& swap, const GXV::Surfaces& surfaces, const Submission& submission,
                        bool* completed);
  GXVStatus swap_submit_pyx(const GXVSwap* swap, const HostSurface* layer0, const HostSurface* layer1,
                            const HostSurface* layer2, const HostSurface* layer3,
                            const GXV::LayerAddresses& addresses, bool sets_fraction, double fraction,
                            u32 options, Out<bool> completed);

  GXVStatus swap_signal(u32 swap_id, u32 layer);  // reports that the layer is ready to be shown
  bool signal_surface_gated(u32 swap_id, u32 surface_id, u64 time, CallStatus result);
  GXVStatus cancel_swap(u32 swap_id);
  GXVStatus cancel_temp_swap(u32 swap_id) { return swap_queue_.cancel_temp_swap(swap_id); }
  GXVStatus cancel_swaps_from(u64 time);
  GXVStatus drop_client_swaps_gated(const SwapClient* client);
  GXVStatus is_surface_releasable(u32 surface_id, bool* releasable) const;
  // For the host's driver, whose waits have no time limit. It may pass any number of milliseconds.
  GXVStatus wait_for_swap(bool once, u32 swap_id, u32 mode, u32 /*milliseconds*/) {
    return wait_for_swap_with_limit(once, swap_id, mode, 0);
  }
  // `milliseconds` limits the time; 0: no limit.
  GXVStatus wait_for_swap_with_limit(bool once, u32 swap_id, u32 mode, u32 milliseconds);

  u32 display_width() const { return width_; }
  u32 display_height() const { return height_; }
  bool keeps_frame_on_screen() const { return keeps_frame_on_screen_; }
  u32 get_start_count() const { return start_count_; }
  bool is_display_size_known() const { return width_ && height_; }
  void get_display_size(Out<u32> width, Out<u32> height) const;
  // Returns the display's size divided by the host's scale, as the host's programs see it.
  GXVStatus get_scaled_size(ScaledSize* size) const;
  GXVStatus get_client_value(u32* value) const;
  void set_client_value(u32 value) { client_value_ = value; }
  // Sends the state of the framebuffer to the host, together with `argument`, which the host has specified in its
  // request.
  bool writeDebugInfo(u64 argument);
  void set_completion_value(u32 low, u32 high) { reports_.set_completion_value(low | u64{high} << 32); }
  GXVStatus set_default_framebuffer(Ref<GXV::Surface> surface);
  bool set_default_surface(const HostSurface* surface);
  bool set_default_picture(const HostSurface* surface, double, u64 address);
  void begin_stop();  // wakes all threads that wait for a swap

  // Settings of the host.
  bool resets_fraction = false;  // if true, swap_signal() resets the fraction of set_swap_fraction() to 0
  // If true, wait_for_swap() fails while the display's timings are stopped. Has no other effect.
  bool holds_power = false;
  bool has_fixed_rate = false, never_blanks = false;
  u32 benchmark_flags = 0;

  // --- For the pipe -------------------------------------------------------------------------------------------------
  // Returns the content of a layer after this request: that of the request, or the displayed one if the request does
  // not change the layer.
  const GXV::Layer& layer_after_swap(const GXV::SwapRequest& request, u32 layer) const {
    return request.has_layer(layer) ? request.layers[layer] : displayed_data().layer(layer);
  }
  const GXV::DisplayedData& displayed_data() const { return presenter_.displayed; }
  const GXV::SwapHistory& history() const { return history_; }

 protected:
  Gexpo(GXV::SwapPresenter::Display& presenter, GXV::DisplayPower::Display& power,
        std::function<bool()> is_host_asleep)
      : reports_(std::move(is_host_asleep)), presenter_(presenter, history_), power_(workloop, power) {}
  ~Gexpo() = default;

  bool start_tarmac_gated();  // called when the host's driver is ready
  // Resets the "settings of the host" above and `keeps_frame_on_screen_`. Called when the host's driver stops, because
  // the next driver expects the default values.
  void reset_host_settings();

  // --- Functions that the queue needs from the pipe -----------------------------------------------------------------
  virtual bool verify_swap(GXV::SwapRequest& request) = 0;  // called outside the gate; may change the request
  // `remaining` is the part of a frame's time that the host has not used. The pipe reports the opposite in the records
  // of frames: the part that the host has used, as a percentage.
  virtual void set_swap_fraction(double remaining) = 0;
  virtual void schedule_swaps() = 0;   // called when the queue has changed
  virtual void kick_swap_begin() = 0;  // called when a swap may be ready to begin

  // --- Before a swap begins -----------------------------------------------------------------------------------------
  bool drop_noop_swap();
  void drop_obsolete_swaps();
  void complete_queued_swap(GXV::SwapRequest& request, bool is_shown) {
    presenter_.complete_queued_swap(swap_queue_.remove(request), is_shown);
  }
  // Reports a completed swap.
  void report_completed_swap(const GXV::SwapRequest& request, bool is_shown, const GXV::SwapInfos& infos);
  // Completes the pending swap and all queued swaps without showing them, even if their layers are not ready.
  GXVStatus flush_swaps();
  // `time`: presentation time of the swap. `has_times`: whether swaps wait for their presentation times.
  GXVStatus submit_internal_swap(u32 intent, u64 time, bool has_times);
  Ref<GXV::SwapRequest> make_empty_swap(u32 intent);  // the swap empties every layer and is in no queue
  GXVStatus reset_default_swaps();

  void set_display_size(u32 width, u32 height) {
    width_ = width;
    height_ = height;
  }

  GXV::BootOptions boot_options_;
  GXV::SwapHistory history_;
  GXV::SwapReports reports_;
  // Threads sleep on this object until a swap ends.
  GXV::SwapQueue swap_queue_{history_, reports_};
  GXV::SwapPresenter presenter_;
  GXV::DisplayPower power_;
  GXV::FrameCounter frames_;
  // If true, swaps that change nothing are shown instead of being completed immediately.
  bool holds_noop_swaps = false;
  u32 last_shown_swap_id_ = 0;
  u32 default_swap_id_ = 0;  // the last swap that showed a default picture
  bool is_ready_ = false, is_stopping_ = false;
  bool keeps_frame_on_screen_ = false;     // whether only frames of the host may replace the displayed one
  Ref<GXV::Surface> default_framebuffer_;  // allocated by the host
  Ref<GXV::BufferDescriptor> debug_memory_;

  void report_frame_persistence();  // notifies the host if `keeps_frame_on_screen_` has changed

 private:
  Ref<GXV::SwapRequest> claim_swap_gated(const GXVSwap& swap, u32 swap_id);
  bool copy_layers(GXV::SwapRequest& request, const GXV::Surfaces& surfaces,
                   const Submission& submission) const;
  bool check_passthrough_layer(const GXV::Layer& layer) const;
  bool check_layer(const GXV::Layer& layer) const;
  bool must_drop_swap_immediately(bool can_report) const;
  GXVStatus verifyKeepOnScreen_gated(GXV::SwapRequest& request);
  GXVStatus check_blending_gated(const GXV::SwapRequest& request) const;
  const GXV::Layer& layer_after_queued_swaps(const GXV::SwapRequest& request, u32 layer) const;
  GXV::SwapRequest* find_swap(u32 swap_id) const;  // finds a swap that waits in the queue or is being shown
  bool can_wait_for_swap() const;                  // returns whether the caller may wait for a swap
  bool is_benchmarking() const { return boot_options_.benchmark_period || benchmark_flags & kBenchmarkFlag; }
  // Runs on `low_scheduler_`
  bool writeDebugInfoJob(ZLKDictionary& all, const GXV::SwapHistory& history, ZLKSerialize& output);
  bool add_swap_state(ZLKDictionary& to) const;
  bool send_debug_information(u64 argument, std::span<const std::byte> information);

  static constexpr u32 kBenchmarkFlag = 1 << 4;

  u64 default_address_ = 0;
  u32 width_ = 0, height_ = 0;
  u32 start_count_ = 0, client_value_ = 0;
  std::array<u32, kSwapLayerCount>
      last_swaps_{};  // the last swap that set each layer, even if it was dropped
  bool reported_keeps_frame_on_screen_ = false;
  Ref<UPAsynchronousScheduler> low_scheduler_;  // for work that may wait; created when it is needed
};
