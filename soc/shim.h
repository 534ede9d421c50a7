// Model of a DMA shim: FIFOs between a group of peripherals and memory. The firmware moves data through the data window
// of each FIFO. The peripheral reads or fills the FIFO at its own rate.
//
//   soc::Peripheral tone{.unit = 4, .rate = 48'000};
//   shim.connect(soc::Shim::transmit, 0, tone);
//   ... shim.transfer_until_now();  // then `tone.transmitted` contains the bytes that were sent
#pragma once
#include <array>
#include <deque>
#include <functional>
#include <vector>

#include "soc/chip_interface.h"
#include "soc/storage.h"

namespace soc {

// A device behind the shim: an audio interface with its sample rate, a UART with its baud rate, or a device on a serial
// bus with its clock.
struct Peripheral {
  u32 unit = 1;     // bytes in each transfer
  u64 rate = 1000;  // transfers a second

  // For transmission: `on_transmit` receives each unit that was sent to the peripheral. If it is not set, `transmitted`
  // collects the bytes instead, and `gaps` counts the transfers in the middle of the stream that found the FIFO empty.
  std::vector<u8> transmitted{};
  u64 gaps = 0;
  std::function<void(std::span<const u8> unit, Time time)> on_transmit{};

  // For reception: provides the next unit, or returns false if there is none. `lost` counts the bytes that found the
  // FIFO full.
  std::function<bool(std::span<u8> unit)> next_unit{};
  u64 lost = 0;
};

class Shim : public Device {
 public:
  enum Direction : u32 { receive, transmit };
  struct InterruptLines {
    u32 unavailable, timeout, service;
  };
  static constexpr u64 kRegisterWindowSize = 0x10'0000;
  static constexpr u32 kFifoMemorySize = 0x4000;  // number of bytes for each direction

  // The offset of the interrupt registers differs between the shims.
  static constexpr u64 kInterruptGroupOffset = 0xFD100, kAlwaysOnInterruptGroupOffset = 0xFD200,
                       kFirstBankOffset = 0x1100;
  Shim(ChipInterface& chip, InterruptLines lines, u64 group) : chip_(chip), lines_(lines), group_(group) {}

  // Connects a peripheral, which must exist as long as it is connected.
  void connect(Direction direction, u32 channel, Peripheral& peripheral);
  void disconnect(Direction direction, u32 channel) { channels_[direction][channel].peripheral = nullptr; }

  // For peripherals with their own clock. Return false if the FIFO is full, empty or off.
  bool push_byte(u32 channel, u8 byte);
  bool pop_byte(u32 channel, u8& byte);
  std::function<void(u32 channel)> on_written;  // called when the firmware has written data

  void transfer_until_now();  // transfers the data of all peripherals up to the current time
  void power_off() override;  // resets all settings
  // true: switching a channel off empties its FIFO; false: switching it on again does.
  bool clears_fifo_on_disable = false;
  u64 peripheral_address(Direction direction, u32 channel) const {
    return channels_[direction][channel].address;
  }
  struct Transfer {  // binary logarithms of the sizes for the transfer of samples
    u32 width, burst;
  };
  Transfer transfer(Direction direction, u32 channel) const;
  void raise_timeout_interrupt(Direction direction, u32 channel);
  void report_unavailable_channel(Direction direction, u32 channel);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  static constexpr u32 kChannelCount = 32;

  struct Channel {
    std::deque<u8> fifo;
    u64 address = 0;          // address of the peripheral
    u32 start = 0, size = 0;  // position in the FIFO memory
    u32 threshold = 0;
    bool enabled = false, interrupts = false;
    Peripheral* peripheral = nullptr;
    Time started = 0;  // start time of the peripheral's clock
    u64 units = 0;     // number of transfers due since `started`
    u64 missed = 0;    // transfers without data since the last successful one
  };

  // The channel and register at an address. `channel` is null if there is none.
  struct RegisterLocation {
    Channel* channel;
    Direction direction;
    u64 offset;  // relative to the channel's registers, or kWindow for the data window
  };
  static constexpr u64 kWindow = ~u64{0};
  RegisterLocation find(u64 offset);

  Time transfer_time(const Channel& channel, u64 number) const;
  void transfer_due_data(Channel& channel, Direction direction);
  void transfer_fifo_entry(Channel& channel, Direction direction);
  u32 level(const Channel& channel, Direction direction) const;
  bool needs_service(Direction direction, u32 number) const;
  u32 service_request_status(Direction direction) const;
  void update_interrupt_lines();
  void update_service_interrupt();

  static u64 pop_value(std::deque<u8>& fifo, int width);
  void check_fifo_memory(const Channel& channel, Direction direction) const;
  u64 read_channel(Channel& channel, Direction direction, u64 offset);
  void write_channel(Channel& channel, Direction direction, u64 offset, u32 value);

  ChipInterface& chip_;
  const InterruptLines lines_;
  const u64 group_;
  std::array<std::array<Channel, kChannelCount>, 2> channels_;
  std::array<u32, 2> mask_{~0u, ~0u}, timeouts_{}, unavailable_{};
  RegisterStorage storage_;
  Time next_update_ = 0;
};

}  // namespace soc
