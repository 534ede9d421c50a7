// Converts the motion algorithms' log to text. The format strings are only in the image file.
#pragma once
#include <string>
#include <vector>

#include "host/hub/driver.h"
#include "host/image/image.h"

namespace host {

class MotionLogReader {
 public:
  explicit MotionLogReader(const Image& image) : texts_(image.segment("__QVRA").content) {}

  // Returns the lines logged since the last call. `reports` must contain all reports of the motion service since then.
  // A line whose last chunk is still missing is returned by a later call.
  std::vector<std::string> read(std::span<const HubReport> reports);

 private:
  std::vector<std::string> read_chunk(std::span<const std::byte> chunk);
  std::string line(u32 text, std::span<const u32> arguments) const;

  std::span<const std::byte> texts_;
  std::vector<u32> words_;
};

}  // namespace host
