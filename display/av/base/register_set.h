// Registers that the host can look at: they are read when it does.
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
    u64 device_address, offset, count, size;  // of a register, in bytes
  };
  // Fills the bytes with registers from that offset on.
  using Reader = std::function<IoStatus(const Range& range, std::span<std::byte> bytes)>;

  // Null: there is no such range.
  static Ref<PYXAVRegisterSet> create(const char* name, const Range& range, Reader reader);

  PYXAVRegisterSet(const char* name, const Range& range, Reader reader)
      : name_(name), range_(range), reader_(std::move(reader)) {}

  bool serialize(ZLKSerialize& output) override;

 private:
  const char* const name_;
  const Range range_;
  const Reader reader_;
};

// Whoever shows such registers to the host.
class RegisterSetOwner {
 public:
  void addRegisterSet(const char* name, const PYXAVRegisterSet::Range& range,
                      PYXAVRegisterSet::Reader reader);

 protected:
  Ref<ZLKArray> register_sets_;  // since it has started
};
