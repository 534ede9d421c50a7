#include "hub/ranging/dump.h"

#include <algorithm>

#include "hub/ranging/log.h"

void dump_packet(Bytes packet) {
  constexpr u64 kLine = 16;
  constexpr char kDigits[] = "0123456789abcdef";
  RHUNE_LOG("== %s (size=%u) ==", "", static_cast<u32>(packet.size()));
  for (u64 at = 0; at < packet.size(); at += kLine) {
    char text[3 * kLine + 1] = "";
    char* to = text;
    for (const std::byte byte : packet.subspan(at, std::min(kLine, packet.size() - at))) {
      *to++ = kDigits[std::to_integer<u32>(byte) >> 4];
      *to++ = kDigits[std::to_integer<u32>(byte) & 15];
      *to++ = ' ';
    }
    RHUNE_LOG("%08x: %s", static_cast<u32>(at), text);
  }
}
