// Registers that store the written values. Base class of models in which some registers do more.
#pragma once
#include <array>
#include <map>
#include <vector>

#include "soc/core/device.h"

namespace soc {

class RegisterStorage : public Device {
 public:
  RegisterStorage();
  ~RegisterStorage() override;

  struct Write {
    u64 offset;
    int width;
    u64 value;
    bool operator==(const Write&) const = default;
  };

  u64 read(u64 offset, int width) override { return get(offset, width); }
  void write(u64 offset, int width, u64 value) override;
  void power_off() override { clear(); }

  // Access the registers without side effects.
  u64 get(u64 offset, int width = 4) const;
  void set(u64 offset, u64 value, int width = 4);
  void clear();

  bool logs = false;          // whether write accesses are recorded in `writes`
  std::vector<Write> writes;  // the recorded accesses, in order

 private:
  static constexpr u64 kPageSize = 4096;

  std::map<u64, std::array<u8, kPageSize>> pages_;  // only pages that were written
};

}  // namespace soc
