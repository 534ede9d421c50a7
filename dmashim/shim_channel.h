// One direction of one peripheral's data stream: a FIFO in the shim. The shim moves data between it and the peripheral;
// this moves data between it and the host's buffers, a piece at a time, whenever the shim asks for it.
#pragma once
#include "dmashim/device_types.h"
#include "dmashim/page.h"
#include "dmashim/ring.h"
#include "dmashim/shims.h"

class DmaEndpoint;

struct ShimChannel {
  ShimChannel(u32 number, Direction direction, DeviceType type);

  // With interrupts masked.
  void service();
  [[noreturn]] void on_timeout() const;
  void on_unavailable() const;

  bool reach_registers() const;  // false: the host has not placed those that the channel takes
  bool can_take(const FifoConfiguration& configuration) const;
  const char* refusal(const FifoConfiguration& configuration) const;  // what breaks the rules, or null
  void program();       // (re)starts the hardware channel with an empty FIFO
  void arm(u32 bytes);  // the shim asks for service at this level
  void arm_for_page();  // at the one that the page under way wants, or the next one
  u32 level() const;    // bytes waiting in the FIFO (receive) or free in it (transmit)
  void hand_back_finished_page();
  void print_state() const;

  bool is_enabled() const { return enabled_channels[direction] >> number & 1; }
  u32 shim_number() const { return kDevices[type].shim; }

  const u32 number;  // over all shims
  const Direction direction;
  const DeviceType type;
  Shim& shim;
  const u64 registers, data;  // in the shim's window
  const u64 interrupt_group;
  const u32 interrupt_bit;
  DmaEndpoint* endpoint = nullptr;

  u64 peripheral = 0;  // its address
  bool has_fifo = false;
  u32 fifo_start = 0, fifo_size = 0;
  u32 threshold = 0;        // that the host has configured
  u32 armed_threshold = 0;  // the register's content
  u32 reserve = 0;          // transmit: bytes of the FIFO left unfilled

  PageRecord* current = nullptr;
  PageRecord* finished = nullptr;  // moved completely, not yet handed back

  // For the developer with a debugger.
  struct Service {
    u64 start, duration, bytes;
  };
  History<Service, 16> services;
  u32 highest_level = 0;
  u64 extremes = 0;  // services that found the FIFO empty (transmit) or full (receive)

 private:
  u32 service_m2d();  // both: the bytes moved
  u32 service_d2m();
  void note_level(u32 level);
  void wait_for_room(u32 wanted);
  bool take_page();
  void finish_page();
};

void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration);
void shim_fifo_allocate(ShimChannel* channel);
void shim_channel_irq_on(const ShimChannel* channel);
void shim_channel_irq_off(const ShimChannel* channel);
void shim_channel_enable(const ShimChannel* channel);
bool shim_channel_disable(const ShimChannel* channel);  // whether it was enabled
void shim_channel_kick(ShimChannel* channel);           // there is something in the queue
void shim_channel_reset(ShimChannel* channel);
void shim_channel_flush(ShimChannel* channel);
// Bytes of the current page that the peripheral has seen. Negative: it is still busy with earlier pages.
s64 shim_channel_position(const ShimChannel* channel);
s64 shim_channel_halt(ShimChannel* channel);  // until program(); the last position

// The level at which the shim asks for service, and what a transmit FIFO leaves unfilled.
struct FifoLevels {
  u32 threshold;
  u32 reserve;
};
FifoLevels fifo_levels(Direction direction, const FifoConfiguration& configuration);
