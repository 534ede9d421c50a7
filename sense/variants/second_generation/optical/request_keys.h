// The keys by which algorithms request measurements: they have bits for the frequency and for the measurements. Each of
// the chip's two resources is requested in this way by a group of its own.
#pragma once
#include "common/types.h"

struct ResourceRequest {
  u16 frequency = 0;  // frames per second; 0: idle
  u8 slots = 0;
  u64 key = 0;
};
void hw_arbiter_key_decode(ResourceRequest* request, u64 key);  // an unknown frequency stops the image

// Return the pattern that makes all measurements in the resource's combined keys.
u32 hw_arbiter_pattern_of(u64 key);  // returns the pattern of the first resource
u32 skin_pattern_of(u64 key);        // returns the pattern of the second resource

// Groups of bits in a key. Owners that share frames get them at the highest frequency that any of them requests; 0: no
// frames requested.
enum RateOwners : u32 { kHeartRateKeys = 0xF, kSkinKeys = 0x10, kPimboKeys = 0x1C0 };
u32 highest_frequency(u64 key, u32 owners);
