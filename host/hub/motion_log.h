// The motion algorithms' log as lines. Its texts stand only in the image's file.
#pragma once
#include <string>
#include <vector>

#include "host/image/image.h"
#include "hub/motion/core/log_chunk.h"

namespace host {

class MotionLogReader {
 public:
  explicit MotionLogReader(const Image& image) : texts_(image.segment("__QVRA").content) {}

  // What was logged since the last time; nothing before the last chunk of it is there.
  std::vector<std::string> read(std::span<const std::byte> chunk);

 private:
  std::string line(u32 text, std::span<const u32> arguments) const;

  std::span<const std::byte> texts_;
  std::vector<u32> words_;
};

}  // namespace host
