#include "soc/sense/dock.h"

#include <algorithm>
#include <stdexcept>

namespace soc {
namespace {
enum Register : u64 {
  kSpaceThreshold = 0x0,
  kDataThreshold = 0x4,
  kNotifications = 0xC,
  kResetTransmitter = 0x10,
  kTransmit = 0x4000,  // followed by a register for each access size
  kFreeBytes = 0x4014,
  kReceive = 0x4018,
  kAvailableBytes = 0x402C,
  kResetReceiver = 0x8010,
};
constexpr u32 kNotificationsEnabledBit = 1 << 8;
// All except kGeometry belong to the third of the dock's instances, which the coprocessor uses.
enum DockRegister : u64 {
  kGeometry = 0x04,
  kEventMask = 0x1'0000,
  kEvents = 0x1'0004,
  kNotificationMask = 0x1'0008,
  kPendingNotifications = 0x1'000C,
};
constexpr u32 kGeometryOfThreeInstances = 0x13;
constexpr u32 kSpaceAvailableEvent = 1, kDataAvailableEvent = 2, kHostNotificationEvent = 1;

u64 transfer_size(u64 offset, u64 first) {
  const u64 count = (offset - first) / sizeof(u32);
  return offset > first && count <= sizeof(u32) ? count : 0;
}
}  // namespace

u64 Dock::read(u64 offset, int width) {
  if (offset == kFreeBytes) return free_space();
  if (offset == kAvailableBytes) return from_host_.size();
  const u64 count = transfer_size(offset, kReceive);
  if (!count) return RegisterStorage::read(offset, width);
  if (from_host_.size() < count)
    throw std::runtime_error("more is read from the dock FIFO than the host has sent");
  u64 value = 0;
  for (u64 i = 0; i < count; ++i) {
    value |= u64{from_host_.front()} << 8 * i;
    from_host_.pop_front();
  }
  update_interrupt_line();
  if (on_space_available) on_space_available();
  return value;
}

void Dock::write(u64 offset, int width, u64 value) {
  if (offset == kResetTransmitter) to_host_.clear();
  if (offset == kResetReceiver) from_host_.clear();
  if (const u64 count = transfer_size(offset, kTransmit)) {
    if (free_space() < count) throw std::runtime_error("the dock FIFO overflows");
    const bool was_empty = to_host_.empty();
    for (u64 i = 0; i < count; ++i) to_host_.push_back(static_cast<u8>(value >> 8 * i));
    if (was_empty && on_data) on_data();
  } else {
    RegisterStorage::write(offset, width, value);
  }
  update_interrupt_line();
}

std::vector<u8> Dock::receive(std::size_t max) {
  const auto end = to_host_.begin() + static_cast<std::ptrdiff_t>(std::min(max, to_host_.size()));
  const std::vector<u8> bytes(to_host_.begin(), end);
  to_host_.erase(to_host_.begin(), end);
  update_interrupt_line();
  return bytes;
}

std::size_t Dock::send(std::span<const u8> bytes) {
  const std::size_t count = std::min(bytes.size(), kFifoSize - from_host_.size());
  from_host_.insert(from_host_.end(), bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(count));
  update_interrupt_line();
  return count;
}

void Dock::notify() {
  is_notified_ = get(kNotifications) & kNotificationsEnabledBit;
  update_interrupt_line();
}

u32 Dock::events() const {
  const u32 events = (free_space() >= get(kSpaceThreshold) ? kSpaceAvailableEvent : 0) |
                     (from_host_.size() >= get(kDataThreshold) ? kDataAvailableEvent : 0);
  return events & static_cast<u32>(event_registers.get(kEventMask));
}
u32 Dock::pending_notifications() const {
  return is_notified_ ? kHostNotificationEvent & static_cast<u32>(event_registers.get(kNotificationMask)) : 0;
}

void Dock::update_interrupt_line() { chip_.set_interrupt_line(line_, events() | pending_notifications()); }

u64 Dock::EventRegisters::read(u64 offset, int width) {
  switch (offset) {
    case kGeometry: return kGeometryOfThreeInstances;
    case kEvents: return dock_.events();
    case kPendingNotifications: return dock_.pending_notifications();
    default: return RegisterStorage::read(offset, width);
  }
}

void Dock::EventRegisters::write(u64 offset, int width, u64 value) {
  if (offset == kPendingNotifications && value & kHostNotificationEvent) dock_.is_notified_ = false;
  RegisterStorage::write(offset, width, value);
  dock_.update_interrupt_line();
}

}  // namespace soc
