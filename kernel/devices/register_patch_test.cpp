#include "kernel/devices/register_patch.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/memory/vm.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
std::string mappings;
}  // namespace
u64 _ksq_vm_map_device_memory(u64 physical, u64) {
  mappings += "+" + std::to_string(physical);
  return physical == 3000 ? 0 : physical;
}
u32 _ksq_vm_unmap_memory(u64 address, u64) {
  mappings += "-" + std::to_string(address);
  return KSQ_ST_OK;
}

namespace {
TEST(RegisterPatches, ForTheSameDeviceShareOneMapping) {
  soc::RegisterStorage first, second;
  const NativeRegisterWindow first_window(1000, 16, first), second_window(2000, 16, second);
  first.set(4, 0xFFFF'FFFF);
  first.set(8, 0x1234'5678'9ABC'DEF0, 8);
  constexpr RegisterPatch patches[] = {
      {1000, 16, 4, 4, 0xFFFF'00FF, 0x400},
      {1000, 16, 8, 8, 0xFFFF'FFFF'FFFF'0000, 1},
      {2000, 16, 0, 4, 0, 7},
      {3000, 16, 0, 4, 0, 7},
      {2000, 16, 0, 4, 0, 8},
  };
  EXPECT_EQ(apply_register_patches(std::span(patches).first(3)), KSQ_ST_OK);
  EXPECT_EQ(first.get(4), 0xFFFF'04FFu);
  EXPECT_EQ(first.get(8, 8), 0x1234'5678'9ABC'0001u);
  EXPECT_EQ(second.get(0), 7u);
  EXPECT_EQ(std::exchange(mappings, ""), "+1000-1000+2000-2000");

  EXPECT_EQ(apply_register_patches(std::span(patches).last(2)), KSQ_ST_MAPPING_FAILED);
  EXPECT_EQ(second.get(0), 7u);
}
}  // namespace
