#include "kernel/drivers/peripherals/dev_shim.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/drivers/peripherals/fifo_copy.h"
#include "kernel/drivers/peripherals/shim_registers.h"

KSQ_METHODS kShimMethods[1] = {method<&DmaShim::control>};
KSQ_METHODS kShimChannelMethods[2] = {method<&DmaShimChannel::control>, method<&DmaShimChannel::transfer>};

namespace {
constexpr u32 kAllChannels = (1u << DmaShim::kMaxChannels) - 1;
constexpr u32 kReceiveDirection = 0, kTransmitDirection = 1;

DmaShim* at(void* shim) { return static_cast<DmaShim*>(shim); }
}  // namespace

KSQ_status DmaShim::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET: break;
    case KSQ_DEV_IDLE: stop(); break;
    case KSQ_DEV_WAKE: enable(); break;
    default: return _ksq_dev_common_control(kShimMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

KSQ_status DmaShim::start() {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  KSQ_interrupt_attach(
      lines_.request,
      [](void* shim) {
        at(shim)->serve_pending_channels<ServiceRequestStatus, ChannelMask>(&Channel::handle_request);
      },
      this);
  KSQ_interrupt_attach(
      lines_.done,
      [](void* shim) {
        at(shim)->serve_pending_channels<TimeoutStatus, TimeoutClear>(&Channel::handle_transfer_end);
      },
      this);
  KSQ_interrupt_attach(
      lines_.unavailable, [](void* shim) { at(shim)->abort_on_unavailable_channel(); }, this);
  enable();
  return KSQ_ST_OK;
}

template <typename Action>
void DmaShim::for_each_channel(Action action) {
  for (auto& channels : channels_)
    for (Channel* const channel : channels)
      if (channel && channel->is_enabled_) action(*channel);
}

void DmaShim::enable() {
  for (const u64 word : kInterruptWordOffset) {
    write(*this, MaskedStatusClear{kAllChannels}, group_ + word);
    write(*this, TimeoutClear{kAllChannels}, group_ + word);
  }
  for (const u32 line : {lines_.request, lines_.done, lines_.unavailable}) ignore(KSQ_interrupt_enable(line));
  for_each_channel([](Channel& channel) { channel.program(); });
}

// Stops the shim. Its channels continue when the shim is enabled again.
void DmaShim::stop() {
  for (const u32 line : {lines_.request, lines_.done, lines_.unavailable})
    ignore(KSQ_interrupt_disable(line));
  for_each_channel([](Channel& channel) { channel.halt(); });
}

// If only the image restarts, channels that it has not started yet can still request service. Their interrupts must be
// silenced too, because they would never end otherwise.
template <typename Status, typename Silence>
void DmaShim::serve_pending_channels(void (Channel::*service)()) {
  for (const u32 direction : {kReceiveDirection, kTransmitDirection}) {
    const u64 group = group_ + kInterruptWordOffset[direction];
    for (u32 left = read<Status>(*this, group).word; left; left &= left - 1) {
      write(*this, Silence{left & -left}, group);
      if (Channel* const channel = channels_[direction][std::countr_zero(left)]) (channel->*service)();
    }
  }
}

void DmaShim::abort_on_unavailable_channel() const {
  constexpr const char* kNames[]{"rx", "tx"};
  for (const u32 direction : {kTransmitDirection, kReceiveDirection})
    if (const u32 channels = read<MaskedStatus>(*this, group_ + kInterruptWordOffset[direction]).word)
      KSQ_abort("ShimUnavl:%d,%s,%d", id_, kNames[direction], std::countr_zero(channels));
  KSQ_abort("ShimUnavl:%d,%s,%d", id_, "unknown", -1);
}

KSQ_status DmaShimChannel::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_SHIM_DISABLE: disable(); break;
    case KSQ_DEV_RESET: reset(); break;
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: break;  // the DmaShim halts and restarts its channels
    case KSQ_SHIM_ENABLE: enable(reinterpret_cast<Callback>(argument), result); break;
    case KSQ_SHIM_AVAILABLE: *reinterpret_cast<u32*>(argument) = available_bytes(); break;
    default: return _ksq_dev_common_control(kShimChannelMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

KSQ_status DmaShimChannel::start() {
  if (number >= DmaShim::kMaxChannels) return KSQ_ST_INVALID;
  Channel*& place = shim_.channels_[index()][number];
  if (place && place != this) return KSQ_ST_IN_USE;
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  place = this;
  return KSQ_ST_OK;
}

void DmaShimChannel::enable(Callback callback, void* context) {
  const InterruptGuard off;
  callback_ = callback;
  context_ = context;
  is_enabled_ = true;
  program();
}

void DmaShimChannel::disable() {
  const InterruptGuard off;
  is_enabled_ = false;
  halt();
}

void DmaShimChannel::set_transfer_format(u32 width, u32 burst) {
  const InterruptGuard off;
  PeripheralTransfer transfer;
  transfer.width = width;
  transfer.burst = burst;
  transfer_ = transfer.word;
  if (is_enabled_) ::write(*this, transfer, kChannelTransferOffset[index()]);
}

void DmaShimChannel::reset() {
  const InterruptGuard off;
  halt();
  if (is_enabled_) program();
}

void DmaShimChannel::halt() {
  write_channel_interrupt_bit<ChannelMask>();
  ::write(*this, InterruptEnable{0}, registers());
  ::write(*this, ChannelEnable{0}, registers());
}

void DmaShimChannel::program() {
  const Registers window(*this);
  FifoAllocation placement;
  placement.start = fifo_start / 4;
  placement.size = fifo_size / 4;
  ::write(window, ChannelEnable{0}, registers());
  for (int i = 0; i < 2; ++i) ::read<ChannelEnable>(window, registers());  // wait until the write has arrived
  ::write(window, ChannelEnable{0}, registers());
  ::write(window, PeripheralAddressLow{static_cast<u32>(peripheral)}, registers());
  ::write(window, placement, registers());
  ::write(window, ServiceThreshold{threshold}, registers());
  ::write(window, PeripheralAddressHigh{static_cast<u32>(peripheral >> 32)}, registers());
  if (transfer_) ::write(window, PeripheralTransfer{*transfer_}, kChannelTransferOffset[index()]);
  ::write(window, ChannelEnable{1}, registers());
  ::write(window, InterruptEnable{1}, registers());
  is_unmasked_ = true;
  write_channel_interrupt_bit<ChannelUnmask>();
}

template <typename Register>
void DmaShimChannel::write_channel_interrupt_bit() const {
  ::write(shim_, Register{1u << number}, shim_.group_ + kInterruptWordOffset[index()]);
}

void DmaShimChannel::handle_request() {
  is_unmasked_ = false;
  if (callback_) callback_(context_);
}

void DmaShimChannel::handle_transfer_end() {
  const Callback callback = completion ? completion : callback_;
  if (callback) callback(context_);
}

void DmaShimChannel::unmask_interrupt() {
  if (is_unmasked_) return;
  is_unmasked_ = true;
  write_channel_interrupt_bit<ChannelUnmask>();
}

u64 DmaShimChannel::registers() const { return kChannelRegistersOffset[index()]; }
u64 DmaShimChannel::data() const { return base + kChannelDataOffset[index()]; }

u32 DmaShimChannel::available_bytes() const { return ::read<FifoLevel>(*this, registers()).bytes; }

u32 DmaShimChannel::read(std::span<u8> bytes) {
  const u32 size = std::min(static_cast<u32>(bytes.size()), available_bytes());
  fifo::read(data(), bytes.data(), size);
  unmask_interrupt();
  return size;
}

u32 DmaShimChannel::write(std::span<const u8> bytes) {
  const u32 size = std::min(static_cast<u32>(bytes.size()), available_bytes());
  fifo::write(data(), bytes.data(), size);
  unmask_interrupt();
  return size;
}

u32 DmaShimChannel::fill(u8 byte, u32 count) {
  const u32 size = std::min(count, available_bytes());
  for (u32 i = 0; i < size; ++i) write_register8(data(), byte);
  unmask_interrupt();
  return size;
}

KSQ_status DmaShimChannel::transfer(u32 mode, u8* buffer, u64* size) {
  const u32 wanted = static_cast<u32>(*size);
  const u32 expected = direction == ShimDirection::receive ? KSQ_XFER_DEV_TO_MEM : KSQ_XFER_MEM_TO_DEV;
  if (mode == expected)
    *size = mode == KSQ_XFER_DEV_TO_MEM ? read({buffer, wanted}) : write({buffer, wanted});
  else if (mode == KSQ_XFER_FILL_DEV && direction == ShimDirection::transmit && wanted)
    *size = fill(*buffer, wanted);
  else
    return KSQ_ST_INVALID;
  return KSQ_ST_OK;
}
