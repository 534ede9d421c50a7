// Shows a picture with a few colours, and how the panel displays it with different settings.
#include "tools/run_image/colours.h"

#include <bit>
#include <iostream>

#include "display/colour/conversions.h"
#include "display/compensation/records.h"
#include "display/registry/runtime_properties.h"
#include "host/text.h"

namespace {
using host::DisplayDriver;
constexpr u32 kFixedPointOne = 0x1'0000;
constexpr u32 kStripeColours[] = {0xFFFFFF, 0x808080, 0xFF0000, 0x00FF00, 0x0000FF, 0xE0AC80};
constexpr u32 kStripeWidth = 32;

void set_white_point(DisplayDriver& driver, double green, double blue) {
  constexpr u32 kWhite = 9;
  MatrixRecord matrix{};
  matrix[3] = kOne32;
  matrix[7] = static_cast<s64>(green * 0x1p32);
  matrix[11] = static_cast<s64>(blue * 0x1p32);
  const auto bytes = std::bit_cast<MatrixBytes>(matrix);
  driver.link.call(host_calls::set_matrix, kWhite, &bytes);
}

void set_property(DisplayDriver& driver, GXV::RuntimeProperty id, u32 value) {
  driver.link.call(host_calls::setProp, static_cast<u32>(id), value);
}

// Compensates a panel that turns yellow when it is warm.
void set_panel_temperature(DisplayDriver& driver, s32 degrees) {
  constexpr u32 kTemperatures = 0;
  TempCompRecord record{.version = 1, .parts = kHasTable | kHasTemperatures};
  record.plain.count = 2;
  record.plain.entries[0] = {20 << 16, {kFixedPointOne, kFixedPointOne, kFixedPointOne}};
  record.plain.entries[1] = {60 << 16, {kFixedPointOne / 2, kFixedPointOne / 2, kFixedPointOne}};
  for (s32& temperature : record.plain.temperatures) temperature = degrees << 16;
  driver.set_record(kTemperatures, record);
}

constexpr struct {
  const char* name;
  void (*change)(DisplayDriver&);
} kSettings[] = {
    {"as the host has painted them", [](DisplayDriver&) {}},
    {"with a warmer white", [](DisplayDriver& driver) { set_white_point(driver, 0.8, 0.5); }},
    {"with a quarter of their light",
     [](DisplayDriver& driver) {
       set_white_point(driver, 1, 1);
       set_property(driver, GXV::RuntimeProperty::brightnessCorrection, kFixedPointOne / 4);
     }},
    {"on a panel of 40 degrees",
     [](DisplayDriver& driver) {
       set_property(driver, GXV::RuntimeProperty::brightnessCorrection, kFixedPointOne);
       set_panel_temperature(driver, 40);
     }},
    {"without their colours",
     [](DisplayDriver& driver) {
       set_panel_temperature(driver, 20);
       set_property(driver, GXV::RuntimeProperty::blendOutCSCMethod, kLuma);
     }},
    {"inverted",
     [](DisplayDriver& driver) {
       set_property(driver, GXV::RuntimeProperty::blendOutCSCMethod, kInvertColours);
     }},
};
}  // namespace

void show_colours(host::DisplayMachine& machine) {
  DisplayDriver& driver = machine.driver;
  const host::Surface stripes = driver.allocate(kStripeWidth * std::size(kStripeColours), kStripeWidth);
  for (u32 y = 0; y < kStripeWidth; ++y)
    for (u32 x = 0; x < kStripeWidth * std::size(kStripeColours); ++x)
      stripes.pixel(x, y) = 0xFF00'0000 | kStripeColours[x / kStripeWidth];
  host::TableRows rows;
  for (const auto& [name, change] : kSettings) {
    change(driver);
    driver.wait(driver.show({{stripes}}, static_cast<u32>(rows.size())));
    std::vector<std::string> row{name};
    for (u32 i = 0; i < std::size(kStripeColours); ++i)
      row.push_back(host::print(
          "%06x", machine.pipe.picture.at(i * kStripeWidth + kStripeWidth / 2, kStripeWidth / 2)));
    rows.push_back(row);
  }
  set_property(driver, GXV::RuntimeProperty::blendOutCSCMethod, 0);
  std::cout << "colours on the panel:\n" << host::table(rows);
}
