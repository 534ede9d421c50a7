// The display pipe: its hardware blocks, in the order in which they are started and programmed, and its interrupts.
#pragma once
#include "display/blocks/abg.h"
#include "display/blocks/blend.h"
#include "display/blocks/block_trace.h"
#include "display/blocks/colour/colour_manager.h"
#include "display/blocks/colour/curve_lut_block.h"
#include "display/blocks/colour/prc.h"
#include "display/blocks/colour/white_point.h"
#include "display/blocks/config.h"
#include "display/blocks/dimming/pixel_compensation.h"
#include "display/blocks/dither.h"
#include "display/blocks/layer/layer_pipe.h"
#include "display/blocks/statistics/histogram.h"
#include "display/blocks/statistics/light.h"
#include "display/blocks/subpixels/block.h"
#include "display/blocks/swmpr.h"
#include "display/blocks/timing_generator.h"
#include "display/blocks/tunables.h"
#include "display/burnin/block.h"
#include "display/compensation/panel_compensation.h"
#include "display/cpu/panel_processor.h"
#include "display/library/event_source.h"
#include "display/pipeline/panel/accuracy_memory.h"
#include "display/pipeline/panel/colour.h"
#include "display/pipeline/panel/colour_accuracy.h"
#include "display/pipeline/panel/layer_headroom.h"
#include "display/pipeline/panel/panel_brightness.h"
#include "display/pipeline/panel/panel_temperature.h"
#include "display/pipeline/panel/picture_curves.h"
#include "display/pipeline/panel/picture_level.h"
#include "display/pipeline/pipe/clocks.h"
#include "display/pipeline/pipe/faults.h"
#include "display/pipeline/pipe/run_modes.h"
#include "display/protocol/call.h"
#include "display/vsh/processor.h"

class UnifiedPipeline;

namespace GXV {

class UPPipe final : public PipeServices, PropertyOwner, PropertyListener, VshDisplayServices {
 public:
  explicit UPPipe(UnifiedPipeline& framebuffer) : framebuffer_(framebuffer) {}

  // Start and power
  void init();
  bool did_boot(std::string_view panel);
  bool did_power_on();
  void will_power_off();
  void reset_hardware();  // called between power-off and power-on
  void stop_frame_output();
  void on_panel_stopped();
  void resume_frame_output() { is_stopped_ = false; }
  bool set_timing_enabled(bool on);  // returns false if nothing has changed
  bool late_init_tarmac();           // starts the functions that need the host's driver (late_start.cpp)
  RunModeManager& run_modes() { return run_modes_; }
  // The pipe always runs at its highest speed.
  GXVStatus set_perf_boost(u32 /*level*/, u32, u32) { return GXV_OK; }
  const RunModeManager& run_modes() const { return run_modes_; }

  // Programming of frames.
  // Refuses swaps that the pipe can't show, and widens layers whose source is too narrow to be read.
  bool verify_surfaces(SwapRequest& request);
  GXVStatus program_swap(SwapRequest& request, u32 frame_index, u8 (&planes)[4]);
  void swap_flush_stream(const SwapRequest& request);  // makes the hardware show the programmed frame
  void mark_all_registers_dirty();                     // the next frame must write all registers again
  bool accepts_frames() const { return creates_frames(run_modes_.current()) && !is_stopped_; }
  bool is_idle() const;
  void wait_until_idle() const;  // returns after 100 ms at the latest
  void on_swap_shown(u32 swap_id) { burn_in_.release_retired_tables(swap_id); }
  // Continues with the index of the frame that the hardware is showing or has shown last. Returns this index.
  u32 restart_frame_index();
  // Returns the colour space in the format of the host's driver.
  ScreenColourSpace get_ideal_screen_space() const;
  // Makes the calls to the host that the next frame may require. The host may cancel swaps before it answers, so these
  // calls are not possible while a swap is being programmed.
  void call_host_before_frame();
  void frame_presented(u64 time);  // called when a frame is displayed; `time` is in ticks
  bool read_limits();              // reads the limits of the pipe and reports them to the host
  void updateFrequencies() { clocks_.updateFrequencies(mode_ ? &*mode_ : nullptr); }
  void set_mode(const std::optional<PipeClocks::Timing>& mode);  // sets the mode of an external display
  // Sets the size and the timings of the frames for an external display's new mode. The display must be switched off.
  void set_frame_size(const DisplayTimings& timings);
  // `time` in ticks: when the next frame is due; this core may sleep until then.
  void set_wake_up_time(u64 time);
  // Adds the wear that the displayed pictures have caused while this core was asleep.
  void account_aot_time() { burn_in_.frame_done(frame_index_); }

