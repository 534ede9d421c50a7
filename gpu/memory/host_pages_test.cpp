#include "gpu/memory/host_pages.h"

#include <gtest/gtest.h>

namespace {
TEST(HostPages, DetectPartlyMappedRanges) {
  static HostPages pages;
  constexpr u64 kPage = kGpuPageSize, kFirst = kGpuMemoryWindowsStart, kLast = -kPage;
  pages.add(kFirst, 3 * kPage);
  pages.add(kLast, 2 * kPage);  // the second page would be behind the end of the address space
  pages.add(0x4000, kPage);     // ignored: memory of the host is always in the top 4 GB
  pages.remove(kFirst + kPage, kPage);
  const struct {
    u64 address, size;
    bool is_there;
  } cases[] = {
      {kFirst, kPage, true},
      {kFirst - 1, 2, false},
      {kFirst + kPage - 4, 8, false},
      {kFirst + 2 * kPage, 1, true},
      {kFirst, 3 * kPage, false},
      {kFirst, 0, false},
      {kLast, kPage, true},
      {kLast, kPage + 1, false},
      {~u64{0}, 1, true},
      {~u64{7}, 0x1'0000'0000, false},
      {~u64{7}, ~u64{0}, false},
      {0x4000, 4, false},
      {0, 1, false},
  };
  for (const auto& [address, size, is_there] : cases)
    EXPECT_EQ(pages.contains(address, size), is_there) << std::hex << address << ' ' << size;
}
}  // namespace
