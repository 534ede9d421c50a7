// The host's settings, and states that the firmware reports outside its rings.
#pragma once
#include "gpu/protocol/layout.h"

// The firmware copies the settings when it starts, when the host sends GpuDeviceControl::kSettingsChanged, and after a
// recovery that the host has requested. Settings that take effect immediately are instead read from this record
// whenever they are needed.
struct [[gnu::packed]] GpuSettings {
  u32 event_classes;  // bit n enables the GpuEvents from 0x100 * n
  // For tests: regularly stops work. Bits 0 to 2: all work of a data master; bit 4: pixel work of priority level 0.
  u32 forced_stops;
  u32 clock_gate_period;
  Padding<0xC, 0x14> gap_c;
  u32 partial_renders_need_permission;  // the host must allow each partial render; takes effect immediately
  u32 never_stopped;                    // a bit for each data master whose running work must not be stopped
  // For tests: number of progress checks between two ends of running compute work. The rest of such work never runs,
  // although its stamp is written. 0: never.
  u32 compute_request_period;
  // Duration in microseconds for which the GPU is off in each control period while a performance limit requires that.
  // 0: calculated from the limit.
  u32 duty_cycle_off;
  u32 dump_pipes;  // logs the state of the GPU's pipes once, then is cleared; takes effect immediately
  u32 powers_down_when_idle;
  Padding<0x2C, 0x34> gap_2c;
  // Time from switching the GPU off until the coprocessor may sleep, in milliseconds. With
  // GpuConfiguration::long_idle_delay, the unit is 10 ms.
  u32 idle_delay;
  // The period at which the power controller takes samples, in microseconds; 0 selects the default. Takes effect when
  // the performance counters are next set up.
  u32 power_sample_period;
  Padding<0x3C, 0x40> gap_3c;
  // How the data masters share the GPU. 0: by recent use, 1: randomly (new shares every `arbitration_word` progress
  // checks), 2: as specified by `arbitration_word`. The firmware replaces 2 by 3 once it has applied that word.
  u32 arbitration;
  u32 arbitration_word;
  // 1: how the data masters share the GPU only changes at regular checks, not when work is accepted or completed. The
  // firmware replaces 1 by 2 at the next check.
  u32 keeps_shares_between_checks;
  u32 arbitration_is_off, partial_renders_are_off;
  Padding<0x54, 0x5E> gap_54;
  u32 recovery_holds_threads;  // recoveries pause the firmware's other threads; takes effect immediately
  u32 filtered_power;          // written by the firmware
  u32 forced_stop_period;
};
static_assert(offsetof(GpuSettings, partial_renders_need_permission) == 0x14 &&
              offsetof(GpuSettings, idle_delay) == 0x34 && offsetof(GpuSettings, arbitration) == 0x40 &&
              offsetof(GpuSettings, recovery_holds_threads) == 0x5E && sizeof(GpuSettings) == 0x6A);

// A register or counter that the firmware samples. It also changes some registers once, when sampling begins (see
// GpuRegisterDescriptor).
struct [[gnu::packed]] GpuRegisterEntry {
  u64 descriptor;
  u32 set, clear, value, first_register;
  u8 unused, width;
  u16 index;
  u32 unused_2;
};
static_assert(sizeof(GpuRegisterEntry) == 0x20);

struct [[gnu::packed]] GpuCounterSelectorList {
  u32 values[256], count;
};
static_assert(sizeof(GpuCounterSelectorList) == 0x404);

struct [[gnu::packed]] GpuRegisterPatch {
  u64 mask, value;
  u32 register_offset, unused;
};
static_assert(sizeof(GpuRegisterPatch) == 0x18);

struct [[gnu::packed]] GpuPowerFilter {
  u32 limit, threshold;
  s32 periods;
};
static_assert(sizeof(GpuPowerFilter) == 0xC);

struct [[gnu::packed]] GpuPowerLimiterParameters {
  u32 changed;
  u32 filters;  // number of filters, at most 5
  s32 periods;
  float integral_gain, proportional_gain;
  u32 lowest_level;
  s32 limit_periods;
  GpuPowerFilter filter[5];
};
static_assert(sizeof(GpuPowerLimiterParameters) == 0x58);

struct [[gnu::packed]] GpuControlLoopParameters {
  u32 target_load;  // in percent; 0 selects the default
  u32 fixed_level;
  Padding<0x8, 0x14> gap_8;
  u32 filter_periods[2];  // the normal value, and the one while the load falls
  float integral_gain[2], proportional_gain[2];
  u8 has_second_set;
  // Which values to apply: filter_periods, integral_gain, proportional_gain (2 each), has_second_set.
  u8 is_applied[7];
};
static_assert(offsetof(GpuControlLoopParameters, filter_periods) == 0x14 &&
              sizeof(GpuControlLoopParameters) == 0x34);

