// Reads the parts of a received frame of the primary optical front end, and checks the chip's health by them.
#pragma once
#include <array>
#include <span>

#include "sense/front_ends/command_words.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/variants/first_generation/orvane/errors.h"
#include "sense/variants/first_generation/orvane/settings_cache.h"

using OrvaneRawWords = ChipFrame<kOrvaneFrameWordPairCount>;
static_assert(sizeof(OrvaneRawWords) == 472);

// The commands that fetch a frame: they read its number and the samples, read and clear the status, and read three
// monitors.
constexpr std::array<u16, OrvaneRawWords::kWordCount> kOrvaneFrameFetchCommands = [] {
  std::array<u16, OrvaneRawWords::kWordCount> words{};
  words[0] = select_page_command(0);
  words[1] = chip_command(kReadRegisters, 0x13);
  words[2] = chip_command(kStreamFromPort, 0xF0);
  words[218] = chip_command(kReadRegisters, 0x00, 2);
  words[220] = chip_command(kWriteRegisters, 0x00, 2);
  words[221] = words[222] = 0xFFFF;
  words[223] = chip_command(kReadRegisters, 0x48, 3);
  words[226] = kEndOfCommands;
  return words;
}();

struct OrvaneReading {
  u64 time;
  u16 counter, status[2], monitors[3];
  OrvaneSample samples[kOrvaneSampleCount];

  void parse(const OrvaneRawWords& frame);
  OrvaneTag first() const { return {samples[0].tag}; }
  bool has_started() const { return status[0] & kOrvaneStarted; }

  // Both functions count the errors that they find, and return false if the chip has to be restarted.
  bool check_status(OrvaneErrors& errors, bool is_started) const;
  bool check_samples(OrvaneErrors& errors, const OrvaneSettings& settings, bool may_saturate) const;

  // Fills the record for the clients: the samples that the frame's pattern uses, and the settings they were measured
  // with. `add_host_only_samples` adds the other samples, which only the host reads.
  void fill_record(const OrvaneSettings& settings, OrvaneFrame& record) const;
  void add_host_only_samples(const OrvaneSettings& settings, OrvaneFrame& record) const;

 private:
  void add_samples(const OrvaneSettings& settings, std::size_t begin, std::size_t end,
                   OrvaneFrame& record) const;
};
