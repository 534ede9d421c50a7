// One direction of a peripheral's data stream, which uses a FIFO in the shim. The shim transfers data between FIFO and
// peripheral; this class transfers data between FIFO and the host's buffers, one piece at a time, whenever the shim
// interrupts.
#pragma once
#include "dmashim/device_types.h"
#include "dmashim/page.h"
#include "dmashim/ring.h"
#include "dmashim/shims.h"

class DmaEndpoint;

struct ShimChannel {
  ShimChannel(u32 number, TransferDirection direction, DeviceType type);

  // Call these with interrupts masked.
  void service();
  [[noreturn]] void on_timeout() const;
  void on_unavailable() const;

  bool map_registers() const;  // returns false if the host has not set the channel's register window
  bool accepts(const FifoConfiguration& configuration) const;
  // Returns the reason for a refusal, or null.
  const char* refusal_reason(const FifoConfiguration& configuration) const;
  void switch_off() const;  // stops the hardware channel, so that its FIFO can be set up
  void program();           // starts or restarts the hardware channel with an empty FIFO
  void arm(u32 bytes);      // sets the level at which the shim interrupts
  // Sets the level that the host has configured. A receiving channel interrupts earlier if the current page has less
  // room, and at the first byte if it has no current page.
  void arm_for_current_page();
  u32 level() const;  // receive: bytes in the FIFO; transmit: free bytes
  // Returns whether the end of a transmission is still in the FIFO, so that its last page is not complete yet.
  bool is_draining() const { return finished && level() < fifo_size; }
  void return_finished_page();
  void print_state() const;

  bool is_enabled() const { return enabled_channels[direction] >> number & 1; }
  u32 shim_number() const { return kDevices[type].shim; }

  const u32 number;  // unique among all shims
  const TransferDirection direction;
  const DeviceType type;
  Shim& shim;
  const u64 registers, data;  // offsets in the shim's window
  const u64 interrupt_group;
  const u32 interrupt_bit;
  DmaEndpoint* endpoint = nullptr;

  u64 peripheral = 0;  // address of the peripheral
  bool has_fifo = false;
  u32 fifo_start = 0, fifo_size = 0;
  u32 threshold = 0;  // configured by the host
  u32 reserve = 0;    // transmit: bytes of the FIFO that stay empty

  PageRecord* current = nullptr;
  PageRecord* finished = nullptr;  // transferred completely, but not yet returned to the endpoint

  // Statistics of the channel's interrupt service, which are only read with a debugger.
  struct InterruptServiceRecord {
    u64 start, duration, bytes;
  };
  RecentRecords<InterruptServiceRecord, 16> services;
  u32 max_level = 0;
  u64 xrun_count = 0;  // how often the interrupt service found the FIFO empty (transmit) or full (receive)

 private:
  // Both functions return the number of bytes transferred.
  u32 service_m2d();
  u32 service_d2m();
  void record_fifo_level(u32 level);
  void wait_for_space(u32 needed_bytes);
  bool start_next_page();
  void finish_page();
};

void shim_fifo_configure(ShimChannel* channel, const FifoConfiguration& configuration);
void shim_fifo_allocate(ShimChannel* channel);
void shim_channel_irq_on(const ShimChannel* channel);
void shim_channel_irq_off(const ShimChannel* channel);
void shim_channel_enable(const ShimChannel* channel);
bool shim_channel_disable(const ShimChannel* channel);  // returns whether the channel was enabled
void shim_channel_kick(ShimChannel* channel);           // call it when pages were added to the queue
void shim_channel_reset(ShimChannel* channel);
void shim_channel_flush(ShimChannel* channel);
// Returns how many bytes of the current page the peripheral has received or sent. Negative: it is still processing
// earlier pages.
s64 shim_channel_position(const ShimChannel* channel);
// Stops the channel until program() is called, and returns its last position.
s64 shim_channel_halt(ShimChannel* channel);

// The level at which the shim interrupts, and the part of a transmit FIFO that stays empty.
struct FifoLevels {
  u32 threshold;
  u32 reserve;
};
FifoLevels fifo_levels(TransferDirection direction, const FifoConfiguration& configuration);
