#include "dmashim/shims.h"

#include <array>
#include <bit>

#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"
#include "dmashim/perf.h"
#include "dmashim/shim_channel.h"
#include "dmashim/shim_registers.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"

constinit Shim shims[kShimCount];
constinit RegisterWindow fabric;
ShimChannel* shim_channels[2][kChannelCount];
u64 enabled_channels[2];

namespace {
constexpr u32 interrupt_line(u32 number) { return 0x10000 | (number & 0x3FF); }

using ChannelBits = std::array<u64, 2>;  // bit n: channel n; indexed by direction

// Calls the action for each channel: first for its receiving direction, then for its transmitting one.
template <typename Action>
void for_each_channel(const ChannelBits& bits, Action action) {
  for (u64 remaining = bits[0] | bits[1]; remaining; remaining &= remaining - 1) {
    const u32 number = std::countr_zero(remaining);
    for (const TransferDirection direction : {kDeviceToMemory, kMemoryToDevice})
      if (ShimChannel* const channel = shim_channels[direction][number];
          channel && bits[direction] >> number & 1)
        action(*channel);
  }
}

// Returns the channels that request service, among those whose interrupt is enabled. Reads the status only of shims
// that have such channels.
u64 channels_requesting_service(TransferDirection direction) {
  u64 bits = 0;
  for (u64 remaining = enabled_channels[direction]; remaining;) {
    const ShimChannel& channel = *shim_channels[direction][std::countr_zero(remaining)];
    const Shim& shim = channel.shim;
    bits |= u64{read<ServiceRequestStatus>(shim.window, channel.interrupt_group).word} << shim.base;
    remaining &= ~shim.channels;
  }
  return bits & enabled_channels[direction];
}

// Serves all shims, whichever of them interrupted.
void shim_irq_service(void*) {
  perf_irq_begin();
  for (;;) {
    const ChannelBits bits{channels_requesting_service(kDeviceToMemory),
                           channels_requesting_service(kMemoryToDevice)};
    if (!(bits[0] | bits[1])) break;
    for_each_channel(bits, [](ShimChannel& channel) { channel.service(); });
  }
  perf_irq_end();
}

// Reads a register of all shims in use and of the interrupting shim, even if that one is not in use.
template <typename Register>
ChannelBits read_active_shims(u32 interrupting, u64 always_on_group = kAlwaysOnInterruptGroupOffset) {
  ChannelBits bits{};
  for (u32 i = 0; i < kShimCount; ++i) {
    if (i != interrupting && !shim_is_active(i)) continue;
    const u64 group = is_always_on(i) ? always_on_group : kInterruptGroupOffset;
    for (const TransferDirection direction : {kDeviceToMemory, kMemoryToDevice})
      bits[direction] |= u64{read<Register>(shims[i].window, group + kInterruptWordOffset[direction]).word}
                         << shims[i].base;
  }
  return bits;
}

u32 shim_from_context(void* context) { return static_cast<u32>(reinterpret_cast<u64>(context)); }

void shim_irq_timeout(void* shim) {
  const ChannelBits bits = read_active_shims<TimeoutStatus>(shim_from_context(shim));
  for_each_channel(bits, [](ShimChannel& channel) { channel.on_timeout(); });
  // on_timeout() stops the firmware, so only unknown channels are left here. Nothing can serve them, so they would
  // interrupt forever.
  if (bits[0] | bits[1]) KSQ_abort("Shim %s(%d) Timeout!\n", "Unknown", shim_from_context(shim));
}

#define TX_RX_FORMAT(name) name " tx: 0x%08llx " name " rx: 0x%08llx"

void shim_irq_unavailable(void* context) {
  using Word = unsigned long long;
  const u32 shim = shim_from_context(context);
  const ChannelBits mask = read_active_shims<InterruptMaskState>(shim),
                    masked = read_active_shims<MaskedStatus>(shim),
                    raw = read_active_shims<RawStatus>(shim, kInterruptGroupOffset);
  dump_printf(TX_RX_FORMAT("MASK") " ", Word{mask[1]}, Word{mask[0]});
  dump_printf(TX_RX_FORMAT("RAW") " ", Word{raw[1]}, Word{raw[0]});
  dump_printf(TX_RX_FORMAT("MASKED"), Word{masked[1]}, Word{masked[0]});
  for_each_channel(masked, [](ShimChannel& channel) { channel.on_unavailable(); });
  KSQ_abort("Shim DMA unavailable error: " TX_RX_FORMAT("MASK") " " TX_RX_FORMAT("RAW") " " TX_RX_FORMAT(
                "MASKED") "\n",
            Word{mask[1]}, Word{mask[0]}, Word{raw[1]}, Word{raw[0]}, Word{masked[1]}, Word{masked[0]});
}

template <typename Register>
void write_transmit_and_receive_register(const Shim& shim, u64 group, u32 word) {
  for (const TransferDirection direction : {kMemoryToDevice, kDeviceToMemory})
    write(shim.window, Register{word}, group + kInterruptWordOffset[direction]);
}
}  // namespace

