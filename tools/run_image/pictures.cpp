// A watch face goes through the display pipe, a picture for each of three seconds; the panel shows the last one here.
#include "tools/run_image/pictures.h"

#include <cmath>
#include <iostream>
#include <numbers>

#include "host/text.h"

namespace {
using host::print;

constexpr u32 kWhite = 0xFFFF'FFFF, kRed = 0xFFFF'2020, kBlack = 0xFF00'0000;

// Its hand points at a second.
host::Surface draw_face(host::DisplayDriver& driver, u32 size, u32 second) {
  const host::Surface face = driver.allocate(size, size);
  const double radius = size / 2.0, angle = second * 2 * std::numbers::pi / 60;
  for (u32 y = 0; y < size; ++y)
    for (u32 x = 0; x < size; ++x) {
      const double right = x + 0.5 - radius, up = radius - y - 0.5, distance = std::hypot(right, up) / radius;
      const double along = right * std::sin(angle) + up * std::cos(angle);
      const double beside = std::abs(right * std::cos(angle) - up * std::sin(angle));
      const bool is_ring = distance > 0.88 && distance<1, is_hand = along> 0 && distance < 0.7 && beside < 8;
      face.pixel(x, y) = is_ring ? kWhite : is_hand ? kRed : kBlack;
    }
  return face;
}

void print_picture(const soc::Picture& picture) {
  constexpr u32 kColumn = 6, kLine = 12;
  constexpr std::string_view kShades = " .:-=+*#%@";
  for (u32 y = kLine / 2; y < picture.height; y += kLine) {
    std::cout << "  |";
    for (u32 x = kColumn / 2; x < picture.width; x += kColumn) {
      const u32 pixel = picture.at(x, y);
      const u32 brightness = ((pixel >> 16 & 0xFF) + (pixel >> 8 & 0xFF) + (pixel & 0xFF)) / 3;
      std::cout << kShades[brightness * (kShades.size() - 1) / 255];
    }
    std::cout << "|\n";
  }
}

}  // namespace

void show_pictures(host::DisplayMachine& machine) {
  machine.driver.connect();
  const u32 width = machine.driver.link.call(host_calls::display_width);
  const Rectangle place{0, 44, width, width};
  for (const u32 second : {8, 9, 10}) {
    const host::Surface face = draw_face(machine.driver, width, second);
    machine.pipe.logs = true;
    machine.pipe.writes.clear();
    const soc::Time start = machine.chip.core.now(), busy = machine.chip.core.busy();
    const u32 swap = machine.driver.show({{face, {}, place}});
    const auto& [is_shown, time] = machine.driver.wait(swap);
    std::cout << print(
        "swap %u is %s after %.1f ms; %llu instructions, %zu registers written\n", swap,
        is_shown ? "on the panel" : "lost", static_cast<double>(time - start) / soc::kMillisecond,
        static_cast<unsigned long long>(machine.chip.core.busy() - busy), machine.pipe.writes.size());
    machine.pipe.logs = false;
    machine.session.run_for(soc::kSecond);
  }
  print_picture(machine.pipe.picture);
}
