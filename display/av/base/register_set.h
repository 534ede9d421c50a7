// Registers that are shown to the host. They are read when the host asks for them.
#pragma once
#include <functional>
#include <vector>

#include "common/io_status.h"
#include "kit/objects/collections.h"

class PYXAVRegisterSet : public ZLKObject {
  KIT_CLASS(PYXAVRegisterSet, ZLKObject);

 public:
  struct Range {
    u32 type;
    u64 device_address, offset, count, size;  // `size` is the size of one register in bytes
  };
  // Fills `bytes` with the registers that begin at the range's offset.
  using Reader = std::function<IoStatus(const Range& range, std::span<std::byte> bytes)>;

  // Returns null if the range is not valid.
  static Ref<PYXAVRegisterSet> create(const char* name, const Range& range, Reader reader);

  PYXAVRegisterSet(const char* name, const Range& range, Reader reader)
      : name_(name), range_(range), reader_(std::move(reader)) {}

  bool serialize(ZLKSerialize& output) override;

 private:
  const char* const name_;
  const Range range_;
  const Reader reader_;
};

// Base class of services that show registers to the host
class RegisterSetOwner {
 public:
  void addRegisterSet(const char* name, const PYXAVRegisterSet::Range& range,
                      PYXAVRegisterSet::Reader reader);

 protected:
  Ref<ZLKArray> register_sets_;  // the sets added since the service started
};
