#include "dmashim/shim_channel.h"

#include <algorithm>

#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"
#include "dmashim/shim_registers.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/device.h"
#include "kernel/host/kdebug.h"
#include "kernel/memory/cache.h"

ShimChannel::ShimChannel(u32 channel, TransferDirection way, DeviceType device)
    : number(channel),
      direction(way),
      type(device),
      shim(shims[shim_number()]),
      registers((number - shim.base) * kChannelSize + kChannelRegistersOffset[direction]),
      data((number - shim.base) * kChannelSize + kChannelDataOffset[direction]),
      interrupt_group(interrupt_group_of(shim_number()) + kInterruptWordOffset[direction]),
      interrupt_bit(1u << (number - shim.base)) {}

bool ShimChannel::map_registers() const {
  return fabric.rdi_mapped && shim.window.base && KSQ_dev_map_registers(&shim.window) == KSQ_ST_OK;
}

void ShimChannel::switch_off() const {
  const Registers window = shim.window;
  write(window, ChannelEnable{0}, registers);
  if (fabric.rdi_mapped)
    for (int i = 0; i < 2; ++i) read<WordRegister<0>>(fabric);  // wait until the write has arrived
  write(window, ChannelEnable{0}, registers);
}

void ShimChannel::program() {
  const Registers window = shim.window;
  switch_off();
  if (has_fifo) {
    FifoAllocation placement;
    placement.start = fifo_start / 4;
    placement.size = fifo_size / 4;
    write(window, PeripheralAddressLow{static_cast<u32>(peripheral)}, registers);
    write(window, placement, registers);
    write(window, ServiceThreshold{threshold}, registers);
    write(window, PeripheralAddressHigh{static_cast<u32>(peripheral >> 32)}, registers);
  }
  write(window, ChannelEnable{1}, registers);
}

void ShimChannel::arm(u32 bytes) { write(shim.window, ServiceThreshold{bytes}, registers); }

// For receivers, the threshold must not exceed the room in the current page.
void ShimChannel::arm_for_current_page() {
  if (direction == kMemoryToDevice)
    arm(threshold);
  else
    arm(current ? std::min(threshold, current->remaining()) : 1);
}

const char* ShimChannel::refusal_reason(const FifoConfiguration& configuration) const {
  if (has_fifo && configuration.size != fifo_size) return "Attempt to reconfigure Shim %s(%d) fifo size";
  if (configuration.size == 0) return "Configuring Shim %s(%d) without a fifo";
  if (configuration.trigger > configuration.size) return "Configuring Shim %s(%d) with trigger > fifo";
  if (configuration.limit > configuration.size) return "Configuring Shim %s(%d) with limit > fifo";
  if (configuration.size % 4 || configuration.size > kMaxFifoSize) return "Fifo size request not valid";
  return nullptr;
}

bool ShimChannel::accepts(const FifoConfiguration& configuration) const {
  return !refusal_reason(configuration) &&
         (has_fifo || shim.fifo_used[direction] + configuration.size <= shim.fifo_memory);
}

void shim_fifo_allocate(ShimChannel* channel) {
  if (channel->has_fifo) return;
  u32& used = channel->shim.fifo_used[channel->direction];
  channel->fifo_start = used;
  used += channel->fifo_size;
  if (used > channel->shim.fifo_memory)
    KSQ_abort("Fifo allocation overflow %d:%d", used, channel->shim.fifo_memory);
  channel->max_level = 0;
  channel->has_fifo = true;
}

namespace {
constexpr u32 kConfigureEventCode = 0x8100002C;

bool is_in_use(const Shim& shim) {
  for (const auto& channels : shim_channels)
    for (u32 i = shim.base; i < shim.end; ++i)
      if (channels[i] && channels[i]->endpoint->active) return true;
  return false;
}

// Earlier software may have left FIFOs in the memory that is now allocated again. Always-on shims keep them even while
// the coprocessor is off.
void remove_old_fifos(const Shim& shim) {
  for (const auto& channels : shim_channels)
    for (u32 i = shim.base; i < shim.end; ++i)
      if (const ShimChannel* const channel = channels[i]) {
        channel->switch_off();
        write(shim.window, FifoAllocation{}, channel->registers);
      }
}
}  // namespace

