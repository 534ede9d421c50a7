// Access to the registers of a chip on any kind of bus:
//
//   u16 identity;
//   if (const IoStatus status = HMX_register_read(port, 0x0F, writable_bytes_of(identity)); status != IoStatus::ok) ...
//
// A transfer blocks the caller until the bus has completed it. Values are converted to this processor's byte order. A
// port must be used on a single run loop. Its first channel is for single transfers, its second channel reads data that
// the chip collects:
//
//   port.startTriggered(HMXRegisterPort::kStreamChannel, drain, frames, has_frames);  // signals `has_frames`
//   ...
//   while (port.fetchResult(drain, samples, &time)) ...
//   port.recover(HMXRegisterPort::kStreamChannel);  // enables the next signal
//
// The ports of this board are in board_ports.h.
#pragma once
#include <algorithm>

#include "common/io_status.h"
#include "hub/buses/scm_controller.h"
#include "hub/framework/run_loops/event_source.h"

struct HMXRegisterPortConfig {
  u32 tag = 0;
  u32 address_bytes = 1;  // 1, 2 or 4
  u32 value_bytes = 1;    // unit of reads and writes: 1, 2 or 4
  bool big_endian = false;
  // These values change the register's address that is sent to the chip. For a write, only the bits in `write_mask` are
  // kept, then `write_bits` are set; the port replaces a mask of 0 by one that keeps all bits. For a read, `read_bits`
  // are set, and `read_mask` is ignored.
  u32 write_bits = 0, write_mask = 0;
  u32 read_bits = 0, read_mask = 0;
  u8 debug = 0;                    // flags from DebugFlag
  bool zero_fill = false;          // SPI: transmit zeros during a read
  u32 max_transfer_time = 50'000;  // in microseconds

  enum DebugFlag : u8 { kLogSequences = 1, kLogWords = 2 };

  // Returns the address as it is sent to the chip, which may use some bits to distinguish reads from writes.
  u32 address(const HMXSequenceItem& item) const {
    return item.opcode == HMXSequenceItem::kSetReadAddress ? read_bits | item.address()
                                                           : (item.address() & write_mask) | write_bits;
  }

  // Returns a mask of the address bits that select the register of a read. Higher bits are not sent to the chip.
  u32 register_bits() const {
    return (address_bytes < sizeof(u32) ? (1u << 8 * address_bytes) - 1 : ~0u) & ~read_bits;
  }

  // Converts received values to the processor's byte order.
  void convert_byte_order(std::span<std::byte> values) const {
    if (!big_endian || value_bytes == 1) return;
    for (; values.size() >= value_bytes; values = values.subspan(value_bytes))
      std::ranges::reverse(values.first(value_bytes));
  }
};

class HMXRegisterPort {
 public:
  static constexpr u32 kRegisterAccessChannel = 0, kStreamChannel = 1;

  constexpr HMXRegisterPort(SCMController& controller, std::span<HMXBusChannel> channels,
                            const HMXRegisterPortConfig& configuration);

  // These functions have no effect if the port has no channel with this number.
  void configure(u32 channel);
  void apply_configuration(u32 channel, const scm_channel_config& configuration);
  void disable(u32 channel);
  void enable(u32 channel, u32 trigger);
  // Supplies the buffers of a streaming channel; without this call, they are allocated from the heap. If one of them is
  // too small, the image stops, and the failed assertion shows the required size.
  void setBuffers(u32 channel, std::span<std::byte> program, std::span<std::byte> results);
  void startTriggered(u32 channel, HMXSequence sequence, u32 frames, RunLoopEventSource& source,
                      u32 trigger = 1);
  void stop(u32 channel);
  void recover(u32 channel);
  // Sets the number of frames before the event source is signalled; 1 by default.
  void set_frames_per_interrupt(u32 channel, u32 frames);
  bool is_pin_high(u32 channel);  // level of the pin with which the chip triggers the channel

  // These functions are for the streaming channel.
  void startOneShot(HMXSequence sequence, RunLoopEventSource& source);
  void start();
  bool fetchResult(HMXSequence sequence, std::span<std::byte> result, u64* time = nullptr);
  void flush();

  KSQ_status transfer(HMXSequence sequence, std::span<std::byte> result);

  const HMXRegisterPortConfig configuration;

 private:
  friend void HMX_register_port_attach(HMXRegisterPort& port);
  HMXBusChannel* find(u32 channel);

  SCMController& controller_;
  const std::span<HMXBusChannel> channels_;
  bool is_attached_ = false;
};

constexpr HMXRegisterPortConfig with_defaults(HMXRegisterPortConfig configuration) {
  if (!configuration.write_mask) configuration.write_mask = ~0u;
  if (!configuration.read_mask) configuration.read_mask = ~0u;
  if (!configuration.value_bytes) configuration.value_bytes = 1;
  return configuration;
}
constexpr HMXRegisterPort::HMXRegisterPort(SCMController& controller, std::span<HMXBusChannel> channels,
                                           const HMXRegisterPortConfig& configuration)
    : configuration(with_defaults(configuration)), controller_(controller), channels_(channels) {}

IoStatus HMX_register_read(HMXRegisterPort& port, u32 number, std::span<std::byte> buffer);
// If `data` is empty, only the register's number is sent.
IoStatus HMX_register_write(HMXRegisterPort& port, u32 number, Bytes data);
IoStatus HMX_register_port_transfer(HMXRegisterPort& port, HMXSequence sequence, std::span<std::byte> result);
void HMX_register_port_attach(HMXRegisterPort& port);  // called once by every driver
KSQ_status HMX_register_port_complete(
    void* event_source);  // completion handler of the ports; signals the event source

// Base class for drivers whose chip can also be accessed in another way than through the port.
class HMXRegisterDevice : public HMXRegisterPort {
 public:
  using HMXRegisterPort::HMXRegisterPort;
  virtual IoStatus readRegister(u32 number, std::span<std::byte> buffer) {
    return HMX_register_read(*this, number, buffer);
  }
  virtual IoStatus writeRegister(u32 number, Bytes data) { return HMX_register_write(*this, number, data); }
};
