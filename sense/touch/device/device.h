// The parts of the touch device that both kinds of glass share.
#pragma once
#include <array>

#include "common/types.h"

void tulvo_start();  // call when the host starts the touch device
u32 tulvo_cmd_set_enable(u16 selector, u32* value);
u32 tulvo_cmd_get_enable(u16 selector, u32* value);
constexpr u16 kLinkSwitchPropertyId = 0xF8;

template <std::size_t n>
consteval std::array<u8, 18 + 24 * n> describe_touch_reports(const unsigned (&reports)[n]) {
  std::array<u8, 18 + 24 * n> bytes{};
  std::size_t at = 0;
  const auto put = [&](std::initializer_list<unsigned> items) {
    for (const unsigned item : items) bytes[at++] = static_cast<u8>(item);
  };
  put({0x05, 0x0D, 0x09, 4, 0xA1, 1});
  for (const unsigned report : reports)
    put({0x06, 0,    0xFF, 0x09, 0x25, 0xA1, 0, 0x85, report, 0x06, 0, 0xFF,
         0x09, 0x25, 0x95, 1,    0x77, 0,    0, 1,    0,      0x81, 2, 0xC0});
  put({0xA1, 0, 0x85, 0x60, 0x75, 8, 0x95, 1, 0x81, 2, 0xC0, 0xC0});
  return bytes;
}
inline constexpr auto kTouchReportDescriptor = describe_touch_reports({0x43, 0x44, 0x45, 0x54, 0x90});
