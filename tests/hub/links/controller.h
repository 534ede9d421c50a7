#pragma once
#include "common/types.h"

// Commands of the test's own service, which the image provides under the name of the compass's service.

// Reads the value that the management controller stores for a key. Payload: u32 key, u32 length. Answered when the
// management controller has answered.
constexpr u32 kReadController = 32;
// Payload: u32 property; returns the value that was last set for this property.
constexpr u32 kGetValue = 33;
