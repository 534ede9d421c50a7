// The FIFO for data to and from the host. One thread receives and one transmits; both can wait with or without a time
// limit.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/dock/dock_channel.h"

enum DockEvent : u32 { kHasSpace = 1, kHasData = 2 };

class DockFifo : public KSQ_dev_handle {
 public:
  using NotifyCallback = void (*)(void* context, u32 reason);  // called in interrupt context

  static constexpr s64 kForever = 0x7FFF'FFFF'FFFF'FFFF;
  enum Flags : u32 {                 // options of a transfer, combined with its direction
    kAllowPartialTransfer = 1 << 3,  // transfers as much as possible, at least one byte
    kPoll = 1 << 14,                 // waits for space without letting other threads run
    kWait = 1 << 15,
  };

  constexpr DockFifo(const RegisterWindow& window, u32 channel, u32 configuration = 0);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start(DockChannel* block);
  void reset();
  KSQ_status set_notify_callback(NotifyCallback notify, void* context);

  u32 free_bytes() const;  // number of bytes that can be transmitted now
  u32 max_transfer_size() const { return max_transfer_size_; }

  // `length` is the requested number of bytes, and receives the transferred number. KSQ_ST_EMPTY: the transfer would
  // have to wait.
  KSQ_status transfer(u32 flags, u8* buffer, u32* length);
  KSQ_status transfer_with_timeout(u32 direction, u8* buffer, u32* length, s64 microseconds);

 private:
  friend DockChannel;

  KSQ_status transfer_with_options(u32 flags, u8* buffer, u32* length, s64 microseconds);
  KSQ_status wait_until_ready(u32 flags, u32* length, s64 microseconds);
  void receive(u8* buffer, u32 length);
  void transmit(const u8* buffer, u32 length);
  void handle_events(u32 events, bool is_notification);

  const u32 channel_, configuration_;
  DockChannel* block_ = nullptr;
  u32 max_transfer_size_ = 0;
  _ksq_semaphore has_space_, has_data_;
  NotifyCallback notify_ = nullptr;
  void* context_ = nullptr;
};

enum KSQ_dock_fifo_selector : u32 {
  KSQ_DOCK_NOTIFY = 100,  // `argument`: a NotifyCallback function, or 0 for none; `result`: its context
  KSQ_DOCK_ROOM = 101,    // this selector and the next one write a u32 to the result
  KSQ_DOCK_LARGEST_TRANSFER = 102,
  KSQ_DOCK_ENABLE = 103,
  KSQ_DOCK_EXPECT_DATA = 106,
};
extern const KSQ_dev_method kDockFifoMethods[2];
constexpr DockFifo::DockFifo(const RegisterWindow& window, u32 channel, u32 configuration)
    : KSQ_dev_handle(window, kDockFifoMethods), channel_(channel), configuration_(configuration) {}

// These functions do not wait. They return true on failure.
bool dock_fifo_write(DockFifo* device, u8* bytes, u32* length);
bool dock_fifo_free_space(DockFifo* device, u32* bytes);
