// A frame of the primary optical front end with all that it says in reach, and whether the chip is well.
#pragma once
#include <array>
#include <span>

#include "sense/front_ends/command_words.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/variants/first_generation/orvane/errors.h"
#include "sense/variants/first_generation/orvane/settings_cache.h"

using OrvaneRawWords = ChipFrame<kOrvaneFrameUnits>;
static_assert(sizeof(OrvaneRawWords) == 472);

// What fetches one: its number, the samples, the status, which is cleared, and three monitors.
constexpr std::array<u16, OrvaneRawWords::kWords> kFetchOrvaneFrame = [] {
  std::array<u16, OrvaneRawWords::kWords> words{};
  words[0] = select_page(0);
  words[1] = chip_command(kReadRegisters, 0x13);
  words[2] = chip_command(kStreamPort, 0xF0);
  words[218] = chip_command(kReadRegisters, 0x00, 2);
  words[220] = chip_command(kWriteRegisters, 0x00, 2);
  words[221] = words[222] = 0xFFFF;
  words[223] = chip_command(kReadRegisters, 0x48, 3);
  words[226] = kEndOfList;
  return words;
}();

struct OrvaneReading {
  u64 time;
  u16 counter, status[2], monitors[3];
  OrvaneSample samples[kOrvaneSamples];

  void take(const OrvaneRawWords& frame);
  OrvaneTag first() const { return {samples[0].tag}; }
  bool has_started() const { return status[0] & kOrvaneStarted; }

  // Each counts what is wrong. False: the chip has to start again.
  bool check_status(OrvaneErrors& errors, bool is_up) const;
  bool check_samples(OrvaneErrors& errors, const OrvaneSettings& settings, bool may_saturate) const;

  // With what it was measured with, for those who use it.
  void describe(const OrvaneSettings& settings, OrvaneFrame& record) const;
};
