// The motion algorithms' log as lines. Its texts stand only in the image's file.
#pragma once
#include <string>
#include <vector>

#include "host/hub/driver.h"
#include "host/image/image.h"

namespace host {

class MotionLogReader {
 public:
  explicit MotionLogReader(const Image& image) : texts_(image.segment("__QVRA").content) {}

  // What was logged since the last time, out of all that the algorithms have reported since then. Lines whose last chunk
  // is still to come are there the next time.
  std::vector<std::string> read(std::span<const HubReport> reports);

 private:
  std::vector<std::string> take(std::span<const std::byte> chunk);
  std::string line(u32 text, std::span<const u32> arguments) const;

  std::span<const std::byte> texts_;
  std::vector<u32> words_;
};

}  // namespace host
