// Optical algorithms that calculate nothing and only send a request to the arbiter: for the configuration of an idle
// group, or for samples with which gain control keeps the gains up to date for other algorithms.
#pragma once
#include "sense/optical/algorithm.h"

template <u64 requests>
u32 request_fixed_measurements(optical_alg_requirement* needs, u8) {
  needs->requests = requests;
  return 0;
}

template <u32 client, u64 requests>
constexpr optical_alg_desc make_gain_control_algorithm(u8 alg_id) {
  return {.alg_id = alg_id,
          .configure = request_fixed_measurements<requests>,
          .start =
              [] {
                agc_client_enable(client, 1);
                return 0u;
              },
          .stop =
              [] {
                agc_client_enable(client, 0);
                return 0u;
              }};
}
