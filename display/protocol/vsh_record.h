// The calibrated supply voltage of the panel, VSH. The right voltage changes with the age of the panel, so it is stored
// together with the history of the panel's wear.
#pragma once
#include <array>

#include "common/types.h"

namespace GXV {

struct VshRecord {
  static constexpr u8 kVersion = 1;

  u8 state;                    // bit 0: the record is valid; the other bits contain the version
  u8 first;                    // voltage of the new panel
  u8 current;                  // current voltage, in steps of the panel
  std::array<u8, 12> history;  // voltages found by the last calibrations, oldest first
  u8 unused;

  u32 version() const { return state >> 1; }
  bool is_valid() const { return state & 1 && version() >= kVersion; }
};
static_assert(sizeof(VshRecord) == 16);

class VshRecordOwner {
 public:
  virtual VshRecord get_vsh_record() const = 0;
  // Called with the record that the host has stored. If there is none, the record contains only zeros.
  virtual void restore_vsh_record(const VshRecord& record) = 0;

 protected:
  ~VshRecordOwner() = default;
};

}  // namespace GXV
