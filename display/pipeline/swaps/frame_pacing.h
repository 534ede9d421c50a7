// Decides when frames are created. The host can specify the presentation time of a frame. The pipe and this core may
// sleep until shortly before. If there are new settings but the host sends no frame, the firmware creates a frame that
// applies the settings.
#pragma once
#include "display/framebuffer/swap_queue.h"
#include "display/library/event_monitor.h"
#include "display/pipeline/swaps/activity_holds.h"

namespace GXV {

class FramePacing {
 public:
  class Display {
   public:
    // Whether always-on mode is selected: frames have presentation times, and the core sleeps between them.
    virtual bool aot_enabled() const = 0;
    virtual bool is_host_asleep() const = 0;  // whether the host is asleep and always-on mode is selected
    virtual bool has_timings() const = 0;
    virtual bool is_asleep() const = 0;           // whether the panel refreshes itself, without timings
    virtual void set_wake_up_time(u64 time) = 0;  // this core may sleep until `time` (ticks)
    virtual void sleep_until_next_frame() = 0;    // switches the display off until the next frame
    virtual void wake_for_frame() = 0;            // switches the display on again
    virtual GXVStatus submit_internal_swap(u32 intent) = 0;
    virtual void swap_begin_gated() = 0;

   protected:
    ~Display() = default;
  };

  FramePacing(Display& display, const SwapQueue& queue) : display_(display), queue_(queue) {}
  void init(KSQ_workloop& workloop);

  // Functions for frames with presentation times. The host sends such frames in groups, with pauses in which this core
  // can sleep.
  void schedule_swaps();  // called when the queue has changed
  void stop() { schedule_presentation_wakeup(false); }
  void delay_swap_begin(u64 time);
  void on_host_asleep();
  void on_wake_up_time();
  void on_frame_started();
  void on_frame_shown(u32 swap_id);
  bool is_adjacent_to_pause(u32 swap_id) const {
    return swap_id == last_before_pause_ || swap_id == first_after_pause_;
  }
  // Returns the presentation time for a frame that the firmware creates.
  u64 submission_time(u32 intent, const SwapRequest* pending) const;

  // In always-on mode, the next frame may be due much later, but new settings only take effect with a frame. These
  // functions then create an additional frame. Call schedule_wake_up_frame() after waking the display for new settings.
  void schedule_wake_up_frame();
  void brightness_changed();

  // New settings are applied with the next frame. If the host sends none, the firmware creates one.
  void request_kpe();
  bool consume_pending_settings();  // returns whether the frame applies new settings
  void on_frame_failed();           // keeps the new settings for the next frame
  void on_no_frame_ready();  // called when no swap is ready; schedules a frame if there are new settings
  bool has_pending_settings() const { return has_pending_settings_; }
  void frame_done(u64 time) { last_frame_time_ = time; }
  u64 last_frame_time() const { return last_frame_time_; }  // time of the last frame, in ticks

 private:
  void arm_kpe_timer();
  void submit_settings_frame();
  void schedule_presentation_wakeup(bool keeps_timer);
  void delayed_swap_begin() { display_.swap_begin_gated(); }
  void submit_wake_up_frame();
  bool is_next_frame_after_pause() const;

  Display& display_;
  const SwapQueue& queue_;
  ActivityHolds holds_;
  UPEventMonitor settings_frame_, delayed_begin_, wake_up_;
  // IDs of the last swap before the next long pause between frames, and of the first one after it.
  u32 last_before_pause_ = 0, first_after_pause_ = 0;
  u64 delayed_until_ = 0, last_frame_time_ = 0;
  bool has_pending_settings_ = false;  // there are settings that no frame has applied yet
};

}  // namespace GXV
