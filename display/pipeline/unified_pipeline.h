// The framebuffer's way to the glass: begins one swap after the other, has the pipe show it, and completes it when its
// frame is done. Around it the display goes on and off, frames wait for their time, and the panel's link comes and goes.
#pragma once
#include "display/framebuffer/frame_info.h"
#include "display/framebuffer/gexpo.h"
#include "display/library/event_monitor.h"
#include "display/link/link.h"
#include "display/pipeline/frame_ring.h"
#include "display/pipeline/panel_lighting.h"
#include "display/pipeline/pipe.h"
#include "display/registry/published_figures.h"
#include "display/registry/reporters.h"
#include "display/video/video_interface.h"

class UnifiedPipeline final : public Gexpo,
                              VideoInterface::Listener,
                              GXV::PropertyListener,
                              GXV::PanelLighting::Panel {
 public:
  static UnifiedPipeline& instance();

  bool init_ignix();          // the host's boot loader may use the display from now on
  bool start_tarmac_gated();  // its driver is there

  GXVStatus set_display_state_gated(const DisplayStateRequest& request) override;
  GXVStatus set_digital_out_mode(u32 colour_id, u32 timing_id);  // of a display that can be unplugged
  GXVStatus set_brightness_level(u32 level);
  void note_headless() { headless_.trigger(); }  // there is no panel; from any thread

  // For the host (host_requests.cpp)
  u32 system_type() const { return pipe_.system_type; }  // other than 0: not the usual device
  GXVStatus supports_external_link(u32) const;
  bool refresh_digital_out_mode();  // whether the display's size is known
  bool refresh_headless();
  u32 find_display_width() { return find_display_size(), display_width(); }
  u32 find_display_height() { return find_display_size(), display_height(); }
  u32 refresh_rate() const;  // Hz, of the link's mode
  u64 bandwidth();           // microseconds that the pipe's clock takes for one of its pictures; 0: unknown
  bool get_refresh_timing(FrameTiming* timing, bool fixed_rate) const override;
  bool update_display_temperature();  // from the host's power unit. False: it has none
  void publishIdleCachingMethod(u32 method) { setPropertyU32("IdleCachingMethod", method); }
  bool set_timing_enabled(bool on);   // of the panel. False: it was so, or has no power
  bool aot_enabled() const override;  // frames have times, and the core sleeps between them
  bool is_aot_active() const;         // while the host sleeps, which takes no calls then
  void end_pacing();
  GXVStatus request_backlight_modulation(u32 on);
  GXVStatus set_brightness_correction(u32 factor);  // 16 bits behind the point
  GXVStatus set_color_remap_mode(u32 mode);
  GXVStatus enable_colour_remapping(u32 on) { return set_color_remap_mode(on != 0); }
  GXVStatus get_color_remap_mode(u32* mode) const;
  GXVStatus applyProperty(u32 id, u32 value) override;
  void apply_property(u32 id, u32 value) { static_cast<void>(applyProperty(id, value)); }
  bool has_vsh_calibration();  // of the panel that is on
  GXVStatus getProp(u32 id, u32* value) const;
  GXVStatus getPropRTPForName(std::string_view name, u32* id) const;
  HostCode get_traced_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                            u64 length, BlockRecord& record) const;

  // For its boot loader
  bool has_timings() const { return has_timings_; }
  void let_controller_speak(bool on) { video_->let_controller_speak(on); }
  VideoInterface& video() { return *video_; }

  // For the pipe
  void frame_done_gated(u32 frame_id);  // on the glass; again and again, if nothing follows
  void request_kpe();                   // a frame is to follow soon, if the host has none
  void flush_stream();                  // what has been programmed counts now
  void swap_begin_gated() override;
  void signal_swap_begin() { swap_begin_.trigger(); }  // from any thread
  void kick_swap_begin() override { signal_swap_begin(); }
  bool read_node_u32_array(const char* name, std::span<u32> values);  // false: there is no such property

  // In the host's registry
  void setPropertyU32(const char* name, u32 value) { figures_.set(name, value); }
  void setPropertyBool(const char* name, bool value) { figures_.set_boolean(name, value); }
  void removeProperty(const char* name);
  u32 query_host_D105() const;  // a figure of the host's own; its driver is there

  GXVSimpleReporter* display_reporter() {  // null: nobody reads it, or the host sleeps
    return reporters_ && !is_aot_active() ? &reporters_->display : nullptr;
  }
  void reset_display_gated();       // and programs everything anew
  void emergency_shutdown_gated();  // of the display's controller, which does not go on
  bool is_swap_pending() const { return static_cast<bool>(pending_swap_); }
  bool is_beside_pause(u32 swap_id) const { return swap_id == near_swap_ || swap_id == far_swap_; }
  void schedule_swaps() override;

  bool is_changing_mode() const { return is_changing_mode_; }
  bool is_panel_ready() const { return video_->is_link_ready(); }
  void set_vsh_value(u32 value);  // of the panel

  void note_frame_info(const FrameInfo& info) { frame_info_.add(info); }

  GXV::UPPipe& pipe() { return pipe_; }
  GXV::PropMgr& properties() { return pipe_.properties; }

 private:
  // --- The road of a swap (swap_road.cpp) ---------------------------------------------------------------------------
  bool can_begin() const;
  bool next_is_ready();
  void retire_next();
  void begin_next();
  void program_pipe_gated();
  void give_up_frame();
  GXVStatus set_perf_boost(u32 level, u32 first, u32 second) {
    return pipe_.set_perf_boost(level, first, second);
  }
  FrameRecord& note_frame(GXV::SwapRequest& request);
  void swap_complete_gated();
  u32 notify_swap_done_gated(u32 swap_id, std::span<SwapInfoBlobV2> infos) override;
  void flush_queued_swaps_gated();
  bool verify_swap(GXV::SwapRequest& request) override { return pipe_.verify_surfaces(request); }
  void set_swap_fraction(double rest) override { pipe_.set_host_fraction(rest); }
  void apply_edr_scale(u32, float scale) override { pipe_.brightness().set_edr_scale(scale); }

  void count_frames(u64 now);

  // --- When a frame is made (pacing.cpp) ----------------------------------------------------------------------------
  void arm_kpe_timer();
  void kick_frame();
  bool defer_swap_reports() const override { return is_aot_active(); }
  void host_woke_up() override;
  void delay_swap_begin(u64 time);
  void schedule_presentation_wakeup(bool keeps_timer);
  void wake_up_frame();
  void setup_aot_watcher();
  void property_set(GXV::RuntimeProperty) override;
  u64 submission_time(u32 intent) const override;

  // --- Start --------------------------------------------------------------------------------------------------------
  void learn_role();
  bool start_hardware() override;
  bool start_hardware_ignix_gated();
  bool start_hardware_root_ignix(bool was_on);
  bool boot_pipe();
  bool give_up_start();  // false
  void stop_hardware() override;
  void introduce_to_host();
  void start_reports();

  // --- The host's numbered parameters (parameters.cpp) --------------------------------------------------------------
  GXVStatus parameter_changed(u32 id, std::span<const u64> values) override;
  GXVStatus set_panel_temperatures(const std::array<s32, 4>& temperatures);
  GXVStatus set_compensations(std::span<const u64> switches);
  GXVStatus reset_statistics(u32 group);

  // --- On and off (display_state.cpp) -------------------------------------------------------------------------------
  class PowerSequence;
  void queue_power_state_change();
  void end_power_sequence();
  void force_display_state(const DisplayStateRequest& request);   // even if the host handles the power
  void change_display_state(const DisplayStateRequest& request);  // within a sequence
  bool can_use_link() const;
  void start_timings();
  void start_pipe();
  void start_frames();
  void stop_timings();
  void show_blank_frame();
  void enable_timings_gated(bool on);
  void await_pending_swap();
  void settle_pending_swap();
  void set_device_power(bool on);
  void publish_shown_swap(u32 swap_id) override;
  void share_state() const { link_share_state({has_timings_, shown_swap_}); }
  bool has_controller_power() const override { return has_timings_; }

  // --- When the panel lights up (lighting.cpp) ----------------------------------------------------------------------
  void kfp_setup_gated(bool was_on);
  void link_ready_gated(bool changes_mode);
  bool can_be_lit() const override;
  bool shows_something() const override;
  bool is_lit_by_host() override;
  void set_light(bool on) override;
  void became_steady() override { swap_begin_gated(); }

  void find_display_size();  // if nobody has told it
  bool can_blank_display() const override { return timings_enabled_; }

  // --- From the panel's link ----------------------------------------------------------------------------------------
  void start_link();
  void link_ready() override;
  void link_refused() override { note_headless(); }
  void may_light_from(u64 time) override;
  // This pipe has no encoder.
  GXVStatus compress(const VideoMode&, CompressionParameters&) override { return GXV_UNSUPPORTED; }
  void become_headless_gated();

  // --- A display that can be unplugged (modes.cpp) ------------------------------------------------------------------
  void plugged(bool is_plugged) override;
  void plug_gated();
  void unplug_gated();
  void introduce_display();
  void hotplug_notify(bool is_plugged);  // tells the host
  void videointerface_filter_modes();    // and tells the host of those that the pipe can make
  GXVStatus mode_chosen(u32 colour_id, u32 timing_id) override;
  GXVStatus mode_set_gated();  // follows the link's mode
  GXVStatus set_digital_out_mode_impl(u32 colour_id, u32 timing_id);
  GXVStatus change_mode(u32 colour_id, u32 timing_id);
  void clear_mode_state();

  GXV::UPPipe pipe_{*this};
  GXV::Property<GXV::RuntimeProperty::enableAOT> stays_on_{pipe_.properties, false};
  // For the host's tools; nothing here depends on them.
  GXV::Property<GXV::RuntimeProperty::debugUInt32> debug_word_{pipe_.properties, 0};
  GXV::Property<GXV::RuntimeProperty::darkBoot> starts_dark_{pipe_.properties, false};
  GXV::Property<GXV::RuntimeProperty::registerTraceEnable> traces_registers_{pipe_.properties, false};
  Ref<VideoInterface> video_ = make<VideoInterfaceNone>();
  GXV::UPInterruptEventSource headless_;

  PublishedFigures figures_;
  GXV::FrameInfoBuffer frame_info_{pipe_.properties};
  std::unique_ptr<GXV::UPReporterMgr> reporters_;  // null: nobody can read them
  GXV::FrameRing frames_programmed_;
  u32 current_frame_ = 0, last_frame_ = ~0u;  // programmed last; of the last event
  u32 not_ready_checks_ = 0;
  u64 kicked_frames_ = 0;  // that have been shown
  bool boosts_performance_ = true;
  GXV::UPInterruptEventSource swap_begin_;

  UPEventMonitor frame_kick_, lost_frame_, delayed_begin_, wake_up_;
  GXV::PanelLighting lighting_{*this};
  u32 near_swap_ = 0, far_swap_ = 0;  // before and after a pause between frames
  bool watches_brightness_ = false;

  bool handles_power_ = false;  // since the start, if the host does not
  bool has_booted_ = false;     // the pipe, once
  bool has_device_power_ = false, is_pipe_on_ = false;
  u32 shown_swap_ = 0;
  bool has_timings_ = false, timings_enabled_ = false;
  bool is_visible_ = false;
  bool is_idle_always_on_ = false;           // without timings, as the panel refreshes itself
  u32 last_ticket_ = 0, served_ticket_ = 0;  // of power sequences; equal: there is none

  // Of a display that can be unplugged
  bool is_plugged_ = false, is_changing_mode_ = false;
  bool forces_mode_ = false;  // the next one is set even if the link has it already
  bool uses_link_ = false;    // which has been ready since the last change
};
