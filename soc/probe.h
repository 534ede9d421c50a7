// A register window for tests and benchmarks. The firmware reports values by storing them here, and the test receives
// each with its exact time. Loads return values that the test provides.
#pragma once
#include <functional>
#include <vector>

#include "soc/core/core.h"

namespace soc {

class FirmwareProbe : public Device {
 public:
  struct Word {
    Time time;  // time of the store on the core's clock
    u64 offset;
    int width;
    u64 value;
    Time busy;  // total running time of the firmware until `time`, without waits; 1 ns per instruction
  };

  explicit FirmwareProbe(const Core& core) : core_(core) {}

  std::vector<Word> words;                            // in the order of the stores
  std::function<u64(u64 offset, int width)> on_read;  // if empty, loads return 0

  std::vector<u64> values(u64 offset) const;  // returns the values stored at this offset

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  const Core& core_;
};

}  // namespace soc
