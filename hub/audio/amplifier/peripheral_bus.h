// How the registers of a chip outside this one are reached: through a chain of buses. Each may change a transfer before it
// hands it to its successor, and the last one performs it. They belong to the run loop of the audio service.
#pragma once
#include "hub/buses/register_port.h"

enum IODirection : u32 { kIODirectionIn = 1, kIODirectionOut = 2 };

class PeripheralBus {
 public:
  constexpr explicit PeripheralBus(PeripheralBus* successor = nullptr) : successor_(successor) {}
  PeripheralBus(const PeripheralBus&) = delete;

  virtual IoStatus init();  // after its successors
  bool isReady(bool recursive) const;
  virtual IoStatus setConfig(Bytes) { return IoStatus::ok; }
  // What goes out is only read.
  virtual IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data);

 protected:
  ~PeripheralBus() = default;

 private:
  PeripheralBus* const successor_;
  bool is_initialized_ = false;
};

// The end of a chain: a register port of this board, by its number.
class HmxIODevicePeripheralBus final : public PeripheralBus {
 public:
  constexpr explicit HmxIODevicePeripheralBus(u32 device) : number_(device) {}

  IoStatus init() override;
  IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data) override;

 private:
  const u32 number_;
  HMXRegisterPort* device_ = nullptr;
};

// For chips whose registers and their addresses are words in another byte order, or that take only some at a time.
class PeripheralBusDataTransformer final : public PeripheralBus {
 public:
  static constexpr u32 kMostWords = 16;
  struct Config {
    u32 address_stride;          // from one register to the next
    u32 max_words_per_transfer;  // that are written; up to kMostWords
    u8 swaps_bytes;
    u8 unused[3];
  };

  constexpr explicit PeripheralBusDataTransformer(PeripheralBus& successor) : PeripheralBus(&successor) {}

  IoStatus setConfig(Bytes config) override;
  IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data) override;

 private:
  u32 in_order(u32 word) const { return config_.swaps_bytes ? __builtin_bswap32(word) : word; }
  IoStatus read(Bytes address, std::span<std::byte> data);
  IoStatus write(Bytes address, Bytes data);

  Config config_{.address_stride = 4, .max_words_per_transfer = 1, .swaps_bytes = 0, .unused = {}};
};
