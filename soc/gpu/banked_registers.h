// Banked registers: each instance of a data master has its own copy, and the GPU shows the copy of the selected
// instance.
#pragma once
#include <map>
#include <utility>
#include <vector>

#include "soc/storage.h"

namespace soc {

class GpuBankedRegisters {
 public:
  GpuBankedRegisters(RegisterStorage& registers, std::vector<u64> offsets)
      : registers_(registers), offsets_(std::move(offsets)) {}

  void select_instance(u32 instance) {
    for (const u64 offset : offsets_) {
      hidden_[{selected_, offset}] = registers_.get(offset, 8);
      registers_.set(offset, hidden_[{instance, offset}], 8);
    }
    selected_ = instance;
  }
  u32 selected_instance() const { return selected_; }

  u64 get(u32 instance, u64 offset) {
    return instance == selected_ ? registers_.get(offset, 8) : hidden_[{instance, offset}];
  }
  void set(u32 instance, u64 offset, u64 value) {
    if (instance == selected_)
      registers_.set(offset, value, 8);
    else
      hidden_[{instance, offset}] = value;
  }

 private:
  RegisterStorage& registers_;
  const std::vector<u64> offsets_;
  u32 selected_ = 0;
  std::map<std::pair<u32, u64>, u64> hidden_;
};

}  // namespace soc
