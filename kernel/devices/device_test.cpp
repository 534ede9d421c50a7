#include "kernel/devices/device.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/method_run.h"
#include "kernel/native/stopped.h"

namespace {
struct Mapping {
  u64 physical, size;
  bool operator==(const Mapping&) const = default;
};
std::vector<Mapping> mappings;
u64 mapped_at;
}  // namespace
u64 _ksq_vm_map_device_memory(u64 physical, u64 size) {
  mappings.push_back({physical, size});
  return mapped_at;
}

namespace {
struct Counter : KSQ_dev_handle {
  KSQ_status control(u32 selector, u64 argument, void* result);
  u64 add(u64 first, s32 second, const u64* third) { return first + second + *third; }
  void reset() { was_reset = true; }
  bool is_reset() const { return was_reset; }
  bool was_reset = false;
};
KSQ_METHODS kCounterMethods[] = {method<&Counter::control>, _ksq_dev_bad_method, method<&Counter::add>,
                                 method<&Counter::reset>, method<&Counter::is_reset>};
KSQ_status Counter::control(u32 selector, u64 argument, void* result) {
  return _ksq_dev_common_control(kCounterMethods, selector, argument, result);
}

struct Register {
  static constexpr u64 offset = 0;
  u32 word;
};

template <typename Action>
std::string stop(Action action) {
  try {
    action();
  } catch (const Stopped& stopped) {
    return stopped.what();
  }
  return "";
}

TEST(Device, CallsOperationsByPosition) {
  Counter counter;
  EXPECT_EQ(stop([&] { ignore(_ksq_dev_call(&counter, 3)); }), "_fn != 0");
  counter.methods = kCounterMethods;
  const u64 third = u64{1} << 40;
  EXPECT_EQ(_ksq_dev_call<u64>(&counter, 2, 5, -2, &third), third + 3);
  EXPECT_EQ(_ksq_dev_call(&counter, 3), KSQ_ST_OK);
  EXPECT_TRUE(_ksq_dev_call<bool>(&counter, 4));
  EXPECT_EQ(
      stop([&] { ignore(KSQ_dev_transfer(&counter, KSQ_XFER_MEM_TO_DEV, nullptr, nullptr)); }).substr(0, 6),
      "!Mthd:");

  KSQ_dev_method entry = nullptr;
  for (u64 i = 0; i < std::size(kCounterMethods); ++i) {
    EXPECT_EQ(_ksq_dev_control(&counter, KSQ_DEV_GET_METHOD, i, &entry), KSQ_ST_OK);
    EXPECT_EQ(entry, kCounterMethods[i]);
  }
  EXPECT_EQ(_ksq_dev_control(&counter, KSQ_DEV_GET_METHOD, std::size(kCounterMethods), &entry),
            KSQ_ST_INVALID);
}

TEST(Device, MapsItsRegistersOnce) {
  Counter counter;
  KSQ_dev_configure_mmio(&counter, 0x4000, 0);
  EXPECT_EQ(stop([&] { read<Register>(counter); }), "(handle)->rdi_mapped");
  EXPECT_EQ(KSQ_dev_map_registers(&counter), KSQ_ST_NO_MEMORY);
  EXPECT_EQ(counter.base, 0x4000u);
  EXPECT_FALSE(KSQ_dev_is_mapped(&counter));

  mapped_at = 0x7000'4000;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(KSQ_dev_map_registers(&counter), KSQ_ST_OK);
  EXPECT_EQ(counter.base, mapped_at);
  EXPECT_EQ(mappings, (std::vector<Mapping>{{0x4000, 1}, {0x4000, 1}}));

  RegisterWindow none;
  EXPECT_EQ(KSQ_dev_map_registers(&none), KSQ_ST_OK);
  EXPECT_TRUE(KSQ_dev_is_mapped(&none));
  EXPECT_EQ(mappings.size(), 2u);
  EXPECT_EQ(stop([] { ignore(KSQ_dev_map_registers(nullptr)); }), "handle != 0");
}
}  // namespace
