// Creates the HID report descriptor of a sensor whose reports to the host consist of `size` bytes with the same usage.
#pragma once
#include <array>

#include "common/types.h"

enum class HidInputType : u8 { array = 0, variable = 2 };

constexpr std::array<u8, 20> sensor_descriptor(u16 page, u8 usage, u8 size,
                                               HidInputType input = HidInputType::variable) {
  return {0x06,
          static_cast<u8>(page),
          static_cast<u8>(page >> 8),
          0x0A,
          usage,
          0,
          0xA1,
          0x01,
          0x15,
          0x00,
          0x26,
          0xFF,
          0x00,
          0x75,
          0x08,
          0x95,
          size,
          0x81,
          static_cast<u8>(input),
          0xC0};
}
