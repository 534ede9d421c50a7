// The first generation's requests to the optical device, which control its arbiter.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kOpticalCoreRequests;
