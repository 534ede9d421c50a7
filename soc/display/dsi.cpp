#include "soc/display/dsi.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "chip/display.h"

namespace soc {
namespace {

enum DsiHostRegister : u64 {
  kPower = 0x04,
  kMode = 0x34,
  kPacketHeader = 0x6C,
  kPacketPayload = 0x70,
  kCommandStatus = 0x74,
  kClockLane = 0x94,
  kPhyPower = 0xA0,
  kLanes = 0xA4,
  kPhyStatus = 0xB0,
  kTestControl = 0xB4,
  kTestData = 0xB8,
  kInterruptStatus0 = 0xBC,
  kInterruptStatus1 = 0xC0,
  kInterruptMask0 = 0xC4,
  kInterruptMask1 = 0xC8,
};
enum PhyRegister : u64 { kClockLocked = 0x04, kRetune = 0x24, kStart = 0x34, kPll = 0x38, kDividers = 0x54 };
enum QueueRegister : u64 {
  kInput = 0x14,
  kReplay = 0x18,
  kExitReplay = 0x1C,
  kQueueStatus = 0x44,
  kQueueInterruptMask = 0x48
};

constexpr u32 kPhyPoweredBits = 0xF, kAnswerTimeoutStatus = 1 << 1;
constexpr Time kLockTime = 20 * kMicrosecond,
               kAnswerTimeLimit = 10 * kMillisecond;  // time limit for the panel's answer

constexpr bool is_long_packet(u8 type) { return (type & 0xF) == 9; }
constexpr bool is_read_packet(u8 type) {
  return type == 0x04 || type == 0x06 || type == 0x14 || type == 0x24;
}

}  // namespace

bool DsiLink::is_clock_locked() const {
  return locks && host.get(kPhyPower) == kPhyPoweredBits && chip_.now() - clock_started_ >= kLockTime;
}
bool DsiLink::is_up() const { return host.get(kPower) & 1 && is_clock_locked(); }
bool DsiLink::has_continuous_clock() const { return is_up() && host.get(kClockLane) & 1; }

double DsiLink::lane_rate() const {
  const u64 pll = clocks.get(kPll), dividers = clocks.get(kDividers);
  constexpr u64 kDividersByCode[] = {2, 4, 1, 1};
  const u64 multiplier = (pll >> 29 & 3) << 10 | (pll >> 4 & 0x3FF);
  const u64 first_divider = (pll & 0xF) + 1, second_divider = kDividersByCode[dividers >> 3 & 3];
  return 24e6 * static_cast<double>(multiplier) / static_cast<double>(first_divider) /
         static_cast<double>(second_divider);
}

void DsiLink::HostRegisters::reset() {
  clear();
  set(kMode, 1);
}

void DsiLink::power_off() {
  host.reset();
  clocks.clear();
  queue.clear();
  phy.clear();
  payload_.clear();
  answer_.clear();
  arriving_.clear();
  queued_.clear();
  test_ = {};
  answered_.cancel();
  replayed_.cancel();
  exited_.cancel();
  idle_ = 0;
  update_interrupt_lines();
  raise_queue_events(0);
}

u64 DsiLink::HostRegisters::read(u64 offset, int width) {
  switch (offset) {
    case kPacketPayload: {
      if (link.answer_.empty()) return 0;
      const u32 word = link.answer_.front();
      link.answer_.pop_front();
      return word;
    }
    case kCommandStatus: return link.command_status();
    case kPhyStatus: {
      constexpr u32 kReady[] = {0x14, 0x94, 0x294, 0xA94};  // the expected status, by number of lanes
      return link.is_clock_locked() ? kReady[get(kLanes) & 3] | 1 : 0;
    }
    case kInterruptStatus0:
    case kInterruptStatus1: {
      const u64 status = get(offset);
      set(offset, 0);
      link.update_interrupt_lines();
      return status;
    }
    default: return RegisterStorage::read(offset, width);
  }
}

void DsiLink::HostRegisters::write(u64 offset, int width, u64 value) {
  const u32 word = static_cast<u32>(value);
  if (offset == kTestControl || offset == kTestData)
    return link.drive_test_pins(static_cast<u32>(offset), word);
  if (offset == kInterruptStatus1) value = get(kInterruptStatus1) & ~value;
  if (offset == kPhyPower && value == kPhyPoweredBits && get(kPhyPower) != kPhyPoweredBits)
    link.clock_started_ = link.chip_.now();
  if (offset == kPacketPayload) {
    for (u32 shift = 0; shift < 32; shift += 8) link.payload_.push_back(static_cast<u8>(word >> shift));
    return;
  }
  RegisterStorage::write(offset, width, value);
  if (offset == kInterruptStatus1 || offset == kInterruptMask0 || offset == kInterruptMask1)
    link.update_interrupt_lines();
  if (offset == kPacketHeader) link.send(word);
}

u64 DsiLink::PhyRegisters::read(u64 offset, int width) {
  const u64 value = RegisterStorage::read(offset, width);
  if (offset == kClockLocked) return value | (link.is_clock_locked() ? 1 << 4 : 0);
  // The hardware sets these bits while an operation runs. The model finishes operations immediately, so it clears them.
  if (offset == kRetune) return value & ~u64{1 << 3};
  if (offset == kStart) return value & ~u64{1 << 2};
  return value;
}

void DsiLink::send(u32 header) {
  const u8 type = header & 0x3F, first = static_cast<u8>(header >> 8), second = static_cast<u8>(header >> 16);
  std::vector<u8> bytes = {first, second};
  if (is_long_packet(type)) {
    bytes = std::exchange(payload_, {});
    bytes.resize(std::min<std::size_t>(bytes.size(), second << 8 | first));
  }
  idle_ = std::max(idle_, chip_.now()) + (bytes.size() + 4) * byte;
  if (!is_up()) return;
  chip_.schedule_after(idle_ - chip_.now(), [this, type, bytes] {
    panel_.receive(type, bytes);
    if (is_read_packet(type)) read_from_panel(bytes[0]);
  });
  if (is_read_packet(type)) answered_.set(idle_ - chip_.now() + kAnswerTimeLimit);
}

void DsiLink::read_from_panel(u8 address) {
  arriving_ = panel_.answer(address);
  if (!arriving_.empty()) answered_.set(panel_.answer_delay + arriving_.size() * byte);
}

void DsiLink::finish_read() {
  if (arriving_.empty()) return raise_host_interrupts(kInterruptStatus1, kAnswerTimeoutStatus);
  if (const u32 wrong = std::exchange(errors, 0)) raise_host_interrupts(kInterruptStatus1, wrong);
  arriving_.resize((arriving_.size() + 3) / 4 * 4);
  for (std::size_t i = 0; i < arriving_.size(); i += 4) {
    u32 word;
    std::memcpy(&word, &arriving_[i], sizeof word);
    answer_.push_back(word);
  }
  arriving_.clear();
}

u32 DsiLink::command_status() const {
  constexpr u32 kNothingToSend = 1 << 0 | 1 << 2, kNoAnswer = 1 << 4, kReads = 1 << 6;
  u32 status = 0;
  if (chip_.now() >= idle_) status |= kNothingToSend;
  if (answer_.empty()) status |= kNoAnswer;
  if (answered_.is_set()) status |= kReads;
  return status;
}

void DsiLink::raise_host_interrupts(u32 status, u32 bits) {
  host.set(status, host.get(status) | bits);
  update_interrupt_lines();
}

void DsiLink::update_interrupt_lines() {
  const u64 pending = (host.get(kInterruptStatus0) & host.get(kInterruptMask0)) |
                      (host.get(kInterruptStatus1) & host.get(kInterruptMask1));
  chip_.set_interrupt_line(chip::kDsiHostInterrupt, pending != 0);
}

// Drives the test interface of the PHY, the circuit that drives the lanes. The PHY accepts an address on the falling
// edge of the clock while the enable pin is high, and data on the rising edge while the pin is low. After address 0,
// the data select the page. If the pins change less than a microsecond after a rising edge, the PHY ignores all data
// until it has lost its power.
void DsiLink::drive_test_pins(u32 offset, u32 value) {
  constexpr u32 kClock = 1 << 1, kEnable = 1 << 16, kOut = 0xFF00;
  const u32 before = static_cast<u32>(host.get(offset));
  test_.was_too_fast |= value != before && chip_.now() < test_.clock_raised + kMicrosecond;
  host.RegisterStorage::write(offset, 4,
                              offset == kTestData ? (value & ~kOut) | (host.get(kTestData) & kOut) : value);
  if (offset != kTestControl || !((before ^ value) & kClock)) return;
  const u32 pins = static_cast<u32>(host.get(kTestData));
  const u8 data = static_cast<u8>(pins);
  const bool rises = value & kClock, is_address = pins & kEnable;
  if (rises) test_.clock_raised = chip_.now();
  if (rises == is_address || test_.was_too_fast) return;
  if (is_address) {
    test_.expects_page = data == 0;
    test_.address = data;
    host.set(kTestData, (pins & ~kOut) | phy[test_.page << 8 | data] << 8);
  } else if (test_.expects_page) {
    test_.page = data;
  } else {
    phy[test_.page << 8 | test_.address] = data;
  }
}

void DsiLink::QueueRegisters::write(u64 offset, int width, u64 value) {
  if (offset == kInput) return link.queued_.push_back(static_cast<u32>(value));
  if (offset == kQueueStatus) value = get(kQueueStatus) & ~value;
  RegisterStorage::write(offset, width, value);
  if (offset == kReplay && value & 1) link.replayed_.set(link.replay_delay);
  if (offset == kExitReplay && value & 1) link.exited_.set(kMicrosecond);
  if (offset == kQueueStatus || offset == kQueueInterruptMask) link.raise_queue_events(0);
}

void DsiLink::replay() {
  for (; queued_.size() >= 2; queued_.erase(queued_.begin(), queued_.begin() + 2))
    host.write(queued_[0] - static_cast<u32>(chip::kDsiHostAddress), 4, queued_[1]);
  raise_queue_events(1);
}

void DsiLink::raise_queue_events(u32 bits) {
  queue.set(kQueueStatus, queue.get(kQueueStatus) | bits);
  chip_.set_interrupt_line(chip::kDsiQueueInterrupt,
                           queue.get(kQueueStatus) & queue.get(kQueueInterruptMask));
}

}  // namespace soc
