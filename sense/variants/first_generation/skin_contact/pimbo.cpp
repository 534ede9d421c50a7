#include "sense/skin_contact/episodes/pimbo.h"

#include "sense/optical/algorithm_id.h"

constinit const u32 kPimboVarianceCorrection = 1;

bool pimbo_must_pause(u32 running) {
  const auto runs = [=](AlgorithmId id) { return has_algorithm(running, id); };
  if (runs(kFastGainControl) || runs(kQuollaMeasurement)) return true;
  return pimbo_settings.client >= 4
             ? runs(kHeartRateIdleAlgorithm) && (runs(kVandrelIdleAlgorithm) || runs(kVandrelPauseAlgorithm))
             : runs(kHeartRateIdleAlgorithm) || runs(kVandrelMeasurement);
}
