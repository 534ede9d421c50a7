// One direction of one peripheral's data stream: a FIFO in the shim. The shim moves data between it and the peripheral;
// this moves data between it and the host's buffers, a piece at a time, whenever the shim asks for it.
#pragma once
#include "dmashim/page.h"
#include "dmashim/ring.h"
#include "dmashim/shims.h"

class DmaEndpoint;

// Two directions and the types of one group of devices share FIFO memory, given out in order.
struct FifoMemory {
  u32 used[2];  // by direction
};

class ShimChannel {
 public:
  ShimChannel(u32 number, Direction direction, DeviceType type, u32 endpoint_index);

  void program();  // (re)starts the hardware channel with an empty FIFO
  void service();  // interrupt context
  [[noreturn]] void on_timeout();
  void on_unavailable();
  void print_state();

  const char* refusal(const FifoConfiguration& configuration) const;  // null: the channel can take it
  bool is_reachable() const;  // the host has placed the registers that it takes

  Shim& shim() const { return shims[shim_index()]; }
  u32 shim_index() const;
  bool is_external() const { return type >= kAlwaysOnKrov; }
  bool is_enabled() const { return enabled_; }

  const u32 number;  // over all shims
  const Direction direction;
  const DeviceType type;
  DmaEndpoint* endpoint = nullptr;

 private:
  friend void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration);
  friend void shim_fifo_allocate(ShimChannel* channel);
  friend void shim_channel_irq_on(ShimChannel* channel);
  friend void shim_channel_irq_off(ShimChannel* channel);
  friend void shim_channel_enable(ShimChannel* channel);
  friend bool shim_channel_disable(ShimChannel* channel);
  friend void shim_channel_kick(ShimChannel* channel);
  friend void shim_channel_reset(ShimChannel* channel);
  friend void shim_channel_flush(ShimChannel* channel);
  friend s64 shim_channel_position(const ShimChannel* channel);

  u32 level() const;
  void set_threshold(u32 bytes);
  void note_level(u32 level);
  u64 fill();   // transmit: from memory into the FIFO; the bytes moved
  u64 drain();  // receive
  void pause_until_room(u32 room_wanted);
  void run_dry();
  void finish_page();
  void hand_back_finished_page();
  bool keeps_cache_clean(const PageRecord& page) const;
  FifoMemory& fifo_memory() const;

  u64 window_offset_;  // of the local channel's registers
  u32 endpoint_index_;
  bool allocated_ = false;
  u32 fifo_start_ = 0, fifo_size_ = 0;
  u64 address_ = 0;  // the peripheral's
  u32 threshold_ = 0;
  u32 reserve_ = 0;  // transmit: bytes of the FIFO left unfilled
  u32 highest_level_ = 0;
  u64 extremes_ = 0;  // services that found the FIFO empty (transmit) or full (receive)
  bool enabled_ = false;
  bool ran_dry_ = false;
  PageRecord* finished_ = nullptr;  // moved completely, not yet handed back
  PageRecord* current_ = nullptr;

  struct Service {
    u64 start, duration, bytes;
  };
  History<Service, 16> services_;
};

void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration);
void shim_fifo_allocate(ShimChannel* channel);
void shim_channel_irq_on(ShimChannel* channel);
void shim_channel_irq_off(ShimChannel* channel);
void shim_channel_enable(ShimChannel* channel);
bool shim_channel_disable(ShimChannel* channel);  // whether it was enabled
void shim_channel_kick(ShimChannel* channel);     // there is something in the queue
void shim_channel_reset(ShimChannel* channel);
void shim_channel_flush(ShimChannel* channel);
s64 shim_channel_position(
    const ShimChannel* channel);  // bytes of the current page that the peripheral has seen

// The level at which the shim asks for service, and what a transmit FIFO leaves unfilled.
struct FifoLevels {
  u32 threshold;
  u32 reserve;
};
FifoLevels fifo_levels(Direction direction, const FifoConfiguration& configuration);
