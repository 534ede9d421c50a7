// The keys by which algorithms request measurements: some bits select the frequency, others the measurements. The chip
// has two resources, which measure at the same time: one for the algorithms of the heart rate, one for those of the
// skin contact.
#pragma once
#include "common/types.h"

struct FrontEndResourceRequest {
  u16 frequency = 0;  // frames per second; 0: idle
  u8 slots = 0;
  u64 key = 0;
};
void hw_arbiter_key_decode(FrontEndResourceRequest* request,
                           u64 key);  // an unknown frequency stops the image

// `key` combines the keys of all algorithms. These functions return the number of the pattern (see
// hal_pattern_measurements()) that contains all requested measurements.
u32 hw_arbiter_pattern_of(u64 key);        // returns the pattern of the first resource
u32 skin_measurement_pattern_of(u64 key);  // returns the pattern of the second resource

// The bits of a request key that select the frequency. Each group of algorithms (owner) has its own bits. Owners that
// share frames get them at the highest frequency that any of them requests.
enum RequestFrequencyBits : u32 {
  kHeartRateFrequencyBits = 0xF,
  kSkinContactFrequencyBits = 0x10,
  kPimboFrequencyBits = 0x1C0
};
u32 max_requested_frame_rate(u64 key, u32 owners);  // returns 0 if the owners request no frames
