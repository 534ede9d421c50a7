// How bright the display is to be, and everybody who has to know. The host says it in nits; the panel, the layers and the
// blocks behind them follow, each as far as it can.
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
  struct Followers {
    std::span<UPBlock_GenPipe_v2> layers;
    UPBlock_BICS_v4& burn_in;
    UPBlock_SPUC_v1& subpixels;
    UPBlock_PCC_v1& pixel_compensation;
    PanelCompensation& compensation;
    LateralLeakageHandler& leakage;
    VSHProcessor& vsh;
    UPBlock_SWMPR& panel_settings;
  };

  PanelBrightness(PipeServices& pipe, WPMatrixHandler& white, const Followers& followers);

  void init(KSQ_workloop& workloop);
  bool did_boot();
  void did_power_on();
  void will_power_off();
  void tell_panel();       // again: it has been off, or its values mean something else
  void program_frame();    // whose layers give as much light as there is now
  void frame_presented();  // that one, so the panel follows
  void tell_scale() const { scale_.tell_scale(); }
  bool update_limits();                      // to the panel's; what the host has set ends
  void picture_level_changed(double level);  // average, 1: it is white

  void set_dimming_factor(float part);  // of their light that layers are to give; 0: all
  void apply_edr_scale(float part);     // the same, of a host that leaves the dimming to this pipe
  u32 level() const { return level_; }  // nits in 16.16
  float wanted_nits() const { return static_cast<float>(scale_.level()) / 65536; }  // 0: nobody has said any
  float nits() const { return scale_.shown_nits(); }  // that the panel has been told
  u32 updates() const { return updates_; }            // how often
  float gain() const { return dimming_.gain(); }

 private:
  GXVStatus property_changed(RuntimeProperty id, bool is_new) override;
  void brightness_changed(u32 nits);
  void show_nits(float nits);
  template <typename Value>
  void tell_soon(std::optional<Value>& what, const Value& value);
  void tell_now();                         // called by the worker, as the next one
  void brightness_code_changed(u16 code);  // of the panel
  void notify_brightness();
  void dimming_changed();
  void step_dimming_ramp();
  void write_dimming_command();
  void update() { scale_.update_brightness_scale(); }  // if something has changed

  PipeServices& pipe_;
  const Followers followers_;
  BrightnessCorrectionFactor correction_;
  BrightnessScale scale_;
  DimmingRamp dimming_;
  float missing_light_ = 1;  // of the frame that has been programmed last
  UPEventMonitor dimming_step_;
  PinnedCommand dimming_command_;        // the layers' registers for the last step
  Ref<UPAsynchronousScheduler> worker_;  // the panel's service may wait for the framebuffer
  struct Level {
    float nits, picture;  // that one's average level
  };
  struct {
    std::optional<Level> level;
    std::optional<u32> nits, current;
  } untold_;  // what the worker has still to tell the panel; guarded by lock_
  _ksq_lock lock_;
  double picture_level_ = 0;
  u32 updates_ = 0;
  UPInterruptEventSource notify_brightness_;
  u16 brightness_code_ = 0;  // changed atomically

  static constexpr u32 kNothing = ~0u;
  Property<RuntimeProperty::brightnessLevel> level_;
  Property<RuntimeProperty::blNitsCap> cap_;
  // Panels that are told something else than a level; kNothing: this one is not.
  Property<RuntimeProperty::brightnessLevelMA> panel_nits_;
  Property<RuntimeProperty::brightnessLevelIDAC> panel_current_;
  Property<RuntimeProperty::ambientBrightness> surroundings_;
  Property<RuntimeProperty::enablePLCMode> follows_picture_;
};

}  // namespace GXV