  // Counters and statistics for the host.
  static constexpr u32 kCounterCount = 11;
  // Enables counter `n` if `wanted[n]` is not 0, and disables it otherwise.
  void enable_counters(const std::array<u32, kCounterCount>& wanted);
  UPBlock_BICS_v4& burn_in() { return burn_in_; }
  u32 frame_counter_mask() const { return frame_counter_mask_; }
  u32 read_block_status(u32 kind, u32 index);
  void start_picture_statistics(u64 frame_period);  // `frame_period` in ticks
  // Stores how much of the frame time the host has used. `remaining` is the part that is left for the pipe.
  void store_remaining_frame_time(double remaining);
  u32 host_frame_time_percentage() const { return host_frame_time_percentage_; }
  void fill_swap_info(SwapInfoBlobV2& info, bool is_current);
  PipeColourControl& colour() { return colour_; }
  PanelBrightness& brightness() { return brightness_; }
  PanelTemperature& temperature() { return temperature_; }
  PanelCompensation& compensation() { return compensation_; }
  UPBlock_WPC_UC& white_point() { return white_point_; }
  u64 handle_alss_message(u64 function, u64 data, u64 context) {
    return light_.alss_handler(function, data, context);
  }
  PanelMeasurements& panel_measurements() { return panel_measurements_; }
  VSHProcessor& vsh() { return vsh_; }
  bool timing_active_size(u32* width, u32* height) const;
  void get_max_source_size(u32* width, u32* height) const;
  bool max_planes(u32* planes) const { return planes && UPBlock_GenPipe_v2::max_planes(planes); }
  // Returns the picture that the boot loader shows.
  bool read_boot_surface(u32* format, InOut<std::array<u64, 3>> addresses,
                         InOut<std::array<u32, 3>> bytes_per_row) const;
  bool has_lcd_panel() const { return is_lcd; }
  // These functions take resources from the boot loader. The first is memory for buffers that are needed before the
  // host's driver starts. The second is a compensation of the panel's wear, which is used until the driver has provided
  // the history of the wear.
  void set_tz_region(Ref<KSQMemoryMap> memory) { burn_in_.set_memory(std::move(memory)); }
  void set_dbic_region(Ref<KSQMemoryMap> memory) { first_compensation_ = std::move(memory); }
  UPBlock_Config& configuration() { return config_; }
  UPBlock_Blend_v1& blender() { return blend_; }
  UPBlock_VFTG_v1& timing_block() { return timing_; }
  void on_calibration_changed(std::string_view key);  // may be called from any thread
  GXVStatus get_headroom(HeadroomRecord& record);

  void request_kpe() override;
  void set_block_int_enabled(const UPBlock& block, bool on) override;
  bool read_node_u32_array(const char* name, std::span<u32> values) override;
  u64 getClockFrequency(u32 index) override;
  u64 read_frequency(const char* name) override;
  void publish_u64(const char* name, u64 value) override;
  std::vector<u8> read_host_product_property(const char* name) override;
  std::vector<u8> read_host_display_property(const char* name) override;
  void publish(const char* name, u32 value) override;
  void publish_boolean(const char* name, bool value) override;
  void publish_brightness_scale(u32 scale) override;
  BrightnessLimits get_bright_extrema() override;
  std::optional<s32> read_temperature() override;
  void on_run_mode_changed(bool is_normal) override;
  void set_panel_access_by_controller(bool on) override;
  bool is_changing_mode() const override;
  bool is_panel_off() const override;

 private:
  static constexpr u32 kPlaneCount = LayerCrossbar::kPlaneCount;

  // Asks the host for the panel's colour space again if its last answer was "unknown".
  void update_unknown_screen_space();
  void program_active_region(const SwapRequest& request, const LayerCrossbar& crossbar);
  bool measures_wear_in_always_on_mode(const SwapRequest& request);
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  bool is_panel_ready() const override;
  bool has_panel_history() const override { return burn_in_.can_access_hw(); }
  void enable_vsh_measurement(bool on) override;
  void set_vsh_value(u32 value) override;
  bool setup_tunables_base_target(std::string_view name);
  void choose_burn_in_processor();
  bool start_burn_in_compensation();
  void on_property_set(RuntimeProperty) override { set_interrupts_enabled(interrupts_enabled_); }
  void set_interrupts_enabled(bool on);
  // Calls a function of all blocks. Stops at the first block that fails, and returns false.
  bool for_all_blocks(const char* caller, const char* step_name, bool (UPBlock::*visit)());
  bool int_filter();  // called in interrupt context
  void int_handler();
  void on_wake_up();
  void load_calibrations();
  void update_picture_statistics();
  void end_picture_statistics();

  UnifiedPipeline& framebuffer_;
  std::array<UPInterruptEventSource, 5> interrupts_;
  UPInterruptEventSource load_calibrations_;
  // Mask of the changed calibrations, by their index in `kCalibrations`; accessed atomically.
  u32 changed_calibrations_ = 0;
  u32 muted_interrupts_ = 0;
  bool interrupts_enabled_ = false;
  u32 pending_interrupts_ = 0;  // interrupts that `int_handler` has not handled yet; accessed atomically
  // Times in ticks: when the current frame was started, and when the display's controller last captured a frame to
  // measure the wear of the panel (see measures_wear_in_always_on_mode()).
  u64 frame_start_ = 0, last_capture_ = 0;
  u32 frame_counter_mask_ = 0, host_frame_time_percentage_ = 0;
  // Counts frames in all blocks, even if the host's driver has not enabled their counters.
  bool adds_up_all_ = false;
  u32 burn_in_option_ = 0;  // selects where the history of the panel's wear is stored
  Ref<KSQMemoryMap> first_compensation_;
  // Index of the frame that was programmed last, possibly by a previous run of the image.
  u32 frame_index_ = 0;
  bool is_stopped_ = false;
  bool was_partial_ = true;  // whether the last frame updated only a part of the panel
  bool skips_checks_ = false;
  PipeClocks clocks_{*this};
  std::optional<PipeClocks::Timing> mode_;

