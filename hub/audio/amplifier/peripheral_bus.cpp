#include "hub/audio/amplifier/peripheral_bus.h"

#include <algorithm>

#include "common/bytes.h"
#include "common/reader.h"
#include "hub/audio/failure.h"
#include "hub/buses/board_target.h"

namespace {
constexpr u64 kWordSize = sizeof(u32);

struct ParameterCheck {
  bool holds;
  FailureKind kind;
  const char* text;
};
IoStatus check(std::initializer_list<ParameterCheck> checks) {
  for (const auto& [holds, kind, text] : checks)
    if (!holds) return log_node_failure(kind, text, IoStatus::bad_argument, "transfer");
  return IoStatus::ok;
}
}  // namespace

IoStatus PeripheralBus::init() {
  if (successor_)
    if (const IoStatus status = successor_->init(); status != IoStatus::ok)
      return log_node_failure(FailureKind::call, "mSuccessorPeripheralBus->init()", status);
  is_initialized_ = true;
  return IoStatus::ok;
}

bool PeripheralBus::isReady(bool recursive) const {
  return is_initialized_ && (!recursive || !successor_ || successor_->isReady(false));
}

IoStatus PeripheralBus::transfer(u32 direction, Bytes address, std::span<std::byte> data) {
  return successor_ ? successor_->transfer(direction, address, data) : IoStatus::ok;
}

IoStatus HmxIODevicePeripheralBus::init() {
  device_ = HMX_board_target().getBusClient(number_);
  if (!device_) return log_node_failure(FailureKind::pointer, "mIODevice", IoStatus::no_device);
  device_->configure(HMXRegisterPort::kRegisterAccessChannel);
  return PeripheralBus::init();
}

IoStatus HmxIODevicePeripheralBus::transfer(u32 direction, Bytes address, std::span<std::byte> data) {
  if (!device_) return log_node_failure(FailureKind::pointer, "_getIODevice()", IoStatus::no_device);
  const IoStatus status = check({{address.data() != nullptr, FailureKind::pointer, "inAddressBuffer"},
                                 {data.data() != nullptr, FailureKind::pointer, "ioDataBuffer"}});
  if (status != IoStatus::ok) return status;
  if (address.size() != 1 && address.size() != 2 && address.size() != 4)
    return log_node_failure(IoStatus::unsupported);
  u32 number = 0;
  std::ranges::copy(address, writable_bytes_of(number).begin());
  if (direction & kIODirectionIn) return HMX_register_read(*device_, number, data);
  return direction & kIODirectionOut ? HMX_register_write(*device_, number, data) : IoStatus::ok;
}

IoStatus PeripheralBusDataTransformer::setConfig(Bytes data) {
  if (!data.data()) return log_node_failure(FailureKind::pointer, "inConfigData", IoStatus::bad_argument);
  const auto config = Reader(data).read<Config>();
  if (data.size() != sizeof config || !config.max_words_per_transfer ||
      config.max_words_per_transfer > kMaxWords)
    return log_node_failure(FailureKind::condition, "sizeof(mBusDataTransferConfig) == inConfigDataSize",
                            IoStatus::bad_argument);
  config_ = config;
  return IoStatus::ok;
}

IoStatus PeripheralBusDataTransformer::transfer(u32 direction, Bytes address, std::span<std::byte> data) {
  if (direction & kIODirectionIn) return read(address, data);
  return direction & kIODirectionOut ? write(address, data) : IoStatus::ok;
}

// Unlike writes, reads are not split: all words are transferred together.
IoStatus PeripheralBusDataTransformer::read(Bytes address, std::span<std::byte> data) {
  IoStatus status = check(
      {{address.data() != nullptr, FailureKind::pointer, "inAddressBuffer"},
       {data.data() != nullptr, FailureKind::pointer, "ioDataBuffer"},
       {data.size() >= kWordSize, FailureKind::condition, "!(inNumberOfWords == 0)"},
       {address.size() == kWordSize, FailureKind::condition, "!(inAddressSize != sizeof(AddressType))"}});
  if (status != IoStatus::ok) return status;
  const u32 first = to_bus_order(Reader(address).read<u32>());
  data = data.first(data.size() / kWordSize * kWordSize);
  status = PeripheralBus::transfer(kIODirectionIn, bytes_of(first), data);
  if (status != IoStatus::ok || !config_.swaps_bytes) return status;
  for (; !data.empty(); data = data.subspan(kWordSize)) std::ranges::reverse(data.first(kWordSize));
  return IoStatus::ok;
}

IoStatus PeripheralBusDataTransformer::write(Bytes address, Bytes data) {
  const IoStatus status = check(
      {{address.data() != nullptr, FailureKind::pointer, "inAddressBuffer"},
       {data.data() != nullptr, FailureKind::pointer, "inDataBuffer"},
       {!data.empty(), FailureKind::condition, "!(inDataSize == 0)"},
       {data.size() % kWordSize == 0, FailureKind::condition, "!((inDataSize % sizeof(DataType)) != 0)"},
       {address.size() == kWordSize, FailureKind::condition, "!(inAddressSize != sizeof(AddressType))"}});
  if (status != IoStatus::ok) return status;
  u32 next = Reader(address).read<u32>();
  for (Reader words(data); words.remaining();) {
    u32 chunk[kMaxWords];
    const u32 count =
        std::min(static_cast<u32>(words.remaining() / kWordSize), config_.max_words_per_transfer);
    for (u32& word : std::span(chunk).first(count)) word = to_bus_order(words.read<u32>());
    const u32 first = to_bus_order(next);
    const IoStatus written = PeripheralBus::transfer(kIODirectionOut, bytes_of(first),
                                                     std::as_writable_bytes(std::span(chunk).first(count)));
    if (written != IoStatus::ok) return written;
    next += config_.address_stride * count;
  }
  return IoStatus::ok;
}
