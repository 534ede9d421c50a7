// Decides when frames are created. The host can specify the presentation time of a frame. The pipe and this core may
// sleep until shortly before. If there are new settings but the host sends no frame, the firmware creates a frame that
// applies the settings.
//
// While the host is asleep, the display is only on while a frame is due. Between the frames, the panel refreshes itself.
#pragma once
#include <optional>

#include "display/framebuffer/swap_queue.h"
#include "display/library/event_monitor.h"
#include "display/link/link.h"
#include "display/pipeline/swaps/activity_holds.h"
#include "display/registry/runtime_properties.h"

namespace GXV {

class FramePacing final : PropertyOwner, PropertyListener {
 public:
  class Display {
   public:
    virtual bool supports_always_on() const = 0;
    virtual bool is_enabled() const = 0;
    virtual bool has_timings() const = 0;
    virtual bool is_asleep() const = 0;  // whether the panel refreshes itself, without timings
    virtual bool is_swap_pending() const = 0;
    virtual bool is_panel_ready() const = 0;  // whether the panel can receive frames
    virtual void set_enabled(bool on) = 0;
    virtual void keep_core_awake(bool on) = 0;
    virtual void set_wake_up_time(u64 time) = 0;  // this core may sleep until `time` (ticks)
    virtual GXVStatus submit_internal_swap(u32 intent) = 0;
    virtual void swap_begin_gated() = 0;

   protected:
    ~Display() = default;
  };

  FramePacing(Display& display, PropMgr& properties, const SwapQueue& queue)
      : display_(display), queue_(queue), is_always_on_(properties, *this, false) {
    setup_aot_watcher(properties);
  }
  void init(KSQ_workloop& workloop);

  // Returns whether always-on mode is selected. In this mode, frames have presentation times, and the core sleeps
  // between them.
  bool aot_enabled() const { return is_always_on_; }
  // Returns whether the host is asleep in always-on mode and accepts no calls.
  bool is_aot_active() const { return is_always_on_ && !link_suspended && !link_resumed; }

  // Functions for frames with presentation times. The host sends such frames in groups, with pauses in which this core
  // can sleep.
  void schedule_swaps();  // called when the queue has changed
  void stop() { schedule_presentation_wakeup(false); }
  void delay_swap_begin(u64 time);
  void on_wake_up_time();  // called shortly before the time that was passed to set_wake_up_time()
  void on_frame_started();
  void on_frame_shown(u32 swap_id);
  bool is_adjacent_to_pause(u32 swap_id) const {
    return swap_id == last_before_pause_ || swap_id == first_after_pause_;
  }
  // Returns the presentation time for a frame that the firmware creates.
  u64 submission_time(u32 intent, const SwapRequest* pending) const;

  // Functions for the time while the host is asleep in always-on mode.
  void on_host_asleep();
  void on_host_awake();
  // Called when the host enables or disables the display. It may do this before on_host_awake() is called, which must not
  // change the display again.
  void on_host_request() { was_enabled_.reset(); }
  void on_swap_completed();
  // Must be triggered when this core wakes up.
  UPInterruptEventSource& power_change_event() { return display_update_; }
  // Switches the display on for new settings. They only take effect with a frame, so this function creates an additional
  // frame if the next one is due much later.
  void schedule_wake_up_frame();

  // New settings are applied with the next frame. If the host sends none, the firmware creates one.
  void request_kpe();
  bool consume_pending_settings();  // returns whether the frame applies new settings
  void on_frame_failed();           // keeps the new settings for the next frame
  void on_no_frame_ready();  // called when no swap is ready; schedules a frame if there are new settings
  void frame_done(u64 time) { last_frame_time_ = time; }
  u64 last_frame_time() const { return last_frame_time_; }  // time of the last frame, in ticks

 private:
  void arm_kpe_timer();
  void submit_settings_frame();
  void schedule_presentation_wakeup(bool keeps_timer);
  void delayed_swap_begin() { display_.swap_begin_gated(); }
  void submit_wake_up_frame();
  void setup_aot_watcher(PropMgr& properties) {
    properties.add_listener(RuntimeProperty::brightnessLevel, *this);
  }
  void on_property_set(RuntimeProperty) override;
  GXVStatus on_property_changed(RuntimeProperty, bool) override;
  bool is_next_frame_after_pause() const;
  bool is_frame_due() const;
  // Returns whether the display is on and shows a frame, or needs another one for new settings.
  bool is_in_use() const {
    return display_.has_timings() && (display_.is_swap_pending() || has_pending_settings_);
  }
  void update_display();
  void restore_display();
  void keep_core_awake(bool on);

  Display& display_;
  const SwapQueue& queue_;
  Property<RuntimeProperty::enableAOT> is_always_on_;
  ActivityHolds holds_;
  UPEventMonitor settings_frame_, delayed_begin_, wake_up_;
  UPInterruptEventSource display_update_;
  // IDs of the last swap before the next long pause between frames, and of the first one after it.
  u32 last_before_pause_ = 0, first_after_pause_ = 0;
  u64 delayed_until_ = 0, last_frame_time_ = 0;
  bool has_pending_settings_ = false;  // there are settings that no frame has applied yet
  bool holds_core_ = false;            // whether this core is kept awake
  // Whether the display was enabled when the host went to sleep; empty once the host controls it again.
  std::optional<bool> was_enabled_;
};

}  // namespace GXV
