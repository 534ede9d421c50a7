#include "soc/sense/merva.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "sense/front_ends/command_words.h"
#include "sense/merva/frame.h"

namespace soc {
namespace {
enum Register : u32 { kIdentity = 0, kStatus = 1, kExposure = 6, kRate = 7 };
constexpr u16 kMaxFramePeriod = 0x7FFF;   // kRate contains a period; a larger value switches the chip off
constexpr u16 kLostSettingsBit = 1 << 5;  // status bit that a reset sets
constexpr u16 kDarkPixelValue = 40, kMaxPixelValue = 4095;
constexpr double kBrightnessPerExposure = 0.7;  // measured brightness for each unit of exposure

// Returns the exposure for a value of its register, whose upper bits select one of three ranges.
double exposure_of_code(u16 code) {
  constexpr u32 kMaxCode = 2046;
  double range = code & 0x800 ? 2730 : 4095;
  if (code & 0x1000) range = 1365;
  return (code & 0x7FF) * range / kMaxCode;
}
}  // namespace

Merva::Merva(ChipInterface& chip) : chip_(chip), frame_(chip, [this] { measure(); }) { reset(); }

void Merva::set_power(bool on) {
  is_on_ = on;
  if (!on) reset();
}

void Merva::reset() {
  frame_.cancel();
  frame_is_ready(false);
  registers_ = {};
  registers_[kStatus] = kLostSettingsBit;
  registers_[kRate] = 0xFFFF;
}

// Finishes a frame. It replaces the previous frame if the firmware has not read that one.
void Merva::measure() {
  registers_[kStatus] |= std::exchange(faults, u16{0});
  if (!is_silent) {
    frame_is_ready(false);
    frame_is_ready(true);
  }
  frame_.set(kSecond * (registers_[kRate] + u64{1}) / 32768);
}

void Merva::write(u32 address, u16 value) {
  if (address >= kRegisterCount) return;
  registers_[address] = value;
  if (address != kRate) return;
  if (value > kMaxFramePeriod)
    frame_.cancel();
  else
    frame_.set(kSecond * (value + u64{1}) / 32768);
}

void Merva::update_frame_timer() {
  const double periods = angle(static_cast<double>(chip_.now()) / kSecond) / 360 * kMervaStepsPerTurn / 4;
  const double brightness = reflectance * kBrightnessPerExposure * exposure_of_code(registers_[kExposure]);
  answers_ = {registers_[kRate]};
  answers_.insert(answers_.end(), kMervaPixelCount, kDarkPixelValue);
  for (u32 i = 0; i < kMervaPixelCount; ++i) {
    const double pattern =
        0.5 + 0.5 * std::cos(2 * std::numbers::pi * (periods - i / double{kMervaPixelCount}));
    const u32 noise = (frames + i) % 2;
    answers_.push_back(static_cast<u16>(
        std::min<long>(std::lround(kDarkPixelValue + noise + brightness * pattern), kMaxPixelValue)));
  }
  ++frames;
}

void Merva::select() {
  answers_.clear();
  answered_ = writes_left_ = 0;
  has_begun_ = is_fetched_ = false;
}

u32 Merva::exchange(u32 word, u32) {
  if (!is_on_) return 0;
  const u32 low = exchange_halfword(static_cast<u16>(word));
  return low | u32{exchange_halfword(static_cast<u16>(word >> 16))} << 16;
}

void Merva::deselect() {
  if (is_fetched_) frame_is_ready(false);
}

// Exchanges 16 bits. The first answer of a transfer is the status. A transfer may contain several commands; a command
// that requests a frame need not be the last one.
u16 Merva::exchange_halfword(u16 sent) {
  const u16 status = std::exchange(has_begun_, true) ? u16{0} : registers_[kStatus];
  const u16 answer = answered_ < answers_.size() ? answers_[answered_++] : status;
  receive_word(sent);
  return answer;
}

void Merva::receive_word(u16 sent) {
  const u32 count = (sent >> 3 & 31) + 1u;
  if (writes_left_) {
    --writes_left_;
    write(address_++, sent);
    return;
  }
  address_ = sent >> 8;
  switch (sent & 7) {
    case kWriteRegisters: writes_left_ = count; break;
    case kReadRegisters:
      for (u32 i = 0; i < count; ++i)
        answers_.push_back(address_ + i == kIdentity ? identity : get(address_ + i));
      break;
    case kStreamFromPort:
      update_frame_timer();
      is_fetched_ = true;
      break;
    case kSendControl: reset(); break;
    default: break;
  }
}

}  // namespace soc
