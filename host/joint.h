// Two images on their chips in common time (soc/joint.h): whichever stops, the run ends with its reason.
#pragma once
#include "host/session.h"
#include "soc/joint.h"

namespace host {

class Joint : public soc::Joint {
 public:
  Joint(Session& first, Session& second)
      : soc::Joint(first.chip.core, second.chip.core), first_(first), second_(second) {}

  bool run_until(const std::function<bool()>& done, soc::Time patience = soc::kSecond) {
    const bool is_done = first_.run_until([&] { return second_.stop_code() || (done && done()); }, patience);
    if (second_.stop_code()) second_.run_for(0);  // throws what it says of it
    return is_done;
  }
  void run_for(soc::Time duration) { run_until({}, duration); }

 private:
  Session &first_, &second_;
};

}  // namespace host
