#include "soc/two_wire_interface.h"

namespace soc {
namespace {
enum Register : u64 { kStatus = 0x14, kMask = 0x18 };
constexpr u32 kNotAcknowledged = 1 << 21, kTimedOut = 1 << 23;
}  // namespace

SequencerLink::Outcome TwoWireInterface::execute(u32 word, const SerialSettings&,
                                                 std::vector<u32>& received) {
  std::vector<u8> bytes;
  const auto [acknowledged, duration] = bus_.execute({word}, bytes);
  if (duration > kLongestWait) {
    error_ = kTimedOut;
    return {false, kLongestWait};
  }
  error_ = acknowledged ? 0 : kNotAcknowledged;
  received.insert(received.end(), bytes.begin(), bytes.end());
  return {acknowledged, duration};
}

bool TwoWireInterface::fail() {
  set(kStatus, get(kStatus) | error_);
  update_line();
  return get(kMask) & error_;
}

void TwoWireInterface::write(u64 offset, int width, u64 value) {
  Storage::write(offset, width, offset == kStatus ? get(kStatus) & ~value : value);
  update_line();
}

void TwoWireInterface::update_line() { chip_.set_line(line_, get(kStatus) & get(kMask)); }

}  // namespace soc
