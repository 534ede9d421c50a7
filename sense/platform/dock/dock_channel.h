// Notifies the processors when their dock FIFOs, which connect them with the host, have data or room.
#pragma once
#include "kernel/devices/device.h"

class DockFifo;

class DockChannel : public KSQ_dev_handle {
 public:
  constexpr DockChannel(const RegisterWindow& window, u32 line, u32 instance);

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void enable_channel(u32 channel, bool on);

 private:
  friend DockFifo;
  static constexpr u32 kMaxChannels = 8;

  KSQ_status attach(DockFifo* fifo, u32 channel);
  void enable_events(u32 channel, u32 events, bool on);
  void enable_notification(u32 channel, bool on);
  void handle_interrupt();

  const u32 line_, instance_;  // each processor uses its own instance
  u32 channel_count_ = 0;      // 0 until start() succeeds
  DockFifo* fifos_[kMaxChannels]{};
};

// Selector for DockChannel::control(). It switches the channel with the number `argument` on or off. `result` is only a
// flag and is not written: null means off, any other value means on.
constexpr u32 KSQ_DOCK_ENABLE_LANE = 103;
extern const KSQ_dev_method kDockChannelMethods[1];
constexpr DockChannel::DockChannel(const RegisterWindow& window, u32 line, u32 instance)
    : KSQ_dev_handle(window, kDockChannelMethods), line_(line), instance_(instance) {}
