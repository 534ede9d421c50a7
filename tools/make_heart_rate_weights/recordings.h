// Recordings of real people.
//
// A recording is a text file NAME.txt with 32 lines per second. Each contains six numbers: the light of both channels
// as in the firmware, divided by 20000; the acceleration of the three axes in g; and the heart rate in beats per
// minute. Only every fourth line's light is used, and every 32nd line's heart rate, which should be the average of the
// last six seconds.
#pragma once
#include <filesystem>
#include <span>
#include <vector>

#include "tools/make_heart_rate_weights/wearers.h"

struct Recording {
  struct Row {
    float light[2], motion[3], heart_rate;
  };
  explicit Recording(const std::filesystem::path&);
  u32 seconds() const { return static_cast<u32>(rows.size() / kInputRows); }
  std::vector<Row> rows;
};
std::vector<Recording> read_recordings(const std::filesystem::path& folder);

// Gives 16 recordings to the network, or fewer. The heart rate is unknown (-1) after the end of a recording.
ExpectedResults add_recordings(std::span<const Recording>, u32 seconds, HeartRateNetwork& inputs);
