#include "sense/platform/dock/dock_fifo.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/method_run.h"
#include "kernel/time/timer.h"

KSQ_METHODS kDockFifoMethods[2] = {method<&DockFifo::control>, method<&DockFifo::transfer>};

namespace {
using SpaceThresholdRegister = WordRegister<0x0000>;  // number of free bytes that causes kHasSpace
using DataThresholdRegister = WordRegister<0x0004>;   // number of received bytes that causes kHasData
using Configuration = WordRegister<0x0008>;
union NotificationControl {
  static constexpr u64 offset = 0x000C;
  u32 word = 0;
  Bit32<8> enabled;
};
using TransmitterResetRegister = WordRegister<0x0010>;
using ReceiverResetRegister = WordRegister<0x8010>;

// At these offsets plus 4 * n are the registers that transfer n bytes, n from 1 to 4.
using TransmitDataRegister = WordRegister<0x4000>;
using ReceiveDataRegister = WordRegister<0x4018>;

template <u64 at>
union ByteCount {
  static constexpr u64 offset = at;
  u32 word = 0;
  Field32<0, 11> bytes;
};
using FreeSpaceRegister = ByteCount<0x4014>;
using ReceivedBytesRegister = ByteCount<0x402C>;

constexpr u32 kDirectionMask = 3;
bool is_receiving(u32 flags) { return (flags & kDirectionMask) == KSQ_XFER_DEV_TO_MEM; }
}  // namespace

