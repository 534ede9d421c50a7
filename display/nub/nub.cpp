#include "display/nub/nub.h"

#include <algorithm>
#include <cstring>

#include "kernel/crash.h"
#include "kernel/devices/registers.h"
#include "kit/log.h"

namespace {
struct AddressRange {
  u64 start, length;
};

bool is_in_ranges(const ZLKData* list, u64 offset) {
  for (std::size_t at = 0; list && at + sizeof(AddressRange) <= list->getLength();
       at += sizeof(AddressRange)) {
    AddressRange range;
    std::memcpy(&range, list->getBytesNoCopy() + at, sizeof range);
    if (offset >= range.start && offset - range.start < range.length) return true;
  }
  return false;
}

[[noreturn]] void stop(const char* function, u32 device) {
  KSQ_abort("%s invalid devIndex %d.", function, static_cast<int>(device));
}
}  // namespace

bool PYXAVNub::start(ZLKService* provider) {
  constexpr struct {
    const char *no_debug, *redact;
  } kKeys[] = {{"reg-nodebug-0", "reg-redact-0"}, {"reg-nodebug-1", "reg-redact-1"}};
  for (u32 i = 0; i < std::size(kKeys); ++i) {
    devices_[i].hidden_from_debugging = _ZLKDynamicCast<ZLKData>(getPropertyByName(kKeys[i].no_debug));
    devices_[i].redacted = _ZLKDynamicCast<ZLKData>(getPropertyByName(kKeys[i].redact));
  }
  return ZLKService::start(provider);
}

void PYXAVNub::stop(ZLKService* provider) {
  for (DeviceWindow& device : devices_) device.hidden_from_debugging = device.redacted = nullptr;
  ZLKService::stop(provider);
}

void PYXAVNub::message(u32 type, u64 argument, ZLKService&) { send_to_all(kChildren, type, argument); }

const PYXAVNub::DeviceWindow& PYXAVNub::device(u32 index, const char* function) const {
  if (index >= kMaxDevices) ::stop(function, index);
  return devices_[index];
}

void PYXAVNub::setDevHandle(KSQ_dev_handle* handle, u32 device) {
  if (device >= kMaxDevices) ::stop(__func__, device);
  devices_[device].handle = handle;
  count_ = std::max(count_, device + 1);
}

void PYXAVNub::setRange(u64 start, u64 size, u32 device) {
  if (device >= count_) ::stop(__func__, device);
  devices_[device].start = start;
  devices_[device].size = size;
}

void PYXAVNub::checkRange(u64 offset, u64 length, const char* function, u32 index) const {
  const u64 size = device(index, __func__).size;
  if (offset <= size && length <= size - offset) return;
  KSQ_abort("%s::%s: attempt to access out-of-range register 0x%08x (region size = 0x%08zx)", class_name(),
            function, static_cast<u32>(offset), static_cast<std::size_t>(size));
}

bool PYXAVNub::regIsNoDebug(u64 offset, u32 index) const {
  return is_in_ranges(device(index, __func__).hidden_from_debugging.get(), offset);
}
bool PYXAVNub::regIsRedacted(u64 offset, u32 index) const {
  return is_in_ranges(device(index, __func__).redacted.get(), offset);
}

u32 PYXAVNub::readReg32(u64 offset, u32 index) const {
  return read_register32(device(index, __func__).handle->base + offset);
}
void PYXAVNub::readReg32(u64 offset, u32* values, std::size_t bytes, u32 device) const {
  for (std::size_t i = 0; i * sizeof(u32) < bytes; ++i)
    values[i] = readReg32(offset + i * sizeof(u32), device);
}
void PYXAVNub::writeReg32(u64 offset, u32 value, u32 index) const {
  write_register32(device(index, __func__).handle->base + offset, value);
}
void PYXAVNub::writeReg32(u64 offset, const u32* values, std::size_t bytes, u32 device) const {
  for (std::size_t i = 0; i * sizeof(u32) < bytes; ++i)
    writeReg32(offset + i * sizeof(u32), values[i], device);
}
void PYXAVNub::setBits(u64 offset, u32 bits, u32 device) const {
  writeReg32(offset, readReg32(offset, device) | bits, device);
}
void PYXAVNub::andBits(u64 offset, u32 mask, u32 device) const {
  writeReg32(offset, readReg32(offset, device) & mask, device);
}
void PYXAVNub::writeField(u64 offset, u32 shift, u32 mask, u32 value, u32 device) const {
  writeReg32(offset, (readReg32(offset, device) & ~mask) | value << shift, device);
}
