// needs: images/dispfw
// Corrections of subpixels that the host brings are in the hardware with the next frame, and again after a sleep.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/display/subpixel_data.h"
#include "soc/display/coded_map.h"

namespace {
TEST(Subpixels, AreCorrectedAsTheHostSays) {
  constexpr u32 kControl = 0x98004, kOn = 3;
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.image.patches().set('bArg', "gxv_vistub=1");  // or the panel says who it is
  machine.session.boot();
  driver.product["extended-panel-id"] = std::vector<u8>(SpucHeader::kIdSize, 'p');
  driver.connect();
  const auto reg = [&](u32 offset) { return static_cast<u32>(machine.pipe.get(offset)); };
  const auto set_brightness = [&](u32 nits) {
    constexpr u32 kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
    EXPECT_EQ(driver.link.call(host_calls::set_fixed, kBrightness, nits << 16), HostCode());
  };
  set_brightness(300);

  host::SubpixelData data;
  data.panel_id.fill('p');
  data.sample = [](u32 colour, u32 x, u32 y) {
    return static_cast<s32>(x / 9 + y / 5 * (colour + 1)) % 200 - 99;
  };
  const std::vector<u8> bytes = data.pack();
  const auto chunks = host::chunks_of(bytes);
  for (u32 i = 0; i < chunks.size(); ++i)
    ASSERT_EQ(driver.set_record(spuc_protocol::kData, chunks[i], {i, 0, bytes.size()}), HostCode()) << i;
  machine.session.run_for(soc::kSecond);
  driver.wait(driver.show({}, 1));
  ASSERT_EQ(reg(kControl), kOn);
  EXPECT_EQ(reg(0x98010), 300u * 1023 / 1500);  // this panel counts its brightness in codes

  const u32 columns = data.width / 2 + 1, rows = data.height / 2 + 1;
  for (u32 colour = 0; colour < 3; ++colour) {
    const auto memory = [&](u32 address, u32 size) {
      return machine.chip.core.memory(reg(address + 4 * colour), reg(size + 4 * colour));
    };
    const auto plane =
        soc::read_coded_map({memory(0x980B0, 0x980BC), memory(0x98080, 0x9808C), 8}, columns, rows);
    for (u32 i = 0; i < plane.size(); ++i)
      ASSERT_EQ(static_cast<s32>(plane[i]) - 128, data.sample(colour, i % columns, i / columns));
  }

  driver.switch_power(false);
  machine.pipe.set(kControl, 0);
  driver.switch_power(true);
  driver.wait(driver.show({}, 2));
  EXPECT_EQ(reg(kControl), kOn);
  spuc_protocol::Status status{};
  EXPECT_EQ(driver.get_record(spuc_protocol::kStatus, status), HostCode());
  EXPECT_EQ(status.count, 1u);
  EXPECT_EQ(status.current_highest, 650.0f);
}
}  // namespace