bool shim_is_active(u32 shim) {
  if (shim >= kShimCount) KSQ_abort("non-external shim type %d\n", shim);
  const Shim& at = shims[shim];
  if (!is_always_on(shim)) return at.window.rdi_mapped;
  return at.window.rdi_mapped && at.open && (enabled_channels[0] | enabled_channels[1]) & at.channels;
}

void shim_irq_setup(u32 number) {
  const Shim& shim = shims[number];
  if (!shim.window.rdi_mapped) return;
  constexpr u32 kAll = ~0u;
  write_transmit_and_receive_register<PendingInterruptClear>(shim, kAlwaysOnInterruptGroupOffset, kAll);
  write_transmit_and_receive_register<ErrorClear>(shim, kAlwaysOnInterruptGroupOffset, kAll);
  write_transmit_and_receive_register<InterruptMaskState>(shim, kAlwaysOnInterruptGroupOffset, kAll);
  if (!is_always_on(number)) {
    write_transmit_and_receive_register<PendingInterruptClear>(shim, kInterruptGroupOffset, kAll);
    write_transmit_and_receive_register<ErrorClear>(shim, kInterruptGroupOffset, kAll);
    write_transmit_and_receive_register<InterruptMaskState>(shim, kInterruptGroupOffset, 0);
  }
  // Earlier software may have left interrupts enabled.
  write_transmit_and_receive_register<ChannelMask>(shim, interrupt_group_of(number), kAll);

  KSQ_interrupt_attach(interrupt_line(shim.service_line), shim_irq_service, nullptr);
  KSQ_interrupt_attach(interrupt_line(shim.timeout_line), shim_irq_timeout,
                       reinterpret_cast<void*>(u64{number}));
  KSQ_interrupt_attach(interrupt_line(shim.unavailable_line), shim_irq_unavailable,
                       reinterpret_cast<void*>(u64{number}));
  for (u32 i = shim.base; i < shim.end; ++i)
    for (const TransferDirection direction : {kMemoryToDevice, kDeviceToMemory})
      if (ShimChannel* const channel = shim_channels[direction][i]) {
        const InterruptGuard masked;  // after a sleep, the shim's interrupt lines are already enabled
        channel->program();
        // program() has reset the level at which the shim interrupts. Sets it again for the page that the channel was
        // transferring before the power loss, which a paused channel also continues later.
        if (channel->has_fifo) channel->arm_for_current_page();
        if (channel->is_enabled()) shim_channel_irq_on(channel);
      }
  for (const u32 line : {shim.service_line, shim.timeout_line, shim.unavailable_line})
    ignore(KSQ_interrupt_enable(interrupt_line(line)));
}

void shim_irq_setup_internal() {
  for (u32 shim = 0; !is_always_on(shim); ++shim) shim_irq_setup(shim);
}

void shim_open_external_range(u32 range) {
  if (range != 1 && range != 2) KSQ_abort("unknown map range %d\n", range);
  const u32 shim = range == 1 ? 4 : 3;
  if (!shims[shim].window.rdi_mapped) KSQ_abort("Attempt to configure shim %d but not mapped\n", shim);
  shims[shim].open = true;
  shim_irq_setup(shim);
}

void shim_channel_mask(const ShimChannel* channel) {
  write(channel->shim.window, ChannelMask{channel->interrupt_bit}, channel->interrupt_group);
}
void shim_channel_unmask(const ShimChannel* channel) {
  write(channel->shim.window, ChannelUnmask{channel->interrupt_bit}, channel->interrupt_group);
}
