#include "dmashim/shim_channel.h"

#include <algorithm>

#include "dmashim/device_types.h"
#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"
#include "dmashim/fifo_copy.h"
#include "dmashim/host_endpoint.h"
#include "dmashim/perf.h"
#include "kernel/devices/device.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/memory/cache.h"
#include "kernel/time/timer.h"
#include "kernel/trace/kdebug.h"

namespace {
constexpr u32 kEventConfigure = 0x8100002C;
constexpr u64 kChannelSize = 0x4000;

// Registers of a channel, from the start of its part of the window.
template <u64 offset_in_channel>
union ChannelRegister {
  static constexpr u64 offset = offset_in_channel;
  u32 word = 0;
};
using AddressLow = ChannelRegister<0x00>;
using AddressHigh = ChannelRegister<0x04>;
using Threshold = ChannelRegister<0x0C>;
using Enable = ChannelRegister<0x10>;
using InterruptEnable = ChannelRegister<0x14>;
union Placement {
  static constexpr u64 offset = 0x08;
  u32 word = 0;
  Field32<0, 15> start;  // both in words of FIFO memory
  Field32<16, 31> size;
};
union Level {
  static constexpr u64 offset = 0x1C;
  u32 word = 0;
  Field32<0, 14> bytes;  // free ones (transmit) or waiting ones (receive)
};
constexpr u64 registers_at(Direction direction) { return direction == kMemoryToDevice ? 0x1000 : 0x1800; }
constexpr u64 data_at(Direction direction) { return direction == kMemoryToDevice ? 0x2000 : 0x3000; }

FifoMemory fifo_memories[kFifoGroups];
}  // namespace

ShimChannel::ShimChannel(u32 channel, Direction way, DeviceType device, u32 index)
    : number(channel), direction(way), type(device), endpoint_index_(index) {
  window_offset_ = (channel - shim().base) * kChannelSize;
}

u32 ShimChannel::shim_index() const { return kDevices[type].shim; }
FifoMemory& ShimChannel::fifo_memory() const { return fifo_memories[kDevices[type].fifo_group]; }

u32 ShimChannel::level() const {
  return read<Level>(shim().window, window_offset_ + registers_at(direction)).bytes;
}
void ShimChannel::set_threshold(u32 bytes) {
  write(shim().window, Threshold{bytes}, window_offset_ + registers_at(direction));
}

void ShimChannel::program() {
  const Registers registers = shim().window;
  const u64 at = window_offset_ + registers_at(direction);
  write(registers, Enable{0}, at);
  for (int i = 0; i < 2; ++i) read<AddressLow>(fabric);  // completes the write
  write(registers, Enable{0}, at);
  if (allocated_) {
    Placement placement;
    placement.start = fifo_start_ / 4;
    placement.size = fifo_size_ / 4;
    write(registers, AddressLow{static_cast<u32>(address_)}, at);
    write(registers, placement, at);
    write(registers, Threshold{threshold_}, at);
    write(registers, AddressHigh{static_cast<u32>(address_ >> 32)}, at);
  }
  write(registers, Enable{1}, at);
}

bool ShimChannel::is_reachable() const { return fabric.rdi_mapped && shim().window.base; }

const char* ShimChannel::refusal(const FifoConfiguration& wanted) const {
  if (allocated_ && wanted.size != fifo_size_) return "Attempt to reconfigure Shim %s(%d) fifo size";
  if (wanted.size == 0) return "Configuring Shim %s(%d) without a fifo";
  if (wanted.trigger > wanted.size) return "Configuring Shim %s(%d) with trigger > fifo";
  if (wanted.limit > wanted.size) return "Configuring Shim %s(%d) with limit > fifo";
  if (allocated_) return nullptr;
  if (wanted.size % 4) return "Configuring Shim %s(%d): Fifo size request not valid";
  if (wanted.size > shim().fifo_memory - std::min(shim().fifo_memory, fifo_memory().used[direction]))
    return "Configuring Shim %s(%d): Fifo allocation overflow";
  return nullptr;
}

