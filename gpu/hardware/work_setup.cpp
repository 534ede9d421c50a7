// Register values that the GPU needs once after it was switched on. Registers without a name are only known by their
// offsets.
#include "gpu/hardware/work_setup.h"

#include <algorithm>
#include <iterator>

#include "gpu/hardware/gpu.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/requests/control.h"
#include "gpu/threads/work_state_lock.h"

namespace {
void write_gpu_register32(u32 offset, u32 value) { write_register32(kpqGpu.base + offset, value); }
void write_gpu_register64(u32 offset, u64 value) { write_register64(kpqGpu.base + offset, value); }
void modify_bits64(u32 offset, u64 mask, u64 value) {
  const u64 address = kpqGpu.base + offset;
  write_register64(address, (read_register64(address) & ~mask) | (value & mask));
}
void modify_bits32(const RegisterWindow& window, u32 offset, u32 mask, u32 value) {
  if (!window.rdi_mapped) return;
  const u64 address = window.base + offset;
  write_register32(address, (read_register32(address) & ~mask) | (value & mask));
}
constexpr u64 bit(u32 number, bool on = true) { return u64{on} << number; }

// Selects the clock of each data master. Only the GPU variants 1 and 2 have separate clocks for them.
void choose_clocks() {
  const u32 variant = kpqConfiguration.variant;
  if (variant != 1 && variant != 2) return;
  const u64 clocks = variant == 2 ? bit(33) | bit(32) : bit(33);
  write(kpqGpu, VertexInstanceSelect{kAllInstancesSelector});
  modify_bits64(0x11100, clocks, clocks);
  write(kpqGpu, PixelInstanceSelect{kAllInstancesSelector});
  modify_bits64(0x11120, clocks, clocks);
  modify_bits64(0x11140, clocks, clocks);
}

void configure_arbitration() {
  constexpr u32 kByHost = 3;
  constexpr u32 kArbitration = 0x10918;
  if (kpqSettings.arbitration == kByHost) {
    write_gpu_register64(kArbitration, kpqSettings.arbitration_word);
    return;
  }
  modify_bits32(kpqGpu, 0x11200, 7, 2);
  constexpr u64 kShares = 4 << 10 | 9 << 5 | 3;  // shares of vertex, pixel and compute work
  write_gpu_register64(kArbitration, 0x7F1F'8000 | kShares);
}

void set_up_vertex_work(bool is_collecting_targets) {
  write(kpqGpu, VertexInstanceSelect{kAllInstancesSelector});
  write_gpu_register32(0x14D28, is_collecting_targets ? 0x860 : 0x879);
  if (const u32 value = kpqConfiguration.value_100f8) write_gpu_register32(0x100F8, value);
  write_gpu_register64(0x11870, 0x17'0000'0000);
  write_gpu_register64(0x11878, 0x11'0000'0000);
}

void set_up_shader_cores() {
  write_gpu_register32(0x12000, 0x100);
  write_gpu_register32(0x13000, 0x100);
  for (u32 i = 0; i < std::size(kpqConfiguration.values_12100); ++i) {
    write_gpu_register64(0x12100 + 8 * i, kpqConfiguration.values_12100[i]);
    write_gpu_register64(0x13100 + 8 * i, kpqConfiguration.values_13100[i]);
  }
  write_gpu_register32(0x14C58, 0);
  modify_bits32(kpqGpu, 0x12008, 0xF, 1);
  if (kpqConfiguration.detects_hangs) {
    write_gpu_register64(0x1EC10, 0x1000'0001'3028);
    write_gpu_register64(0x1EC18, read_register64(kpqGpu.base + 0x13028) | 2);
  }
}

void set_up_units() {
  constexpr u32 kSelect = 0x19000, kControl = 0x19028, kOthers = 0x0E;
  constexpr u64 kSleeps = 0xF << 9;
  for (u32 unit = 0x12; unit <= 0x82; unit += 0x10) {
    write_gpu_register32(kSelect, unit);
    modify_bits64(kControl, kSleeps, 0);
  }
  write_gpu_register32(kSelect, kOthers);
  modify_bits64(kControl, kSleeps, kSleeps);
}

void set_up_memory_controller() {
  const RegisterWindow window = gpu_register_window(kMemoryControlWindow);
  modify_bits32(window, 0x70, 5, 5);
  modify_bits32(window, 0x60, ~0u, kpqConfiguration.memory_control);
  modify_bits32(window, 0x80, ~0xC000'C000u, 0xD2'0134);
  modify_bits32(window, 0x84, ~0xC000'C000u, 0x10'0068);
  modify_bits32(window, 0x78, ~0xC0C0'C0C0u, 0x10A'141D);
}

void set_up_pixel_work(bool is_collecting_targets) {
  write(kpqGpu, PixelInstanceSelect{kAllInstancesSelector});
  write_gpu_register32(0x10010, 0x88);
  write_gpu_register32(0x14640, 0);
  write_gpu_register32(0x16070, is_collecting_targets ? 0x2860 : 0x2879);
  modify_bits32(kpqGpu, 0x16028, 0x3F, 3);
  if (const u32 kept = kpqConfiguration.mask_16050)
    for (u32 i = 0; i < 4; ++i)
      if (!(kept >> i & 1)) modify_bits32(kpqGpu, 0x16050, 0xFu << 4 * i, 0);
  write_gpu_register64(0x118B0, 0x17'0000'0000);
  write_gpu_register64(0x118B8, 0x11'0000'0000);
}

void set_up_compute_work(bool is_collecting_targets) {
  write_gpu_register32(0x14050, is_collecting_targets ? 0x860 : 0x879);
  if (const u32 value = kpqConfiguration.value_14010)
    write_gpu_register32(0x14010, (read_register32(kpqGpu.base + 0x14010) & ~3u) | value);
  if (const u32 value = kpqConfiguration.value_14008) write_gpu_register32(0x14008, value);
  write_gpu_register64(0x118F0, 0x17'0000'0000);
  write_gpu_register64(0x118F8, 0x11'0000'0000);
}

// Each instance has three streams of memory accesses, and each stream needs its own number.
void assign_memory_stream_numbers() {
  constexpr struct {
    u32 select, numbers, instances;
  } kMasters[] = {{VertexInstanceSelect::offset, 0x10218, 2}, {PixelInstanceSelect::offset, 0x10220, 3}};
  u64 next = 1;
  for (const auto& [select, numbers, instances] : kMasters)
    for (u32 i = 0; i < instances; ++i, next += 3) {
      write_gpu_register32(select, i);
      write_gpu_register64(numbers, next << 8 | (next + 1) << 24 | (next + 2) << 40);
    }
}

void set_up_gpu_cache() {
  const u64 options = kpqConfiguration.cache_options;
  const u64 ways = kpqConfiguration.cache_ways ? kpqConfiguration.cache_ways : 20;
  const auto has = [=](u32 option) { return (options >> option & 1) != 0; };
  write_gpu_register64(0x17150, 0x100'0000'0000'0007 | (has(4) ? 0x100'0300'0300 : 0x100'0100'0300) |
                                    bit(41, has(6)) | bit(57, has(7)));
  write_gpu_register64(0x17158, ways | ways << 32 | ways << 48 | bit(57, has(0)) | bit(41, has(2)) |
                                    0x100'0000'0000 | (has(1) ? 0x100'0000'0300'0100 : 0x100'0000'0100'0100));
  write_gpu_register64(0x17160, has(5) ? 0x307'0300'0307'0307 : 0x307'0100'0307'0307);
  write_gpu_register64(0x17168, has(8) ? 0x300'0307'0307'0307 : 0x100'0307'0307'0307);
  constexpr u64 kUnused = u64{0x1FF} << 49;
  write_gpu_register64(0x17170, (ways << 32 & ~kUnused) | 0x9'0000'0000'0000 |
                                    (has(3) ? 0x300'0300'0307'0307 : 0x300'0100'0307'0307));
  write_gpu_register64(0x17178, 0x308'0308'0308'0308);
  write_gpu_register64(0x17180, 0x100);
}

void reset_work_counters() {
  write(kpqGpu, VertexInstanceSelect{kAllInstancesSelector});
  write(kpqGpu, PixelInstanceSelect{kAllInstancesSelector});
  disconnect_counters();
  modify_bits64(0x11300, bit(3) | bit(4), bit(3));
  if (!kpqConfiguration.keeps_register_11020) modify_bits64(0x11020, bit(25), 0);
}

void apply_register_patches() {
  const u32 count = std::min<u32>(kpqStateArea->patch_count, std::size(kpqStateArea->patches));
  for (u32 i = 0; i < count; ++i) {
    const GpuRegisterPatch patch = kpqStateArea->patches[i];
    if (patch.register_offset % sizeof(u64) == 0 && patch.register_offset < kpqGpu.size)
      modify_bits64(patch.register_offset, patch.mask, patch.value);
  }
}
}  // namespace

void kpqGpuWorkSetup() {
  const LockGuard lock(kpqWorkStateLock);
  const bool is_collecting_targets = kpqConfiguration.collects_targets;
  write_gpu_register64(0x10000, kpqConfiguration.value_10000 & ~u64{0x3FFF});
  choose_clocks();
  configure_arbitration();
  set_up_vertex_work(is_collecting_targets);
  set_up_shader_cores();
  set_up_units();
  set_up_memory_controller();
  set_up_pixel_work(is_collecting_targets);
  set_up_compute_work(is_collecting_targets);
  assign_memory_stream_numbers();
  write_gpu_register64(0x14430, kpqSharedTable->value_14430);
  set_up_gpu_cache();
  reset_work_counters();
  apply_register_patches();
}

void disconnect_counters() {
  // For each data master, the register that limits how many counter samples its work may produce.
  constexpr u32 kFedCounters[] = {0x10278, 0x15600, 0x14048};
  constexpr u32 kNone = 0x3FFF'0000;
  for (const u32 offset : kFedCounters) write_gpu_register32(offset, kNone);
}

void set_up_gpu(const GpuDeviceControlCommand& command) {
  const auto& values = command.as<GpuInitializeCommand>().values;
  for (u32 i = 0; i < 2; ++i) kpqSharedTable->host_values[i] = values[i];
  kpqGpuWorkSetup();
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
}
