// A sampling profiler for firmware: regularly records the running function and its callers.
#pragma once
#include <map>
#include <string>

#include "host/image/symbols.h"
#include "soc/core/core.h"

namespace host {

class Profiler {
 public:
  Profiler(soc::Core& core, const Symbols& symbols);  // samples from now on, as long as the core runs
  void reset();

  std::string table() const;  // lists the functions that take the most time

 private:
  struct SampleCounts {
    // Number of samples in which the function was running, and in which it was on the call chain.
    u32 running = 0, active = 0;
  };

  void take_sample();

  soc::Core& core_;
  const Symbols& symbols_;
  std::map<std::string, SampleCounts> counts_;
  u32 samples_ = 0;
  soc::Time start_ = 0, busy_before_ = 0;
};

}  // namespace host
