// Reads the reports of the heart-rate device: single beats, or the rate every five seconds.
#pragma once
#include <optional>
#include <vector>

#include "host/sense/sensing_host.h"

namespace host {

struct HeartBeat {
  double time;       // in seconds since the device started
  double amplitude;  // in percent of the light
  bool is_confirmed;
};
std::optional<HeartBeat> heart_beat(
    const SensingReport& report);  // returns nothing for other or truncated reports

struct HeartRate {
  u32 beats_per_minute;
  double confidence;  // 0 to 1
};
std::optional<HeartRate> heart_rate(const SensingReport& report);

// Calculates the rate from the last beats.
class HeartRateMeter {
 public:
  void add(const HeartBeat& beat);
  double beats_per_minute() const;  // 0 if there are too few beats

 private:
  std::vector<double> times_;
};

}  // namespace host
