#include "neural/framework/memory/mmu_logger.h"

#include <gtest/gtest.h>

#include <deque>

#include "kernel/native/processor.h"
#include "neural/framework/objects/test_text.h"

namespace {
struct MmuLog : testing::Test {
  static void SetUpTestSuite() { native_start_threads(); }
  std::string report() {
    return capture_text([this](PrintFunction out) { log.MmuLog(out); });
  }
  CMMULogger::Region& enter(u64 address, u64 size, u32 line, bool is_reserved = false) {
    log.LogEnter(regions.emplace_back(Link<CMMULogger>{}, address, size, line, is_reserved));
    return regions.back();
  }
  CMMULogger log;
  std::deque<CMMULogger::Region> regions;
};

TEST_F(MmuLog, ShowsNestedRegions) {
  EXPECT_EQ(report(), "  LOG: There no wiring/unwiring operations\n  Wiring history index = 0\n");
  enter(0x1000, 0x100, 1);
  enter(0x2000, 0x1000, 2, true);
  CMMULogger::Region& twin = enter(0x2100, 0x10, 3);
  enter(0x2100, 0x10, 4);
  log.LogFailure({{}, 0x9000, 8, 5});
  log.LogLeave(enter(0x3000, 1, 6));
  const std::string text = report();
  EXPECT_EQ(text.substr(0, text.find("  Wiring")),
            "  Buffers operations = 4\n"
            "      Wired: successful = 5, failed = 1\n"
            "    UnWired: successful = 1, failed = 0\n"
            "  LOG: Last 4 operations [total = 6]:\n"
            "[   2]:[   1]      WIRED: vir=0x2100, phy=0x2100, len=0x000010[16], -1, 2, 0, 3\n"
            "[   1]:[   1]      WIRED: vir=0x2000, phy=0x2000, len=0x001000[4096], -1, 1, 2, 2\n"
            "[   0]:[   0]      WIRED: vir=0x1000, phy=0x1000, len=0x000100[256], -1, 1, 0, 1\n");
  EXPECT_NE(text.find("  Wiring history index = 7\n"
                      "[   6]:    UNWIRED: vir=0x3000, len=1, poolId=-1, tid=0, 6\n"
                      "[   5]:      WIRED: vir=0x3000, len=1, poolId=-1, tid=0, 6\n"
                      "[   4]:   F_WIRING: vir=0x9000, len=8, poolId=-1, tid=0, 5\n"),
            std::string::npos);

  log.LogLeave(twin);
  EXPECT_NE(report().find("phy=0x2100, len=0x000010[16], -1, 1, 0, 4\n"), std::string::npos);
  EXPECT_EQ(log.find(0x2000)->size, 0x1000u);
  EXPECT_EQ(log.find(0x1000), nullptr);
}

TEST_F(MmuLog, KeepsTheNewestChanges) {
  for (u32 i = 0; i < 130; ++i) log.LogLeave(enter(0x1000, 1, i));
  const std::string text = report();
  EXPECT_EQ(std::ranges::count(text, '\n'), 2 + 256);
  EXPECT_NE(text.find("index = 4\n[   3]:    UNWIRED"), std::string::npos);
  EXPECT_TRUE(text.ends_with("[   4]:      WIRED: vir=0x1000, len=1, poolId=-1, tid=0, 2\n"))
      << text.substr(text.size() - 99);
}
}  // namespace
