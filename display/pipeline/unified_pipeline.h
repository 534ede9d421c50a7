// The complete framebuffer of a display. It implements the functions that `Gexpo` offers the host, with the pipe and
// the panel's link. It combines the classes that show one swap after the other (framebuffer/swap_presenter.h), decide
// when a frame begins (frame_pacing.h), switch the display on and off (display_power.h), and light the panel
// (panel_lighting.h).
#pragma once
#include "display/framebuffer/frame_info.h"
#include "display/framebuffer/gexpo.h"
#include "display/link/link.h"
#include "display/pipeline/external_display.h"
#include "display/pipeline/panel/panel_lighting.h"
#include "display/pipeline/pipe/pipe.h"
#include "display/pipeline/swaps/frame_pacing.h"
#include "display/registry/published_properties.h"
#include "display/registry/reporters.h"
#include "display/video/video_interface.h"

class UnifiedPipeline final : public Gexpo,
                              GXV::SwapPresenter::Display,
                              GXV::FramePacing::Display,
                              GXV::DisplayPower::Display,
                              VideoInterface::Listener,
                              GXV::PanelLightUpSequence::Panel,
                              GXV::ExternalDisplay::Pipe {
 public:
  static UnifiedPipeline& instance();

  bool init_ignix();          // after this call, the host's boot loader may use the display
  bool start_ignix();         // starts the display's hardware, if `init_ignix` could not do it yet
  bool start_tarmac_gated();  // called when the host's driver has started
  void stop();                // called when the host's driver stops; another driver may start later
  // Called before the host sleeps; `is_full`: this coprocessor will lose its power, too.
  void quiesce(bool is_full);

  GXVStatus set_digital_out_mode(u32 colour_id, u32 timing_id);  // only works for external displays
  GXVStatus set_brightness_level(u32 level);
  void signal_headless_start() { headless_.trigger(); }  // there is no panel; may be called from any thread
  // The panel has started; may be called from any thread. The panel counts as empty at once, because its link may be
  // ready before the event is handled.
  void signal_panel_start() {
    __atomic_store_n(&is_panel_empty_, true, __ATOMIC_RELAXED);
    if (lights_panel()) pipe_.brightness().hold();
    panel_start_.trigger();
  }

  // The following functions are called by the host (host_requests.cpp).
  u32 system_type() const { return pipe_.system_type; }  // returns a SystemType
  GXVStatus check_external_link_support(u32) const;
  bool refresh_digital_out_mode();  // returns whether the size of the display is known
  bool refresh_headless_display();
  u32 find_display_width() {
    update_display_size();
    return display_width();
  }
  u32 find_display_height() {
    update_display_size();
    return display_height();
  }
  u32 refresh_rate() const;  // returns the refresh rate of the link's current mode, in Hz
  u64 bandwidth();           // returns how many microseconds the pipe takes to process a picture; 0: unknown
  bool get_refresh_timing(FrameTiming* timing, bool fixed_rate) const;
  bool setDisplayRefreshProperties();
  // Reads the temperature that the host's power unit measures; returns false if the host has no power unit.
  bool update_display_temperature();
  void publishIdleCachingMethod(u32 method) { setPropertyU32("IdleCachingMethod", method); }
  bool set_timing_enabled(bool on);  // returns false if nothing has changed or the panel has no power
  bool aot_enabled() const override { return pacing_.aot_enabled(); }
  bool is_aot_active() const { return pacing_.is_aot_active(); }
  void end_frame_pacing() override;
  GXVStatus request_backlight_modulation(u32 on);
  GXVStatus set_brightness_correction(u32 factor);  // `factor` has 16 fractional bits
  GXVStatus set_color_remap_mode(u32 mode);
  GXVStatus set_colour_remapping(u32 on) { return set_color_remap_mode(on != 0); }
  GXVStatus get_color_remap_mode(u32* mode) const;
  GXVStatus applyProperty(u32 id, u32 value);
  void apply_property(u32 id, u32 value) { static_cast<void>(applyProperty(id, value)); }
  bool has_vsh_calibration();  // returns whether the current panel has a VSH calibration
  GXVStatus getProp(u32 id, u32* value) const;
  GXVStatus getPropRTPForName(std::string_view name, u32* id) const;
  CallStatus get_traced_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                              u64 length, PipeBlockRecord& record) const;

  GXVStatus set_parameter(u32 id, std::span<const u64> values);
  GXVStatus set_parameters(u32 id, const std::array<u64, 4>& values, u32 count);
  // Called when no program uses the display any more; shows the default picture.
  void disp_has_no_clients(Out<u32> power_level);
  GXVStatus set_power_state_gated(u64 value, bool is_display_state, Out<u32> power_level);

  bool has_timings() const override { return power_.has_timings(); }
  VideoInterface& video_interface() override { return *video_; }

  // The following functions are called by the pipe.
  // `frame_done_gated` is called when a frame is displayed, and then repeatedly until another frame follows.
  void frame_done_gated(u32 frame_id);
  void request_kpe() { pacing_.request_kpe(); }  // requests a frame, even if the host sends none
  void flush_stream();                           // makes the programmed registers take effect now
  void swap_begin_gated() override;
  void signal_swap_begin() { swap_begin_.trigger(); }  // may be called from any thread
  void kick_swap_begin() override { signal_swap_begin(); }
  // Returns false if there is no such property.
  bool read_node_u32_array(const char* name, std::span<u32> values);

  // These functions change the display's properties in the host's registry.
  void setPropertyU32(const char* name, u32 value) { published_.set(name, value); }
  void setPropertyBool(const char* name, bool value) { published_.set_boolean(name, value); }
  void removeProperty(const char* name) override;
  void send_stored_properties() { published_.flush(); }  // sends changes from while the host was asleep
  // Returns the result of the host call D105, a number that describes the display. At present, no code needs it. The
  // host's driver must have started.
  u32 query_host_D105() const;

  // Returns null while the host does not read the reports or is asleep.
  GXVSimpleReporter* display_reporter() {
    return reporters_ && !is_aot_active() ? &reporters_->display : nullptr;
  }
  void reset_display_gated();       // resets the display and programs all registers again
  void emergency_shutdown_gated();  // called when the display's controller hangs
  bool is_swap_pending() const override { return presenter_.pending(); }
  void on_wake_up_time() { pacing_.on_wake_up_time(); }  // called shortly before the time of a frame
  bool is_adjacent_to_pause(u32 swap_id) const { return pacing_.is_adjacent_to_pause(swap_id); }
  void schedule_swaps() override { pacing_.schedule_swaps(); }

  bool is_refreshing_panel() const { return timings_enabled_; }  // whether the pipe is refreshing the panel
  bool is_changing_mode() const { return external_.is_changing_mode(); }
  // Returns false if the host controls the panel itself, or if the display has not been started yet.
  bool lights_panel() const { return video_->requires_light_up_call(); }

  void add_frame_info(const FrameInfo& info) { frame_info_.add(info); }

  GXV::UPPipe& pipe() { return pipe_; }
  GXV::PropMgr& properties() { return pipe_.properties; }

 private:
  UnifiedPipeline() : Gexpo(*this, *this, [this] { return is_aot_active(); }) {}

  // --- Showing one swap after the other (swap_begin.cpp) ------------------------------------------------------------
  bool can_begin_swap() const;
  bool is_next_swap_ready();
  // Returns whether swaps wait for their presentation times. The pipe receives such a frame only shortly before its
  // time, because it can't be withdrawn from the display's controller, and no other frame can overtake it.
  bool waits_for_presentation_times() const { return aot_enabled() || pipe_.run_modes().is_normal(); }
  void retire_next_swap();
  void begin_next_swap();
  GXVStatus program_swap(GXV::SwapRequest& request, u32 frame_index, u8 (&planes)[4]) override;
  void mark_all_registers_dirty() override;
  bool is_discarding_frames() const override { return pipe_.run_modes().run_mode_change_pending(); }
  u32 requested_frame_counter_mask() const override {
    return is_aot_active() ? 0 : pipe_.frame_counter_mask();
  }
  void fill_swap_info(SwapInfoBlobV2& info, bool is_current) override {
    pipe_.fill_swap_info(info, is_current);
  }
  void after_swap_complete(GXV::SwapRequest& request, bool is_shown, const GXV::SwapInfos& infos) override;
  void on_ready_for_next_swap() override { signal_swap_begin(); }
  GXVStatus set_perf_boost(u32 level, u32 first, u32 second) {
    return pipe_.set_perf_boost(level, first, second);
  }
  void on_swap_shown(const GXV::SwapRequest& request);  // called when the swap was displayed by a frame
  // Reports the swap as shown, although the panel may not have received its frame. A panel without a picture stays dark.
  void count_as_shown(const GXV::SwapRequest& request);
  void requeue_pending_swap();
  void flush_queued_swaps_gated();
  GXV::SwapRequest* next_swap_to_flush() const;  // returns null if all other swaps stay in the queue
  bool verify_swap(GXV::SwapRequest& request) override { return pipe_.verify_surfaces(request); }
  void set_swap_fraction(double remaining) override { pipe_.store_remaining_frame_time(remaining); }
  void measure_frame_duration(u64 now);

  // --- Deciding when a frame is created (frame_pacing.h) ------------------------------------------------------------
  bool supports_always_on() const override { return video_->supports_always_on(); }
  bool is_enabled() const override { return power_.is_enabled(); }
  bool is_asleep() const override { return power_.is_asleep(); }
  bool is_panel_ready() const override { return video_->is_link_ready(); }
  void set_enabled(bool on) override { static_cast<void>(power_.set_display_state_gated({.enabled = on})); }
  void keep_core_awake(bool on) override;
  void set_wake_up_time(u64 time) override { pipe_.set_wake_up_time(time); }
  GXVStatus submit_internal_swap(u32 intent) override {
    return Gexpo::submit_internal_swap(intent, pacing_.submission_time(intent, presenter_.pending()),
                                       waits_for_presentation_times());
  }
  void on_host_power_changed();

  // --- Start --------------------------------------------------------------------------------------------------------
  void read_display_role();
  bool boot_failure(const char* reason) const;  // writes the reason to the log; always returns false
  void parse_RTP_boot_args();
  bool start_hardware();
  bool start_hardware_ignix_gated();
  bool boot_and_power_on(bool was_on);
  bool boot_pipe();
  bool abort_start();  // switches everything off after a failed start; always returns false
  void finish_or_drop_swaps();
  void stop_hardware();
  void send_state_to_host();
  void start_statistics_reports();

  // --- The host's numbered parameters (parameters.cpp) --------------------------------------------------------------
  GXVStatus apply_parameter(u32 id, std::span<const u64> values);
  GXVStatus set_edr_scale(u32 value);

  // --- Switching on and off (display_state.cpp) ---------------------------------------------------------------------
  void await_pending_swap() override;
  bool can_use_link() const override;
  // `has_started_power_change`: whether the caller has already started a change of the display's power, so that this
  // function must not start one.
  void update_power_for_link(bool has_started_power_change);
  void set_asleep(bool on) override;
  void blank_panel() override;
  void start_timing_generator() override;
  void stop_timing_generator() override;
  void on_timing_generator_stopped() override;
  void unblank_panel() override;
  void on_light_up_allowed() override { link_ready_gated(false); }
  void on_display_state_changed(bool has_timings, bool is_visible) override;
  void start_pipe();
  void start_frame_output();
  void show_blank_frame();
  void enable_timings_gated(bool on);
  void clear_up_pending_swap_gated();
  void set_device_power(bool on);
  void share_state_with_host() const { link_share_state({has_timings(), last_shown_swap_id_}); }
  bool show_default_picture_and_wait(u32 intent);
  bool can_show_picture() const;
  bool disp_has_no_clients_gated();

  // --- Lighting the panel (lighting.cpp) ----------------------------------------------------------------------------
  void kfp_setup_gated(bool was_on);
  void link_ready_gated(bool changes_mode);
  bool can_be_lit() const override;
  bool has_displayed_layer() const override;
  bool is_panel_lit_by_host() override;
  void set_display_visible_gated(bool on) override;
  void on_panel_light_steady() override { swap_begin_gated(); }

  void update_display_size();  // does nothing if the size is already known

  // --- Events of the panel's link -----------------------------------------------------------------------------------
  void start_link();
  void on_link_ready() override;
  void on_link_stopped() override;
  void on_no_display_found() override { signal_headless_start(); }
  void set_earliest_light_up_time(u64 time) override;
  // This pipe has no encoder, so it can't send compressed pictures over the link.
  GXVStatus fill_compression_parameters(const VideoMode&, CompressionParameters&) override {
    return GXV_UNSUPPORTED;
  }
  void become_headless_gated();
  void on_panel_started_gated();

  // --- The mode of the link (modes.cpp) -----------------------------------------------------------------------------
  GXVStatus on_mode_selected(u32 colour_id, u32 timing_id) override;
  GXVStatus mode_set_gated();  // adapts the pipe to the new mode
  void clear_mode_state();

  // --- External displays (external_display.h) -----------------------------------------------------------------------
  void on_connection_changed(bool is_connected) override;
  void on_display_lost(bool changes_mode) override;
  GXVStatus on_mode_changed() override;

  GXV::UPPipe pipe_{*this};
  GXV::FramePacing pacing_{*this, pipe_.properties, swap_queue_};
  // These properties are only used by tools on the host.
  GXV::Property<GXV::RuntimeProperty::debugUInt32> debug_word_{pipe_.properties, 0};
  GXV::Property<GXV::RuntimeProperty::darkBoot> starts_dark_{pipe_.properties, false};
  GXV::Property<GXV::RuntimeProperty::registerTraceEnable> traces_registers_{pipe_.properties, false};
  Ref<VideoInterface> video_ = make<NullVideoInterface>();
  GXV::UPInterruptEventSource headless_, panel_start_;

  PublishedProperties published_;
  GXV::FrameInfoBuffer frame_info_{pipe_.properties};
  std::unique_ptr<GXV::UPReporterMgr> reporters_;  // null if the host cannot read reports
  u32 not_ready_checks_ = 0;
  u64 settings_frame_count_ = 0;  // number of frames that the firmware has created to apply new settings
  bool boosts_performance_ = true;
  GXV::UPInterruptEventSource swap_begin_;

  GXV::UPInterruptEventSource host_power_;
  GXV::PanelLightUpSequence lighting_{*this};
  GXV::ExternalDisplay external_{workloop, *this};
  // Whether the panel has started and has received no picture yet; also written by other threads.
  bool is_panel_empty_ = false;

  bool has_booted_ = false;  // whether the pipe was started, which happens only once
  // These become true one after the other when the display is switched on. `has_device_power_`: the power was switched
  // on. `is_pipe_on_`: the pipe has started without a failure. `timings_enabled_`: the pipe refreshes the panel.
  bool has_device_power_ = false, is_pipe_on_ = false, timings_enabled_ = false;
};
