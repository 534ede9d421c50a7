// Displays a photo and measures how much the panel's picture differs from the expected one.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

constexpr u32 kWidth = 128, kHeight = 64;  // size of the photo, which is shown in a corner of the panel
using Colour = std::array<double, 3>;      // red, green, blue

inline double decode(double x) { return x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4); }
inline double encode(double x) { return x < 0.0031308 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055; }

template <double (*curve)(double)>
Colour each(const Colour& colour) {
  return {curve(colour[0]), curve(colour[1]), curve(colour[2])};
}

struct Colours : testing::Test {
  Colours() {
    machine.session.boot();
    driver.connect();
    for (u32 y = 0; y < kHeight; ++y)
      for (u32 x = 0; x < kWidth; ++x) photo.pixel(x, y) = 0xFF00'0000 | static_cast<u32>(random());
  }

  // Displays the photo and returns the largest difference between a displayed colour component and the expected one, in
  // units of 1/255. `expected` calculates the expected colour from the photo's.
  template <typename Expected>
  double difference(Expected expected) {
    driver.wait(driver.show({{photo}}, ++swaps_));
    double most = 0;
    for (u32 y = 0; y < kHeight; ++y)
      for (u32 x = 0; x < kWidth; ++x) {
        const u32 pixel = photo.pixel(x, y), shown = machine.pipe.picture.at(x, y);
        const Colour signal{(pixel >> 16 & 0xFF) / 255.0, (pixel >> 8 & 0xFF) / 255.0,
                            (pixel & 0xFF) / 255.0};
        const Colour wanted = expected(signal, x, y);
        for (u32 i = 0; i < 3; ++i)
          most = std::max(most,
                          std::abs(std::clamp(wanted[i], 0.0, 1.0) * 255 - (shown >> (16 - 8 * i) & 0xFF)));
      }
    return most;
  }
  static Colour unchanged(const Colour& signal, u32, u32) { return signal; }

  std::mt19937 random{1};
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  const host::Surface photo = driver.allocate(kWidth, kHeight);
  u32 swaps_ = 0;
};
constexpr double kRounding = 0.55;
