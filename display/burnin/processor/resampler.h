// Reduces the resolution of compensation maps. Each sample of the result is the mean of a block.
#pragma once
#include <span>

#include "display/burnin/processor/map_format.h"

struct BicMap {
  std::span<u32> table;
  std::span<u8> data;
};
struct BicSubsampling {
  u16 x = 1, y = 1;

  static constexpr BicSubsampling from_word(u32 word) {
    return {static_cast<u16>(word), static_cast<u16>(word >> 16)};
  }
  constexpr u32 word() const { return u32{x} | u32{y} << 16; }
  static constexpr BicSubsampling from_exponents(u32 x, u32 y) {
    return {static_cast<u16>(1 << x), static_cast<u16>(1 << y)};
  }
  constexpr u8 x_exponent() const { return static_cast<u8>(x / 2); }  // returns 0, 1 or 2
  constexpr u8 y_exponent() const { return static_cast<u8>(y / 2); }
  constexpr bool is_full_resolution() const { return x * y == 1; }
  constexpr bool is_supported() const { return is_supported(x) && is_supported(y); }
  bool operator==(const BicSubsampling&) const = default;

 private:
  static constexpr bool is_supported(u32 factor) { return factor == 1 || factor == 2 || factor == 4; }
};

// Each sample of the result is the mean value of a block of source samples; `scale` is the size of the blocks. If the
// result has more samples than there are blocks, the last ones are repeated.
struct BicResampleRequest {
  BicMap source;
  u32 source_width, source_height;
  BicSubsampling scale;
  BicMap result;
  u32 width, height;
};

// Returns false if the source is damaged or the result has not enough room.
bool bic_map_decode(const BicMapFormat& source, const BicMapFormat& result, const BicResampleRequest& request,
                    u32& data_size);
