// Performance counters: the host's selection, and the buffers for their values.
#pragma once
#include "gpu/protocol/layout.h"

// The host's description of a sampler. Source 0 is the firmware's own sampler. All others are samplers of the GPU,
// which are described by their registers.
struct [[gnu::packed]] GpuCounterSource {
  enum Flag : u32 {
    kPeriodInTicks = 1 << 0,
    kSampledAtWorkBoundaries = 1 << 1,  // takes a sample when work begins, and one when it ends
    kPeriodInCycles = 1 << 3,
    kSampledPeriodically = kPeriodInTicks | kPeriodInCycles,
    kWaitsForSampler = 1 << 4,  // waits until the sampler is not busy before triggering it
  };

  Padding<0x0, 0x10> gap_0;
  u32 buffers, first_buffer, disable_register;
  Padding<0x1C, 0x2C> gap_1c;
  u32 select_register, enable_register, second_busy_register, counter_register, identity_register;
  u32 base_register, end_register, position_register, write_register, read_register;
  u32 limit_registers[2], control_registers, busy_register, bit_register, bit, trigger_registers[3];
  Padding<0x78, 0x7B> gap_78;
  u8 one_trigger;
  Padding<0x7C, 0x80> gap_7c;
  u64 second_busy_mask, address_mask, limit_bits, busy_mask, kick_busy_mask, control_bits;
  u64 select_value;
  u32 select_shift;
  Padding<0xBC, 0xD0> gap_bc;
  u32 is_enabled, flags, period, with_units, counters[256], counter_count, extra_period;
  Padding<0x4E8, 0x4F8> gap_4e8;
};
static_assert(offsetof(GpuCounterSource, buffers) == 0x10 &&
              offsetof(GpuCounterSource, select_register) == 0x2C &&
              offsetof(GpuCounterSource, one_trigger) == 0x7B &&
              offsetof(GpuCounterSource, second_busy_mask) == 0x80 &&
              offsetof(GpuCounterSource, is_enabled) == 0xD0 && sizeof(GpuCounterSource) == 0x4F8);

struct [[gnu::packed]] GpuCounterBuffer {
  Padding<0x0, 0x4> gap_0;
  u16 translation_context;
  u8 counter_set;
  Padding<0x7, 0x8> gap_7;
  u32 size;
  Padding<0xC, 0x10> gap_c;
  // The firmware stores the sampler's positions in `read` and `write` whenever the sampler stops, for example before the
  // GPU is switched off. So the host has to send kStopCounters before it provides another buffer.
  u64 base, read, write;
  // Values for the limit registers of the buffer's counter source. Source 0 has no such registers: there, limits[1] is
  // the address to which the firmware copies `write` for the host.
  u64 limits[2];
};
static_assert(offsetof(GpuCounterBuffer, translation_context) == 0x4 &&
              offsetof(GpuCounterBuffer, size) == 0x8 && offsetof(GpuCounterBuffer, base) == 0x10 &&
              sizeof(GpuCounterBuffer) == 0x38);

// A buffer that the GPU fills by itself. Its positions are also written to the host's copy of this record.
struct [[gnu::packed]] GpuCounterSampleBuffer {
  Padding<0x0, 0x8> gap_0;
  u64 base;
  Padding<0x10, 0x14> gap_10;
  u32 size;
  Padding<0x18, 0x20> gap_18;
  u64 position;
  Padding<0x28, 0x30> gap_28;
  u64 second_position;
  Padding<0x38, 0x40> gap_38;
};
static_assert(offsetof(GpuCounterSampleBuffer, size) == 0x14 &&
              offsetof(GpuCounterSampleBuffer, position) == 0x20 && sizeof(GpuCounterSampleBuffer) == 0x40);

// The header of a sample. 64-bit values follow it.
struct [[gnu::packed]] GpuCounterSample {
  static constexpr u64 kStartMarker = 0xFEED;

  u64 header, time;
  u32 cycles;  // number of GPU cycles since the previous sample
  u32 argument;
  u64 tag;
};
static_assert(sizeof(GpuCounterSample) == 0x20);

union GpuSampleHeader {
  u64 word = 0;
  Field64<0, 3> reason;
  Field64<6, 13> values;
  Field64<14, 15> mode;
  Field64<16, 47> identifier;
  Field64<48, 63> mark;
};

// The contents of GpuRegisterEntry::descriptor. For sampled counters, GpuRegisterEntry::set and GpuRegisterEntry::clear
// together contain a GpuCounterDescriptor.
union GpuRegisterDescriptor {
  // kFirmwareCounter: a counter of the firmware. kCounter: a counter of the GPU. All higher values: a register that the
  // firmware changes once when counting begins; samples contain its value.
  enum Kind : u32 { kFirmwareCounter, kCounter };

  u64 word = 0;
  Field64<0, 5> kind;
  Field64<6, 23> changed_register;  // in units of 4 bytes
  Field64<24, 43> first_register;
  Field64<44, 63> read_register;
};

union GpuCounterDescriptor {
  enum AccessMode : u32 { kDirect, kAllUnitsSelected, kSumOfInstances, kIndirect };

  u64 word = 0;
  Field64<0, 19> counter;
  Field64<24, 43> selector;   // register offset
  Field64<44, 47> selected;   // the value to write to the selector
  Field64<24, 31> instances;  // for kSumOfInstances; 0 means 256
  Field64<32, 39> distance;   // from one instance's register to the next, in units of 4 bytes
  Field64<60, 63> access_mode;
};

// The firmware's own counters. GpuRegisterEntry::value selects one.
enum GpuFirmwareCounter : u32 {
  kGeometryBytes,
  kPartialRenderCount,
  kVertexMasterUsage,
  kPixelMasterUsage,
  kComputeMasterUsage
};
