// What algorithms ask the front end for: a key has bits for how often and for what they want to be measured. Both of the
// chip's resources are asked in this way, each by a group of its own.
#pragma once
#include "common/types.h"

struct ResourceRequest {
  u16 frequency = 0;  // a second; 0: it rests
  u8 slots = 0;
  u64 key = 0;
};
void hw_arbiter_key_decode(ResourceRequest* request, u64 key);  // an unknown frequency stops the image

// Which measurements are made, by all keys of a resource together.
u32 hw_arbiter_pattern_of(u64 key);  // the first one's
u32 skin_pattern_of(u64 key);        // the second one's

// How often somebody gets frames that were measured for the keys of all: as often as the quickest of those that he shares
// them with; 0: they ask for none.
enum RateOwners : u32 { kHeartRateKeys = 0xF, kSkinKeys = 0x10, kPimboKeys = 0x1C0 };
u32 highest_frequency(u64 key, u32 owners);
