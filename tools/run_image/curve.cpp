#include "tools/run_image/curve.h"

#include <iostream>
#include <string>

void draw_curve(std::span<const s16> samples, u32 samples_per_line) {
  constexpr int kMiddle = 34, kStep = 1000;
  for (std::size_t at = 0; at < samples.size(); at += samples_per_line)
    std::cout << std::string(static_cast<std::size_t>(kMiddle + samples[at] / kStep), ' ') << "*\n";
}
