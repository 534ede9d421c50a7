// What the heart-rate device reports, as the host reads it: single beats, or the rate every five seconds.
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

struct HeartRate {
  u32 beats_per_minute;
  double confidence;  // 0 to 1
};
std::optional<HeartRate> heart_rate(const SensingReport& report);

// The rate of the last beats.
class HeartRateMeter {
 public:
  void add(const HeartBeat& beat);
  double beats_per_minute() const;  // 0: there are too few yet

 private:
  std::vector<double> times_;
};

}  // namespace host
