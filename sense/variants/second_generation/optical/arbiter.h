// Brings together what all algorithms ask of the front end. Each of the chip's resources is programmed for its group, and
// measures so once a frame says it.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/variants/second_generation/optical/request_keys.h"

// What the algorithm needs in this mode. True: a frame will confirm it.
bool hw_arbiter_request_apply(optical_alg_desc* algorithm, u8 mode_key);

void hw_arbiter_collect_keys(ResourceRequest* request, u32 resource);
// Raises frequency and slots to the largest of the list's.
void hw_arbiter_collect_max(u8 group, ResourceRequest* request, u32 resource, u8 list);
u32 hw_arbiter_apply(u32 resource);  // 1: not now
void hw_arbiter_apply_all();

struct ResourceState {
  u64 key;
  u32 pattern;
};
extern ResourceState hw_arbiter_in_force[2];
extern bool hw_arbiter_is_suspended;  // by the host
void hw_arbiter_take_over();          // a frame was measured as it was programmed last

u32 resource_of(const optical_alg_desc& algorithm);
