// Where a firmware spends its time: looks now and then at which function runs, and who has called it.
#pragma once
#include <map>
#include <string>

#include "host/image/symbols.h"
#include "soc/core/core.h"

namespace host {

class Profiler {
 public:
  Profiler(soc::Core& core, const Symbols& symbols);  // from now on, as long as the core runs
  void begin_anew();

  std::string table() const;  // the functions that take most

 private:
  struct Count {
    u32 running = 0, active = 0;  // itself, or with those that it calls
  };

  void look();

  soc::Core& core_;
  const Symbols& symbols_;
  std::map<std::string, Count> counts_;
  u32 looks_ = 0;
  soc::Time start_ = 0, busy_before_ = 0;
};

}  // namespace host
