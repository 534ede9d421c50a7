#include "soc/core/translations.h"

#include <algorithm>

namespace soc {
namespace {

constexpr u64 kPage = SharedMemory::kPageSize, kChangedPage = ~u64{0};

u64 hash_page(const std::byte* page) {
  const auto* const words = reinterpret_cast<const u64*>(page);
  u64 lanes[4] = {};  // independent of each other, so that the processor can calculate them in parallel
  for (u64 i = 0; i < kPage / sizeof(u64); i += 4)
    for (u64 lane = 0; lane < 4; ++lane) {
      lanes[lane] = (lanes[lane] ^ words[i + lane]) * 0x9E37'79B9'7F4A'7C15;
      lanes[lane] ^= lanes[lane] >> 32;
    }
  return lanes[0] ^ lanes[1] * 3 ^ lanes[2] * 5 ^ lanes[3] * 7;
}

u64 at(const std::vector<u64>& contents, u64 page) { return page < contents.size() ? contents[page] : 0; }

}  // namespace

TranslatedPages::PageHashes TranslatedPages::hash_pages() const {
  PageHashes contents;
  u64 offset = kFreeMemoryOffset;
  for (;;) {
    const std::span<std::byte> touched = memory_.next_accessed_range(offset);
    if (touched.empty()) return contents;
    offset = static_cast<u64>(touched.data() - memory_.at(0));
    contents.resize((offset + touched.size()) / kPage);
    for (u64 i = 0; i < touched.size(); i += kPage) contents[(offset + i) / kPage] = hash_page(&touched[i]);
    offset += touched.size();
  }
}

std::vector<u64> TranslatedPages::find_stale_pages() {
  hashes_at_start_ = hash_pages();
  std::vector<u64> stale;
  for (u64 page = 0; page < hashes_at_end_.size(); ++page)
    if (hashes_at_end_[page] != at(hashes_at_start_, page)) stale.push_back(page * kPage);
  return stale;
}

// Marks the pages that have changed while the core was running. The emulator may have translated their code before or
// after the change, so these translations must not be used again.
void TranslatedPages::record_changed_pages() {
  hashes_at_end_ = hash_pages();
  for (u64 page = 0; page < hashes_at_end_.size(); ++page)
    if (hashes_at_end_[page] != at(hashes_at_start_, page)) hashes_at_end_[page] = kChangedPage;
}

}  // namespace soc