KSQ_status DockFifo::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start(reinterpret_cast<DockChannel*>(argument));
    case KSQ_DEV_RESET: reset(); break;
    case KSQ_DEV_STOP:
    case KSQ_DEV_IDLE:
    case KSQ_DEV_WAKE: break;
    case KSQ_DOCK_NOTIFY: return set_notify_callback(reinterpret_cast<NotifyCallback>(argument), result);
    case KSQ_DOCK_ROOM: *static_cast<u32*>(result) = free_bytes(); break;
    case KSQ_DOCK_LARGEST_TRANSFER: *static_cast<u32*>(result) = max_transfer_size_; break;
    case KSQ_DOCK_ENABLE:
    case KSQ_DOCK_EXPECT_DATA:
      if (!block_) return KSQ_ST_NO_DEVICE;
      if (selector == KSQ_DOCK_ENABLE)
        block_->enable_channel(channel_, argument);
      else
        block_->enable_events(channel_, kHasData, argument);
      break;
    case 104:
    case 105: return KSQ_ST_INVALID;
    default: return _ksq_dev_common_control(kDockFifoMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

KSQ_status DockFifo::start(DockChannel* block) {
  if (const KSQ_status status = KSQ_dev_map_registers(this)) return status;
  if (!block) return KSQ_ST_INVALID;
  if (const KSQ_status status = block->attach(this, channel_)) return status;
  block_ = block;
  ignore(KSQ_semaphore_init(&has_space_));
  ignore(KSQ_semaphore_init(&has_data_));
  reset();
  max_transfer_size_ = free_bytes();
  notify_ = nullptr;
  write(*this, Configuration{configuration_});
  return KSQ_ST_OK;
}

void DockFifo::reset() {
  write(*this, TransmitterResetRegister{1});
  write(*this, ReceiverResetRegister{1});
}

KSQ_status DockFifo::set_notify_callback(NotifyCallback notify, void* context) {
  if (!block_) return KSQ_ST_NO_DEVICE;
  const bool on = notify && configuration_;
  if (!on) block_->enable_notification(channel_, false);
  notify_ = notify;
  context_ = context;
  modify<NotificationControl>(*this, [&](NotificationControl& notices) { notices.enabled = on; });
  if (on) block_->enable_notification(channel_, true);
  return KSQ_ST_OK;
}

void DockFifo::handle_events(u32 events, bool is_notification) {
  if (events) block_->enable_events(channel_, events, false);
  if (events & kHasData) ignore(KSQ_semaphore_signal(&has_data_));
  if (events & kHasSpace) ignore(KSQ_semaphore_signal(&has_space_));
  if (is_notification && notify_) notify_(context_, 1);
}

u32 DockFifo::free_bytes() const { return read<FreeSpaceRegister>(*this).bytes; }

KSQ_status DockFifo::transfer(u32 flags, u8* buffer, u32* length) {
  return transfer_with_options(flags, buffer, length, flags & kWait ? kForever : 0);
}
KSQ_status DockFifo::transfer_with_timeout(u32 direction, u8* buffer, u32* length, s64 microseconds) {
  return transfer_with_options(direction & kDirectionMask, buffer, length, microseconds);
}

KSQ_status DockFifo::transfer_with_options(u32 flags, u8* buffer, u32* length, s64 microseconds) {
  if (!length) return KSQ_ST_INVALID;
  const u32 wanted = std::exchange(*length, 0);
  const u32 direction = flags & kDirectionMask;
  if (direction != KSQ_XFER_DEV_TO_MEM && direction != KSQ_XFER_MEM_TO_DEV) return KSQ_ST_INVALID;
  if (!block_) return KSQ_ST_NO_DEVICE;
  if (!buffer || microseconds < 0 || wanted > max_transfer_size_) return KSQ_ST_INVALID;
  if (!wanted) return is_receiving(flags) ? KSQ_ST_INVALID : KSQ_ST_OK;

  u32 possible = wanted;
  if (const KSQ_status status = wait_until_ready(flags, &possible, microseconds)) return status;
  if (is_receiving(flags))
    receive(buffer, possible);
  else
    transmit(buffer, possible);
  *length = possible;
  return KSQ_ST_OK;
}

// Waits until the complete transfer is possible; with kAllowPartialTransfer, until a part of it is.
KSQ_status DockFifo::wait_until_ready(u32 flags, u32* length, s64 limit) {
  const Registers registers(*this);
  const bool receives = is_receiving(flags), polls = flags & kPoll && !receives;
  const u32 enough = flags & kAllowPartialTransfer ? 1 : *length;
  const u64 start = limit == 0 || limit == kForever ? 0 : _ksq_timebase_now();
  for (;;) {
    const u32 level = receives ? u32{read<ReceivedBytesRegister>(registers).bytes} : free_bytes();
    if (level >= enough) {
      *length = std::min(*length, level);
      return KSQ_ST_OK;
    }
    if (polls) continue;
    if (limit == 0) return KSQ_ST_EMPTY;
    s64 left = limit;
    if (limit != kForever) left -= static_cast<s64>(_ksq_timer_ticks_to_us(_ksq_timebase_now() - start));
    if (left <= 0) return KSQ_ST_TIMED_OUT;

    if (receives)
      write(registers, DataThresholdRegister{enough});
    else
      write(registers, SpaceThresholdRegister{enough});
    block_->enable_events(channel_, receives ? kHasData : kHasSpace, true);
    _ksq_semaphore* const event = receives ? &has_data_ : &has_space_;
    ignore(limit == kForever ? KSQ_semaphore_wait(event) : KSQ_semaphore_wait_timeout(event, left));
  }
}

void DockFifo::receive(u8* buffer, u32 length) {
  const Registers registers(*this);
  for (; length >= sizeof(u32); length -= sizeof(u32), buffer += sizeof(u32)) {
    const u32 word = read<ReceiveDataRegister>(registers, sizeof(u32) * sizeof(u32)).word;
    std::memcpy(buffer, &word, sizeof word);
  }
  if (!length) return;
  const u32 rest = read<ReceiveDataRegister>(registers, sizeof(u32) * length).word;
  std::memcpy(buffer, &rest, length);
}

void DockFifo::transmit(const u8* buffer, u32 length) {
  const Registers registers(*this);
  for (; length >= sizeof(u32); length -= sizeof(u32), buffer += sizeof(u32)) {
    u32 word;
    std::memcpy(&word, buffer, sizeof word);
    write(registers, TransmitDataRegister{word}, sizeof(u32) * sizeof(u32));
  }
  if (!length) return;
  u32 rest = 0;
  std::memcpy(&rest, buffer, length);
  write(registers, TransmitDataRegister{rest}, sizeof(u32) * length);
}

bool dock_fifo_write(DockFifo* device, u8* bytes, u32* length) {
  return device->transfer(KSQ_XFER_MEM_TO_DEV, bytes, length) != KSQ_ST_OK;
}
bool dock_fifo_free_space(DockFifo* device, u32* bytes) {
  return device->control(KSQ_DOCK_ROOM, 0, bytes) != KSQ_ST_OK;
}
