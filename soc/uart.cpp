#include "soc/uart.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "common/fields.h"

namespace soc {
namespace {
enum Register : u64 {
  kEnable = 0x00,
  kControl = 0x04,
  kFifoControl = 0x08,
  kEvents = 0x10,
  kLineStatus = 0x14,
  kFifoStatus = 0x18,
  kDataToTransmit = 0x20,
  kReceivedData = 0x24,
  kBaudRate = 0x28,
};
constexpr u32 kReceiverEnabledBit = 1 << 0, kTransmitterEnabledBit = 1 << 1;

union Control {
  u32 word = 0;
  Bit32<0> receive_requests;  // whether the shim transfers the received data
  Bit32<1> transmit_requests;
  Bit32<7> timeout_interrupt;
  Bit32<9> receive_interrupt;
  Bit32<11> line_status_interrupt;
  Bit32<13> transmit_interrupt;
};
union FifoControl {
  u32 word = 0;
  Bit32<0> enabled;
  Bit32<1> reset_receiver;
  Bit32<2> reset_transmitter;
  Field32<6, 7> transmit_level;
};
union BaudRate {
  u32 word = 0;
  Field32<0, 15> divider;
  Field32<16, 20> oversampling;
};

// Bits of the event register. The first three show the current state.
enum Event : u32 {
  kHasData = 1 << 0,
  kCanTransmit = 1 << 1,
  kTransmitterIdle = 1 << 2,
  kDataReceived = 1 << 3,
  kDataTransmitted = 1 << 4,
  kModemLinesChanged = 1 << 5,
  kLineError = 1 << 6,
};
constexpr u32 kFifoFullBit = 1 << 9, kFifoNotFullBit = 1 << 1;
constexpr u32 kBitsPerByte = 10,
              kReceiveTimeoutInByteTimes = 4;  // silence for this number of bytes causes a timeout
}  // namespace

u32 Uart::baud_rate() const {
  constexpr u32 kClock = 24'000'000;
  const BaudRate rate{.word = static_cast<u32>(get(kBaudRate))};
  return kClock / ((16 - rate.oversampling) * (rate.divider + 1));
}
Time Uart::byte_time() const { return kBitsPerByte * kSecond / baud_rate(); }

u64 Uart::read(u64 offset, int width) {
  const std::size_t capacity =
      FifoControl{.word = static_cast<u32>(get(kFifoControl))}.enabled ? kFifoDepth : 1;
  const bool is_full = to_send_.size() >= capacity;
  switch (offset) {
    case kEvents:
      return events_ | kHasData * !received_.empty() | kCanTransmit * !is_full |
             kTransmitterIdle * (to_send_.empty() && !sent_byte_.is_set());
    case kLineStatus: return std::exchange(line_status_, 0);
    case kFifoStatus: return is_full ? kFifoFullBit : kFifoNotFullBit;
    case kReceivedData: {
      if (received_.empty()) throw std::runtime_error("more is read from the UART than it has received");
      const u8 byte = received_.front();
      received_.pop_front();
      return byte;
    }
    default: return RegisterStorage::read(offset, width);
  }
}

void Uart::write(u64 offset, int width, u64 value) {
  switch (offset) {
    case kEvents:
      events_ &= ~static_cast<u32>(value);
      raise_events(0);
      return;
    case kDataToTransmit:
      if (to_send_.size() == kFifoDepth) throw std::runtime_error("the UART's FIFO overflows");
      to_send_.push_back(static_cast<u8>(value));
      transmit();
      return;
    case kFifoControl: {
      FifoControl control{.word = static_cast<u32>(value)};
      if (control.reset_receiver) received_.clear();
      if (control.reset_transmitter) to_send_.clear();
      control.reset_receiver = control.reset_transmitter = 0;
      RegisterStorage::write(offset, width, control.word);
      return;
    }
    default:
      RegisterStorage::write(offset, width, value);
      raise_events(0);
      transmit();
  }
}

void Uart::raise_events(u32 events) {
  events_ |= events;
  const Control control{.word = static_cast<u32>(get(kControl))};
  const u32 enabled = kDataReceived * control.receive_interrupt |
                      kDataTransmitted * control.transmit_interrupt |
                      (kLineError | kModemLinesChanged) * control.line_status_interrupt;
  chip_.set_interrupt_line(line_, events_ & enabled);
}

void Uart::power_off() {
  clear();
  received_.clear();
  to_send_.clear();
  line_status_ = events_ = 0;
  raise_events(0);
}

void Uart::connect(Shim& shim, u32 channel) {
  shim_ = &shim;
  channel_ = channel;
  shim.on_written = [this](u32 written) {
    if (written == channel_) transmit();
  };
}

bool Uart::next_byte(u8& byte) {
  const Control control{.word = static_cast<u32>(get(kControl))};
  if (shim_ && control.transmit_requests && to_send_.empty()) return shim_->pop_byte(channel_, byte);
  if (to_send_.empty()) return false;
  byte = to_send_.front();
  to_send_.pop_front();
  return true;
}

void Uart::transmit() {
  if (!sent_byte_.is_set() && get(kEnable) & kTransmitterEnabledBit && next_byte(outgoing_byte_))
    sent_byte_.set(byte_time());
}

void Uart::finish_byte() {
  const u8 byte = outgoing_byte_;
  const FifoControl control{.word = static_cast<u32>(get(kFifoControl))};
  if (to_send_.size() <= 4 * control.transmit_level) raise_events(kDataTransmitted);
  transmit();
  if (on_byte) on_byte(byte);
}

void Uart::send(std::span<const u8> bytes) {
  incoming_.insert(incoming_.end(), bytes.begin(), bytes.end());
  start_receiving();
}

void Uart::start_receiving() {
  if (!received_byte_.is_set() && !incoming_.empty()) received_byte_.set(byte_time());
}

void Uart::finish_receiving() {
  const u8 byte = incoming_.front();
  incoming_.pop_front();
  if (get(kEnable) & kReceiverEnabledBit) store_byte(byte);
  start_receiving();
}

bool Uart::uses_shim() const {
  return shim_ && Control{.word = static_cast<u32>(get(kControl))}.receive_requests;
}

void Uart::store_byte(u8 byte) {
  u32 status = std::exchange(injected_error_, 0);
  if (!status) {
    const bool has_space = uses_shim() ? shim_->push_byte(channel_, byte) : received_.size() < kFifoDepth;
    if (!has_space) status = overrun_error;
  }
  if (status) {
    line_status_ |= status;
    raise_events(kLineError);
    return;
  }
  receive_timeout_.set(kReceiveTimeoutInByteTimes * byte_time());
  if (uses_shim()) return;
  received_.push_back(byte);
  if (received_.size() == kFifoDepth / 2) raise_events(kDataReceived);
}

void Uart::signal_receive_timeout() {
  if (uses_shim())
    shim_->raise_timeout_interrupt(Shim::receive, channel_);
  else if (!received_.empty())
    raise_events(kDataReceived);
}

void Uart::inject_line_error(u32 line_status) { injected_error_ |= line_status; }
void Uart::simulate_modem_line_change() { raise_events(kModemLinesChanged); }

}  // namespace soc
