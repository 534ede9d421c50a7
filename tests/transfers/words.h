// Addresses of the devices that the test image uses, and offsets of the registers through which the image reports to
// the probe (tests/probe.h).
#pragma once
#include "common/types.h"

constexpr u64 kCommandBus = 0x31'0000'0000, kUart = 0x31'0001'0000, kDma = 0x31'0002'0000;
constexpr u64 kShim = 0x31'0010'0000;
constexpr u64 kDockChannel = 0x31'0020'0000, kDockFifo = 0x31'0022'0000;

constexpr u32 kCommandBusInterrupt = 0x1'0010, kUartLine = 0x1'0011, kDmaLine = 0x1'0012,
              kDockInterrupt = 0x1'0013;
constexpr u32 kShimRequestLine = 0x1'0014, kShimDoneLine = 0x1'0015, kShimUnavailableLine = 0x1'0016;

enum class Scenario : u32 { command_bus = 1, uart, dma, shim, dock };

enum Word : u32 {
  kBegin = 0x08,   // a transfer starts
  kStatus = 0x10,  // status of the transfer
  kData = 0x18,    // data that was received
};

constexpr u32 kChip = 0x48, kRegister = 5;
constexpr u32 kShimChannel = 2;
constexpr u32 kUartRate = 1'500'000;
constexpr u32 kDmaSize = 3000, kDockSize = 100;
