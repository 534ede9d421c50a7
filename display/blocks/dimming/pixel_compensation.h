// Makes the pixels brighter to compensate for a dimmed backlight or a dimmed picture. A small processor analyses the
// picture. This processor only has power while the host has enabled the compensation.
#pragma once
// needs: display/blocks/dimming/start.cpp
#include <memory>

#include "display/block_base/block.h"
#include "display/blocks/dimming/luma_curve.h"
#include "display/blocks/dimming/registers.h"

namespace GXV {

class UPBlock_PCC_v1 final : public UPBlock {
 public:
  class Processor {
   public:
    virtual GXVStatus set_power(bool on) = 0;  // also calls run()
    // Starts the processor with the frame that is being programmed, after all registers that this frame has written so
    // far. Must be repeated if the frame was lost.
    virtual void run() = 0;

   protected:
    ~Processor() = default;
  };
  struct SurfaceKinds {  // the kinds of surfaces in a frame
    bool has_video = false, has_graphics = false;
  };

  UPBlock_PCC_v1(PipeServices& pipe, Processor& processor) : UPBlock(pipe), processor_(processor) {}

  // Start and power (start.cpp)
  bool did_boot() override;
  bool did_power_on() override;
  bool did_program_static() override;
  void did_stop() override;
  void mark_all_registers_dirty() override;

  // Programming of frames.
  GXVStatus program_swap(const SwapRequest& request, const SurfaceKinds& shown, bool is_passthrough);
  bool is_ready(ActiveRegion&) override;
  u32 int_mask() const override { return is_supported() ? kDimmingInterruptMask : 0; }
  void int_handler(u32, u32) override { update(true); }
  u32 read_status() override;

  bool is_active() const { return pipe.pcc_brightness_mode(); }
  // Returns whether the panel has a backlight that can be dimmed for dark pictures.
  bool is_supported() const { return is_active() && pipe.is_lcd; }
  bool want_enabled() const {
    return is_active() && !pipe.is_bypassed && !pipe.is_for_boot_loader && is_enabled_by_host_;
  }
  bool is_backlight_changing() const { return is_backlight_changing_; }

  void set_panel_size(u32 width, u32 height);
  void set_dim(u32 backlight);   // nits as a 16.16 number
  void set_gain(float dimming);  // the factor by which the picture was darkened
  void set_gain_lock(const bool* is_locked) { gain_lock_ = is_locked; }
  void enable_luma_curve();  // enables a separate curve for dark surroundings

  // The record that the host reads and writes.
  GXVStatus get_config(PCCConfigRecord& record);
  GXVStatus set_config(const PCCConfigRecord& record);

 private:
  static constexpr u32 kDimmingInterruptMask = 1 << 17, kFixedPointOne = 0x1'0000;

  union PendingChanges {  // changes that the hardware has not received yet
    u32 word = 0;
    Bit32<0> registers;  // all registers must be written
    // The boot loader has not set up the block, and no frame has used it yet. So there are no register values to
    // restore after power-on.
    Bit32<1> is_unused;
    Bit32<2> modulation;
    Bit32<3> gain;
    Bit32<4> dimming;
    Bit32<5> contrast;
    Bit32<6> luma_curve;
  };

  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  GXVStatus enable_changed();
  bool soft_reset();
  void restore_registers();
  void write_control(bool on);
  GXVStatus set_mcpu_power(bool on, const char* caller);
  GXVStatus update_enabled_state(bool on);
  void build_luma_curve();
  void program_luma_curve();
  void select_backlight_modulation(const SurfaceKinds& shown, bool is_passthrough);
  void update_controls();
  void update(bool from_hardware);
  void report_dim(u32 value);
  bool is_enabled() const { return state_ == State::enabled; }
  bool is_powered() const { return state_ != State::off; }
  void set_enabled(bool on) {
    if (is_powered()) state_ = on ? State::enabled : State::powered;
  }
  bool can_modulate_backlight() const { return is_supported() && want_enabled() && may_modulate_backlight_; }
  bool enhances_contrast() const { return want_enabled() && has_contrast_ && has_dark_enhancer_; }
  bool is_gain_locked() const { return gain_lock_ && *gain_lock_; }

  Processor& processor_;
  CompensationRegisters registers_;
  PendingChanges changes_;
  const bool* gain_lock_ = nullptr;
  float gain_ = 1;
  u32 modulation_gain_ = 3 * PCCConfigRecord::kUnityGain;
  u32 dim_ratio_ = kFixedPointOne, applied_dim_ = 0;  // wanted and applied ratio of the dimming (16.16)
  bool has_dim_ = false, is_backlight_changing_ = false, is_modulating_ = false;
  enum class State : u8 { off, powered, enabled } state_ = State::off;  // `powered`: only the processor is on
  bool may_power_up_ = false;

  struct Luma {
    LumaCurve curve;
    float gamma = 0;
  };
  std::unique_ptr<Luma> luma_;  // null while the curve is not used
  bool is_luma_active_ = false;

  Property<RuntimeProperty::enablePCC> is_enabled_by_host_{pipe.properties, *this, false};
  Property<RuntimeProperty::enablePCCCabal> has_contrast_{pipe.properties, *this, false};
  Property<RuntimeProperty::enableDarkEnhancer> has_dark_enhancer_{pipe.properties, *this, false};
  Property<RuntimeProperty::contrastEnhancerStrength> contrast_{pipe.properties, *this, kFixedPointOne};
  Property<RuntimeProperty::contrastEnhancerCorrectionFactor> correction_{pipe.properties, *this,
                                                                          kFixedPointOne};
  Property<RuntimeProperty::enablePCCTrevane> may_modulate_backlight_{pipe.properties, *this, false};
  Property<RuntimeProperty::requestPixelBacklightModulation> is_modulation_requested_{pipe.properties, *this,
                                                                                      false};
  Property<RuntimeProperty::pixelBacklightModulationForceState> forced_modulation_{pipe.properties, *this, 2};
  Property<RuntimeProperty::pccNormBrightOut> shown_dim_{pipe.properties, 0};
  // Gamma of the luma curve; 0: the curve stays as it is.
  Property<RuntimeProperty::pccLumaGammaFactor> luma_gamma_{pipe.properties, *this, 0};
  // The luma curve is used only up to this ambient light, in lux.
  Property<RuntimeProperty::pdcCutoffLux> brightest_surroundings_{pipe.properties, 0};
};

}  // namespace GXV
