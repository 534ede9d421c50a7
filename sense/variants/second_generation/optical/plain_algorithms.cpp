#include "sense/optical/plain_algorithm.h"
#include "sense/platform/startup.h"

namespace {
constinit optical_alg_desc idle_heart_rate{.state = kAlgorithmRunning,
                                           .alg_id = kHeartRateIdleAlgorithm,
                                           .configure = request_fixed_measurements<0x01'0000'0000>};
constinit optical_alg_desc idle_ferrane{.state = kAlgorithmRunning,
                                        .alg_id = kFerraneIdleAlgorithm,
                                        .resource = 1,
                                        .configure = request_fixed_measurements<0x40'0000'0000>};
constinit optical_alg_desc fast_gain_control =
    make_gain_control_algorithm<kAgcFastGainControlClient, 0x10'0000'0008>(kFastGainControl);
constinit optical_alg_desc slow_gain_control =
    make_gain_control_algorithm<kAgcSlowGainControlClient, 0x10'0000'0004>(kSlowGainControl);

bool start_plain_algorithms() {
  for (optical_alg_desc* algorithm : {&idle_heart_rate, &fast_gain_control, &slow_gain_control})
    optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, algorithm);
  optical_alg_register(kFerraneGroup, kPrimaryAlgorithmList, &idle_ferrane);
  return true;
}
}  // namespace

REGISTER_START(plain_algorithms, start_plain_algorithms);