void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration) {
  _ksq_kdebug_record(kConfigureEventCode, 1, channel->number);
  if (const char* const refusal = channel->refusal_reason(configuration))
    KSQ_abort(refusal, EndpointName(channel->endpoint->index).text, channel->number);
  const auto& used = channel->shim.fifo_used;
  if (!used[kDeviceToMemory] && !used[kMemoryToDevice]) remove_old_fifos(channel->shim);
  // An always-on shim is set up whenever its first stream starts, because nothing restores its registers after a sleep.
  if (is_always_on(channel->shim_number()) && !is_in_use(channel->shim))
    shim_open_external_range(channel->shim_number() == 4 ? 1 : 2);

  const InterruptGuard masked;
  const bool was_enabled = shim_channel_disable(channel);
  const FifoLevels levels = fifo_levels(channel->direction, configuration);
  channel->peripheral = configuration.address;
  channel->fifo_size = configuration.size;
  channel->threshold = levels.threshold;
  channel->reserve = levels.reserve;
  shim_fifo_allocate(channel);
  shim_channel_reset(channel);
  if (was_enabled) shim_channel_enable(channel);
}

void shim_channel_irq_on(const ShimChannel* channel) {
  shim_channel_unmask(channel);
  write(channel->shim.window, InterruptEnable{1}, channel->registers);
  enabled_channels[channel->direction] |= u64{1} << channel->number;
}
void shim_channel_irq_off(const ShimChannel* channel) {
  shim_channel_mask(channel);
  write(channel->shim.window, InterruptEnable{0}, channel->registers);
  enabled_channels[channel->direction] &= ~(u64{1} << channel->number);
}

void shim_channel_enable(const ShimChannel* channel) {
  const UnmeasuredInterruptGuard masked;
  if (!channel->is_enabled()) shim_channel_irq_on(channel);
}
bool shim_channel_disable(const ShimChannel* channel) {
  const UnmeasuredInterruptGuard masked;
  const bool was_enabled = channel->is_enabled();
  if (was_enabled) shim_channel_irq_off(channel);
  return was_enabled;
}

void shim_channel_kick(ShimChannel* channel) {
  const UnmeasuredInterruptGuard masked;
  if (!channel->current && channel->endpoint->has_current_page()) channel->arm_for_current_page();
  shim_channel_enable(channel);
}

void shim_channel_reset(ShimChannel* channel) {
  shim_channel_disable(channel);
  for (PageRecord** page : {&channel->finished, &channel->current}) {
    if (*page) ep_dma_release_page(channel->endpoint, *page);
    *page = nullptr;
  }
  if (channel->shim.window.rdi_mapped) channel->program();
}

void shim_channel_flush(ShimChannel* channel) {
  const InterruptGuard masked;
  if (channel->direction == kDeviceToMemory) {
    if (channel->level() != 0) channel->service();
    if (const PageRecord* const page = channel->current)
      KSQ_cache_clean_invalidate(page->bytes(), page->moved);
  }
  channel->return_finished_page();
}

s64 shim_channel_position(const ShimChannel* channel) {
  const s64 moved = channel->current ? channel->current->moved : 0;
  if (channel->direction == kDeviceToMemory) return moved;
  return moved - static_cast<u16>(channel->fifo_size - channel->level());
}

// Stops the channel and returns its final position. The position after the hardware has stopped is the more accurate
// one. But if the FIFO is empty by then, the hardware may have discarded its data, so the position from before is
// returned.
s64 shim_channel_halt(ShimChannel* channel) {
  const InterruptGuard masked;
  shim_channel_disable(channel);
  shim_channel_flush(channel);
  const s64 before = shim_channel_position(channel);
  write(channel->shim.window, ChannelEnable{0}, channel->registers);
  shim_channel_flush(channel);
  const bool is_fifo_empty = channel->direction == kMemoryToDevice && channel->level() == channel->fifo_size;
  return is_fifo_empty ? before : shim_channel_position(channel);
}

void ShimChannel::on_timeout() const {
  KSQ_abort("Shim %s(%d) Timeout!\n", EndpointName(endpoint->index).text, number);
}
void ShimChannel::on_unavailable() const {
  dump_printf("Shim %s(%d) Unavailable\n", EndpointName(endpoint->index).text, number);
}

void ShimChannel::print_state() const {
  dump_printf("%s : %s\n", EndpointName(endpoint->index).text, is_enabled() ? "Enabled" : "Disabled");
  dump_printf("Current Page:\n");
  if (!current) {
    dump_printf("None\n\n");
    return;
  }
  dump_printf("\n");
  current->print();
  dump_printf("\tOffset: 0x%08x\n\n", current->moved);
}

void shim_dump_states() {
  dump_printf("Shim states:\n");
  for (u32 number = 0; number < kChannelCount; ++number)
    for (const TransferDirection direction : {kMemoryToDevice, kDeviceToMemory})
      if (const ShimChannel* const channel = shim_channels[direction][number]) {
        dump_printf("Index %d: %s\n", number, direction == kMemoryToDevice ? "M2D" : "D2M");
        channel->print_state();
      }
}
