#include "sense/skin_contact/episodes/pimbo.h"

#include "sense/optical/algorithm_id.h"

constinit const u32 kPimboVarianceCorrection = 0;

bool pimbo_must_pause(u32 running) {
  return has_algorithm(running, kFastGainControl) || has_algorithm(running, kHeartRateIdleAlgorithm);
}
