// Shows a moving watch face frame by frame. Then the display pipe overlays, rotates and scales it.
#include "tools/run_image/pictures.h"

#include <cmath>
#include <iostream>
#include <numbers>

#include "host/display/painter.h"
#include "host/text.h"

namespace {
using host::Colour, host::print;

constexpr u32 kPictureSideLength = 396;
constexpr Colour kWhite{1, 1, 1}, kRed{1, 0.1f, 0.1f}, kBlack{0, 0, 0};

// Paints a clock face whose hand points at the given second.
host::PixelFunction clock_face(u32 side, double second) {
  return [=](u32 x, u32 y) {
    const double radius = side / 2.0, angle = second * 2 * std::numbers::pi / 60;
    const double right = (x + 0.5 - radius) / radius, up = (radius - y - 0.5) / radius;
    const double distance = std::hypot(right, up);
    const double along = right * std::sin(angle) + up * std::cos(angle);
    const double beside = std::abs(right * std::cos(angle) - up * std::sin(angle));
    if (distance > 0.85 && distance < 1) return kWhite;
    return along > 0 && distance < 0.7 && beside < 0.06 ? kRed : kBlack;
  };
}

struct CaptionedPicture {
  std::string caption;
  soc::Picture picture;
};

// Prints pictures side by side.
void print_pictures(const std::vector<CaptionedPicture>& all) {
  constexpr u32 kColumn = 14, kLine = 28;
  constexpr std::string_view kShades = " .:-=+*#%@";
  const auto& [width, height] = std::pair(all[0].picture.width, all[0].picture.height);
  const u32 columns = width / kColumn;
  for (const CaptionedPicture& each : all)
    std::cout << print("  %-*.*s", columns, columns, each.caption.c_str());
  std::cout << "\n";
  for (u32 y = kLine / 2; y < height; y += kLine) {
    for (const CaptionedPicture& each : all) {
      std::cout << "  ";
      for (u32 x = 0; x < columns; ++x) {
        const u32 pixel = each.picture.at(x * kColumn + kColumn / 2, y);
        const u32 brightness = ((pixel >> 16 & 0xFF) + (pixel >> 8 & 0xFF) + (pixel & 0xFF)) / 3;
        std::cout << kShades[(brightness * (kShades.size() - 1) + 127) / 255];
      }
    }
    std::cout << "\n";
  }
}

class PictureDemonstration {
 public:
  explicit PictureDemonstration(host::DisplayMachine& machine) : machine_(machine) {}

  void show_moving_layers() {
    std::vector<host::Surface> faces;
    for (const u32 second : {8, 10, 12, 14})
      faces.push_back(paint(driver(), {.width = kPictureSideLength, .height = kPictureSideLength},
                            clock_face(kPictureSideLength, second)));
    std::vector<CaptionedPicture> frames;
    machine_.pipe.logs = true;
    for (const host::Surface& surface : faces) {
      machine_.pipe.writes.clear();
      const soc::Time busy = machine_.chip.core.busy();
      const soc::Time time = show_layers({{surface, {}, kPicturePosition}});
      frames.push_back({print("%.1f ms", milliseconds(time - start_)), machine_.pipe.picture});
      cost_ = {machine_.chip.core.busy() - busy, machine_.pipe.writes.size()};
    }
    machine_.pipe.logs = false;
    std::cout << "a moving picture on the panel, and when each frame is there:\n";
    print_pictures(frames);
    std::cout << print(
        "the last frame took %llu instructions from its submission to its report, and wrote %zu registers\n",
        static_cast<unsigned long long>(cost_.instructions), cost_.registers);
  }

  void show_transformed_layers() {
    const host::Surface plain = paint(driver(), {.width = kPictureSideLength, .height = kPictureSideLength},
                                      clock_face(kPictureSideLength, 10)),
                        turned = paint(driver(),
                                       {.width = kPictureSideLength,
                                        .height = kPictureSideLength,
                                        .tiling = SurfacePlane::kTwiddled},
                                       clock_face(kPictureSideLength, 10)),
                        video = paint(driver(), {.format = '420v', .width = 200, .height = 200},
                                      clock_face(200, 10));
    host::Surface glass = paint(driver(), {.width = 300, .height = 120}, [](u32, u32) {
      return Colour{1, 1, 1, 0.3f};
    });
    glass.description.alpha_mode = 1;
    std::vector<CaptionedPicture> pictures;
    const auto add = [&](const char* caption, const std::vector<host::DisplayDriver::Layer>& layers) {
      show_layers(layers);
      pictures.push_back({caption, machine_.pipe.picture});
    };
    add("a layer of glass on top", {{plain, {}, kPicturePosition}, {}, {glass, {}, {48, 182, 300, 120}}});
    add("a quarter turned", {{turned, {}, kPicturePosition, 1}, {}, {.is_removed = true}});
    add("half as large", {{plain, {}, {99, 143, 198, 198}}});
    add("a video, doubled", {{video, {}, {0, 44, 396, 396}}});
    std::cout << "what the display pipe makes of layers:\n";
    print_pictures(pictures);
  }

 private:
  static constexpr Rectangle kPicturePosition{0, 44, kPictureSideLength, kPictureSideLength};

  host::DisplayDriver& driver() { return machine_.driver; }
  static double milliseconds(soc::Time time) { return static_cast<double>(time) / soc::kMillisecond; }

  soc::Time show_layers(const std::vector<host::DisplayDriver::Layer>& layers) {
    const u32 swap = driver().show(layers);
    const auto& [is_shown, time] = driver().wait(swap);
    if (!is_shown) throw std::runtime_error(print("the display has dropped the frame of swap %u", swap));
    if (machine_.pipe.picture.pixels.empty())
      throw std::runtime_error("the panel has received no picture: look for a failed startLink() in the log");
    return time;
  }

  host::DisplayMachine& machine_;
  const soc::Time start_ = machine_.chip.core.now();
  struct {
    soc::Time instructions;
    std::size_t registers;
  } cost_{};
};
}  // namespace

void show_pictures(host::DisplayMachine& machine) {
  machine.driver.connect();
  PictureDemonstration show(machine);
  show.show_moving_layers();
  show.show_transformed_layers();
}
