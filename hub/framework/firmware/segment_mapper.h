// Memory of another processor that the hub can write: windows that are mapped while an image is loaded.
#pragma once
#include "hub/framework/firmware/source.h"

class KSQMemoryWindow {
 public:
  constexpr KSQMemoryWindow(u64 address, u64 size, u64 physical)
      : address(address), size(size), physical_(physical) {}

  KSQ_status map();
  void unmap();
  std::byte* pointer() const { return pointer_; }
  bool contains(u64 start, u64 length) const {
    return start >= address && start - address <= size && length <= size - (start - address);
  }

  const u64 address, size;  // `address` is an address of the other processor

 private:
  const u64 physical_;
  std::byte* pointer_ = nullptr;
};

class KSQSegmentMapper {
 public:
  constexpr explicit KSQSegmentMapper(std::span<KSQMemoryWindow> windows) : windows_(windows) {}

  // Maps the memory of all segments and sets each segment's destination. Addresses can be translated until unmap().
  virtual KSQ_status map(std::span<KSQFirmwareSegment> segments);
  void unmap();

  KSQ_status translateAddress(u64 address, std::byte** out) const;
  char* copyString(u64 address) const;  // allocated from the heap; null if the address is not mapped

 private:
  const KSQFirmwareSegment* find(u64 address) const;

  const std::span<KSQMemoryWindow> windows_;
  std::span<KSQFirmwareSegment> segments_;
};
