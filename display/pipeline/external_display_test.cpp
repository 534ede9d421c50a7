#include "display/pipeline/external_display.h"

#include <gtest/gtest.h>

#include <string>

#include "display/native/host.h"
#include "display/protocol/driver_calls.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
struct Link : VideoInterface {
  u32 type_tag() const override { return 'TEST'; }
  bool is_link_ready() const override { return chosen.has_value(); }
  bool set_mode(u32 colour_id, u32 timing_id) override {
    if (timing_id == refused_timing) return false;
    chosen = {.timing = {.id = timing_id}, .colour = {.id = colour_id}};
    return true;
  }
  std::vector<VideoTiming> timings() const override { return {{.id = 1}, {.id = 2}}; }
  std::optional<VideoMode> mode() const override { return chosen; }

  std::optional<VideoMode> chosen;
  u32 refused_timing = 0;
};

struct ExternalDisplay : testing::Test, GXV::ExternalDisplay::Pipe {
  ExternalDisplay() {
    native_start_threads();
    workloop.init("display", 16384, 16);
  }
  VideoInterface& video_interface() override { return *link; }
  void on_display_lost(bool changes_mode) override { steps += changes_mode ? "dark " : "off "; }
  GXVStatus on_mode_changed() override {
    steps += std::to_string(link->chosen->timing.id) + " ";
    display.on_link_ready();
    return GXV_OK;
  }
  void removeProperty(const char*) override { ++removed; }

  template <typename Action>
  auto in_gate(Action action) {
    return workloop.runAction(action);
  }
  GXVStatus choose(u32 timing_id) {
    return in_gate([&] { return display.choose_mode(7, timing_id); });
  }

  NativeChip chip;
  UPWorkloop workloop;
  const Ref<Link> link = make<Link>();
  GXV::ExternalDisplay display{workloop, *this};
  std::string steps;
  int removed = 0;
};

TEST_F(ExternalDisplay, IsReportedWhenTheHostsDriverStarts) {
  in_gate([&] { display.on_connection_changed(true); });
  NativeHost host;
  std::vector<u64> news;
  host.answer(driver_calls::publish_client_value, [&](u64 is_connected) { news.push_back(is_connected); });
  in_gate([&] {
    display.on_host_started();
    // The display is already connected, so the host is not notified again.
    display.on_connection_changed(true);
    EXPECT_EQ(news, std::vector<u64>{1});
    display.on_connection_changed(false);
    display.on_host_started();
  });
  EXPECT_EQ(news, (std::vector<u64>{1, 0}));
  EXPECT_EQ(steps, "off ");
  EXPECT_EQ(removed, 7);
}

TEST_F(ExternalDisplay, BecomesDarkDuringAModeChange) {
  EXPECT_EQ(choose(3), GXV_REFUSED);
  EXPECT_FALSE(display.has_link());
  EXPECT_EQ(choose(1), GXV_OK);
  EXPECT_TRUE(display.has_link());
  EXPECT_EQ(choose(1), GXV_OK);  // this mode is already active
  EXPECT_EQ(steps, "dark 1 ");
  EXPECT_EQ(choose(2), GXV_OK);
  in_gate([&] { display.force_next_mode_change(); });
  for (int again = 0; again < 2; ++again) EXPECT_EQ(choose(2), GXV_OK);
  EXPECT_EQ(steps, "dark 1 dark 2 dark 2 ");
  EXPECT_FALSE(display.is_changing_mode());
}

TEST_F(ExternalDisplay, RestoresTheOldModeIfTheLinkRefusesTheNewOne) {
  link->refused_timing = 2;
  EXPECT_EQ(choose(2), GXV_REFUSED);
  EXPECT_FALSE(display.has_link()) << "there is no mode to return to";
  EXPECT_EQ(choose(1), GXV_OK);
  EXPECT_EQ(choose(2), GXV_REFUSED);
  EXPECT_TRUE(display.has_link());
  EXPECT_EQ(steps, "dark dark 1 dark 1 ");
}
}  // namespace
