// What the test image and its test tell each other through the probe's registers, by offset.
#pragma once
#include "common/types.h"

enum class Scenario : u32 { lines = 1, timers, full_host, full_peer, wake_up, costs };

enum Word : u32 {
  kReady = 0x08,  // the scenario is set up
  kArmed = 0x10,  // a timer call is about to be armed; the value is its index
  kExpired = 0x18,
  kPeriod = 0x20,
  kStatus = 0x28,  // of a call
  kThread = 0x30,  // the woken thread runs
  kBefore = 0x38,  // something that is measured
  kAfter = 0x40,
  kServe = 0x8000,  // a handler serves the device behind its line, which lowers the line
};

constexpr u32 kLines[] = {0x1'0005, 0x1'0047};
constexpr u32 kUnusedLine = 0x1'0006;
constexpr u32 kShyLine = 0x1'0030;  // disabled by its handler, enabled again a millisecond later

constexpr u64 kDelays[] = {500, 1, 20, 600'000'000, 0, 3000, 90'000'000, 20};  // microseconds
constexpr u64 kPeriodLength = 100;
constexpr u32 kPeriods = 1000;

constexpr u32 kMessages = 64;  // that fit into a queue
constexpr u32 kShortWait = 50;
