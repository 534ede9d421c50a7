#include "display/panel/supplies.h"

#include <gtest/gtest.h>

#include <string>

#include "display/panel/built_in_supplies.h"
#include "host/text.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct PlayedController : ZLKSMCService {
  explicit PlayedController(NativeChip& chip) : chip(chip) {}
  IoStatus smcWriteKey(u32 key, const void* data, u32) override {
    if (key == broken) return IoStatus::not_responding;
    char line[64];
    const u64 now = chip.now() / soc::kMicrosecond;
    std::snprintf(line, sizeof line, "%c%c=%x", static_cast<char>(key >> 8), static_cast<char>(key),
                  *static_cast<const u32*>(data));
    written += (now - last >= 1000 ? "(" + std::to_string(now - last) + ") " : "") + line + " ";
    last = now;
    return IoStatus::ok;
  }
  IoStatus smcReadKey(u32, void*, u64*) override { return IoStatus::unsupported; }
  IoStatus smcWriteReadKey(u32, const void*, u32, void*, u32) override { return IoStatus::unsupported; }
  void wait_until_powered() override {}
  void handleMessage(u64, _ZLKEndpoint&) override {}

  NativeChip& chip;
  std::string written;
  u64 last = 0;
  u32 broken = 0;
};

struct SuppliesTest : testing::Test {
  SuppliesTest() {
    native_start_threads();
    supplies.start({.reset = kPanelReset,
                    .clock = kPanelClock,
                    .vdd = kPanelVdd,
                    .dvdd = kPanelDvdd,
                    .vci = kPanelVci,
                    .delays = {1500, 54000, 1500}},
                   [this]() -> Ref<ZLKSMCService> { return is_there ? controller : nullptr; });
  }
  IoStatus turn(bool on) {
    controller->written.clear();
    return supplies.set_panel_power(on, [](bool) { return IoStatus::ok; });
  }

  NativeChip chip;
  const Ref<PlayedController> controller = make<PlayedController>(chip);
  PanelSupplies supplies;
  bool is_there = false;
};

TEST_F(SuppliesTest, AreSwitchedInTheRequiredOrder) {
  EXPECT_EQ(turn(true), IoStatus::ok);  // there is no management controller yet, so nothing is switched
  is_there = true;
  EXPECT_EQ(turn(true), IoStatus::ok);
  EXPECT_EQ(controller->written.substr(0, 40), "0c=3000001 K3=5020001 K2=5010001 (1500) ");
  EXPECT_EQ(controller->written.substr(40), "D5=1 ");
  EXPECT_GE(supplies.getResetReleaseTime(), chip.now() / soc::kMicrosecond + 1490);
  EXPECT_EQ(turn(false), IoStatus::ok);
  EXPECT_NE(controller->written.find("K2=5010000 D5=0 (54000) K3=5020001 "), std::string::npos);
}

TEST_F(SuppliesTest, SwitchingOnStopsAtTheFirstFailure) {
  is_there = true;
  controller->broken = kPanelVdd.key;
  EXPECT_EQ(turn(true), IoStatus::not_responding);
  EXPECT_TRUE(controller->written.ends_with("0c=3000001 K3=5020001 "));
}
}  // namespace
