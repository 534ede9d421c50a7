// A window for tests and benchmarks: firmware reports with single stores to it, and the PC gets each with its exact
// time. Loads from it fetch what the test has laid out.
#pragma once
#include <functional>
#include <vector>

#include "soc/core/core.h"

namespace soc {

class Probe : public Device {
 public:
  struct Word {
    Time time;  // of the store, on the core's clock
    u64 offset;
    int width;
    u64 value;
    Time busy;  // the part of `time` that the firmware ran, in instructions
  };

  explicit Probe(const Core& core) : core_(core) {}

  std::vector<Word> words;                            // in the order of the stores
  std::function<u64(u64 offset, int width)> on_read;  // without it, loads get 0

  std::vector<u64> values(u64 offset) const;  // stored there

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  const Core& core_;
};

}  // namespace soc
