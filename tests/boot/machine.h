// A chip that runs one of the images in this folder. Its memory is first filled with a pattern that would also be valid
// as translation tables, so that the core uses wrong tables if an image does not initialise its own.
#pragma once
#include <algorithm>
#include <cstring>

#include "tests/boot/words.h"
#include "tests/machine.h"

constexpr u64 kMegabyte = 1 << 20;
constexpr u64 kUntouchedStack = 0x4B43'4154'5351'534B;  // "KSQSTACK"
constexpr u64 kGuardValue = 0x1122'3344'5566'7788;

struct Machine : ProbedMachine {
  explicit Machine(const std::string& name, u64 address = chip::kRamAddress, u64 scenario = 0,
                   u32 core_type = chip::kCoreType)
      : ProbedMachine("tests/boot/" + name, scenario, address,
                      {.ram = address & -2 * kMegabyte, .core_type = core_type}) {
    std::memset(chip.ram.data(), 0xA7, 16 * kMegabyte);
    image.patches().set('STKG', kGuardValue);
  }
};
