#include "hub/audio/amplifier/registers.h"

#include "common/bytes.h"
#include "hub/audio/failure.h"
#include "hub/framework/time.h"

namespace amplifier {
namespace {
constexpr u32 kBoardPortNumber = 11;  // number of the board's register port

constinit HmxIODevicePeripheralBus board_port(kBoardPortNumber);
constinit PeripheralBusDataTransformer registers(board_port);

// A blocked bus delays the run loop, and thus the microphone's samples. After an access has timed out, further accesses
// therefore fail immediately for a while.
constexpr u64 kMaxAccessTime = 10'000, kPauseAfterTimeout = 50'000;  // in microseconds
constinit u64 paused_until = 0;

IoStatus transfer(IODirection direction, u32 first, std::span<u32> values) {
  const u64 start = HMX_get_time();
  if (start < paused_until) return IoStatus::timed_out;
  const IoStatus status = registers.transfer(direction, bytes_of(first), std::as_writable_bytes(values));
  const u64 end = HMX_get_time();
  if (status == IoStatus::ok || end - start < kMaxAccessTime) return status;
  paused_until = end + kPauseAfterTimeout;
  return IoStatus::timed_out;
}

template <typename Transfer>
IoStatus retry_transfer(Transfer transfer) {
  constexpr int kTries = 5;
  IoStatus status = IoStatus::ok;
  for (int tries = 0; tries < kTries; ++tries)
    if (status = transfer(); status == IoStatus::ok || status == IoStatus::timed_out) break;
  return status;
}
}  // namespace

PeripheralBus& bus() { return registers; }

IoStatus _writeMultipleRegisters(u32 first, std::span<u32> values) {
  return log_node_failure(FailureKind::call,
                          "_transferData(kIODirectionOut, &inAddress, sizeof(AddressType), inData, "
                          "sizeof(DataType) * inDataCount)",
                          transfer(kIODirectionOut, first, values));
}
IoStatus _readMultipleRegisters(u32 first, std::span<u32> values) {
  return log_node_failure(FailureKind::call,
                          "_transferData(kIODirectionIn, &inAddress, sizeof(AddressType), ioData, "
                          "sizeof(DataType) * inDataCount)",
                          transfer(kIODirectionIn, first, values));
}

IoStatus read(u32 number, u32& value) {
  return retry_transfer([&] { return _readMultipleRegisters(number, {&value, 1}); });
}
IoStatus write(u32 number, u32 value) {
  return retry_transfer([&] { return _writeMultipleRegisters(number, {&value, 1}); });
}

IoStatus write(std::span<const Setting> settings) {
  for (const auto& [number, value] : settings)
    if (const IoStatus status = write(number, value); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

IoStatus change(u32 number, u32 mask, u32 value) {
  u32 before;
  const IoStatus status = read(number, before);
  if (status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "_read32Reg(inAddress, dataRead, inRetryCount)", status);
  return log_node_failure(FailureKind::call,
                          "_write32Reg(inAddress, dataToWrite, inVerifyWrite, inRetryCount)",
                          write(number, (before & ~mask) | (value & mask)));
}

static IoStatus change_pin(u32 number, u32 pin, u32 mask, u32 value) {
  constexpr u32 kPins = 8;
  if (pin - 1 >= kPins)
    return log_node_failure(FailureKind::condition, "(inGpioId > 0) && (inGpioId <= kCS35L92GPIOCount)",
                            IoStatus::bad_argument);
  return change(number, mask << (pin - 1), value << (pin - 1));
}
IoStatus enable_pin_input(u32 pin, bool on) { return change_pin(kPinInputs, pin, 1, on); }
IoStatus drive_pin_low(u32 pin) {
  constexpr u32 kIsOutput = 1, kLevel = 1 << 16;
  return change_pin(kPinOutputs, pin, kIsOutput | kLevel, kIsOutput);
}
}  // namespace amplifier
