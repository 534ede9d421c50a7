#include "dmashim/shims.h"

#include <bit>
#include <span>

#include "dmashim/dump.h"
#include "dmashim/perf.h"
#include "dmashim/shim_channel.h"
#include "kernel/devices/device.h"
#include "kernel/exceptions/interrupts.h"

constinit Shim shims[kShims];
constinit RegisterWindow fabric, power_manager;
ShimChannel* shim_channels[2][kChannels];
u64 enabled_channels[2];

namespace {
// Registers of the interrupt groups: one bit for each local channel; transmit first, receive in the next word.
constexpr u64 kInternalGroup = 0xFD100, kExternalGroup = 0xFD200;
constexpr u64 kReceive = 4;

template <u64 offset_in_group>
union GroupRegister {
  static constexpr u64 offset = offset_in_group;
  u32 word = 0;
};
using ServiceClear = GroupRegister<0x00>;
using RawStatus = GroupRegister<0x08>;  // the same word as ChannelMask
using ChannelMask = GroupRegister<0x08>;
using ChannelUnmask = GroupRegister<0x10>;
using ServiceStatus = GroupRegister<0x18>;
using MaskState = GroupRegister<0x40>;
using MaskedStatus = GroupRegister<0x58>;
using ErrorClear = GroupRegister<0x80>;
using TimeoutStatus = GroupRegister<0x98>;

constexpr u64 group_of(u32 shim) { return is_external(shim) ? kExternalGroup : kInternalGroup; }
constexpr u32 line_of(u32 number) { return 0x10000 | (number & 0x3FF); }

template <typename Register>
void write_both(Registers registers, u64 group, u32 word) {
  write(registers, Register{word}, group);
  write(registers, Register{word}, group + kReceive);
}

struct ChannelBits {  // by channel number
  u64 transmit = 0, receive = 0;
  bool any() const { return transmit | receive; }
};

template <typename Register>
ChannelBits collect(u64 (*group)(u32 shim) = [](u32 shim) { return group_of(shim); }) {
  ChannelBits bits;
  for (u32 i = 0; i < kShims; ++i) {
    if (!shim_is_active(i)) continue;
    const Registers registers = shims[i].window;
    bits.transmit |= u64{read<Register>(registers, group(i)).word} << shims[i].base;
    bits.receive |= u64{read<Register>(registers, group(i) + kReceive).word} << shims[i].base;
  }
  return bits;
}

// In order of the channel number, receive before transmit. Bits without a channel are the hardware's own affair.
template <typename Action>
void for_each_channel(ChannelBits bits, Action action) {
  for (u64 left = bits.transmit | bits.receive; left; left &= left - 1) {
    const u32 number = std::countr_zero(left);
    if (ShimChannel* const channel = shim_channels[kDeviceToMemory][number];
        channel && bits.receive >> number & 1)
      action(*channel);
    if (ShimChannel* const channel = shim_channels[kMemoryToDevice][number];
        channel && bits.transmit >> number & 1)
      action(*channel);
  }
}

void enable_lines(u32 Shim::*line) {
  for (u32 i = 0; i < kShims; ++i)
    if (shim_is_active(i)) ignore(KSQ_interrupt_enable(line_of(shims[i].*line)));
}

// Whichever shim the interrupt comes from, all are served.
void shim_irq_service(void*) {
  perf_irq_begin();
  for (ChannelBits bits; (bits = collect<ServiceStatus>()).any();) {
    bool served = false;
    for_each_channel(bits, [&served](ShimChannel& channel) {
      channel.service();
      served = true;
    });
    if (!served) break;
  }
  perf_irq_end();
  enable_lines(&Shim::service_line);
}

void shim_irq_timeout(void*) {
  for_each_channel(collect<TimeoutStatus>(), [](ShimChannel& channel) { channel.on_timeout(); });
  enable_lines(&Shim::timeout_line);
}

#define UNAVAILABLE_FORMAT                                                                                \
  "MASK tx: 0x%08llx MASK rx: 0x%08llx RAW tx: 0x%08llx RAW rx: 0x%08llx MASKED tx: 0x%08llx MASKED rx: " \
  "0x%08llx"

void shim_irq_unavailable(void*) {
  using Word = unsigned long long;
  const ChannelBits mask = collect<MaskState>(), masked = collect<MaskedStatus>(),
                    raw = collect<RawStatus>([](u32) { return kInternalGroup; });
  dump_printf(UNAVAILABLE_FORMAT, Word{mask.transmit}, Word{mask.receive}, Word{raw.transmit},
              Word{raw.receive}, Word{masked.transmit}, Word{masked.receive});
  for_each_channel(masked, [](ShimChannel& channel) { channel.on_unavailable(); });
  KSQ_abort("Shim DMA unavailable error: " UNAVAILABLE_FORMAT "\n", Word{mask.transmit}, Word{mask.receive},
            Word{raw.transmit}, Word{raw.receive}, Word{masked.transmit}, Word{masked.receive});
}
}  // namespace

