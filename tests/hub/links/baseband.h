#pragma once
#include "common/types.h"

// Commands of the simulated motion service.
// Payload: data that is sent to the baseband as a request. The answer is published as a report.
constexpr u32 kSendRequest = 32;
constexpr u32 kSendReport = 33;  // payload: data that is sent to the baseband as a report
