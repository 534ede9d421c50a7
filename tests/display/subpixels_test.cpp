// needs: images/dispfw
// Correction of the panel's subpixels with data from the host. It must also work with partial updates and after the
// display was off.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/subpixel_data.h"
#include "tests/display/surfaces.h"

namespace {
struct Subpixels : testing::Test {
  static constexpr u32 kWidth = 396, kHeight = 484;

  Subpixels() {
    // With this argument, the firmware uses no panel. Otherwise, the panel's ID would replace the one that the host
    // sets below.
    machine.session.image.patches().set('bArg', "gxv_vistub=1");
    machine.session.boot();
    driver.product["extended-panel-id"] = std::vector<u8>(SpucHeader::kIdSize, 'p');
    driver.connect();
    constexpr u32 kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
    EXPECT_EQ(driver.link.call(host_calls::set_fixed_point, kBrightness, 300 << 16), CallStatus());

    // Test data in which a difference of 4 between drive values corresponds to one grey level.
    data.panel_id.fill('p');
    data.value = [greys = data.greys](u32, u32, u32, u32 grey) {
      return static_cast<u16>(grey ? 1000 + 4 * greys[grey] : 0);
    };
    data.sample = [](u32 colour, u32 x, u32 y) {
      return static_cast<s32>(x / 9 + y / 5 * (colour + 1)) % 200 - 99;
    };
  }

  void send_data() {
    const std::vector<u8> bytes = data.pack();
    const auto chunks = host::split_into_chunks(bytes);
    for (u32 i = 0; i < chunks.size(); ++i)
      ASSERT_EQ(driver.set_record(spuc_protocol::kData, chunks[i], {i, 0, bytes.size()}), CallStatus()) << i;
    machine.session.run_for(soc::kSecond);
  }
  host::Surface all_grey(u8 level) { return filled(driver, kWidth, kHeight, level * 0x01'0101u); }
  // Returns by how much the displayed subpixel differs from the expected value, in quarters of a grey level, which are
  // the unit of the correction data.
  s32 error(u32 colour, u32 x, u32 y, u32 grey) const {
    const s32 shown = machine.pipe.picture.at(x, y) >> (16 - 8 * colour) & 0xFF;
    return std::abs(4 * (shown - static_cast<s32>(grey)) - data.sample(colour, x / 2, y / 2));
  }
  void expect_corrected(u32 grey, const Rectangle& part = {0, 0, kWidth, kHeight}) const {
    const u32 left = static_cast<u32>(part.x), top = static_cast<u32>(part.y);
    for (u32 colour = 0; colour < 3; ++colour)
      for (u32 y = top; y < top + part.height; y += 2)
        for (u32 x = left; x < left + part.width; x += 2)
          ASSERT_LE(error(colour, x, y, grey), 4) << colour << ' ' << x << ' ' << y;
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  host::SubpixelData data;
};

TEST_F(Subpixels, AreCorrectedWithDataFromTheHost) {
  constexpr u32 kSwitch = static_cast<u32>(GXV::RuntimeProperty::enableSPUC);
  driver.wait(driver.show({{all_grey(120)}}));
  EXPECT_EQ(machine.pipe.picture.at(7, 8), 0x78'7878u);
  send_data();
  EXPECT_EQ(driver.properties.at(kSwitch), 1u);
  driver.wait(driver.show({{all_grey(120)}}));
  // 300 nits in the panel's own scale, where 1023 means 1500 nits.
  EXPECT_EQ(machine.pipe.get(0x98010), 300u * 1023 / 1500);
  expect_corrected(120);

  const Rectangle changed{40, 62, 100, 30};
  const host::Surface next = all_grey(160);
  driver.wait(driver.show({{next}}, 0, changed));
  EXPECT_LT(machine.pipe.updated_pixels, u64{kWidth} * kHeight / 2);
  expect_corrected(160, changed);
  expect_corrected(120, {0, 200, kWidth, 200});

  driver.switch_power(false);
  machine.pipe.set(0x98004, 0);
  driver.switch_power(true);
  driver.wait(driver.show({{next}}));
  expect_corrected(160);
  spuc_protocol::Status status{};
  EXPECT_EQ(driver.get_record(spuc_protocol::kStatus, status), CallStatus());
  EXPECT_EQ(status.count, 1u);
  EXPECT_EQ(status.current_highest, 650.0f);

  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kSwitch, false), CallStatus());
  driver.wait(driver.show({{all_grey(120)}}));
  EXPECT_EQ(machine.pipe.picture.at(7, 8), 0x78'7878u);
}

TEST_F(Subpixels, AreCorrectedWithDataFromTheFactory) {
  data.sample = [](u32 colour, u32, u32) { return 30 * static_cast<s32>(colour) - 40; };
  driver.provider["spuc-data"] = data.pack();
  driver.start_burn_in_tracking();  // from then on, the firmware can use the host's memory
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(machine.session.syslog.has_line("set_background_state_gated(get_data)"));
  driver.wait(driver.show({{all_grey(120)}}));
  expect_corrected(120);
}
}  // namespace
