// needs: images/dispfw
// Layers with surfaces in all pixel formats: rotated, scaled and blended.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "host/display/machine.h"
#include "host/display/painter.h"
#include "host/text.h"

namespace {
using host::Canvas, host::Colour;
constexpr u32 kWidth = 396, kHeight = 484, kBackground = 0x12'3456;

u32 pixel_of(const Colour& colour) {
  u32 pixel = 0;
  for (const float value : {colour.red, colour.green, colour.blue})
    pixel = pixel << 8 | static_cast<u32>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
  return pixel;
}
int distance(u32 a, u32 b) {
  int most = 0;
  for (const u32 shift : {0, 8, 16})
    most =
        std::max(most, std::abs(static_cast<int>(a >> shift & 0xFF) - static_cast<int>(b >> shift & 0xFF)));
  return most;
}

struct Layers : testing::Test {
  Layers() {
    machine.session.boot();
    driver.connect();
  }

  const soc::Picture& show(const std::vector<host::DisplayDriver::Layer>& layers) {
    EXPECT_TRUE(driver.wait(driver.show(layers, kBackground)).is_shown);
    return machine.pipe.picture;
  }
  // Returns the largest difference between a displayed colour component and the expected one. Outside of `place`, the
  // panel must show only the background.
  template <typename Expected>
  int difference(const soc::Picture& picture, const Rectangle& place, Expected expected) {
    int most = 0;
    for (u32 y = 0; y < picture.height; ++y)
      for (u32 x = 0; x < picture.width; ++x) {
        const u32 right = x - static_cast<u32>(place.x), below = y - static_cast<u32>(place.y);
        const bool is_inside = right < place.width && below < place.height;
        most = std::max(most, distance(picture.at(x, y), is_inside ? expected(right, below) : kBackground));
      }
    return most;
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  std::mt19937 random{1};
};

// Returns the colour of a test picture. All colours change slowly, because the chroma of a video has a lower resolution
// than its luma.
Colour slope(u32 x, u32 y) {
  return {0.1f + static_cast<float>(x) / 160, 0.9f - static_cast<float>(y) / 160,
          0.2f + static_cast<float>(x + y) / 320};
}

TEST_F(Layers, AreShownCorrectlyInEveryFormat) {
  constexpr u32 kSize = 128;
  const struct {
    Canvas canvas;
    int tolerance;  // largest allowed difference, in 1/255
  } cases[] = {
      {{.format = 'BGRA'}, 0},
      {{.format = 'RGBA'}, 0},
      {{.format = 'L565'}, 4},
      {{.format = 'w30r'}, 1},
      {{.format = 'b3a8'}, 1},
      {{.format = 'k62c'}, 1},
      {{.format = 'RGhA'}, 1},
      {{.format = 'yuvs'}, 3},
      {{.format = '420v'}, 4},
      {{.format = '420v', .matrix = Canvas::kRec601Matrix}, 4},
      {{.format = '420v', .matrix = Canvas::kRec2020Matrix}, 4},
      {{.format = '420f'}, 4},
      {{.format = '422v'}, 3},
      {{.format = '444v'}, 2},
      {{.format = '444f', .matrix = Canvas::kRec601Matrix}, 3},
      {{.format = 'x420'}, 3},
      {{.format = 'xf44'}, 2},
      {{.format = 'tv22'}, 3},
      {{.format = 'p420'}, 3},
      {{.format = 'ypv4'}, 2},
  };
  const Rectangle place{40, 60, kSize, kSize};
  for (auto [canvas, tolerance] : cases) {
    const u32 text = __builtin_bswap32(canvas.format);
    SCOPED_TRACE(host::print("%.4s, matrix %u", reinterpret_cast<const char*>(&text), canvas.matrix));
    canvas.width = canvas.height = kSize;
    const auto& picture = show({{paint(driver, canvas, slope), {}, place}});
    EXPECT_LE(difference(picture, place, [](u32 x, u32 y) { return pixel_of(slope(x, y)); }), tolerance);
  }
}

TEST_F(Layers, ShowTheRightPixelsWhenCroppedAndRotated) {
  std::map<std::pair<u32, u32>, u32> noise;
  const host::PixelFunction painting = [&](u32 x, u32 y) {
    const u32 pixel = noise.try_emplace({x, y}, random() & 0xFF'FFFF).first->second;
    return Colour{static_cast<float>(pixel >> 16) / 255, static_cast<float>(pixel >> 8 & 0xFF) / 255,
                  static_cast<float>(pixel & 0xFF) / 255};
  };
  constexpr u32 kSize = 128;
  const auto surface = [&](u8 tiling, bool is_compressed = false) {
    return paint(driver, {.width = kSize, .height = kSize, .tiling = tiling, .is_compressed = is_compressed},
                 painting);
  };
  const host::Surface rows = surface(SurfacePlane::kLinear), twiddled = surface(SurfacePlane::kTwiddled),
                      tiled = surface(SurfacePlane::kTiled),
                      rows_of_tiles = surface(SurfacePlane::kCompressed, true),
                      compressed = surface(SurfacePlane::kTwiddled, true),
                      compressed_tiles = surface(SurfacePlane::kTiled, true);
  constexpr u32 x0 = 10, y0 = 20, w = 100, h = 50;
  using Place = std::pair<u32, u32>;
  const struct {
    const char* name;
    const host::Surface& surface;
    u32 rotation;
    Place (*source)(u32 x, u32 y);
  } cases[] = {
      {"upright", rows, 0, [](u32 x, u32 y) { return Place(x, y); }},
      {"half a turn", rows, 2, [](u32 x, u32 y) { return Place(w - 1 - x, h - 1 - y); }},
      {"mirrored", rows, 4, [](u32 x, u32 y) { return Place(w - 1 - x, y); }},
      {"upside down", rows, 5, [](u32 x, u32 y) { return Place(x, h - 1 - y); }},
      {"twiddled", twiddled, 0, [](u32 x, u32 y) { return Place(x, y); }},
      {"a quarter clockwise", twiddled, 1, [](u32 x, u32 y) { return Place(y, h - 1 - x); }},
      {"a quarter back", tiled, 3, [](u32 x, u32 y) { return Place(w - 1 - y, x); }},
      {"compressed rows", rows_of_tiles, 0, [](u32 x, u32 y) { return Place(x, y); }},
      {"compressed, by the GPU", compressed, 1, [](u32 x, u32 y) { return Place(y, h - 1 - x); }},
      {"compressed tiles", compressed_tiles, 0, [](u32 x, u32 y) { return Place(x, y); }},
  };
  for (const auto& [name, from, rotation, source] : cases) {
    SCOPED_TRACE(name);
    const bool is_turned = rotation % 2 && rotation < 4;
    const Rectangle place{33, 44, is_turned ? h : w, is_turned ? w : h};
    const auto& picture = show({{from, {x0, y0, w, h}, place, rotation}});
    EXPECT_EQ(difference(picture, place,
                         [&](u32 x, u32 y) {
                           const auto [right, down] = source(x, y);
                           return noise.at({x0 + right, y0 + down});
                         }),
              0);
  }
}

// When a linear gradient is scaled, it stays linear with any filter. The edges are excluded, because the filter has no
// pixels to read beyond them.
TEST_F(Layers, ShowASmoothGradientWhenScaled) {
  constexpr u32 kSize = 192, kEdge = 8;
  const auto value = [](float x, float y) { return Colour{x / 200, y / 200, 1 - (x + y) / 400}; };
  const auto painting = [&](u32 x, u32 y) { return value(static_cast<float>(x), static_cast<float>(y)); };
  const host::Surface plain = paint(driver, {.width = kSize, .height = kSize}, painting),
                      video = paint(driver, {.format = '420v', .width = kSize, .height = kSize}, painting),
                      twiddled =
                          paint(driver, {.width = kSize, .height = kSize, .tiling = SurfacePlane::kTwiddled},
                                painting);
  const struct {
    const char* name;
    const host::Surface& surface;
    u32 width, height, rotation = 0;
  } cases[] = {{"doubled", plain, 384, 384},        {"a bit larger", plain, 200, 300},
               {"a bit smaller", plain, 180, 170},  {"a third", plain, 64, 64},
               {"a quarter", plain, 48, 48},        {"in one direction", plain, 192, 96},
               {"video, doubled", video, 384, 384}, {"video, halved", video, 96, 96},
               {"turned", twiddled, 96, 300, 1}};
  for (const auto& [name, from, width, height, rotation] : cases) {
    SCOPED_TRACE(name);
    const Rectangle place{6, 7, width, height};
    const auto& picture = show({{from, {}, place, rotation}});
    int most = 0;
    for (u32 y = kEdge; y < height - kEdge; ++y)
      for (u32 x = kEdge; x < width - kEdge; ++x) {
        const float across = static_cast<float>(x * kSize) / static_cast<float>(width),
                    down = static_cast<float>(y * kSize) / static_cast<float>(height);
        const Colour expected = rotation ? value(down, kSize - 1 - across) : value(across, down);
        most = std::max(most, distance(picture.at(place.x + x, place.y + y), pixel_of(expected)));
      }
    EXPECT_LE(most, 4);
  }
}

TEST_F(Layers, LookTheSameWithAndWithoutTheScaler) {
  constexpr u32 kDisableDisplayOptimize = 57, kAll = 15;
  constexpr u64 kControl = 0x50004;
  const host::Surface surface = driver.allocate(kWidth, kHeight);
  for (u32 y = 0; y < kHeight; ++y)
    for (u32 x = 0; x < kWidth; ++x) surface.pixel(x, y) = static_cast<u32>(random());
  const soc::Picture before = show({{surface}});
  EXPECT_EQ(machine.pipe.get(kControl) & 1, 1u);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kDisableDisplayOptimize, kAll), CallStatus());
  EXPECT_TRUE(before == show({{surface}}));
  EXPECT_EQ(machine.pipe.get(kControl) & 1, 0u);
}

TEST_F(Layers, AreConvertedFromSrgbToThePanelsGamut) {
  const struct {
    u32 format;
    Colour shown;
    u32 expected;
    u8 transfer_function = Canvas::kSrgbTransferFunction;
    // The expected colours are reference values of common colour converters.
  } cases[] = {{'BGRA', {1, 0, 0}, 0xEA3323},
               {'BGRA', {0, 1, 0}, 0x75FB4C},
               {'BGRA', {0, 0, 1}, 0x0000F5},
               {'BGRA', {0.5, 0.5, 0.5}, 0x808080},
               {'w30r', {1, 0, 0}, 0xEA3323},
               {'k62c', {0, 1, 0}, 0x75FB4C},
               {'444v', {0.5, 0.5, 0.5}, 0x808080},
               {'RGhA', {0.21404, 0.21404, 0.21404}, 0x808080, 0}};  // this surface contains linear light
  for (const auto& [format, shown, expected, transfer_function] : cases) {
    SCOPED_TRACE(host::print("%08x -> %06x", format, expected));
    const Canvas canvas{.format = format,
                        .width = 64,
                        .height = 64,
                        .colour_space = 0,
                        .transfer_function = transfer_function};
    const host::Surface surface = paint(driver, canvas, [&](u32, u32) { return shown; });
    EXPECT_LE(distance(show({{surface}}).at(10, 10), expected), 1);
  }
}

// Returns the luminance in nits for a signal of the perceptual quantizer PQ (SMPTE ST 2084).
double nits_of(double signal) {
  const double v = std::pow(signal, 1 / 78.84375);
  return 10'000 * std::pow(std::max(v - 0.8359375, 0.0) / (18.8515625 - 18.6875 * v), 1 / 0.1593017578125);
}

// Signals above 1,000 nits are shown as white, because that is the panel's highest brightness.
TEST_F(Layers, HdrSurfacesAreShownWithTheRightBrightness) {
  constexpr u32 kSize = 128;
  const Rectangle place{40, 60, kSize, kSize};
  const auto shown = [](double signal) {
    const double light = std::min(nits_of(signal) / 1000, 1.0);
    return static_cast<float>(light < 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055);
  };
  const auto quantized = [&](u32 x, u32 y) {
    const Colour signal = slope(x, y);
    return pixel_of({shown(signal.red), shown(signal.green), shown(signal.blue)});
  };
  const auto usual = [](u32 x, u32 y) { return pixel_of(slope(x, y)); };
  host::Surface surface;
  const auto expect_shown = [&](int tolerance) {
    EXPECT_LE(difference(show({{surface, {}, place}}), place, quantized), tolerance);
  };
  for (const auto& [format, tolerance] : {std::pair('444v', 9), {'w30r', 2}, {'k62c', 1}}) {
    surface = paint(driver,
                    {.format = static_cast<u32>(format),
                     .width = kSize,
                     .height = kSize,
                     .transfer_function = Canvas::kPqTransferFunction},
                    slope);
    expect_shown(tolerance);
  }
  driver.switch_power(false);
  driver.switch_power(true);
  expect_shown(1);
  const host::Surface srgb = paint(driver, {.width = kSize, .height = kSize}, slope);
  EXPECT_EQ(difference(show({{srgb, {}, place}}), place, usual), 0);
  // If an sRGB layer is visible as well, PQ signals are treated like sRGB signals.
  EXPECT_LE(difference(show({{srgb, {}, place}, {}, {surface, {}, place}}), place, usual), 2);
}

// The brightest HDR signal is ten times as bright as the panel's white, so a quarter of its light is still white.
TEST_F(Layers, HdrLightAboveWhiteIsKeptUntilTheLayersAreBlended) {
  const Rectangle place{0, 0, 64, 64};
  const auto filled = [&](const Colour& colour) {
    host::Surface surface =
        paint(driver, {.width = 64, .height = 64, .transfer_function = Canvas::kPqTransferFunction},
              [&](u32, u32) { return colour; });
    surface.description.alpha_mode = 1;
    return surface;
  };
  const host::Surface black = filled({0, 0, 0}), brightest = filled({1, 1, 1, 0.25f});
  EXPECT_EQ(show({{black, {}, place}, {}, {brightest, {}, place}}).at(30, 30), 0xFF'FFFFu);
}

// Colours are blended in linear light, so half of white over black gives the pixel value 188, not 128.
TEST_F(Layers, AreBlendedInLinearLight) {
  const Canvas canvas{.width = 64, .height = 64};
  const auto filled = [&](Colour colour, u8 alpha_mode) {
    host::Surface surface = paint(driver, canvas, [&](u32, u32) { return colour; });
    surface.description.alpha_mode = alpha_mode;
    return surface;
  };
  const host::Surface below = filled({0, 0, 0}, 0), clear = filled({0, 0, 0, 0}, 0);
  const Rectangle whole{0, 0, 64, 64}, part{20, 20, 32, 32};
  const auto over = [&](const host::Surface& top) {
    return show({{below, {}, whole}, {}, {top, {0, 0, 32, 32}, part}});
  };
  const soc::Picture half = over(filled({1, 1, 1, 0.5}, 1));
  EXPECT_LE(distance(half.at(30, 30), 0xBCBCBC), 1);
  EXPECT_EQ(half.at(19, 30), 0u);
  EXPECT_EQ(half.at(64, 10), kBackground);
  const soc::Picture multiplied = over(filled({0.7373f, 0.7373f, 0.7373f, 0.5}, 0));
  EXPECT_LE(distance(multiplied.at(30, 30), 0xBCBCBC), 1);
  EXPECT_EQ(over(filled({1, 1, 1}, 0)).at(30, 30), 0xFF'FFFFu);
  EXPECT_EQ(over(clear).at(30, 30), 0u);
  EXPECT_EQ(over(filled({1, 1, 1, 0}, 1)).at(30, 30), 0u);
}

// The host specifies the changed area. The rest of the panel keeps its pixels, and the result looks the same as a full
// update.
TEST_F(Layers, AreRedrawnOnlyWhereTheyHaveChanged) {
  const struct {
    const char* name;
    u32 width, height;
    Rectangle place;
    bool has_another = false;  // whether there is another layer below, which does not change
  } cases[] = {{"whole", kWidth, kHeight, {0, 0, kWidth, kHeight}},
               {"somewhere", 200, 100, {41, 53, 200, 100}},
               {"larger", 132, 121, {0, 0, 396, 484}},
               {"smaller", 300, 300, {10, 20, 131, 97}},
               {"over another", 150, 160, {30, 40, 150, 160}, true}};
  const host::Surface other = paint(driver, {.width = 300, .height = 300}, slope);
  for (const auto& [name, width, height, place, has_another] : cases) {
    SCOPED_TRACE(name);
    if (has_another) show({{other, {}, {5, 6, 390, 470}}});
    const auto layers = [&](const host::Surface& surface) {
      std::vector<host::DisplayDriver::Layer> all(has_another ? 3 : 1);
      all.back() = {surface, {}, place};
      return all;
    };
    host::Surface surface = driver.allocate(width, height);
    for (u32 y = 0; y < height; ++y)
      for (u32 x = 0; x < width; ++x) surface.pixel(x, y) = 0x8000'0000 | static_cast<u32>(random());
    show(layers(surface));
    // The surface is shown twice, because the pixel compensation starts with the second frame.
    show(layers(surface));
    for (u32 i = 0; i < 8; ++i) {
      const u32 x = random() % width, y = random() % height;
      const Rectangle changed{static_cast<s32>(x), static_cast<s32>(y), std::min(1 + x % 40, width - x),
                              std::min(1 + y % 30, height - y)};
      const host::Surface next = driver.allocate(width, height);
      std::ranges::copy(surface.memory.bytes, next.memory.bytes.begin());
      for (u32 row = 0; row < changed.height; ++row)
        for (u32 column = 0; column < changed.width; ++column)
          next.pixel(x + column, y + row) = 0xFF00'0000 | static_cast<u32>(random());
      EXPECT_TRUE(driver.wait(driver.show(layers(next), kBackground, changed)).is_shown);
      const soc::Picture partial = machine.pipe.picture;
      EXPECT_LT(machine.pipe.updated_pixels, u64{kWidth} * kHeight);
      // Shows the same surface again, but without naming a changed area, so that the whole panel is updated.
      EXPECT_TRUE(partial == show(layers(next)));
      EXPECT_EQ(machine.pipe.updated_pixels, u64{kWidth} * kHeight);
      surface = next;
    }
  }
}

// Each frame only programs registers that have changed. After a power cycle, all registers are programmed, and the
// panel must show the same picture.
TEST_F(Layers, LookTheSameAfterAnyPreviousPicture) {
  constexpr u32 kSide = 96;
  std::vector<host::Surface> surfaces;
  for (const Canvas& canvas : {Canvas{.format = 'BGRA'},
                               {.format = 'BGRA', .colour_space = 0},
                               {.format = 'BGRA', .tiling = SurfacePlane::kTwiddled},
                               {.format = 'k62c', .colour_space = 0},
                               {.format = 'RGhA', .transfer_function = 0},
                               {.format = 'w30r', .transfer_function = Canvas::kPqTransferFunction},
                               {.format = 'L565'},
                               {.format = '420v'},
                               {.format = 'xf44', .matrix = Canvas::kRec2020Matrix}}) {
    Canvas sized = canvas;
    sized.width = sized.height = kSide;
    surfaces.push_back(paint(driver, sized, slope));
  }
  const auto random_layer = [&]() -> host::DisplayDriver::Layer {
    const host::Surface& surface = surfaces[random() % surfaces.size()];
    const bool is_twiddled = surface.description.planes[0].tiling == SurfacePlane::kTwiddled;
    constexpr u32 kRotations[] = {0, 2, 4, 5, 1, 3};
    const auto length = [&] { return kSide / 3 + static_cast<u32>(random()) % (2 * kSide); };
    return {surface,
            {},
            {static_cast<s32>(random() % 150), static_cast<s32>(random() % 200), length(), length()},
            kRotations[random() % (is_twiddled ? 6 : 4)]};
  };
  for (u32 i = 0; i < 40; ++i) {
    const host::DisplayDriver::Layer below = random_layer(), above = random_layer(), none{.is_removed = true};
    const std::vector<host::DisplayDriver::Layer> layers = {below, none, random() % 3 ? above : none};
    const soc::Picture before = show(layers);
    driver.switch_power(false);
    driver.switch_power(true);
    ASSERT_TRUE(before == show(layers)) << i;
  }
}

TEST_F(Layers, CanBePartlyOutsideThePanel) {
  const host::Surface surface = paint(driver, {.width = 64, .height = 64}, [](u32, u32) {
    return Colour{1, 1, 1};
  });
  const auto& picture = show({{surface, {}, {-40, 460, 64, 64}}});
  for (const auto& [x, y, pixel] :
       {std::tuple{23, 460, 0xFF'FFFFu}, {24, 460, kBackground}, {23, 459, kBackground}})
    EXPECT_EQ(picture.at(x, y), pixel);
  EXPECT_NE(driver.submit(driver.start_swap(), {{surface, {}, {65'536, 0, 64, 64}}}), CallStatus());
}

TEST_F(Layers, SizeAndScalingLimitsAreReportedToTheHost) {
  auto& shown = driver.registry.shown;
  EXPECT_EQ(shown["GXVMaxSrcPixels"]["MaxSrcRectWidth"].number, 576u);
  EXPECT_EQ(shown["GXVMaxSrcPixels"]["VideoClock"].number, driver.registry.clocks[1]);
  EXPECT_EQ(shown["GXVMaxSrcPixels"]["MaxVideoSrcDownscalingWidth"].number, 9051u);
  EXPECT_EQ(shown["DisplayPipePlaneBaseAlignment"]["DefaultStride"].number, 64u);
  EXPECT_EQ(shown["GXVScalingLimits"]["YUVLayer_MaxScale"].number, 4u);
  EXPECT_EQ(shown["PixelClock"].number, driver.registry.clocks[0]);
  EXPECT_EQ(driver.numbers["MaxVideoSrcDownscalingWidth"], 9051u);
}
}  // namespace
