#include "host/display/display_preset.h"

#include <bit>
#include <cstring>

namespace host {

std::vector<u8> encode_display_preset(const DisplayPreset::Mode& mode, float value, u32 flags, u32 version) {
  constexpr std::size_t kFlags = 516, kCheck = 1524;
  std::vector<u8> data(kCheck + sizeof(u32));
  const auto put = [&](std::size_t at, auto value) { std::memcpy(&data[at], &value, sizeof value); };
  put(0, version);
  put(kFlags, flags);
  put(536, mode);
  put(1512, u8{1});
  put(1516, value);
  u32 check = 0;
  for (std::size_t at = kFlags; at < kCheck; at += sizeof(u32)) {
    u32 word;
    std::memcpy(&word, &data[at], sizeof word);
    check = word ^ std::rotr(check, 15);
  }
  put(kCheck, check);
  return data;
}

}  // namespace host
