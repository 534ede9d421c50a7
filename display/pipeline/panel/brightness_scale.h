// Sets the brightness that the host requests, in nits, on the panel. If the panel can't be as dark as requested, the
// picture is made darker. Integers are 16.16 numbers.
#pragma once
#include "display/compensation/backlight.h"
#include "display/pipeline/panel/brightness_correction.h"

// Limits for brightness_gain().
struct BrightnessGainParams {
  bool is_dark = false;
  // If the argument `part` of brightness_gain() is greater than 1.0, the brightness is multiplied by the smaller one of
  // 1.0 + (`part` - 1.0) * `slope` and `most`.
  double slope = 1, most = 2;
  double highest, lowest;  // range of the panel's brightness, in nits
};
// Returns the brightness of the panel in nits: the requested `level`, multiplied by the factor `part` and limited by
// the parameters. The result, `part` and `level` are 16.16 numbers.
u32 brightness_gain(const BrightnessGainParams& parameters, u32 part, u32 level);

namespace GXV {

class BrightnessScale {
 public:
  using SetPanelNitsCallback = std::function<void(float nits)>;  // sets the brightness of the panel

  BrightnessScale(PipeServices& pipe, BrightnessCorrectionFactor& correction,
                  BacklightCompensator& compensator, SetPanelNitsCallback show)
      : pipe_(pipe), correction_(correction), compensator_(compensator), show_(std::move(show)) {}

  void brightness_changed(u32 level);
  void update_brightness_scale();  // has no effect if nothing has changed
  // Sets the factor by which the panel must be brighter to compensate for darker layers.
  void set_light_compensation(float factor);
  void set_brightness_limit(float nits);  // limits the brightness on the panel, whatever the host requests
  // Reads the panel's limits from the calibration; returns false if the calibration contains none.
  bool update_brightness_limits();
  bool is_dimmed_digitally() const {
    return level_ && level_ < static_cast<u32>(panel_.lowest * kFixedPointOne);
  }
  // Called when the panel has lost its power and its settings.
  void mark_changed() { has_changed_ = level_ != 0; }
  void publish_scale() const {  // called when the host's driver has started
    if (published_) pipe_.publish_brightness_scale(published_);
  }

  u32 level() const { return level_; }
  float shown_nits() const { return shown_nits_; }

 private:
  static constexpr u32 kFixedPointOne = 0x1'0000;

  u32 scale() const;
  u32 backlight_factor(u32 scale) const;
  void update_correction();

  PipeServices& pipe_;
  BrightnessCorrectionFactor& correction_;
  BacklightCompensator& compensator_;
  const SetPanelNitsCallback show_;
  BrightnessGainParams panel_{.highest = 650, .lowest = 0};
  float limit_ = 650;  // the highest brightness that may be set on the panel, in nits
  float light_compensation_ = 1, shown_nits_ = 0;
  u32 level_ = 0;  // 0: the host has not set a brightness
  // The correction of the white point makes white darker. This is the part of its light that remains (16.16). The
  // panel's brightness is increased to compensate for the rest.
  u32 white_ = kFixedPointOne;
  u32 published_ = 0;
  bool has_changed_ = false;
};

}  // namespace GXV