void shim_fifo_allocate(ShimChannel* channel) {
  if (channel->allocated_) return;
  u32& used = channel->fifo_memory().used[channel->direction];
  channel->fifo_start_ = used;
  used += channel->fifo_size_;
  channel->highest_level_ = 0;
  channel->allocated_ = true;
}

void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration) {
  _ksq_kdebug_record(kEventConfigure, 1, channel->number);
  if (const char* const refusal = channel->refusal(configuration))
    KSQ_abort(refusal, static_cast<const char*>(EndpointName(channel->endpoint_index_)), channel->number);
  ignore(KSQ_dev_map_registers(&channel->shim().window));
  if (channel->is_external() && !shim_is_active(channel->shim_index()))
    shim_open_external_range(channel->shim_index() == 4 ? 1 : 2);

  const InterruptsOff masked;
  const bool was_enabled = shim_channel_disable(channel);
  const FifoLevels levels = fifo_levels(channel->direction, configuration);
  channel->address_ = configuration.address;
  channel->fifo_size_ = configuration.size;
  channel->threshold_ = levels.threshold;
  channel->reserve_ = levels.reserve;
  shim_fifo_allocate(channel);
  shim_channel_reset(channel);
  if (was_enabled) shim_channel_enable(channel);
}

void shim_channel_irq_on(ShimChannel* channel) {
  shim_channel_unmask(channel);
  write(channel->shim().window, InterruptEnable{1},
        channel->window_offset_ + registers_at(channel->direction));
  enabled_channels[channel->direction] |= u64{1} << channel->number;
}
void shim_channel_irq_off(ShimChannel* channel) {
  shim_channel_mask(channel);
  write(channel->shim().window, InterruptEnable{0},
        channel->window_offset_ + registers_at(channel->direction));
  enabled_channels[channel->direction] &= ~(u64{1} << channel->number);
}

void shim_channel_enable(ShimChannel* channel) {
  const InterruptsOff masked;
  shim_channel_irq_on(channel);
  channel->enabled_ = true;
}
bool shim_channel_disable(ShimChannel* channel) {
  const InterruptsOff masked;
  const bool was_enabled = channel->enabled_;
  if (KSQ_dev_is_mapped(&channel->shim().window)) shim_channel_irq_off(channel);
  channel->enabled_ = false;
  return was_enabled;
}

void shim_channel_kick(ShimChannel* channel) {
  const InterruptsOff masked;
  if (!channel->current_) {
    channel->set_threshold(channel->direction == kMemoryToDevice ? channel->threshold_ : 1);
    channel->ran_dry_ = false;
  }
  shim_channel_enable(channel);
}

void shim_channel_reset(ShimChannel* channel) {
  shim_channel_disable(channel);
  for (PageRecord** page : {&channel->finished_, &channel->current_}) {
    if (*page) ep_dma_release_page(channel->endpoint, *page);
    *page = nullptr;
  }
  if (channel->is_reachable() && KSQ_dev_is_mapped(&channel->shim().window)) channel->program();
}

void shim_channel_flush(ShimChannel* channel) {
  if (channel->direction == kDeviceToMemory && channel->level() != 0) {
    channel->service();
    if (const PageRecord* const page = channel->current_)
      KSQ_cache_clean_invalidate(reinterpret_cast<void*>(page->address), page->moved);
  }
  channel->hand_back_finished_page();
}

s64 shim_channel_position(const ShimChannel* channel) {
  const s64 moved = channel->current_ ? channel->current_->moved : 0;
  if (channel->direction == kDeviceToMemory) return moved;
  return moved - static_cast<u16>(channel->fifo_size_ - channel->level());
}

void ShimChannel::service() {
  perf_channel_begin(number, direction);
  Service& service = services_.add();
  service = {_ksq_timebase_now(), 0, 0};
  service.bytes = direction == kMemoryToDevice ? fill() : drain();
  service.duration = _ksq_timebase_now() - service.start;
  perf_channel_end(number, direction);
}

void ShimChannel::note_level(u32 level) {
  highest_level_ = std::max(highest_level_, level);
  extremes_ += level == fifo_size_;
}

