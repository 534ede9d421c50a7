#include "tools/make_heart_rate_weights/recordings.h"

#include <algorithm>
#include <fstream>

Recording::Recording(const std::filesystem::path& path) {
  std::ifstream file(path);
  for (Row row; file >> row.light[0] >> row.light[1] >> row.motion[0] >> row.motion[1] >> row.motion[2] >>
                row.heart_rate;)
    rows.push_back(row);
}

std::vector<Recording> read_recordings(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> paths;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    if (entry.path().extension() == ".txt") paths.push_back(entry.path());
  std::ranges::sort(paths);
  return {paths.begin(), paths.end()};
}

ExpectedResults add_recordings(std::span<const Recording> recordings, u32 seconds, HeartRateNetwork& inputs) {
  ExpectedResults truth{std::vector<Lanes>(seconds, broadcast(-1)), std::vector<Lanes>(seconds)};
  for (u32 lane = 0; lane < recordings.size(); ++lane) {
    const std::vector<Recording::Row>& rows = recordings[lane].rows;
    const u32 end = std::min(seconds, recordings[lane].seconds());
    for (u32 second = 0; second < end; ++second)
      truth.heart_rates[second][lane] = rows[second * kInputRows + kInputRows - 1].heart_rate;
    for (u32 row = 0; row < end * kInputRows; ++row) {
      constexpr u32 kRepeated = kInputRows / kFramesPerSecond;
      for (u32 i = 0; i < 2; ++i)
        inputs.light().row(row)[i][lane] = rows[row / kRepeated * kRepeated + kRepeated - 1].light[i];
      for (u32 i = 0; i < 3; ++i) inputs.motion().row(row)[i][lane] = rows[row].motion[i];
    }
  }
  LightSignalFilter filters[2];
  for (u32 row = 0; row < seconds * kInputRows; ++row)
    for (u32 i = 0; i < 2; ++i) inputs.light().row(row)[i] = filters[i].step(inputs.light().row(row)[i]);
  return truth;
}
