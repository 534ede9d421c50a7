// What the heart-rate device reports about single beats, as the host reads it.
#pragma once
#include <optional>
#include <vector>

#include "host/sense/sensing_host.h"

namespace host {

struct HeartBeat {
  double time;       // seconds on the device's own axis
  double amplitude;  // percent of the light
  bool is_confirmed;
};
std::optional<HeartBeat> heart_beat(
    const SensingReport& report);  // nothing: it is another report, or cut short

// The rate of the last beats.
class HeartRateMeter {
 public:
  void add(const HeartBeat& beat);
  double beats_per_minute() const;  // 0: there are too few yet

 private:
  std::vector<double> times_;
};

}  // namespace host
