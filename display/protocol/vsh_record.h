// The panel's supply voltage VSH as it has been calibrated. It drifts as the panel ages, so it travels with the history of the
// panel's wear.
#pragma once
#include <array>

#include "common/types.h"

namespace GXV {

struct VshRecord {
  static constexpr u8 kVersion = 1;

  u8 state;                    // bit 0: the rest is valid; then the version
  u8 first;                    // when the panel was new
  u8 current;                  // steps, as the panel takes them
  std::array<u8, 12> history;  // what the last calibrations have found, oldest first
  u8 unused;

  u32 version() const { return state >> 1; }
  bool is_valid() const { return state & 1 && version() >= kVersion; }
};
static_assert(sizeof(VshRecord) == 16);

class VshRecordOwner {
 public:
  virtual VshRecord get_vsh_record() const = 0;
  virtual void restore_vsh_record(const VshRecord& record) = 0;  // all zeros: the host has none

 protected:
  ~VshRecordOwner() = default;
};

}  // namespace GXV
