// The host's description of the hardware. The firmware reads it once when it starts.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuRegisterWindow {
  u64 physical;  // 0 if the window does not exist
  u64 address;   // the address at which the firmware has mapped it; the firmware sets this
  u32 size;
  Padding<0x14, 0x18> gap_14;
  u64 is_written;  // 0 if the firmware can only read it
};
static_assert(offsetof(GpuRegisterWindow, is_written) == 0x18 && sizeof(GpuRegisterWindow) == 0x20);

enum GpuRegisterWindowIndex : u32 {
  kPowerControllerWindow = 0,
  kInterruptAcknowledgeWindow = 2,
  kGpuWindow = 3,
  kThermalWindow = 5,
  kBufferManagerWindow = 6,
  kMemoryControlWindow = 10,
  kInterruptCauseWindow = 12,
  kGpuWindowCount = 20,
};
constexpr u32 kGpuPerformanceStateCount = 16;

// Values without a name are called after the offset of their register.
struct [[gnu::packed]] GpuConfiguration {
  Padding<0x0, 0x28> gap_0;
  u64 value_10000;
  Padding<0x30, 0x38> gap_30;
  u64 time_stamps;  // firmware address of the memory for time stamps, which the GPU can access
  Padding<0x40, 0x60> gap_40;
  u64 values_12100[18];
  Padding<0xF0, 0x120> gap_f0;
  u64 values_13100[18];
  Padding<0x1B0, 0x1D0> gap_1b0;
  GpuRegisterWindow windows[kGpuWindowCount];
  Padding<0x450, 0x460> gap_450;
  // Unless `has_power_controller` and `has_performance_control` are both set, the host must keep the GPU on, and the
  // firmware ignores `follows_host_power`.
  u32 has_power_controller, detects_hangs, has_performance_control, long_idle_delay;
  Padding<0x470, 0x474> gap_470;
  u32 maintenance_period;  // counted in progress checks (see progress_check_period), like the other periods below
  Padding<0x478, 0x47C> gap_478;
  // If 0, the host is notified of each completed piece of work, even if several of them share a GpuWorkTarget.
  u32 collects_targets;
  Padding<0x480, 0x488> gap_480;
  // If set, GpuPowerRecord::powered_off keeps its value when the GPU is switched off. The durations that
  // kStatisticPoweredOn reports then all begin at that time.
  u32 continues_control_period;
  u32 scheduling_period;
  // Ticks between two progress checks. Should be 24,000 (1 ms): the firmware calculates each context's time budget for
  // this period. With a shorter one, a context with much work can block others of the same priority level; with a
  // longer one, they share the GPU unevenly.
  u32 progress_check_period;
  u32 usage_period;  // period of GpuUsageStatistic
  // For tests: period at which the firmware selects a random performance state, whatever the load. 0: never.
  u32 power_period;
  // If 0, the firmware leaves the GPU on when the coprocessor goes to sleep, so the host should first wait until it is
  // off. See also init_data.h.
  u32 follows_host_power;
  Padding<0x4A0, 0x4AC> gap_4a0;
  u32 memory_control;
  Padding<0x4B0, 0x4C4> gap_4b0;
  u32 variant;  // number of the GPU's variant
  Padding<0x4C8, 0x4D4> gap_4c8;
  u32 fixed_arbitration;  // only bit 0 is used
  Padding<0x4D8, 0x4E0> gap_4d8;
  u64 cache_options;
  u32 cache_ways;  // 0 means 20
  u32 keeps_register_11020, reloads_selector, polls_are_fatal, has_energy_counters;
  u32 instances[kDataMasterCount];  // a bit for each usable instance; 0: all are usable
  u32 single_instance;              // a bit for each data master that only uses its first instance
  u32 chip, revision[2], estimates_power[2];
  Padding<0x520, 0x544> gap_520;
  u32 value_14010, value_14008, value_100f8, mask_16050;
  Padding<0x554, 0x560> gap_554;
  u64 unused;
  u32 pipes, states;
  Padding<0x570, 0x574> gap_570;
  u32 frequencies[kGpuPerformanceStateCount], voltages[kGpuPerformanceStateCount][8];
  u32 second_voltages[kGpuPerformanceStateCount][8];
  float leakage[kGpuPerformanceStateCount], second_shares[kGpuPerformanceStateCount];
  u32 unused_2[kGpuPerformanceStateCount];
  u32 limits[kGpuPerformanceStateCount];  // power of each performance state, in percent of the full power
  Padding<0xAB4, 0xAFC> gap_ab4;
  u64 power_controller_option;
  Padding<0xB04, 0xB10> gap_b04;
  u32 coprocessor_option;
  u64 time_offset;  // added to the local time in ticks to get the host's time
  Padding<0xB1C, 0xB20> gap_b1c;
  u32 finds_leaks;
  Padding<0xB24, 0xB38> gap_b24;
};
static_assert(
    offsetof(GpuConfiguration, value_10000) == 0x28 && offsetof(GpuConfiguration, time_stamps) == 0x38 &&
    offsetof(GpuConfiguration, values_12100) == 0x60 && offsetof(GpuConfiguration, values_13100) == 0x120 &&
    offsetof(GpuConfiguration, windows) == 0x1D0 &&
    offsetof(GpuConfiguration, has_power_controller) == 0x460 &&
    offsetof(GpuConfiguration, maintenance_period) == 0x474 &&
    offsetof(GpuConfiguration, collects_targets) == 0x47C &&
    offsetof(GpuConfiguration, continues_control_period) == 0x488 &&
    offsetof(GpuConfiguration, memory_control) == 0x4AC && offsetof(GpuConfiguration, variant) == 0x4C4 &&
    offsetof(GpuConfiguration, fixed_arbitration) == 0x4D4 &&
    offsetof(GpuConfiguration, cache_options) == 0x4E0 && offsetof(GpuConfiguration, value_14010) == 0x544 &&
    offsetof(GpuConfiguration, unused) == 0x560 && offsetof(GpuConfiguration, frequencies) == 0x574 &&
    offsetof(GpuConfiguration, power_controller_option) == 0xAFC &&
    offsetof(GpuConfiguration, coprocessor_option) == 0xB10 &&
    offsetof(GpuConfiguration, finds_leaks) == 0xB20 && sizeof(GpuConfiguration) == 0xB38);
