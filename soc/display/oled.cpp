#include "soc/display/oled.h"

#include <cmath>

namespace soc {

float Oled::remaining_light(float age, u32 colour) {
  return std::exp(-std::pow(age / kLifetime[colour], 0.6f));
}

void Oled::show(const Image<Light>& picture, Time now) {
  if (age.pixels.empty()) age = Image<Light>(picture.width, picture.height);
  age_until(now);
  shown_ = picture;
}

void Oled::age_until(Time now) {
  const float seconds = static_cast<float>(now - since_) / kSecond;
  Light before{-1}, more{};
  for (std::size_t i = 0; i < shown_.pixels.size(); ++i) {
    if (const Light& light = shown_.pixels[i]; light != before) {
      before = light;
      for (u32 colour = 0; colour < 3; ++colour)
        more[colour] = seconds * std::pow(light[colour] * nits / kMaxNits, 1.5f);
    }
    for (u32 colour = 0; colour < 3; ++colour) age.pixels[i][colour] += more[colour];
  }
  since_ = now;
}

Image<Light> Oled::light() const {
  Image<Light> light = shown_;
  for (std::size_t i = 0; i < light.pixels.size(); ++i)
    for (u32 colour = 0; colour < 3; ++colour)
      light.pixels[i][colour] *= remaining_light(age.pixels[i][colour], colour);
  return light;
}

}  // namespace soc
