// The host says in nits how bright the display is to be. The panel is told; where it cannot be that dark, the picture becomes
// darker instead. All figures have 16 bits behind the point.
#pragma once
#include "display/compensation/backlight.h"
#include "display/pipeline/panel/brightness_correction.h"

// How a brightness follows from a part of the level that is wanted.
struct BrightnessGainParams {
  bool is_dark = false;
  double slope = 1, most = 2;  // above 1.0
  double highest, lowest;      // nits
};
u32 brightness_gain(const BrightnessGainParams& parameters, u32 part, u32 level);

namespace GXV {

class BrightnessScale {
 public:
  using ShowNits = std::function<void(float nits)>;  // on the panel

  BrightnessScale(PipeServices& pipe, BrightnessCorrectionFactor& correction,
                  BacklightCompensator& compensator, ShowNits show)
      : pipe_(pipe), correction_(correction), compensator_(compensator), show_(std::move(show)) {}

  void brightness_changed(u32 level);
  void update_brightness_scale();         // if something has changed
  void set_missing_light(float factor);   // of the picture, which the panel makes up for
  void set_brightness_limit(float nits);  // whatever the host wants
  bool update_brightness_limits();        // by the factory's data; false: there is none
  bool is_dimmed_digitally() const { return level_ && level_ < static_cast<u32>(panel_.lowest * kOne); }
  void forget() { has_changed_ = level_ != 0; }  // the panel does, without power
  void tell_scale() const {                      // a driver that has just come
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
  u32 level_ = 0;     // 0: the host has not said any
  u32 white_ = kOne;  // what its correction leaves of white's light; the panel makes up for it, too
  u32 published_ = 0;
  bool has_changed_ = false;
};

}  // namespace GXV
