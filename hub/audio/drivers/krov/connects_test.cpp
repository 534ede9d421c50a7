#include "hub/audio/drivers/krov/connects.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/krov/processor.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

static int power = 0;
IoStatus krov::enable_power(bool on) {
  power += on ? 1 : -1;
  return IoStatus::ok;
}

namespace {
using krov::Connect;

u32& wrapper(u32 offset) { return registers[{AudioWindow::krov_wrapper, offset}]; }

TEST(KrovConnects, FollowTheirFrames) {
  const Connect connects[] = {{Connect::serial, false, 3, 5, 1},
                              {Connect::serial, true, 2, 12, 0},
                              {Connect::pdm, false, 5, 14, 1},
                              {Connect::pdm, false, 4, 15, 0, 1},
                              {Connect::pdm, true, 1, 16, 2}};
  ASSERT_EQ(krov::enable(connects, true), IoStatus::ok);
  const u32 sources[][2] = {{5, 3}, {12, 20}, {14, 17}, {15, 31}, {16, 33}};
  for (const auto& [generator, source] : sources) EXPECT_EQ(wrapper(0x120 + 4 * generator), source);
  EXPECT_EQ(wrapper(0x37C), 1u << 3 | 1 << 18);
  EXPECT_EQ(wrapper(0x380), 1u << 2 | 1 << 16);
  EXPECT_GT(power, 0);
  EXPECT_EQ(line_users, 5);
  EXPECT_EQ(wrapper(0x2D4 + 4 * 3), 0xCu) << "both of its events are heard";

  wrapper(0x308 + 4 * 5) = 2;
  EXPECT_TRUE(krov::take_events(connects[2]).underflow);
  wrapper(0x2A4 + 4 * 3) = 4;
  EXPECT_TRUE(krov::take_events(connects[0]).overflow);

  ASSERT_EQ(krov::enable(std::span(connects).subspan(2, 1), false), IoStatus::ok);
  EXPECT_EQ(wrapper(0x380), 1u << 2 | 1 << 16) << "its neighbour goes on";
  ASSERT_EQ(krov::enable(std::span(connects).subspan(2, 1), true), IoStatus::ok);
  ASSERT_EQ(krov::enable(connects, false), IoStatus::ok);
  EXPECT_EQ(wrapper(0x37C) | wrapper(0x380) | wrapper(0x2D4 + 4 * 3), 0u);
  EXPECT_EQ(power, 0);
  EXPECT_EQ(line_users, 0);
}

TEST(KrovConnects, AreAllOnOrNone) {
  for (const Connect& wrong :
       {Connect{Connect::serial, true, 12, 0, 0}, Connect{Connect::serial, true, 0, 0, 2},
        Connect{Connect::pdm, true, 2, 0, 0}, Connect{Connect::pdm, false, 0, 0, 3}}) {
    const Connect connects[] = {{Connect::serial, false, 0, 0, 1}, wrong};
    EXPECT_EQ(krov::enable(connects, true), IoStatus::bad_argument);
    EXPECT_EQ(wrapper(0x37C) | wrapper(0x380), 0u);
    EXPECT_EQ(power, 0);
  }
}
}  // namespace
