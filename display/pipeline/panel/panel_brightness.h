// Controls the brightness of the display, which the host sets in nits. Applies it to the panel, to the layers, and to
// the blocks that depend on the brightness.
#pragma once
#include <optional>

#include "display/blocks/dimming/pixel_compensation.h"
#include "display/blocks/layer/layer_pipe.h"
#include "display/blocks/subpixels/block.h"
#include "display/blocks/swmpr.h"
#include "display/burnin/block.h"
#include "display/compensation/lateral_leakage.h"
#include "display/compensation/panel_compensation.h"
#include "display/library/event_monitor.h"
#include "display/pipeline/panel/brightness_scale.h"
#include "display/pipeline/panel/dimming_ramp.h"
#include "display/stream/commands.h"
#include "display/vsh/processor.h"

namespace GXV {

class PanelBrightness final : PropertyOwner {
 public:
  struct Blocks {
    std::span<UPBlock_GenPipe_v2> layers;
    UPBlock_BICS_v4& burn_in;
    UPBlock_SPUC_v1& subpixels;
    UPBlock_PCC_v1& pixel_compensation;
    PanelCompensation& compensation;
    LateralLeakageHandler& leakage;
    VSHProcessor& vsh;
    UPBlock_SWMPR& panel_settings;
  };

  PanelBrightness(PipeServices& pipe, WPMatrixHandler& white, const Blocks& followers);

  void init(KSQ_workloop& workloop);
  bool did_boot();
  // Called when the display is switched on or off. These functions reset settings of the host. Since the host does not
  // notice a reset of the pipe, they must not be called then, nor did_power_on() after the panel has refreshed itself.
  void did_power_on();
  void will_power_off();
  // Sets the brightness again, because the panel was off or a new calibration has changed its brightness values.
  void rewrite_brightness();
  // When the panel was switched off and on, its memory contains no picture until the next frame, so the panel must stay
  // dark. Changes of its brightness therefore wait from `hold`, which any thread may call, until `release`.
  void hold() { __atomic_store_n(&is_held_, true, __ATOMIC_RELAXED); }
  void release();
  // Applies a new limit or white point to the panel's brightness. If the brightness changes, notifies the host.
  void update() { scale_.update_brightness_scale(); }
  void program_frame();    // stores the current dimming for frame_presented()
  void frame_presented();  // adapts the panel's brightness to the frame that is now displayed
  void publish_scale() const { scale_.publish_scale(); }
  // Reads the limits of the panel from its calibration; discards limits that the host has set.
  bool update_limits();
  void on_picture_level_changed(double level);  // average level of the picture; 1: completely white

  // Sets the factor by which the layers are dimmed while the dimming ramp (dimming_ramp.h) is active. Both 0 and 1 mean
  // full light.
  void set_dimming_factor(float part);
  // Like set_dimming_factor(), but the factor also applies while the dimming ramp is not active.
  void apply_edr_scale(float part);
  u32 level() const { return level_; }  // nits as a 16.16 number
  float requested_nits() const { return static_cast<float>(scale_.level()) / 65536; }  // 0: not set
  float nits() const { return scale_.shown_nits(); }  // the brightness that is set on the panel
  u32 update_count() const { return updates_; }       // number of times that the panel's brightness was set
  float gain() const { return dimming_.gain(); }

 private:
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  void brightness_changed(u32 nits);
  void apply_nits(float nits);
  template <typename Value>
  void schedule_panel_update(std::optional<Value>& pending_value, const Value& value);
  void update_panel();                        // sends the latest values to the panel; called by the worker
  void on_brightness_code_changed(u16 code);  // called by the worker
  void notify_brightness();
  void on_dimming_changed();
  void step_dimming_ramp();
  void write_dimming_command();

  PipeServices& pipe_;
  const Blocks blocks_;
  BrightnessCorrectionFactor correction_;
  BrightnessScale scale_;
  DimmingRamp dimming_;
  // Result of DimmingRamp::light_compensation_factor() for the frame that was programmed last; applied when it is
  // displayed.
  float light_compensation_ = 1;
  UPEventMonitor dimming_step_;
  RepeatableCommand dimming_command_;  // commands that write the layers' registers for the last dimming step
  // Calls the panel's service. The framebuffer must not do this itself, because the service may wait for it.
  Ref<UPAsynchronousScheduler> worker_;
  struct BrightnessLevel {
    float nits, picture;  // `picture`: average level of the picture
  };
  struct {
    std::optional<BrightnessLevel> level;
    std::optional<u32> nits, current;
  } pending_;  // values that the worker still has to send to the panel; protected by `lock_`
  _ksq_lock lock_;
  double picture_level_ = 0;
  u32 updates_ = 0;
  bool is_held_ = false, has_waiting_change_ = false;
  UPInterruptEventSource notify_brightness_;
  u16 brightness_code_ = 0;  // the panel's last brightness code; accessed atomically

  static constexpr u32 kNoValue = ~0u;
  Property<RuntimeProperty::brightnessLevel> level_;
  Property<RuntimeProperty::blNitsCap> cap_;
  // The host can use the next two properties to set the panel's brightness in nits (16.16) or its current directly;
  // kNoValue: not used.
  Property<RuntimeProperty::brightnessLevelMA> panel_nits_;
  Property<RuntimeProperty::brightnessLevelIDAC> panel_current_;
  Property<RuntimeProperty::ambientBrightness> surroundings_;
  Property<RuntimeProperty::enablePLCMode> follows_picture_;
};

}  // namespace GXV
