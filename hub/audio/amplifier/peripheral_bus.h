// Access to the registers of an external chip through a chain of buses. Each bus may change a transfer before it passes
// the transfer to its successor; the last bus performs it. All buses must be used on the audio service's run loop.
#pragma once
#include "hub/buses/register_port.h"

enum IODirection : u32 { kIODirectionIn = 1, kIODirectionOut = 2 };

class PeripheralBus {
 public:
  constexpr explicit PeripheralBus(PeripheralBus* successor = nullptr) : successor_(successor) {}
  PeripheralBus(const PeripheralBus&) = delete;

  virtual IoStatus init();  // also initializes the successor, before this bus
  bool isReady(bool recursive) const;
  virtual IoStatus setConfig(Bytes) { return IoStatus::ok; }
  // A write does not change `data`.
  virtual IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data);

 protected:
  ~PeripheralBus() = default;

 private:
  PeripheralBus* const successor_;
  bool is_initialized_ = false;
};

// The last bus of a chain: a register port of the board, selected by its number.
class HmxIODevicePeripheralBus final : public PeripheralBus {
 public:
  constexpr explicit HmxIODevicePeripheralBus(u32 device) : number_(device) {}

  IoStatus init() override;
  IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data) override;

 private:
  const u32 number_;
  HMXRegisterPort* device_ = nullptr;
};

// Adapts transfers to chips with another byte order, or with a limit for the number of words in a transfer.
class PeripheralBusDataTransformer final : public PeripheralBus {
 public:
  static constexpr u32 kMaxWords = 16;
  struct Config {
    u32 address_stride;          // distance between the addresses of two registers
    u32 max_words_per_transfer;  // at most kMaxWords; only limits writes
    u8 swaps_bytes;
    u8 unused[3];
  };

  constexpr explicit PeripheralBusDataTransformer(PeripheralBus& successor) : PeripheralBus(&successor) {}

  IoStatus setConfig(Bytes config) override;
  IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data) override;

 private:
  u32 to_bus_order(u32 word) const { return config_.swaps_bytes ? __builtin_bswap32(word) : word; }
  IoStatus read(Bytes address, std::span<std::byte> data);
  IoStatus write(Bytes address, Bytes data);

  Config config_{.address_stride = 4, .max_words_per_transfer = 1, .swaps_bytes = 0, .unused = {}};
};
