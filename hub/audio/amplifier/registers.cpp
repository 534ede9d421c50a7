#include "hub/audio/amplifier/registers.h"

#include "common/bytes.h"
#include "hub/buses/board_ports.h"

namespace amplifier {
namespace {
template <typename Transfer>
IoStatus try_often(Transfer transfer) {
  constexpr int kTries = 5;
  IoStatus status = IoStatus::ok;
  for (int tries = 0; tries < kTries; ++tries)
    if (status = transfer(); status == IoStatus::ok) break;
  return status;
}
}  // namespace

IoStatus read(u32 number, u32& value) {
  return try_often([&] { return HMX_register_read(amplifier_port, number, writable_bytes_of(value)); });
}
IoStatus write(u32 number, u32 value) {
  return try_often([&] { return HMX_register_write(amplifier_port, number, bytes_of(value)); });
}

IoStatus write(std::span<const Setting> settings) {
  for (const auto& [number, value] : settings)
    if (const IoStatus status = write(number, value); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

IoStatus change(u32 number, u32 mask, u32 value) {
  u32 before;
  const IoStatus status = read(number, before);
  return status == IoStatus::ok ? write(number, (before & ~mask) | (value & mask)) : status;
}

IoStatus read_row(u32 first, std::span<u32> values) {
  return HMX_register_read(amplifier_port, first, std::as_writable_bytes(values));
}
}  // namespace amplifier
