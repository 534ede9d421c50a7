#include "hub/framework/firmware/segment_mapper.h"

#include <algorithm>
#include <cstring>

#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"

KSQ_status KSQMemoryWindow::map() {
  if (!pointer_) pointer_ = reinterpret_cast<std::byte*>(_ksq_vm_map_device_memory(physical_, size));
  return pointer_ ? KSQ_ST_OK : KSQ_ST_NO_MEMORY;
}

void KSQMemoryWindow::unmap() {
  if (pointer_) _ksq_vm_unmap_memory(reinterpret_cast<u64>(pointer_), size);
  pointer_ = nullptr;
}

KSQ_status KSQSegmentMapper::map(std::span<KSQFirmwareSegment> segments) {
  segments_ = segments;
  for (KSQMemoryWindow& window : windows_)
    if (const KSQ_status status = window.map()) return status;
  for (KSQFirmwareSegment& segment : segments) {
    const auto window = std::ranges::find_if(windows_, [&](const KSQMemoryWindow& window) {
      return window.contains(segment.address, segment.size());
    });
    if (window == windows_.end()) return KSQ_ST_NOT_FOUND;
    segment.destination = window->pointer() + (segment.address - window->address);
    segment.flags |= KSQFirmwareSegment::kWordAccessOnly;
  }
  return KSQ_ST_OK;
}

void KSQSegmentMapper::unmap() {
  for (KSQFirmwareSegment& segment : segments_) segment.destination = nullptr;
  for (KSQMemoryWindow& window : windows_) window.unmap();
  segments_ = {};
}

const KSQFirmwareSegment* KSQSegmentMapper::find(u64 address) const {
  for (const KSQFirmwareSegment& segment : segments_)
    if (address >= segment.address && address - segment.address < segment.size()) return &segment;
  return nullptr;
}

KSQ_status KSQSegmentMapper::translateAddress(u64 address, std::byte** out) const {
  if (segments_.empty()) return KSQ_ST_NOT_READY;
  const KSQFirmwareSegment* const segment = find(address);
  if (!segment) return KSQ_ST_NOT_FOUND;
  if (!segment->destination) return KSQ_ST_NOT_READY;
  *out = segment->destination + (address - segment->address);
  return KSQ_ST_OK;
}

char* KSQSegmentMapper::copyString(u64 address) const {
  constexpr u64 kMaxSize = 256;
  std::byte* at;
  if (translateAddress(address, &at) != KSQ_ST_OK) return nullptr;
  const KSQFirmwareSegment& segment = *find(address);
  const char* const text = reinterpret_cast<const char*>(at);
  const u64 length = strnlen(text, std::min(kMaxSize, segment.address + segment.size() - address));
  char* const copy = length ? static_cast<char*>(malloc(length + 1)) : nullptr;
  if (!copy) return nullptr;
  std::memcpy(copy, text, length);
  copy[length] = 0;
  return copy;
}