bool shim_is_active(u32 shim) {
  if (shim >= kShims) KSQ_abort("non-external shim type %d\n", shim);
  const Shim& at = shims[shim];
  if (!at.window.rdi_mapped) return false;
  if (!is_external(shim)) return true;
  const u64 own = at.end > at.base ? (~u64{0} >> (64 - (at.end - at.base))) << at.base : 0;
  return at.open && (enabled_channels[0] | enabled_channels[1]) & own;
}

void shim_irq_setup(u32 shim) {
  const Shim& at = shims[shim];
  if (!at.window.rdi_mapped) return;
  const Registers registers = at.window;
  constexpr u32 all = ~0u;
  write_both<ServiceClear>(registers, kExternalGroup, all);
  write_both<ErrorClear>(registers, kExternalGroup, all);
  write_both<MaskState>(registers, kExternalGroup, all);
  if (!is_external(shim)) {
    write_both<ServiceClear>(registers, kInternalGroup, all);
    write_both<ErrorClear>(registers, kInternalGroup, all);
    write_both<MaskState>(registers, kInternalGroup, 0);
  }
  KSQ_interrupt_attach(line_of(at.service_line), shim_irq_service, nullptr);
  KSQ_interrupt_attach(line_of(at.timeout_line), shim_irq_timeout, nullptr);
  KSQ_interrupt_attach(line_of(at.unavailable_line), shim_irq_unavailable, nullptr);
  for (u32 number = at.first; number < at.end; ++number)
    for (const u32 direction : {kMemoryToDevice, kDeviceToMemory})
      if (ShimChannel* const channel = shim_channels[direction][number]) channel->program();
  for (const u32 line : {at.service_line, at.timeout_line, at.unavailable_line})
    ignore(KSQ_interrupt_enable(line_of(line)));
}

void shim_irq_setup_internal() {
  for (u32 shim = 0; !is_external(shim); ++shim) shim_irq_setup(shim);
}

void shim_open_external_range(u32 range) {
  if (range != 1 && range != 2) KSQ_abort("unknown map range %d\n", range);
  const u32 shim = range == 1 ? 4 : 3;
  if (!shims[shim].window.rdi_mapped) KSQ_abort("Attempt to configure shim %d but not mapped\n", shim);
  shims[shim].open = true;
  shim_irq_setup(shim);
}

namespace {
template <typename Register>
void write_channel_bit(const ShimChannel& channel) {
  const Shim& shim = channel.shim();
  const u64 group = group_of(channel.shim_index()) + (channel.direction == kDeviceToMemory ? kReceive : 0);
  write(shim.window, Register{1u << (channel.number - shim.base)}, group);
}
}  // namespace
void shim_channel_mask(const ShimChannel* channel) { write_channel_bit<ChannelMask>(*channel); }
void shim_channel_unmask(const ShimChannel* channel) { write_channel_bit<ChannelUnmask>(*channel); }

void shim_setup_apply(const HostMemory& record) {
  ShimSetup setup[kShims];
  if (!record.read(setup)) return;
  for (u32 i = 0; i < kShims; ++i) {
    Shim& shim = shims[i];
    if (setup[i].address) {
      shim.window = {setup[i].address, setup[i].size};
      if (!is_external(i)) ignore(KSQ_dev_map_registers(&shim.window));
    }
    shim.service_line = setup[i].service_line;
    shim.timeout_line = setup[i].timeout_line;
    shim.unavailable_line = setup[i].unavailable_line;
    shim.fifo_memory = setup[i].fifo_memory;
  }
  shim_irq_setup_internal();
}

void mmio_map_apply(const HostMemory& record) {
  MmioWindow map[kMmioMapEntries];
  if (!record.read(map)) return;
  const struct {
    RegisterWindow& window;
    bool mapped_at_once;
  } places[kMmioMapEntries] = {
      {power_manager, true}, {shims[4].window, false}, {shims[3].window, false}, {fabric, true}};
  for (u32 i = 0; i < kMmioMapEntries; ++i) {
    if (!map[i].address || !map[i].size) continue;
    places[i].window = {map[i].address, map[i].size};
    if (places[i].mapped_at_once) ignore(KSQ_dev_map_registers(&places[i].window));
  }
}