void ShimChannel::hand_back_finished_page() {
  if (finished_) ep_dma_page_done(endpoint, finished_);
  finished_ = nullptr;
}

void ShimChannel::run_dry() {
  ran_dry_ = true;
  shim_channel_irq_off(this);
  enabled_ = false;
}

// Pages of whole cache lines are cached further out for the devices that leave it to us to keep memory up to date.
bool ShimChannel::keeps_cache_clean(const PageRecord& page) const {
  return type >= kMca && page.attribute != kPartialLines;
}

void ShimChannel::finish_page() {
  current_->completed_at = _ksq_timebase_now();
  finished_ = current_;
  current_ = nullptr;
}

void ShimChannel::pause_until_room(u32 wanted) {
  if (type < kMca) return;
  shim_channel_irq_off(this);
  set_threshold(std::min(threshold_, reserve_ + wanted));
  shim_channel_irq_on(this);
}

u64 ShimChannel::fill() {
  const u32 free = level();
  u32 room = free - std::min(free, reserve_);
  note_level(free);
  const u64 data = shim().window.base + window_offset_ + data_at(direction);
  for (u64 moved = 0;;) {
    if (!current_) {
      if (moved && !endpoint->has_page()) {  // the last page counts as done when the FIFO has run empty
        set_threshold(fifo_size_);
        return moved;
      }
      hand_back_finished_page();
      current_ = endpoint->take_page();
      if (!current_) return run_dry(), moved;
    }
    const u32 left = current_->length - current_->moved;
    if (room == 0) return pause_until_room(left), moved;

    const u32 size = std::min(left, room);
    const u8* const from = reinterpret_cast<const u8*>(current_->address) + current_->moved;
    if (keeps_cache_clean(*current_)) KSQ_cache_clean_invalidate(from, size);
    fifo::write(data, from, size);
    room -= size;
    moved += size;
    current_->moved += size;
    if (current_->moved == current_->length) finish_page();
  }
}

u64 ShimChannel::drain() {
  u32 waiting = level();
  note_level(waiting);
  const u64 data = shim().window.base + window_offset_ + data_at(direction);
  for (u64 moved = 0;;) {
    if (!current_) current_ = endpoint->take_page();
    if (!current_) return run_dry(), moved;
    const u32 left = current_->length - current_->moved;
    if (waiting == 0) return set_threshold(std::min(left, threshold_)), moved;

    const u32 size = std::min(left, waiting);
    u8* const to = reinterpret_cast<u8*>(current_->address) + current_->moved;
    fifo::read(data, to, size);
    if (keeps_cache_clean(*current_)) KSQ_cache_clean(to, size);
    waiting -= size;
    moved += size;
    current_->moved += size;
    if (current_->moved == current_->length) {
      finish_page();
      hand_back_finished_page();
    }
  }
}

void ShimChannel::on_timeout() {
  KSQ_abort("Shim %s(%d) Timeout!\n", static_cast<const char*>(EndpointName(endpoint_index_)), number);
}
void ShimChannel::on_unavailable() {
  dump_printf("Shim %s(%d) Unavailable\n", static_cast<const char*>(EndpointName(endpoint_index_)), number);
}

void ShimChannel::print_state() {
  dump_printf("%s : %s\n", static_cast<const char*>(EndpointName(endpoint_index_)),
              enabled_ ? "Enabled" : "Disabled");
  dump_printf("Current Page:\n");
  if (!current_) return dump_printf("None\n\n");
  dump_printf("\n");
  current_->print();
  dump_printf("\tOffset: 0x%08x\n\n", current_->moved);
}

void shim_dump_states() {
  dump_printf("Shim states:\n");
  for (u32 number = 0; number < kChannels; ++number) {
    if (ShimChannel* const channel = shim_channels[kMemoryToDevice][number]) {
      dump_printf("Index %d: M2D\n", number);
      channel->print_state();
    }
    if (ShimChannel* const channel = shim_channels[kDeviceToMemory][number]) {
      dump_printf("Index %d: D2M\n", number);
      channel->print_state();
    }
  }
}
