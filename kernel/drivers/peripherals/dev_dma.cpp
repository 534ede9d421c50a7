#include "kernel/drivers/peripherals/dev_dma.h"

#include <cstdlib>
#include <span>
#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"

KSQ_METHODS kDmaMethods[11] = {method<&DmaController::control>,
                               _ksq_dev_bad_method,
                               _ksq_dev_bad_method,
                               method<&DmaController::allocate>,
                               method<&DmaController::free>,
                               method<&DmaController::set_completion>,
                               method<&DmaController::refuse_unsupported_method>,
                               method<&DmaController::load>,
                               method<&DmaController::start_channel>,
                               method<&DmaController::finish>,
                               method<&DmaController::highest_address>};

namespace {
constexpr u64 channel_offset(u32 channel) { return 0x80 * u64{channel}; }

using ChannelControl = WordRegister<0x80>;
union Status {
  static constexpr u64 offset = 0x88;
  u32 word = 0;
  Bit32<20> is_running;
};
using OptionsRegister = WordRegister<0x8C>;
using Start = WordRegister<0x94>;  // address of the descriptor list to start, in units of 16 bytes
using FirstStatusRegister = WordRegister<0x98>;
using SecondStatusRegister = WordRegister<0x9C>;
union Events {
  static constexpr u64 offset = 0xA8;
  u32 word = 0;
  Bit32<7> done;
};
using PrioritiesRegister = WordRegister<0xAC>;
using AbortRegister = WordRegister<0xB4>;

constexpr ChannelControl kDefaultChannelControl{31};
constexpr PrioritiesRegister kDefaultPriorities{0x8080'8080};
}  // namespace

// 40-bit addresses are packed, so only the first one is aligned.
struct [[gnu::packed]] DmaController::Descriptor {
  enum Kind : u8 { copy = 0x40, end = 0xC0 };

  u32 source;
  u8 source_high;
  u32 destination;
  u8 destination_high;
  u32 length;
  u8 zero;
  Kind kind;
};

KSQ_status DmaController::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: return KSQ_ST_OK;
    case KSQ_DMA_ENABLE: enable(argument); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kDmaMethods, selector, argument, result);
  }
}

KSQ_status DmaController::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  is_enabled_ = false;
  free_channels_ = (1u << channel_count_) - (1u << first_channel_);
  KSQ_interrupt_attach(
      line_, [](void* dma) { static_cast<DmaController*>(dma)->handle_interrupt(); }, this);
  ignore(KSQ_interrupt_enable(line_));
  return KSQ_ST_OK;
}

KSQ_status DmaController::allocate(u32* channel) {
  if (*channel >= channel_count_) *channel = 0;
  const u32 bit = 1u << *channel;
  const bool was_free = __atomic_fetch_and(&free_channels_, ~bit, __ATOMIC_ACQ_REL) & bit;
  return was_free ? KSQ_ST_OK : KSQ_ST_NO_MEMORY;
}

KSQ_status DmaController::free(u32 number) {
  if (number >= channel_count_) return KSQ_ST_INVALID;
  Channel& channel = channels_[number];
  ignore(finish(number, true));
  std::free(std::exchange(channel.descriptors, nullptr));
  channel = {};
  __atomic_fetch_or(&free_channels_, 1u << number, __ATOMIC_ACQ_REL);
  return KSQ_ST_OK;
}

KSQ_status DmaController::set_completion(u32 number, Completion completion, void* argument) {
  if (number >= channel_count_) return KSQ_ST_INVALID;
  const UnmeasuredInterruptGuard off;
  channels_[number].completion = completion;
  channels_[number].argument = argument;
  return KSQ_ST_OK;
}

bool DmaController::reserve_descriptors(Channel& channel, u64 descriptors) {
  if (channel.capacity >= descriptors) return true;
  constexpr u64 kAlignment = 16;
  std::free(channel.descriptors);
  channel.descriptors =
      static_cast<Descriptor*>(std::aligned_alloc(kAlignment, descriptors * sizeof(Descriptor)));
  channel.capacity = channel.descriptors ? descriptors : 0;
  return channel.descriptors;
}

KSQ_status DmaController::load(u32 number, const DmaSegment* segments, u64 count) {
  if (number >= channel_count_ || !count) return KSQ_ST_INVALID;
  if (!is_enabled_) return KSQ_ST_NOT_READY;
  Channel& channel = channels_[number];
  if (channel.is_busy) return KSQ_ST_BUSY;
  if (!reserve_descriptors(channel, count + 1)) return KSQ_ST_NO_MEMORY;

  channel.first = *segments;
  Descriptor* next = channel.descriptors;
  for (const DmaSegment& segment : std::span(segments, count))
    *next++ = {.source = static_cast<u32>(segment.source),
               .source_high = static_cast<u8>(segment.source >> 32),
               .destination = static_cast<u32>(segment.destination),
               .destination_high = static_cast<u8>(segment.destination >> 32),
               .length = static_cast<u32>(segment.length),
               .zero = 0,
               .kind = Descriptor::copy};
  *next = {.source = number, .kind = Descriptor::end};
  KSQ_cache_clean(channel.descriptors, (count + 1) * sizeof(Descriptor));

  const Registers registers(*this);
  write(registers, kDefaultChannelControl, channel_offset(number));
  write(registers, OptionsRegister{0}, channel_offset(number));
  write(registers, kDefaultPriorities, channel_offset(number));
  return KSQ_ST_OK;
}

KSQ_status DmaController::start_channel(u32 number) {
  if (number >= channel_count_) return KSQ_ST_INVALID;
  Channel& channel = channels_[number];
  if (!channel.descriptors) return KSQ_ST_NOT_READY;
  u64 address;
  if (const KSQ_status status = KSQ_vm_virt_to_phys(channel.descriptors, &address)) return status;
  ++channel.runs;
  channel.is_busy = true;
  write_release(*this, Start{static_cast<u32>(address / sizeof(Descriptor))}, channel_offset(number));
  return KSQ_ST_OK;
}

KSQ_status DmaController::finish(u32 number, u32 aborts) {
  if (number >= channel_count_) return KSQ_ST_INVALID;
  if (!channels_[number].is_busy) return KSQ_ST_NOT_READY;
  const Registers registers(*this);
  if (aborts) write(registers, AbortRegister{1}, channel_offset(number));
  while (read<Status>(registers, channel_offset(number)).is_running) continue;
  channels_[number].is_busy = false;
  return KSQ_ST_OK;
}

void DmaController::handle_interrupt() {
  const Registers registers(*this);
  for (u32 number = first_channel_; number < channel_count_; ++number) {
    const auto events = read<Events>(registers, channel_offset(number));
    if (!events.done) continue;
    Channel& channel = channels_[number];
    channel.result[0] = read<FirstStatusRegister>(registers, channel_offset(number)).word;
    channel.result[1] = read<SecondStatusRegister>(registers, channel_offset(number)).word;
    write(registers, events, channel_offset(number));
    if (!channel.is_busy) continue;  // the transfer was aborted just before
    const u32 run = channel.runs;
    if (channel.completion) channel.completion(channel.argument);
    if (channel.runs == run) channel.is_busy = false;  // unless the completion has started the channel again
  }
}