  Property<RuntimeProperty::enablePartialUpdate> updates_parts_{properties, true};
  // Bits per pixel of a compressed picture (average and maximum, 16.16), which the host can read
  Property<RuntimeProperty::maxAvgBpp> average_bits_{properties, 0};
  Property<RuntimeProperty::maxPeakBpp> max_bits_{properties, 0};
  // Mask of the scaling optimizations (display/surfaces/scaling.h) that the host has disabled.
  Property<RuntimeProperty::disableDisplayOptimize> forbidden_shortcuts_{properties, *this, 0};

  // The hardware blocks. The arrays below define the order in which they are started and programmed.
  UPBlock_Tunables_v1 tunables_{stream};
  UPBlock_Config config_{*this};
  UPBlock_VFTG_v1 timing_{*this};
  UPBlock_GenPipe_v2 planes_[kPlaneCount]{{*this, 0}, {*this, 1}};
  PipeFaults faults_{*this, planes_};
  UPBlock_Blend_v1 blend_{*this};
  UPBlock_PRC_v2 prc_{*this};
  UPBlock_ColorManager colour_manager_{*this, prc_};
  ColourMatrices matrices_;
  PanelCompensation compensation_{*this, matrices_.primary};
  UPBlock_WPC_UC white_point_{*this, compensation_};
  UPBlock_Dither_v3 dither_{*this};
  UPBlock_ABG abg_{*this};
  UPBlock_CDFD_v1 histogram_{*this};
  AveragePictureLevel picture_level_{*this, histogram_};
  // Whether the statistics of the pictures are kept; set when the host has started and requests them.
  bool counts_pictures_ = false;
  UPInterruptEventSource count_picture_;  // runs after the frame events have been handled
  UPBlock_CurveLUT curves_{*this};
  UPBlock_ALSS_v1 light_{*this};
  UPBlock_BICS_v4 burn_in_{*this};
  UPBlock_SPUC_v1 subpixels_{*this};
  PanelProcessor panel_processor_{*this};
  UPBlock_PCC_v1 pixel_compensation_{*this, panel_processor_};
  LateralLeakageHandler lateral_leakage_{*this};
  VSHProcessor vsh_{*this, *this, white_point_.matrix()};
  UPBlock* const blocks_[16]{&config_, &timing_,         &planes_[0],   &planes_[1],
                             &blend_,  &colour_manager_, &white_point_, &prc_,
                             &dither_, &histogram_,      &curves_,      &burn_in_,
                             &light_,  &subpixels_,      &abg_,         &pixel_compensation_};
  UPBlock* const interrupted_[2]{&light_, &pixel_compensation_};  // the blocks that have interrupts
  const struct {
    UPBlock& block;
    TracedBlock name;
  } programmed_[12]{{colour_manager_, TracedBlock::colour_manager},
                    {white_point_, TracedBlock::white_point},
                    {prc_, TracedBlock::prc},
                    {dither_, TracedBlock::dither},
                    {timing_, TracedBlock::timing_generator},
                    {histogram_, TracedBlock::histogram},
                    {abg_, TracedBlock::abg},
                    {burn_in_, TracedBlock::burn_in},
                    {curves_, TracedBlock::curves},
                    {light_, TracedBlock::light},
                    {subpixels_, TracedBlock::subpixels},
                    {config_, TracedBlock::configuration}};
  UPBlock_SWMPR panel_settings_{*this};
  RunModeManager run_modes_{framebuffer_, *this, {histogram_, panel_settings_, faults_}};

  struct Calibration {
    std::string_view key;        // may end with a star, which matches any text
    bool (*load)(UPPipe& pipe);  // returns false if there is no valid data
    bool is_announced = false;   // whether loading this calibration is written to the log

    bool matches(std::string_view name) const {
      return key.ends_with('*') ? name.starts_with(key.substr(0, key.size() - 1)) : name == key;
    }
  };
  static bool reload_bics_param_set(UPPipe& pipe);
  static const Calibration kCalibrations[];

  PipeColourControl colour_{matrices_, colour_manager_, white_point_, compensation_};
  PanelBrightness brightness_{*this,
                              white_point_.matrix(),
                              {planes_, burn_in_, subpixels_, pixel_compensation_, compensation_,
                               lateral_leakage_, vsh_, panel_settings_}};
  PictureCurves picture_curves_{*this, {blend_, colour_manager_, prc_, white_point_.matrix()}};
  LayerHeadroom headroom_{matrices_.picture, picture_curves_.state()};
  PanelTemperature temperature_{*this, compensation_, burn_in_, lateral_leakage_, panel_settings_};
  PanelMeasurements panel_measurements_{*this, save_colour_accuracy_record};
};

}  // namespace GXV
