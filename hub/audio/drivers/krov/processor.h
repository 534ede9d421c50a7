// KROV, the audio processor: it takes samples from memory, computes with them and gives them to the amplifier's serial port.
// Its firmware comes from the host.
#pragma once
#include <span>

#include "common/io_status.h"

namespace krov {
constexpr u32 kMostRecords = 9720;  // bytes of register records in a firmware

IoStatus start(std::span<const std::byte> firmware);  // all of it, or nothing
IoStatus stop();

// Counted. Who only needs its registers or FIFOs asks for this.
IoStatus enable_power(bool on);

// While it has firmware; else: not running.
IoStatus read(u64 offset, std::span<std::byte> data);
IoStatus write(u64 offset, std::span<const std::byte> data);

void setIsDebugEnabled(bool on);  // then whatever fails stops the image, to see why
}  // namespace krov