// The work that was on the GPU when it was restarted. It is lost, although its stamps are written.
union GpuInFlightFlags {
  u32 word = 0;
  Bit32<0> is_used;  // whether this entry of the report is used
  Bit32<1> is_at_fault;
  Bit32<2> is_of_same_group;  // same GpuChannelContext::group as the work that caused the recovery
  Field32<3, 9> channel;
};
struct [[gnu::packed]] GpuInFlightWork {
  u32 flags;  // see GpuInFlightFlags
  u32 stamp;
};
static_assert(sizeof(GpuInFlightWork) == 0x8);

struct [[gnu::packed]] GpuInFlightWorkReport {
  GpuInFlightWork work[272];
  u32 unused;
  u32 matches;  // see GpuRecoveryRecord::matches
  u32 unused_2, group, reason, scheduler, data_masters;
};
static_assert(sizeof(GpuInFlightWorkReport) == 0x89C);

struct [[gnu::packed]] GpuStateArea {
  GpuSettings settings;
  Padding<0x6A, 0x70> gap_6a;
  u32 samples_read, samples_written;
  GpuRegisterEntry counters[512];
  u32 counter_count;
  Padding<0x407C, 0x4080> gap_407c;
  GpuCounterSelectorList selectors[18];
  u32 sampling;
  Padding<0x88CC, 0x88D0> gap_88cc;
  u64 sample_region;
  u32 sample_region_size;
  u64 staging, counter_sources;
  u32 counter_source_count;
  u64 counter_buffers;
  Padding<0x88F8, 0x8900> gap_88f8;
  // [0]: 0 or 1. If it is 1, the GPU also stays on until [1] checks have found no work since it was switched on. The
  // host then needs no doorbell to end a wait with GpuBarrier::late, but the core is busy during such a wait.
  u32 second_idle[2];
  // `fixed_limit` and `fixed_level` replace the target and the level of GpuPowerRecord::fast_limiter unless they are 0.
  u32 power_ceiling, level_caps[2], fixed_limit, fixed_level, absolute_cap;
  GpuPowerLimiterParameters limiter;
  GpuControlLoopParameters controller;
  Padding<0x89AC, 0x9008> gap_89ac;
  // The firmware sets this to each performance state that is lower than the current value. 0: off.
  u32 lowest_state;
  Padding<0x900C, 0x9010> gap_900c;
  GpuPointer<u32> selector_words;  // for each translation context
  // Physical address of the first page table of each translation context. When the firmware switches the GPU on, it
  // sets the tables of all valid contexts. If the host adds a context or changes its address here later, it has to send
  // a GpuLoadTranslationContextCommand before the context's work. Otherwise, this work can use other memory.
  GpuPointer<u64> page_tables;
  u32 valid_contexts[8];  // a bit for each translation context; context 0 is always valid
  u32 banner_shown;
  Padding<0x9044, 0xB050> gap_9044;
  u32 is_submitting, is_awake;
  u32 has_started;  // 0: the firmware has read the host's data, 1: it is ready for work
  u32 performance_state, reserved;
  Padding<0xB064, 0xB068> gap_b064;
  u64 energy;
  Padding<0xB070, 0xB074> gap_b070;
  u32 reset_work;  // makes the firmware discard all work when it next switches the GPU on
  GpuRegisterPatch patches[16];
  u32 patch_count;
  Padding<0xB1FC, 0xB210> gap_b1fc;
  u32 pixel_period;  // scheduling passes between two progress checks
  u32 vertex_period, compute_period;
  Padding<0xB21C, 0xB220> gap_b21c;
  u32 idle_passes;  // idle checks until the GPU is switched off
  Padding<0xB224, 0xB22C> gap_b224;
  GpuInFlightWorkReport in_flight;
  u32 update;  // odd while the firmware changes the GpuPowerRecord
  Padding<0xBACC, 0xBAD0> gap_bacc;
  // The number of regular checks after which compute work of the lowest priority level is forced to stop if it ignores
  // a request to stop. The first check after the request does not count. 0: never.
  u32 compute_passes;
  Padding<0xBAD4, 0xBF00> gap_bad4;
  u8 controller_changed;
  Padding<0xBF01, 0xC000> gap_bf01;
};
static_assert(offsetof(GpuStateArea, samples_read) == 0x70 && offsetof(GpuStateArea, selectors) == 0x4080 &&
              offsetof(GpuStateArea, sample_region) == 0x88D0 &&
              offsetof(GpuStateArea, second_idle) == 0x8900 &&
              offsetof(GpuStateArea, lowest_state) == 0x9008 &&
              offsetof(GpuStateArea, selector_words) == 0x9010 &&
              offsetof(GpuStateArea, is_submitting) == 0xB050 && offsetof(GpuStateArea, energy) == 0xB068 &&
              offsetof(GpuStateArea, reset_work) == 0xB074 &&
              offsetof(GpuStateArea, pixel_period) == 0xB210 &&
              offsetof(GpuStateArea, idle_passes) == 0xB220 && offsetof(GpuStateArea, in_flight) == 0xB22C &&
              offsetof(GpuStateArea, compute_passes) == 0xBAD0 &&
              offsetof(GpuStateArea, controller_changed) == 0xBF00 && sizeof(GpuStateArea) == 0xC000);
