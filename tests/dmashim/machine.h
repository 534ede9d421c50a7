// The DMA shim firmware on its chip, with memory for buffers and with peripherals that the test simulates.
#pragma once
#include <algorithm>
#include <random>

#include "host/dmashim/machine.h"

constexpr FifoConfiguration kFifo{
    .address = 0x2'4000'0000, .size = 256, .trigger = 64, .limit = 128, .reserved = 0};

// Transmitting endpoint of the first device of each type. The device's receiving endpoint is the next one.
constexpr u32 kSpi0 = 20, kMca0 = 40, kUart0 = 60;
constexpr u32 kSpiShim = 0, kUartShim = 1, kAudioShim = 2;

using Bytes = std::vector<u8>;

// Generates the same numbers in each run.
class Random {
 public:
  u32 operator()() { return static_cast<u32>(engine_()); }

 private:
  std::mt19937 engine_{1};
};

// Memory areas with random content, and the bytes around them.
struct Memory {
  host::ShimBuffer buffer;
  std::vector<std::span<std::byte>> areas, margins;

  static Bytes read(const std::vector<std::span<std::byte>>& parts) {
    Bytes bytes;
    for (const auto& part : parts)
      for (const std::byte byte : part) bytes.push_back(std::to_integer<u8>(byte));
    return bytes;
  }
  Bytes content() const { return read(areas); }
  Bytes margin_content() const { return read(margins); }
};

using Devices = std::initializer_list<std::pair<DeviceType, u32>>;

// The firmware knows its devices, but the host has not shared any memory yet.
struct BareMachine : host::ShimMachine {
  explicit BareMachine(Devices devices) {
    session.boot();
    driver.send_configuration(host::ShimDriver::create_configuration(devices));
  }

  Random random;
};

// Offset from the start of a page, and length of each area.
using Areas = std::vector<std::pair<u32, u32>>;

struct Machine : BareMachine {
  explicit Machine(Devices devices = {{kSpi, 1}, {kUart, 2}, {kMca, 2}}) : BareMachine(devices) {
    driver.share_memory();
  }

  Memory allocate(const Areas& offsets_and_lengths, bool repeat = false) {
    Memory memory;
    memory.buffer.repeat = repeat;
    for (const auto& [offset, length] : offsets_and_lengths) {
      const auto [address, bytes] = session.memory.allocate(offset + length);
      for (std::byte& byte : bytes) byte = std::byte(random());
      memory.buffer.ranges.push_back({address + offset, length});
      memory.areas.push_back(bytes.subspan(offset, length));
      memory.margins.push_back(bytes.first(offset));
      memory.margins.push_back(bytes.subspan(offset + length));
    }
    return memory;
  }
};

// A peripheral that sends random bytes and records them.
struct Sender : soc::Peripheral {
  Sender(u32 unit, u64 rate) : Peripheral{.unit = unit, .rate = rate} {
    next_unit = [this](std::span<u8> bytes) {
      if (!sends) return false;
      for (u8& byte : bytes) sent.push_back(byte = static_cast<u8>(random()));
      return true;
    };
  }
  Sender(const Sender&) = delete;

  bool sends = true;
  Bytes sent;
  Random random;
};

inline Bytes first(const Bytes& bytes, std::size_t size) {
  return {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(std::min(size, bytes.size()))};
}
