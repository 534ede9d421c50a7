#include <gtest/gtest.h>

#include "host/image_path.h"
#include "host/loader.h"
#include "soc/chip.h"

namespace {

TEST(Start, RunsFromAnyPhysicalAddress) {
  const host::Image image(host::image_path("tests/boot/start"));
  for (const u64 address :
       {u64{0}, u64{0x1000}, u64{0x3000}, u64{0x10'0000}, u64{0x4000'0000}, soc::map::kRam}) {
    soc::Chip chip({.ram = address & -u64{2 << 20}});
    host::load(image, chip.core, address);
    chip.start(address);
    EXPECT_TRUE(chip.core.run_for(soc::kSecond, [&] { return !chip.probe.words.empty(); }))
        << std::hex << address << '\n'
        << chip.core.inspector.describe();
  }
}

}  // namespace
