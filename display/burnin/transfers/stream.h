// Reads and writes burn-in compensation as a sequence of words, whose parts are stored at different places. A checksum
// follows the last part.
#pragma once
#include <span>
#include <vector>

#include "display/burnin/protocol.h"

class BicStream {
 public:
  void add(std::span<u32> part) { parts_.push_back(part); }
  void read(std::span<u32> words);  // reads the next words; the checksum follows the last part
  // Returns false if there are too many words or the checksum is wrong.
  bool write(std::span<const u32> words);

 private:
  template <typename Word, typename Copy>
  std::span<Word> copy_words_with_checksum(std::span<Word> words, Copy copy);

  std::vector<std::span<u32>> parts_;
  std::size_t part_ = 0, place_ = 0;  // current position
  u32 sum_ = 0;
};
