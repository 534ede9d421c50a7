#include "soc/gpu/gpu.h"

#include <stdexcept>

#include "chip/gpu.h"

namespace soc {
namespace {
constexpr u64 kReadPortSelectorRegister = 0x1EC00, kReadPortDataRegister = 0x1EC08,
              kPageFaultRegister = 0x17040;
constexpr u32 kFaultInterrupt = 1 << 30;
constexpr u64 kInterruptEnableRegister = 0x10A00, kInterruptStatusRegister = 0x10A08,
              kInterruptClearRegister = 0x10A10;
constexpr u64 kBufferHoldRegister = 0x14448, kComputeBusyRegister = 0x10928;
constexpr u32 kComputeDataMasterIndex = 2;

// Registers with 32 bits that select when the GPU samples its counters.
constexpr u64 kTriggerRegisters = 0x10A80, kTriggerRegistersEnd = 0x10AC0;
}  // namespace

Gpu::Gpu(ChipInterface& chip) : chip(chip), vertex(*this), pixel(*this), compute(*this) {
  buffers.is_used = [this](u32 slot) { return vertex.uses_buffer(slot); };
}

void Gpu::set_power(bool on) {
  is_turning_off_ = false;
  if (on == is_on_) return;
  is_on_ = on;
  if (on) on_since = chip.now();
  status_ = 0;
  clear();
  vertex.reset();
  pixel.reset();
  compute.reset();
  chip.set_interrupt_line(chip::kGpuInterrupt, false);
}

void Gpu::check_power(u64 offset) const {
  if (is_on_ && !is_turning_off_) return;
  char text[64];
  std::snprintf(text, sizeof text, "access to GPU register %#lx, while it is off", offset);
  throw std::runtime_error(text);
}

u64 Gpu::read(u64 offset, int width) {
  check_power(offset);
  if (offset == kReadPortDataRegister) return read_selected_register();
  if (offset == kComputeBusyRegister) return jobs.at({kComputeDataMasterIndex, 0})->consume_busy_time();
  return offset == kInterruptStatusRegister ? status_ : GpuRequestRegisters::read(offset, width);
}

void Gpu::write(u64 offset, int width, u64 value) {
  check_power(offset);
  if (offset >= kTriggerRegisters && offset < kTriggerRegistersEnd && width != 4)
    throw std::runtime_error("a 32-bit register of the GPU is written with another width");
  GpuRequestRegisters::write(offset, width, value);
  if (offset == kInterruptClearRegister) status_ &= ~static_cast<u32>(value);
  if (offset == kBufferHoldRegister) buffers.hold(static_cast<u32>(value >> 8), value & 1);
  vertex.on_register_written(offset, value);
  pixel.on_register_written(offset, value);
  compute.on_register_written(offset, value);
  raise(0);
}

void Gpu::store_work_times(u32 data_master, Time begin, Time end) {
  constexpr u64 kStamps[] = {0x10860, 0x10850, 0x10870};
  const auto ticks = [](Time time) { return time * 24 / kMicrosecond; };
  set(kStamps[data_master], ticks(begin), 8);
  set(kStamps[data_master] + 8, ticks(end), 8);
}

u64 Gpu::read_selected_register() {
  constexpr u64 kProgress[] = {0x10B38, 0x10B10, 0x10B60}, kBusy[] = {0x10938, 0x10930};
  const u64 selector = get(kReadPortSelectorRegister, 8), offset = selector & 0xF'FFFF;
  for (u32 data_master = 0; data_master < std::size(kProgress); ++data_master)
    if (offset == kProgress[data_master]) return jobs.at({data_master, selector >> 48})->progress();
  for (u32 data_master = 0; data_master < std::size(kBusy); ++data_master)
    if (offset == kBusy[data_master]) return jobs.at({data_master, selector >> 48})->consume_busy_time();
  return get(offset, 8);
}

void Gpu::fault(u32 data_master, u32 instance) {
  constexpr u64 kRequestors[] = {2, 4, 3}, kComputeContext = 0x10200;
  u64 context = get(kComputeContext);
  if (data_master == 0) context = vertex.context(instance);
  if (data_master == 1) context = pixel.context(instance);
  constexpr u64 kIsValid = 1;
  const u64 translation_context = context >> 8 & 0x3F;
  set(kPageFaultRegister, kIsValid | kRequestors[data_master] << 8 | translation_context << 16, 8);
  raise(kFaultInterrupt);
}

void Gpu::raise(u32 interrupts) {
  status_ |= interrupts;
  chip.set_interrupt_line(chip::kGpuInterrupt, status_ & get(kInterruptEnableRegister));
}

}  // namespace soc
