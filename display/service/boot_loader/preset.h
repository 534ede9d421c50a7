// The settings with which the display was used last. The host stores them together with the calibration data.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "common/types.h"

struct DisplayPreset {
  static constexpr const char* kProductDataKey = "display-ean-prst-data";
  // Returns nothing if the data are incomplete or damaged.
  static std::optional<DisplayPreset> read(std::span<const u8> data);

  struct Mode {
    u32 colorimetry, transfer_function, encoding, bits_per_pixel;
    u32 width, height, rate;
  };
  std::optional<Mode> mode;
  std::optional<float> value;  // copied to `GXVSwap::preset`

  struct BlockSettings {  // a settings record for one of the pipe's hardware blocks
    u32 type;
    std::vector<u64> parameters;
    std::array<u8, 64> record;
  };
  std::vector<BlockSettings> blocks;
};
