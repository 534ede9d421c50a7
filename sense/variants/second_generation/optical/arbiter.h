// Combines the requests of all algorithms and programs the front end for them. The chip has two resources, one for the
// heart rate and one for the skin contact. The settings of each are in force once a frame confirms them.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/variants/second_generation/optical/request_keys.h"

// Applies the algorithm's requirements in this mode. Returns whether the caller has to wait for a frame that confirms
// them.
bool hw_arbiter_request_apply(optical_alg_desc* algorithm, u8 mode_key);

void hw_arbiter_collect_keys(FrontEndResourceRequest* request, u32 resource);
// Raises the frequency and the number of slots in `request` to the largest ones that an active algorithm needs.
// Considers the algorithms of one OpticalAlgorithmGroup and one OpticalAlgorithmListKind.
void hw_arbiter_collect_max(u8 group, FrontEndResourceRequest* request, u32 resource, u8 list);
u32 hw_arbiter_apply(u32 resource);  // returns 1 if the front end cannot be programmed now
void hw_arbiter_apply_all();

struct ResourceState {
  u64 key;
  u32 pattern;
};
extern ResourceState hw_arbiter_in_force[2];
extern bool hw_arbiter_is_suspended;      // the host has suspended the arbiter
void hw_arbiter_confirm_configuration();  // call when a frame was measured with the settings programmed last

u32 resource_of(const optical_alg_desc& algorithm);
