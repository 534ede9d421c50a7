// Source from which the image of another processor is read.
#pragma once
#include <span>

#include "kernel/status.h"

struct KSQFirmwareSegment {
  static constexpr u32 kWordAccessOnly = 1;  // the destination accepts only accesses by words

  u64 address = 0;  // address of the segment for the device that runs the firmware
  u64 offset = 0, file_size = 0;
  u64 memory_size = 0;  // 0: the same size as in the file
  u64 attribute = 0;
  std::byte* destination = nullptr;
  u32 flags = 0;

  u64 size() const { return memory_size ? memory_size : file_size; }
};

class KSQFirmwareSource {
 public:
  virtual KSQ_status read(const KSQFirmwareSegment& segment) = 0;
  virtual u64 size() const = 0;

  virtual KSQ_status open() { return KSQ_ST_OK; }
  virtual void close() {}
  virtual KSQ_status begin() { return KSQ_ST_OK; }  // called before the first segment is read
  virtual KSQ_status finish() { return KSQ_ST_OK; }

 protected:
  ~KSQFirmwareSource() = default;
};

class KSQMemorySource final : public KSQFirmwareSource {
 public:
  explicit KSQMemorySource(std::span<const std::byte> image) : image_(image) {}

  KSQ_status read(const KSQFirmwareSegment& segment) override;
  u64 size() const override { return image_.size(); }

 private:
  const std::span<const std::byte> image_;
};
