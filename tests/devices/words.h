// Shared by the test and its image: the scenarios that the test can select, and the offsets of the registers through
// which the image reports to the test.
#pragma once
#include "common/types.h"

enum class Scenario : u32 { lines = 1, timers, full_host, full_peer, wake_up, costs };

enum Word : u32 {
  kReady = 0x08,  // the scenario is set up
  kArmed = 0x10,  // a timer call is about to be armed; the value is its index
  kExpired = 0x18,
  kPeriod = 0x20,
  kStatus = 0x28,  // the status that a call returned
  kThread = 0x30,  // the woken thread runs
  kBefore = 0x38,  // a measured operation begins
  kAfter = 0x40,
  // Written by an interrupt handler to serve the simulated device; the value is the device's interrupt line. The device
  // then lowers this line.
  kServe = 0x8000,
};

constexpr u32 kLines[] = {0x1'0005, 0x1'0047};
constexpr u32 kUnusedLine = 0x1'0006;
constexpr u32 kShyLine = 0x1'0030;  // its handler masks it and unmasks it a millisecond later

constexpr u64 kDelays[] = {500, 1, 20, 600'000'000, 0, 3000, 90'000'000, 20};  // microseconds
constexpr u64 kPeriodLength = 100;
constexpr u32 kPeriods = 1000;

constexpr u32 kMessages = 64;  // capacity of a mailbox queue
constexpr u32 kShortWait = 50;
