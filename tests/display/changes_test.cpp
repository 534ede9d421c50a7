// needs: images/dispfw
// What the host has changed is on the glass in the end, whatever has become of the frames that were to bring it.
#include <gtest/gtest.h>

#include <random>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

namespace {
using GXV::RuntimeProperty;
using enum GXV::RuntimeProperty;

struct Changes : testing::TestWithParam<bool> {
  Changes() {
    machine.session.boot();
    driver.registry.node = {{"swmpr-t-nclks", {1000}}, {"frame-duration-nclks", {400'000}}};
    driver.connect();
    machine.session.run_until([&] { return machine.panel.is_on(); });
  }
  HostCode set(RuntimeProperty id, u32 value) {
    return driver.link.call(host_calls::setProp, static_cast<u32>(id), value);
  }
  void settle() { machine.session.run_for(soc::kSecond / 4); }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
};

// A host that draws only what differs from the picture before, in whatever it has at hand.
class Painter {
 public:
  Painter(host::DisplayDriver& driver, u32 seed) : driver_(driver), random_(seed) {
    for (u32 i = 0; i < kBuffers; ++i) buffers_.push_back(driver.allocate(kSide, kSide));
  }
  u32 pick(u32 count) { return static_cast<u32>(random_()) % count; }

  void draw() {
    const host::Surface& before = buffers_[last_ % kBuffers];
    const host::Surface& next = buffers_[++last_ % kBuffers];
    std::ranges::copy(before.memory.bytes, next.memory.bytes.begin());
    const u32 x = pick(kSide), y = pick(kSide), colour = 0xFF00'0000 | pick(1 << 24);
    const Rectangle changed{static_cast<s32>(x), static_cast<s32>(y), 1 + pick(kSide - x),
                            1 + pick(kSide - y)};
    for (u32 row = 0; row < changed.height; ++row)
      for (u32 column = 0; column < changed.width; ++column) next.pixel(x + column, y + row) = colour;
    if (pick(6) == 0) place_ = {static_cast<s32>(pick(90)), static_cast<s32>(pick(180)), kSide, kSide};
    const bool is_ready = pick(5) != 0;
    const GXVSwap swap{.presentation_time = pick(4) ? 0 : driver_.session.chip.core.ticks() + pick(1'000'000),
                       .swap_id = driver_.start_swap(),
                       .active_region = changed,
                       .has_active_region = 1,
                       .is_immediate = pick(3) == 0};
    pictures_[swap.swap_id] = {next, {}, place_};
    EXPECT_EQ(driver_.submit(swap, {{.surface = next, .destination = place_, .is_ready = is_ready}}),
              HostCode());
    if (!is_ready) unready_.push_back(swap.swap_id);
  }
  void draw_nothing() { driver_.show({}); }
  void cancel() {  // one of the last
    if (pictures_.empty()) return;
    const u32 swap = pictures_.rbegin()->first - pick(3);
    driver_.link.call(host_calls::cancel_swap, swap);
  }
  void finish() {
    for (const u32 swap : std::exchange(unready_, {})) driver_.link.call(host_calls::swap_signal, swap, 0);
  }
  // What is on the glass by the firmware's reports, once more as a whole
  void repeat() {
    u32 shown = 0;
    for (const auto& [swap, picture] : pictures_)
      if (const auto& end = driver_.completions.at(swap);
          end.is_shown && (!shown || end.time > driver_.completions.at(shown).time))
        shown = swap;
    const auto picture = pictures_.at(shown);
    pictures_ = {{driver_.show({picture}), picture}};
  }

 private:
  static constexpr u32 kSide = 300, kBuffers = 12;

  host::DisplayDriver& driver_;
  std::mt19937 random_;
  std::vector<host::Surface> buffers_;
  u32 last_ = 0;
  Rectangle place_{10, 20, kSide, kSide};
  std::map<u32, host::DisplayDriver::Layer> pictures_;  // by swap
  std::vector<u32> unready_;
};

constexpr struct {
  RuntimeProperty id;
  u32 values[2];
} kSettings[] = {{enablePCC, {0, 1}},
                 {enableDarkEnhancer, {0, 1}},
                 {enableDither, {0, 1}},
                 {brightnessCorrection, {0x8000, 0x1'0000}},
                 {contrastEnhancerStrength, {0x4000, 0x1'0000}},
                 {blendOutCSCMethod, {0, 1}}};

TEST_P(Changes, LeaveNothingOld) {
  constexpr u32 kRounds = 25;
  EXPECT_EQ(set(enableNormalMode, GetParam()), HostCode());
  Painter painter(driver, 1 + GetParam());
  painter.draw();
  for (u32 round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(round);
    for (u32 actions = 1 + painter.pick(8); actions; --actions) {
      switch (painter.pick(8)) {
        case 0: painter.draw_nothing(); break;
        case 1: painter.cancel(); break;
        case 2:
          driver.link.call(host_calls::set_dimming_factor, 1.0f / static_cast<float>(1 + painter.pick(3)));
          break;
        case 3:
        case 4: {
          const auto& [id, values] = kSettings[painter.pick(std::size(kSettings))];
          EXPECT_EQ(set(id, values[painter.pick(2)]), HostCode());
          break;
        }
        default: painter.draw();
      }
      if (painter.pick(2))
        machine.session.run_for(painter.pick(2 * soc::DisplayPipe::kFrame / soc::kMicrosecond) *
                                soc::kMicrosecond);
    }
    painter.finish();
    settle();
    const soc::Picture seen = machine.pipe.picture;
    painter.repeat();
    settle();
    ASSERT_TRUE(seen == machine.pipe.picture);
  }
}
INSTANTIATE_TEST_SUITE_P(, Changes, testing::Bool(),
                         [](const auto& info) { return info.param ? "OfTheController" : "OfThePipe"; });
}  // namespace
