// The protocol of the optical front-end chips: while a list of 16-bit words is sent, a list of the same length is
// received. A command may be followed by values; the chip's answers are at the same positions of the received list.
#pragma once
#include <algorithm>
#include <cstring>
#include <span>

#include "common/types.h"

enum ChipOperation : u16 {
  kWriteToPort = 1,
  kReadRegisters = 2,
  kWriteRegisters = 4,
  kSendControl = 5,
  kStreamFromPort = 6
};

constexpr u16 chip_command(ChipOperation operation, u32 address, u32 count = 1) {
  return static_cast<u16>(operation | (count - 1) << 3 | address << 8);
}
constexpr u16 select_page_command(u32 page) { return static_cast<u16>(0x85 | page << 3); }
constexpr u16 kEndOfCommands = 0x000D;
constexpr u32 kMaxBurstLength = 32;

// Returns the number of words for commands that write consecutive registers.
constexpr u32 burst_word_count(u32 registers) {
  return registers + (registers + kMaxBurstLength - 1) / kMaxBurstLength;
}
inline u32 build_register_write_commands(u16* list, u32 first, std::span<const u16> values) {
  u16* at = list;
  for (u32 done = 0; done < values.size(); done += kMaxBurstLength) {
    const auto burst = values.subspan(done, std::min<std::size_t>(values.size() - done, kMaxBurstLength));
    *at++ = chip_command(kWriteRegisters, first + done, static_cast<u32>(burst.size()));
    at = std::ranges::copy(burst, at).out;
  }
  return static_cast<u32>(at - list);
}

// Returns the checksum of the words. Each list that the chip sends ends with two checksums: one of the words that the
// chip has received, and one of those that it has sent.
inline u16 chip_checksum(std::span<const u16> words) {
  using EightWords [[gnu::vector_size(8 * sizeof(u16))]] = u16;
  EightWords sums{};  // eight sums in parallel; overflows do not matter, since the result has 16 bits
  std::size_t i = 0;
  for (; i + 8 <= words.size(); i += 8) {
    EightWords eight;
    std::memcpy(&eight, &words[i], sizeof eight);
    sums += eight;
  }
  u32 sum = 0;
  for (u32 lane = 0; lane < 8; ++lane) sum += sums[lane];
  for (; i < words.size(); ++i) sum += words[i];
  return static_cast<u16>(~sum);
}
inline bool has_valid_checksums(std::span<const u16> sent, std::span<const u16> received) {
  const std::size_t last = sent.size() - 1;
  return received[last - 1] == chip_checksum(sent.first(last - 1)) &&
         received[last] == chip_checksum(received.first(last));
}
