/*
 * Tests the console with a device that records what it is told. TestDevice stands in for a kernel
 * device through its method table: it collects written characters and requested selectors, and can
 * refuse writes, fail, or reject chosen selectors. The first test uses the global console and
 * restores it at the end, while the second creates a new console for each case.
 */
#include "neural/framework/platform/console.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "kernel/native/processor.h"

namespace {
struct TestDevice : KSQ_dev_handle {
  TestDevice() { methods = kRun; }
  std::string written;
  int busy = 0;  // how many writes it refuses first
  bool is_broken = false;
  std::vector<u32> refused, asked;
  void (*callback)(void*) = nullptr;
  void* argument = nullptr;

 private:
  static u64 control(KSQ_dev_handle* device, u64 selector, u64 value, u64 result) {
    auto& self = *static_cast<TestDevice*>(device);
    self.asked.push_back(static_cast<u32>(selector));
    if (std::ranges::count(self.refused, selector)) return KSQ_ST_NOT_SUPPORTED;
    if (selector == 21) {
      self.callback = reinterpret_cast<void (*)(void*)>(value);
      self.argument = reinterpret_cast<void*>(result);
    }
    return KSQ_ST_OK;
  }
  static u64 transfer(KSQ_dev_handle* device, u64 direction, u64 buffer, u64 size) {
    auto& self = *static_cast<TestDevice*>(device);
    EXPECT_EQ(direction, 2u);
    if (self.is_broken) return KSQ_ST_NO_DEVICE;
    // Counts down only while it is above zero. A refused write succeeds but reports size 0, which
    // makes the console try again.
    if (self.busy && self.busy--)
      *reinterpret_cast<u64*>(size) = 0;
    else
      self.written += *reinterpret_cast<const char*>(buffer);
    return KSQ_ST_OK;
  }
  static constexpr KSQ_dev_method kRun[] = {control, transfer};
};

int print(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int length = print_to_console(format, arguments);
  va_end(arguments);
  return length;
}

TEST(Console, WritesToAllDevices) {
  native_start_threads();
  // No device has been added yet, so the character and the length are returned although nothing is
  // written.
  EXPECT_EQ(putchar('x'), 'x');
  EXPECT_EQ(print("%d", 1234), 4);
  TestDevice first, second;
  first.busy = 2;
  EXPECT_EQ(KSQ_console_add_output_device(&KSQ_console_default, &first), KSQ_ST_OK);
  EXPECT_EQ(KSQ_console_add_output_device(&KSQ_console_default, &second), KSQ_ST_OK);
  EXPECT_EQ(putchar('\xE9'), 0xE9);
  EXPECT_EQ(print("%s", std::string(600, 'a').c_str()), 600);
  // The two refused writes lose nothing: the first character arrives at the third attempt. Of the
  // 600 characters that follow, 511 fit into the console's buffer.
  EXPECT_EQ(first.written, "\xE9" + std::string(511, 'a'));
  first.is_broken = true;
  EXPECT_EQ(putchar('y'), -1);
  // A broken device makes putchar() return -1 but doesn't keep the character from the devices
  // after it.
  EXPECT_EQ(second.written, first.written + "y");
  // The global console must not keep pointers to the two local devices. The exchange resets it and
  // hands over the array, which came from realloc() and is therefore released with free().
  std::free(std::exchange(KSQ_console_default, {}).outputs);
}

TEST(Console, AsksTheInputDeviceToReportNewInput) {
  const struct {
    // If 34 is refused, the threshold selector 33 is skipped. If 21 is refused, nothing else is
    // asked, and receiving isn't enabled.
    std::vector<u32> refused, asked;
    bool has_callback;
  } cases[] = {{{}, {21, 34, 33, 37, 43}, true}, {{34}, {21, 34, 37, 43}, true}, {{21}, {21}, false}};
  for (const auto& each : cases) {
    KSQ_console console;
    TestDevice device;
    device.refused = each.refused;
    EXPECT_EQ(KSQ_console_set_input_device(&console, &device), KSQ_ST_OK);
    EXPECT_EQ(device.asked, each.asked);
    EXPECT_EQ(console.has_callback, each.has_callback);
    EXPECT_EQ(console.input, &device);
    if (!device.callback) continue;
    // Plays the part of the device with new input. The semaphore can then be taken without
    // waiting.
    device.callback(device.argument);
    EXPECT_EQ(KSQ_semaphore_try(&console.arrived), KSQ_ST_OK);
  }
}
}  // namespace
