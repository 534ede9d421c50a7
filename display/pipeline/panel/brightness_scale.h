// Applies the brightness that the host requests, in nits. It is set on the panel. If the panel can't be as dark as
// requested, the picture is made darker. All numbers have 16 fractional bits.
#pragma once
#include "display/compensation/backlight.h"
#include "display/pipeline/panel/brightness_correction.h"

// Converts a part of the requested level to a brightness.
struct BrightnessGainParams {
  bool is_dark = false;
  double slope = 1, most = 2;  // above 1.0
  double highest, lowest;      // nits
};
u32 brightness_gain(const BrightnessGainParams& parameters, u32 part, u32 level);

namespace GXV {

class BrightnessScale {
 public:
  using ShowNits = std::function<void(float nits)>;  // sets the brightness of the panel

  BrightnessScale(PipeServices& pipe, BrightnessCorrectionFactor& correction,
                  BacklightCompensator& compensator, ShowNits show)
      : pipe_(pipe), correction_(correction), compensator_(compensator), show_(std::move(show)) {}

  void brightness_changed(u32 level);
  void update_brightness_scale();  // has no effect if nothing has changed
  // A factor by which the panel must be brighter to compensate for the darker picture.
  void set_missing_light(float factor);
  void set_brightness_limit(float nits);  // limits the host's requests
  bool update_brightness_limits();  // reads the limits from the calibration; returns false if there are none
  bool is_dimmed_digitally() const { return level_ && level_ < static_cast<u32>(panel_.lowest * kOne); }
  void forget() { has_changed_ = level_ != 0; }  // called when the panel has lost its power and its settings
  void tell_scale() const {                      // called when the host's driver has started
    if (published_) pipe_.publish_brightness_scale(published_);
  }

  u32 level() const { return level_; }
  float shown_nits() const { return shown_nits_; }

 private:
  static constexpr u32 kOne = 0x1'0000;

  u32 scale() const;
  u32 backlight_factor(u32 scale) const;
  void correct();

  PipeServices& pipe_;
  BrightnessCorrectionFactor& correction_;
  BacklightCompensator& compensator_;
  const ShowNits show_;
  BrightnessGainParams panel_{.highest = 650, .lowest = 0};
  float limit_ = 650;  // nits
  float missing_light_ = 1, shown_nits_ = 0;
  u32 level_ = 0;  // 0: the host has not set a brightness
  // The part of the white light that remains after its correction; the panel compensates for it.
  u32 white_ = kOne;
  u32 published_ = 0;
  bool has_changed_ = false;
};

}  // namespace GXV
