#include "display/burnin/transfers/stream.h"

#include <algorithm>

template <typename Word, typename Copy>
std::span<Word> BicStream::copy_words_with_checksum(std::span<Word> words, Copy copy) {
  while (!words.empty() && part_ < parts_.size()) {
    const auto part = parts_[part_].subspan(place_);
    const std::size_t count = std::min(words.size(), part.size());
    copy(words.first(count), part.first(count));
    for (const u32 word : part.first(count)) sum_ = bic_protocol::checksum(sum_, word);
    words = words.subspan(count);
    place_ += count;
    if (count < part.size()) break;
    ++part_;
    place_ = 0;
  }
  return words;
}

void BicStream::read(std::span<u32> words) {
  const auto rest =
      copy_words_with_checksum(words, [](auto to, auto from) { std::ranges::copy(from, to.begin()); });
  if (!rest.empty()) rest[0] = sum_;
}

bool BicStream::write(std::span<const u32> words) {
  const auto rest =
      copy_words_with_checksum(words, [](auto from, auto to) { std::ranges::copy(from, to.begin()); });
  return rest.empty() || (rest.size() == 1 && rest[0] == sum_);
}
