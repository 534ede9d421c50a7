// Compensation as the host reads and writes it, word by word and in order: parts that lie in different places, and a sum of
// all of them at the end.
#pragma once
#include <span>
#include <vector>

#include "display/burnin/protocol.h"

class BicStream {
 public:
  void add(std::span<u32> part) { parts_.push_back(part); }
  void read(std::span<u32> words);         // the next ones; behind the last part the sum follows
  bool write(std::span<const u32> words);  // false: there is more than the parts take, or the sum is another

 private:
  template <typename Word, typename Copy>
  std::span<Word> walk(std::span<Word> words, Copy copy);

  std::vector<std::span<u32>> parts_;
  std::size_t part_ = 0, place_ = 0;  // where it goes on
  u32 sum_ = 0;
};
